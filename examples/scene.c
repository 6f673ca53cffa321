/*
 * Paints a town square as a full circle around the camera, then takes frames of it from any
 * direction. Scene_paint lays the picture down from back to front, with brushes that all end in
 * dab, which blends one pixel and wraps columns around the circle. It works in red, green and blue
 * and converts the finished painting to luma and chroma once. Scene_photograph then only reads the
 * scene: findPoint turns a place in the frame into a place in the painting, and look interpolates
 * there. All randomness is a hash of coordinates, so every run gives the same picture.
 */
#include "scene.h"

#include <math.h>
#include <stdint.h>
#include <stdlib.h>

/* The painting covers 360 degrees, and 45 degrees above and below the horizon, which is a straight line. */
enum { DEGREE = 20, WIDTH = 360 * DEGREE, HEIGHT = 90 * DEGREE, HORIZON = HEIGHT / 2 };

/* Floats let many soft layers mix without rounding each time, and let values pass 255 or, as
   chroma, fall below zero. They are limited only when a frame is taken. */
typedef struct Colour {
    float c[3]; /* red, green, blue; luma and two chroma values when the painting is done */
} Colour;

/* 7200 x 1800 pixels of 12 bytes are about 155 MB, so a scene belongs on the heap and never on the
   stack. */
struct Scene {
    Colour pixels[HEIGHT][WIDTH];
};

/* Degrees per radian: dividing by it gives radians, multiplying gives degrees. */
static const double kRadian = 57.29577951308232; /* degrees */

static double clamp(double x, double low, double high) {
    return x < low ? low : x > high ? high : x;
}

/* ---------------------------------------------------------------------------------------------- brushes */

/* From 0 to 1, always the same for the same place. */
static float dice(uint32_t x, uint32_t y) {
    /* The products are meant to wrap around, which unsigned arithmetic guarantees. The shifts bind
       tighter than the exclusive or and mix high bits into the low ones used below. */
    uint32_t h = x * 0x9E3779B1u ^ (y + 0x7F4A7C15u) * 0x85EBCA77u;
    h = (h ^ h >> 15) * 0xC2B2AE3Du;
    /* The lowest 16 bits over 65535, so both 0 and 1 can occur. */
    return (float)((h ^ h >> 13) & 0xFFFF) / 0xFFFF;
}

/* Smooth spots of about cellX x cellY pixels, from 0 to 1, without a break where the circle closes. */
static float spots(int x, int y, int cellX, int cellY) {
    /* The last cell's right neighbour is cell 0: with cells of 240 pixels, column 7199 lies
       between cells 29 and 0. This closes the circle only if cellX divides 7200, as all the widths
       used here do. x must not be negative. */
    const int left = x / cellX, right = (left + 1) % (WIDTH / cellX), top = y / cellY;
    float fx = (float)(x % cellX) / cellX, fy = (float)(y % cellY) / cellY;
    /* Turns f into 3f² - 2f³, which is level at both ends and hides the cell borders. 0.25 becomes
       0.15625, and 0.5 stays. */
    fx *= fx * (3 - 2 * fx);
    fy *= fy * (3 - 2 * fy);
    const float upper = dice(left, top) + fx * (dice(right, top) - dice(left, top));
    const float lower = dice(left, top + 1) + fx * (dice(right, top + 1) - dice(left, top + 1));
    return upper + fy * (lower - upper);
}

/* A cover of 0 leaves the pixel and 1 replaces it. Columns may lie up to one circle to the left,
   or anywhere to the right, so shapes can cross the seam. Rows are not wrapped: y must be from 0
   to HEIGHT - 1. */
static void dab(Scene* scene, int x, int y, Colour colour, double cover) {
    float* pixel = scene->pixels[y][(x + WIDTH) % WIDTH].c;
    for (int i = 0; i < 3; ++i) pixel[i] += (float)cover * (colour.c[i] - pixel[i]);
}

/* How much of the pixel at `x` lies between two edges. */
static double coverage(int x, double from, double to) {
    /* Pixel x reaches from x to x + 1. With edges at 2.25 and 4, pixel 2 gets 0.75 and pixel 3
       gets 1; a pixel outside comes out negative and is raised to 0. */
    return clamp(fmin(to, x + 1) - fmax(from, x), 0, 1);
}

