/* A tour of the JPEG codec: makes a picture, saves it with EXIF data and a thumbnail, opens it again at a
   quarter of its size, and tells what it wrote where.

       jpeg_tour [directory] */
#include <math.h>
#include <string.h>

#include "codec.h"

enum { WIDTH = 1600, HEIGHT = 1200 };

/* Hills under an evening sky. */
static unsigned char* paint(void) {
    /* Three bytes for each pixel and no padding between the rows, 5,760,000 in all. */
    unsigned char* pixels = malloc((size_t)WIDTH * HEIGHT * 3);
    for (int y = 0; y < HEIGHT; ++y) {
        for (int x = 0; x < WIDTH; ++x) {
            unsigned char* pixel = pixels + ((size_t)y * WIDTH + x) * 3;
            const double sky = (double)y / HEIGHT;
            /* From (60, 70, 140) at the top to nearly (250, 160, 100) at the bottom. */
            double colour[3] = {60 + 190 * sky, 70 + 90 * sky, 140 - 40 * sky};
            /* The hills go from back to front, and each later one overwrites the colour where it
               covers the pixel. Their ridges swing by 60 rows around rows 600, 744, 888 and 1032.
               The nearest is the darkest, (25, 54, 34), so no colour leaves the range of a byte. */
            for (int hill = 0; hill < 4; ++hill) {
                const double ridge =
                    HEIGHT * (0.5 + 0.12 * hill) + 60 * sin(x / (90.0 + 40 * hill) + 2 * hill);
                if (y < ridge) continue;
                colour[0] = 70 - 15 * hill;
                colour[1] = 90 - 12 * hill;
                colour[2] = 100 - 22 * hill;
            }
            for (int i = 0; i < 3; ++i) pixel[i] = (unsigned char)colour[i];
        }
    }
    return pixels;
}

/* The order matters: format and function, then parameters, tags and images, then start, and
   process for the actual work. A failing call ends the program through CHECK, so there is no path
   that cleans up after an error. */
static void save(const char* path, unsigned char* pixels) {
    kavori_JpegRovel codec;
    void* buffer = openCodec(&codec, "RGB888", WIDTH, HEIGHT, KAVORI_JPEG_ENCODE_WITH_EXIF, NULL);

    const kavori_JpegRovel_EncodeParam param = {
        .mcuWidth = 16, .mcuHeight = 16, .components = 3, .quality = 217};
    CHECK(kavori_JpegRovel_setEncodeParam(&codec, &param));

    const uint16_t upright = 1;
    const char date[] = "2015:07:30 19:45:00";
    /* One fraction, 1/125, takes two integers, which is why the count passed below is 1. */
    const uint32_t exposure[2] = {1, 125};
    CHECK(kavori_JpegRovel_setExifTagUint16(&codec, KAVORI_JPEG_IFD_0, 274, &upright, 1));
    /* sizeof counts the closing null as well: 19 characters make 20 bytes. */
    CHECK(kavori_JpegRovel_setExifTagAscii(&codec, KAVORI_JPEG_IFD_EXIF, 36867, date, sizeof date));
    CHECK(kavori_JpegRovel_setExifTagUrational(&codec, KAVORI_JPEG_IFD_EXIF, 33434, exposure, 1));
    CHECK(kavori_JpegRovel_setExifThumbnail(&codec, 320, 240));

    /* RGB888 keeps its three channels together, so one plane is enough and the other pointers stay
       null. */
    const kavori_ImageData picture = {WIDTH, HEIGHT, {pixels}};
    CHECK(kavori_JpegRovel_setInputImage(&codec, &picture));
    CHECK(kavori_JpegRovel_setOutputFile(&codec, path, (int32_t)strlen(path)));
    CHECK(kavori_JpegRovel_start(&codec));
    CHECK(kavori_JpegRovel_process(&codec));

    int32_t bytes;
    /* Asked before closeCodec, which stops the codec and frees its buffer. */
    CHECK(kavori_JpegRovel_getOutputSize(&codec, &bytes));
    printf("%s: %dx%d pixels in %d bytes, with EXIF data and a thumbnail\n", path, WIDTH, HEIGHT, bytes);
    closeCodec(&codec, buffer);
}

/* Decoding takes two steps: start makes the size known, and only then can the output image be
   chosen and process be called. */
static void openSmall(const char* path, const char* copy) {
    kavori_JpegRovel codec;
    void* buffer = openCodec(&codec, "RGB888", WIDTH, HEIGHT, KAVORI_JPEG_DECODE_WITH_EXIF, NULL);

    const kavori_JpegRovel_DecodeParam param = {.fitMode = 1};
    CHECK(kavori_JpegRovel_setDecodeParam(&codec, &param));
    CHECK(kavori_JpegRovel_setInputFile(&codec, path, (int32_t)strlen(path)));
    CHECK(kavori_JpegRovel_start(&codec)); /* reads the header: size and EXIF data are known now */

    int32_t width, height, count;
    void* date;
    CHECK(kavori_JpegRovel_getImageSize(&codec, &width, &height));
    CHECK(kavori_JpegRovel_getExifTagAscii(&codec, KAVORI_JPEG_IFD_EXIF, 36867, &date, &count));
    /* Printed while the codec and its buffer still exist, because the library supplied the
       pointer. */
    printf("%s: taken on %s\n", path, (const char*)date);

    /* 1600 x 1200 becomes 400 x 300. The size of the output image is what asks the codec for a
       smaller picture. */
    width /= 4;
    height /= 4;
    unsigned char* pixels = malloc((size_t)width * height * 3);
    const kavori_ImageData picture = {width, height, {pixels}};
    CHECK(kavori_JpegRovel_setOutputImage(&codec, &picture));
    CHECK(kavori_JpegRovel_process(&codec));
    /* The pixels are in memory of their own, so they outlive the codec and can be written
       afterwards. */
    closeCodec(&codec, buffer);

    FILE* file = fopen(copy, "wb");
    if (!file) {
        perror(copy);
        exit(1);
    }
    const size_t pixelCount = (size_t)width * height;
    /* A binary PPM is this header followed by rows of three bytes per pixel, just as the codec
       delivers them. */
    fprintf(file, "P6 %d %d 255\n", width, height);
    const int isWritten = fwrite(pixels, 3, pixelCount, file) == pixelCount;
    /* fclose comes first in the condition so that the file is closed even after a failed write. It
       can also report an error itself, when the last buffered bytes do not fit on the disk. */
    if (fclose(file) != 0 || !isWritten) {
        perror(copy);
        exit(1);
    }
    free(pixels);
    printf("%s: the same at a quarter of the size, %dx%d pixels\n", copy, width, height);
}

int main(int argc, char** argv) {
    const char* directory = argc > 1 ? argv[1] : ".";
    char jpeg[300], small[300];
    snprintf(jpeg, sizeof jpeg, "%s/jpeg_tour.jpg", directory);
    snprintf(small, sizeof small, "%s/jpeg_tour_small.ppm", directory);

    unsigned char* pixels = paint();
    /* The painted pixels are freed before the file is opened, so the small picture comes from the
       JPEG alone. */
    save(jpeg, pixels);
    free(pixels);
    openSmall(jpeg, small);
    return 0;
}
