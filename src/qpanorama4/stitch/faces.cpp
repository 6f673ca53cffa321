/*
 * Moves pictures between the stitcher's faces and flat views in small tiles, within which a linear
 * mapping can stand in for perspective. drawFaces fills a view: drawTile takes a single face if
 * that holds the whole tile, else drawFacePixels gathers the pixels from several. blendIntoFaces
 * goes the other way and has blendTile mix a frame into each face. Every tile is a work item of
 * its own, which works because tileAt gives no two of them a pixel in common.
 */
#include "qpanorama4/stitch/faces.h"

#include <algorithm>
#include <cmath>

#include "concurrent/pel_kernel.h"
#include "core/numbers.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/stitch/stitcher.h"

namespace KAV_ENGINE {

namespace {

struct Tile {
    int32_t left, top, right, bottom;

    bool isEmpty() const { return left >= right || top >= bottom; }
    Quad corners() const { return Quad::rectangle(left, top, right - left, bottom - top); }
};

// The corners of a tile in another image, indexed by Corner.
struct Projection {
    double x[4], y[4];

    Projection(const Tile& tile, const Mvec8Real& mapping) {
        // The corners lie on the exclusive edges, so neighbouring tiles project their common
        // corners to the same place and leave no gap.
        const int32_t columns[] = {tile.left, tile.right, tile.left, tile.right};
        const int32_t rows[] = {tile.top, tile.top, tile.bottom, tile.bottom};
        for (int32_t i = 0; i < 4; ++i) {
            Mvec8Real_trans2DReal(&mapping, &x[i], &y[i], columns[i], rows[i]);
        }
    }
    int32_t cornersWithin(int32_t right, int32_t bottom) const {
        int32_t count = 0;
        for (int32_t i = 0; i < 4; ++i) count += x[i] > 0 && x[i] <= right && y[i] > 0 && y[i] <= bottom;
        return count;
    }
    Quad toQuad() const {
        Quad quad;
        for (int32_t i = 0; i < 4; ++i) {
            quad.x[i] = toInt32(x[i] * 4096.0);
            quad.y[i] = toInt32(y[i] * 4096.0);
        }
        return quad;
    }
};

// Whether the camera of the mapping's target looks towards the tile's centre.
bool isInFront(const Tile& tile, const FaceMapping& mapping) {
    const double* m = mapping.matrix.m;
    // The matrix's third row gives the depth at the tile's centre. Behind the camera it is
    // negative, and dividing by it would still yield a position, only a mirrored one.
    return mapping.isVisible &&
           (tile.top + tile.bottom) * 0.5 * m[7] + (tile.left + tile.right) * 0.5 * m[6] + m[8] >= 0.0;
}

void clearTile(Image* view, const Tile& tile) {
    const int32_t width = tile.right - tile.left;
    for (int32_t y = tile.top; y < tile.bottom; ++y) {
        std::fill_n(rowOf(view, y) + tile.left, width, uint8_t{0});
        // The chroma plane has half the rows but holds pairs, so it takes as many bytes across as
        // the luma. This relies on tiles that begin on even columns and rows.
        if (y % 2 == 0) std::fill_n(rowOf(view, y / 2, 1) + tile.left, width, uint8_t{128});
    }
}

// Fills the tile's empty pixels from a face that holds only a part of it.
void drawFacePixels(Image* view, const Image* face, const Tile& tile, const Mvec8Real& toFace) {
    const double* m = toFace.m;
    for (int32_t y = tile.top; y < tile.bottom; ++y) {
        // Numerators and depth grow by a constant from column to column, so the loop only adds,
        // and divides just for pixels that hit the face.
        double px = m[0] * tile.left + m[1] * y + m[2];
        double py = m[3] * tile.left + m[4] * y + m[5];
        double depth = m[6] * tile.left + m[7] * y + m[8];
        uint8_t* luma = rowOf(view, y);
        for (int32_t x = tile.left; x < tile.right; ++x, px += m[0], py += m[3], depth += m[6]) {
            // What an earlier face has filled is kept, so the order of the faces decides where
            // they overlap.
            if (luma[x] != 0) continue;
            const double u = px + depth * 0.5, v = py + depth * 0.5;
            // Tested before the division: a depth of 0 or less, or one that is not a number,
            // cannot meet both bounds and is left out here.
            if (!(u >= 0 && v >= 0 && u < depth * face->width && v < depth * face->height)) continue;
            const int32_t column = std::min(toInt32(u / depth), face->width - 1);
            const int32_t row = std::min(toInt32(v / depth), face->height - 1);
            luma[x] = rowOf(face, row)[column];
            // An empty face pixel leaves the view's pixel open for the next face. Chroma is copied
            // once for each two by two pixels, from the start of its pair.
            if (luma[x] == 0 || x % 2 != 0 || y % 2 != 0) continue;
            std::copy_n(rowOf(face, row / 2, 1) + (column & ~1), 2, rowOf(view, y / 2, 1) + x);
        }
    }
}

void drawTile(const QPanorama4Image* image, Image* view, const Tile& tile, const FaceMapping* toFaces) {
    if (tile.isEmpty()) return;
    clearTile(view, tile);
    // The first face that holds all four corners, with two pixels to spare at its right and
    // bottom, draws the tile in one go.
    for (int32_t i = 0; i < image->faceCount; ++i) {
        const Image* face = &image->faces[i];
        if (!isInFront(tile, toFaces[i])) continue;
        const Projection projection(tile, toFaces[i].matrix);
        if (projection.cornersWithin(face->width - 2, face->height - 2) < 4) continue;
        const Quad to = tile.corners(), from = projection.toQuad();
        QPanorama4ImageFunc_drawPartial(view, to.x, to.y, face, from.x, from.y);
        return;
    }
    // No face holds the whole tile, so each one in front adds the pixels it has.
    for (int32_t i = 0; i < image->faceCount; ++i) {
        if (isInFront(tile, toFaces[i])) drawFacePixels(view, &image->faces[i], tile, toFaces[i].matrix);
    }
}

// Positions are linear within a tile, which perspective is not: over 64 pixels of a tilted face it would be
// off by more than two.
constexpr int32_t kTileSide = 16;

// Where the tiles of a view begin, on whole groups of eight. The last ones may be empty.
struct ViewTiles {
    int32_t size;
    int32_t count = (size + kTileSide - 1) / kTileSide;