/* Fills between two level edges, each given by its height and its ends; `grain` roughens the colour. */
static void fill(Scene* scene, double top, double topLeft, double topRight, double bottom, double bottomLeft,
                 double bottomRight, Colour colour, float grain) {
    for (int y = (int)top; y < bottom; ++y) {
        /* Measured at the middle of the row. The first row's middle can lie above the top edge:
           with top = 10.8 and y = 10 the difference is -0.3, and without the limit the shape would
           spread past its corners. */
        const double t = clamp((y + 0.5 - top) / (bottom - top), 0, 1);
        const double left = topLeft + t * (bottomLeft - topLeft);
        const double right = topRight + t * (bottomRight - topRight);
        for (int x = (int)floor(left); x < right; ++x) {
            const int column = (x + WIDTH) % WIDTH;
            /* The two spots add up to 0 to 2, so the light stays within 1 - grain and 1 + grain.
               They take the wrapped column, since spots needs one that is not negative. */
            const float light = 1 + grain * (spots(column, y, 4, 3) + spots(column, y, 20, 15) - 1);
            const Colour rough = {{colour.c[0] * light, colour.c[1] * light, colour.c[2] * light}};
            /* The share of the width times the share of the height softens edges that fall between
               pixels. */
            dab(scene, x, y, rough, coverage(x, left, right) * coverage(y, top, bottom));
        }
    }
}

static void box(Scene* scene, double left, double top, double width, double height, Colour colour,
                float grain) {
    fill(scene, top, left, left + width, top + height, left, left + width, colour, grain);
}

/* ------------------------------------------------------------------------------------------- the picture */

static void paintLandscape(Scene* scene) {
    const Colour zenith = {{62, 112, 178}}, haze = {{250, 214, 176}}, cloud = {{255, 246, 236}};
    for (int x = 0; x < WIDTH; ++x) {
        /* The angle of the column in radians; column 7200 would be a full turn. */
        const double turn = x / (DEGREE * kRadian);
        /* Each sine has a whole number of waves in the circle, so the ridges meet at the seam. A
           fraction there would leave a step. */
        const double far = HORIZON - 75 - 34 * sin(5 * turn) - 22 * sin(11 * turn + 1) - 9 * sin(29 * turn);
        const double near = HORIZON - 34 - 20 * sin(4 * turn + 2) - 14 * sin(9 * turn) - 5 * sin(31 * turn);
        for (int y = 0; y < HEIGHT; ++y) {
            float* pixel = scene->pixels[y][x].c;
            /* 0 at the horizon and below, 1 from 30 degrees up. The root below makes the haze thin
               out fast: a quarter of the way up, the sky is already half zenith. */
            const double height = clamp((HORIZON - y) / (30.0 * DEGREE), 0, 1);
            for (int i = 0; i < 3; ++i)
                pixel[i] = (float)(haze.c[i] + sqrt(height) * (zenith.c[i] - haze.c[i]));
            const double fluff =
                0.6 * spots(x, y, 240, 60) + 0.25 * spots(x, y, 90, 25) + 0.15 * spots(x, y, 30, 10);
            /* The weights above add up to 1, so fluff is from 0 to 1. Below 0.55 the sky stays
               clear, and from 0.87 on the cloud has its full cover of 0.8. */
            dab(scene, x, y, cloud, clamp(2.5 * (fluff - 0.55), 0, 0.8));

            const float wood = 40 * spots(x, y, 5, 7) + 30 * spots(x, y, 40, 12);
            const Colour farHill = {{112 + wood / 4, 128 + wood / 4, 150 + wood / 5}};
            const Colour nearHill = {{52 + wood, 78 + wood, 50 + wood / 2}};
            /* The row that the ridge crosses is covered in part, which smooths the outline. The
               near hill comes second and hides the far one. */
            dab(scene, x, y, farHill, clamp(y + 1 - far, 0, 1));
            dab(scene, x, y, nearHill, clamp(y + 1 - near, 0, 1));
        }
    }
}

