/* Opens up the shadows of a photograph.

       tone_map <in.jpg> <out.jpg> [gamma level] [contrast level]

   The levels run from 0 to 10: the first is the strength of the effect, the second how much of the picture
   may end up black or white. */
#define _POSIX_C_SOURCE 200112L /* setenv */
#include <string.h>

#include "codec.h"
#include "kavori/wdr2.h"

#define FORMAT "YUV420_SEMIPLANAR"

enum { ORIENTATION_TAG = 274 };

typedef struct Photo {
    kavori_ImageData image;
    uint16_t orientation;
} Photo;

/* Opens a JPEG file and reads its header; closeCodec ends it. */
static void* openFile(kavori_JpegRovel* codec, const char* path, int32_t width, int32_t height) {
    void* buffer = openCodec(codec, FORMAT, width, height, KAVORI_JPEG_DECODE_WITH_EXIF, NULL);
    CHECK(kavori_JpegRovel_setInputFile(codec, path, (int32_t)strlen(path)));
    if (kavori_JpegRovel_start(codec) == 0) return buffer;
    fprintf(stderr, "%s: cannot be opened as a JPEG file.\n", path);
    exit(1);
}

/* Tone mapping takes even sizes: an odd last column or row is left out. */
static Photo load(const char* path) {
    kavori_JpegRovel codec;
    Photo photo = {.orientation = 1};
    int32_t width, height, count;
    void *buffer = openFile(&codec, path, 16, 16), *orientation;
    CHECK(kavori_JpegRovel_getImageSize(&codec, &width, &height));
    if (kavori_JpegRovel_getExifTagUint16(&codec, KAVORI_JPEG_IFD_0, ORIENTATION_TAG, &orientation, &count) ==
        0)
        photo.orientation = *(const uint16_t*)orientation;
    closeCodec(&codec, buffer);

    width &= ~1;
    height &= ~1;
    if (kavori_Wdr2_getBufferSize(width, height, FORMAT) == 0xFFFFFFFF) {
        fprintf(stderr, "%s: %dx%d pixels are too few or too many.\n", path, width, height);
        exit(1);
    }
    const size_t lumaBytes = (size_t)width * height;
    unsigned char* pixels = malloc(lumaBytes + lumaBytes / 2);
    photo.image = (kavori_ImageData){width, height, {pixels, pixels ? pixels + lumaBytes : NULL}};

    buffer = openFile(&codec, path, width, height);
    CHECK(kavori_JpegRovel_setOutputImage(&codec, &photo.image));
    CHECK(kavori_JpegRovel_process(&codec));
    closeCodec(&codec, buffer);
    return photo;
}

static void toneMap(const kavori_ImageData* image, int32_t gammaLevel, int32_t contrastLevel) {
    kavori_Wdr2 wdr;
    const int32_t size = (int32_t)kavori_Wdr2_getBufferSize(image->width, image->height, FORMAT);
    void* buffer = malloc(size);
    CHECK(kavori_Wdr2_initializeWithParameter(&wdr, buffer, size, image->width, image->height, FORMAT,
                                              gammaLevel));
    CHECK(kavori_Wdr2_setShadowContrastLevel(&wdr, contrastLevel));
    CHECK(kavori_Wdr2_setHighlightContrastLevel(&wdr, contrastLevel));
    CHECK(kavori_Wdr2_startPicture(&wdr));
    CHECK(kavori_Wdr2_exec(&wdr, image, NULL, image));
    CHECK(kavori_Wdr2_finalize(&wdr));
    free(buffer);
}

static void save(const char* path, const Photo* photo) {
    kavori_JpegRovel codec;
    const kavori_ImageData* image = &photo->image;
    void* buffer = openCodec(&codec, FORMAT, image->width, image->height, KAVORI_JPEG_ENCODE_WITH_EXIF, NULL);
    const kavori_JpegRovel_EncodeParam param = {
        .mcuWidth = 16, .mcuHeight = 16, .components = 3, .quality = 230};
    CHECK(kavori_JpegRovel_setEncodeParam(&codec, &param));
    CHECK(kavori_JpegRovel_setExifTagUint16(&codec, KAVORI_JPEG_IFD_0, ORIENTATION_TAG, &photo->orientation,
                                            1));
    CHECK(kavori_JpegRovel_setInputImage(&codec, image));
    CHECK(kavori_JpegRovel_setOutputFile(&codec, path, (int32_t)strlen(path)));
    if (kavori_JpegRovel_start(&codec) != 0 || kavori_JpegRovel_process(&codec) != 0) {
        fprintf(stderr, "%s: cannot be written.\n", path);
        exit(1);
    }
    closeCodec(&codec, buffer);
}

/* -1 for a text that is no level. */
static int32_t levelOf(const char* text) {
    char* end;
    const long level = strtol(text, &end, 10);
    return end != text && *end == 0 && level >= 0 && level <= 10 ? (int32_t)level : -1;
}

int main(int argc, char** argv) {
    const int32_t gammaLevel = argc > 3 ? levelOf(argv[3]) : 5;
    const int32_t contrastLevel = argc > 4 ? levelOf(argv[4]) : 1;
    if (argc < 3 || argc > 5 || gammaLevel < 0 || contrastLevel < 0) {
        fprintf(stderr,
                "usage: tone_map <in.jpg> <out.jpg> [gamma level 0-10 (5)] [contrast level 0-10 (1)]\n");
        return 2;
    }
    /* Without a screen, Mesa has to be told to do without one. */
    if (!getenv("DISPLAY") && !getenv("WAYLAND_DISPLAY")) setenv("EGL_PLATFORM", "surfaceless", 0);

    const Photo photo = load(argv[1]);
    toneMap(&photo.image, gammaLevel, contrastLevel);
    save(argv[2], &photo);
    printf("%s: %dx%d pixels, at gamma level %d and contrast level %d\n", argv[2], photo.image.width,
           photo.image.height, gammaLevel, contrastLevel);
    free(photo.image.planes[0]);
    return 0;
}