    int32_t edge(int32_t index) const {
        // A single tile covers the whole size; the division below would be by zero for it.
        if (count < 2) return index * size;
        // A size of 100 gives seven tiles that begin at 0, 16, 40, 64, 80, 100 and 100, the last
        // two of them empty. The edges are spread over the size rounded up to 32, and min cuts
        // them back.
        return std::min((index * alignUp(size, 32) / (count - 1)) & ~7, size);
    }
};

struct FaceTiles {
    int32_t size;
    int32_t count = (size + kTileSide - 1) / kTileSide;

    // The last edge is the full side only for a multiple of eight: 64 gives 0, 16, 32, 48 and 64,
    // but 100 would end at 96.
    int32_t edge(int32_t index) const { return (index * size / count) & ~7; }
};

template <class Tiles>
Tile tileAt(const Tiles& columns, const Tiles& rows, int32_t index) {
    const int32_t column = index % columns.count, row = index / columns.count;
    return {columns.edge(column), rows.edge(row), columns.edge(column + 1), rows.edge(row + 1)};
}

// The mean of a channel around a position, with repeated edges.
double sampleAt(const Image* map, double x, double y, int32_t channel) {
    const double left = std::floor(x), top = std::floor(y);
    const auto at = [&](double column, double row) -> double {
        const int32_t i = std::clamp(toInt32(column), 0, map->width - 1);
        return rowOf(map, std::clamp(toInt32(row), 0, map->height - 1))[2 * i + channel];
    };
    const double right = x - left, bottom = y - top;
    return (at(left, top) * (1.0 - right) + at(left + 1, top) * right) * (1.0 - bottom) +
           (at(left, top + 1) * (1.0 - right) + at(left + 1, top + 1) * right) * bottom;
}

void deform(Projection* projection, const Image* map, const Image* frame, double scale) {
    for (int32_t i = 0; i < 4; ++i) {
        // Both channels are sampled at the corner's place before it moves. With a scale of 1 /
        // (480 * 32) and a frame 960 high, a value of 160 moves the corner down by 2 pixels.
        const double x = projection->x[i] * map->width / frame->width;
        const double y = projection->y[i] * map->height / frame->height;
        projection->x[i] += (sampleAt(map, x, y, 0) - 128.0) * scale * frame->width;
        projection->y[i] += (sampleAt(map, x, y, 1) - 128.0) * scale * frame->height;
    }
}

int32_t ratioQ15(int32_t size, int32_t frameSize) {
    // Widened first, as a size of 65536 would overflow in the shift. Equal sizes give 32768, a map
    // of half the size 16384.
    return static_cast<int32_t>((int64_t{size} << 15) / frameSize);
}

Status blendTile(Image* face, const Tile& tile, const FaceBlend& blend, const FaceMapping& toFrame,
                 double deformScale) {
    const Image* frame = blend.frame;
    if (tile.isEmpty() || !isInFront(tile, toFrame)) return kOk;
    const Projection projection(tile, toFrame.matrix);
    Projection reached = projection;
    if (blend.deformMap) deform(&reached, blend.deformMap, frame, deformScale);
    if (reached.cornersWithin(frame->width - 1, frame->height - 1) == 0) return kOk;

    const Quad to = tile.corners(), from = projection.toQuad();
    const Image *weights = blend.blendMap, *colors = blend.colorMap;
    const int32_t sx = ratioQ15(weights->width, frame->width), sy = ratioQ15(weights->height, frame->height);
    if (!colors) {
        return QPanorama4ImageFunc_blendPartial(face, to.x, to.y, frame, from.x, from.y, weights, sx, sy);
    }
    return QPanorama4ImageFunc_blendPartial_wCC(face, to.x, to.y, frame, from.x, from.y, weights, sx, sy,
                                                colors, ratioQ15(colors->width, frame->width),
                                                ratioQ15(colors->height, frame->height));
}

}  // namespace

Status drawFaces(const QPanorama4Image* image, Image* view, const FaceMapping* toFaces) {
    const ViewTiles columns = {view->width}, rows = {view->height};
    return forItems(image->pel, columns.count * rows.count, [&](int32_t index) {
        drawTile(image, view, tileAt(columns, rows, index), toFaces);
        return kOk;
    });
}

Status blendIntoFaces(QPanorama4Image* image, const FaceBlend& blend, const FaceMapping* toFrame) {
    // All faces are taken to be square and as large as the first.
    const FaceTiles tiles = {image->faces[0].width};
    const int32_t tilesOfFace = tiles.count * tiles.count;
    return forItems(image->pel, image->faceCount * tilesOfFace, [&](int32_t index) {
        // With 16 tiles to a face, item 37 is tile 5 of face 2, which lies in column 1 and row 1.
        const int32_t i = index / tilesOfFace;
        const Tile tile = tileAt(tiles, tiles, index % tilesOfFace);
        return blendTile(&image->faces[i], tile, blend, toFrame[i], image->deformScale);
    });
}

}  // namespace KAV_ENGINE