/* Paving stones: their rows grow towards the camera, and their other joints run towards it. */
static void paintSquare(Scene* scene, int top) {
    const double eye = 1600; /* the height of the camera, in rows of stones per radian */
    for (int y = top; y < HEIGHT; ++y) {
        /* Rows just below the horizon are far away, so top must be greater than HORIZON or this
           divides by zero. With the square's top at row 1000 it begins at 16 and falls to about
           1.8 at the bottom. */
        const double distance = eye / (y - HORIZON);
        const int row = (int)(distance * 4);
        /* joint is the position within the row of stones, from 0 to 1. slope is how much of such a
           row one pixel row spans, so joint < 2 * slope below draws joints about two pixels thick
           at any distance. */
        const double joint = distance * 4 - row, slope = 4 * distance / (y - HORIZON);
        /* Far stones are narrower. Each width divides 7200, so the last stone ends at the seam. */
        const int stone = row > 24 ? 20 : row > 12 ? 30 : 60;
        for (int x = 0; x < WIDTH; ++x) {
            /* Every second row is shifted by half a stone. The shift can pass the seam, so the
               stone's number is taken after wrapping and both parts of a split stone get the same
               light. */
            const int along = x + row % 2 * stone / 2;
            const float light = 120 + 50 * dice(along % WIDTH / stone, row) + 30 * spots(x, y, 4, 3);
            const Colour colour = {{light, light * 0.95f, light * 0.86f}}, gap = {{80, 76, 70}};
            dab(scene, x, y, colour, 1);
            if (joint < 2 * slope || along % stone < 2) dab(scene, x, y, gap, 0.7);
        }
    }
}

static void paintWindow(Scene* scene, double x, double y, double width, double height, int isLit) {
    const Colour frame = {{240, 236, 226}}, dark = {{52, 66, 84}}, lamp = {{255, 206, 120}};
    /* The frame is a larger box that the pane then covers except for three pixels on each side;
       the two bars go on top of the pane. */
    box(scene, x - 3, y - 3, width + 6, height + 6, frame, 0);
    box(scene, x, y, width, height, isLit ? lamp : dark, 0.3f);
    box(scene, x + width / 2 - 1, y, 2, height, frame, 0);
    box(scene, x, y + height / 3, width, 2, frame, 0);
}

static void paintHouse(Scene* scene, int number, double left, double width, double ground) {
    static const Colour kWalls[] = {{{196, 84, 62}}, {{226, 178, 84}},  {{88, 128, 150}}, {{222, 208, 186}},
                                    {{150, 66, 58}}, {{120, 150, 112}}, {{214, 132, 84}}, {{176, 186, 196}}};
    static const Colour kRoofs[] = {{{116, 52, 42}}, {{70, 74, 84}}, {{134, 74, 50}}};
    const Colour trim = {{244, 240, 230}}, door = {{64, 44, 36}}, chimney = {{120, 70, 58}};
    /* 2 to 4 floors; 2.99 instead of 3 keeps a dice value of exactly 1 from giving a fifth. Houses
       are 120 to 210 wide, which makes 3 to 5 columns. */
    const int floors = 2 + (int)(2.99f * dice(number, 1)), columns = (int)(width / 40);
    const double storey = 56, top = ground - floors * storey - 12, ridge = top - width * 0.38;
    const Colour wall = kWalls[number % 8], roof = kRoofs[number % 3];
    const double step = width / columns;

    /* The chimney is painted before the roof, which hides its foot. */
    box(scene, left + width * 0.68, ridge + 4, 14, width * 0.3, chimney, 0.3f);
    fill(scene, ridge, left + width / 2 - 12, left + width / 2 + 12, top, left - 6, left + width + 6, roof,
         0.4f);
    for (double y = ridge + 6; y < top; y += 7) { /* tiles */
        /* Half the roof's width at this height, from 12 at the ridge to width / 2 + 6 at the
           eaves, the same slanted edges as the fill above. */
        const double half = 12 + (width / 2 - 6) * (y - ridge) / (top - ridge);
        const Colour shade = {{roof.c[0] * 0.7f, roof.c[1] * 0.7f, roof.c[2] * 0.7f}};
        box(scene, left + width / 2 - half, y, 2 * half, 1.5, shade, 0);
    }
    box(scene, left, top, width, ground - top, wall, 0.25f);
    for (double y = top + 8; y < ground; y += 8) { /* boards */
        const Colour shade = {{wall.c[0] * 0.86f, wall.c[1] * 0.86f, wall.c[2] * 0.86f}};
        box(scene, left, y, width, 1, shade, 0);
    }
    box(scene, left - 6, top - 3, width + 12, 6, trim, 0);
    for (int i = 0; i < floors * columns; ++i) {
        /* i / columns is a whole number, the floor counted from the top. Adding half a step and
           taking off 10 centres a window 20 wide in its column. */
        const double x = left + (i % columns + 0.5) * step - 10, y = top + 16 + i / columns * storey;
        /* One door in the middle of the lowest floor: with 3 floors and 4 columns it is i = 10. */
        const int isDoor = i / columns == floors - 1 && i % columns == columns / 2;
        if (isDoor) {
            box(scene, x - 4, y - 3, 28, ground - y + 3, trim, 0);
            box(scene, x, y + 1, 20, ground - y - 1, door, 0.3f);
        } else {
            /* About one window in five is lit. The house's number goes into the dice, so houses
               differ from each other. */
            paintWindow(scene, x, y, 20, 30, dice(number, 100 + i) > 0.8f);
        }
    }
}

static void paintTree(Scene* scene, double x, double ground, double height) {
    const Colour trunk = {{84, 60, 44}}, needles = {{42, 88, 58}};
    box(scene, x - 4, ground - height * 0.2, 8, height * 0.2, trunk, 0.4f);
    /* From the lowest and widest tier to the top, so that each upper one overlaps the one below. */
    for (int i = 3; i >= 0; --i) {
        const double top = ground - height + i * height * 0.17, half = height * (0.1 + 0.05 * i);
        fill(scene, top, x, x, top + height * 0.32, x - half, x + half, needles, 0.8f);
    }
}

/* Lamps, with flags on a line between them. */
static void paintLamps(Scene* scene, double ground) {
    static const Colour kFlags[] = {{{214, 58, 48}}, {{250, 246, 238}}, {{44, 96, 170}}, {{246, 190, 50}}};
    const Colour iron = {{38, 42, 48}}, glass = {{255, 236, 180}};
    /* 360 pixels between lamps make exactly 20 around the circle, and the line closes at the seam. */
    const int distance = 18 * DEGREE, flags = 15;
    const double top = ground - 210;
    for (int left = 0; left < WIDTH; left += distance) {
        for (int i = 0; i < distance; ++i) {
            const double t = (double)i / distance;
            /* The line hangs in a parabola, lowest in the middle with 37.5 rows, and is drawn one
               column at a time. */
            box(scene, left + i, top + 24 + 150 * t * (1 - t), 1, 1.6, iron, 0);
        }
        for (int i = 1; i < flags; ++i) {
            const double t = (double)i / flags, x = left + t * distance, y = top + 25 + 150 * t * (1 - t);
            /* Both lower ends are at x, which makes the shape a triangle pointing down. Flags are
               24 pixels apart, and the places at the posts stay free. */
            fill(scene, y, x - 7, x + 7, y + 17, x, x, kFlags[i % 4], 0);
        }
        box(scene, left - 2, top, 4, 210, iron, 0);
        box(scene, left - 6, ground - 14, 12, 14, iron, 0);
        fill(scene, top - 24, left - 9, left + 9, top, left - 5, left + 5, glass, 0);
        fill(scene, top - 32, left - 2, left + 2, top - 24, left - 11, left + 11, iron, 0);
    }
}

/* Full-range luma and chroma, as JPEG files have them. */
static void toLumaAndChroma(Scene* scene) {
    for (int y = 0; y < HEIGHT; ++y) {
        for (int x = 0; x < WIDTH; ++x) {
            float* c = scene->pixels[y][x].c;
            /* The weights add up to 1, so grey keeps its value and gets no chroma. Chroma is
               centred on 0 here; look adds the 128. All three values are computed before any is
               stored, because they need the original colours. */
            const float luma = 0.299f * c[0] + 0.587f * c[1] + 0.114f * c[2];
            const float blue = 0.564f * (c[2] - luma), red = 0.713f * (c[0] - luma);
            c[0] = luma;
            c[1] = blue;
            c[2] = red;
        }
    }
}

/* Returns NULL if there is no memory; otherwise the caller owns the scene and gives it to
   Scene_free. The order is fixed: the landscape sets every pixel of the uninitialized memory,
   later layers cover earlier ones, and the conversion comes last because the brushes mix red,
   green and blue. */
Scene* Scene_paint(void) {
    Scene* scene = malloc(sizeof *scene);
    if (!scene) return NULL;
    const int ground = HORIZON + 5 * DEGREE;
    paintLandscape(scene);
    paintSquare(scene, ground);
    /* Every fourth plot has three trees instead of a house. The last plot starts before column
       7000, and whatever passes the seam is wrapped by dab. */
    for (int i = 0, x = 0; x < WIDTH - 200; ++i) {
        const int width = 120 + (int)(90 * dice(i, 0));
        if (i % 4 == 3) {
            for (int k = 0; k < 3; ++k) paintTree(scene, x + 40 + 60 * k, ground, 130 + 70 * dice(i, k));
        } else {
            paintHouse(scene, i, x, width, ground);
        }
        x += width + (i % 4 == 3 ? 30 : 4);
    }
    /* The lamps stand 40 rows lower than the houses, nearer to the camera, and so are painted
       after them. */
    paintLamps(scene, ground + 40);
    toLumaAndChroma(scene);
    return scene;
}

void Scene_free(Scene* scene) {
    free(scene);
}

/* -------------------------------------------------------------------------------------------- the camera */

/* Where the frame's point (x, y), counted from its middle, lies in the painting. */
static void findPoint(const View* view, double focal, double x, double y, double* column, double* row) {
    /* The point is rolled within the frame first, then tilted up or down by the pitch; the yaw
       just shifts the column. The middle of a frame with yaw 90 and pitch 10 lands in column 1800
       and row 700, so a positive pitch looks up. The column may lie outside the painting. */
    const double roll = view->roll / kRadian, pitch = view->pitch / kRadian;
    const double right = x * cos(roll) - y * sin(roll), down = x * sin(roll) + y * cos(roll);
    const double ahead = focal * cos(pitch) + down * sin(pitch);
    const double below = down * cos(pitch) - focal * sin(pitch);
    *column = (view->yaw + kRadian * atan2(right, ahead)) * DEGREE;
    *row = HORIZON + kRadian * atan2(below, hypot(right, ahead)) * DEGREE;
}

/* Linear between the painting's pixels. */
static uint8_t look(const Scene* scene, double column, double row, int channel, double exposure) {
    /* The row stops at HEIGHT - 2 so that the row below it exists. Past the upper or lower edge,
       the outermost row is repeated. */
    const int x = (int)floor(column), y = (int)clamp(row, 0, HEIGHT - 2);
    const double fx = column - x, fy = clamp(row - y, 0, 1);
    /* The remainder of a negative number is negative in C, so it is shifted and taken again: -1
       becomes 7199. */
    const int left = (x % WIDTH + WIDTH) % WIDTH, right = (left + 1) % WIDTH;
    const Colour *upper = scene->pixels[y], *lower = scene->pixels[y + 1];
    const double value = (1 - fy) * ((1 - fx) * upper[left].c[channel] + fx * upper[right].c[channel]) +
                         fy * ((1 - fx) * lower[left].c[channel] + fx * lower[right].c[channel]);
    /* The 0.5 rounds to the nearest value. Exposure scales chroma around zero, before the 128 is
       added, so grey stays grey. Bright places are cut off at 255. */
    return (uint8_t)clamp(value * exposure + (channel == 0 ? 0.5 : 128.5), 0, 255);
}

/* The frame needs a luma plane and one plane of interleaved chroma, both with rows of exactly
   width bytes. Width has to be even, since chroma is written in pairs. */
void Scene_photograph(const Scene* scene, const View* view, double aovx, const kavori_ImageData* frame) {
    enum { STEP = 16 }; /* points that close together lie on a line */
    const int width = frame->width, height = frame->height;
    /* The distance in pixels at which half the width fills half the angle: 1920 pixels and 60
       degrees give about 1663. */
    const double focal = width / 2.0 / tan(aovx / 2 / kRadian);
    uint8_t *luma = frame->planes[0], *chroma = frame->planes[1];
    for (int y = 0; y < height; ++y) {
        double column = 0, row = 0, nextColumn, nextRow;
        findPoint(view, focal, -width / 2.0, y - height / 2.0, &nextColumn, &nextRow);
        for (int x = 0; x < width; ++x) {
            /* Each stretch starts where the last one ended, so findPoint, with its costly angles,
               runs once for 16 pixels. The last stretch may end beyond the frame, which does no
               harm as only its inner points are used. */
            if (x % STEP == 0) {
                column = nextColumn;
                row = nextRow;
                findPoint(view, focal, x + STEP - width / 2.0, y - height / 2.0, &nextColumn, &nextRow);
            }
            const double t = (double)(x % STEP) / STEP;
            const double c = column + t * (nextColumn - column), r = row + t * (nextRow - row);
            luma[y * width + x] = look(scene, c, r, 0, view->exposure);
            /* One pair of chroma values serves a block of 2 x 2 pixels and is taken at its upper
               left one. As x is even here, blue goes to x and red to x + 1. */
            if (x % 2 || y % 2) continue;
            chroma[y / 2 * width + x] = look(scene, c, r, 1, view->exposure);
            chroma[y / 2 * width + x + 1] = look(scene, c, r, 2, view->exposure);
        }
    }
}
