/* Makes a panorama: the frames of a turning camera go in, panorama.jpg comes out.

       sweep                                     a camera turns in a painted town
       sweep <angle of view> <frame>.jpg...      the frames of your own pan, in order

   The angle of view is what the camera sees along the longer side of a frame, in degrees. */
#include <math.h>
#include <string.h>
#include <time.h>

#include "codec.h"
#include "kavori/zelvan3.h"
#include "scene.h"

#define FORMAT "YUV420_SEMIPLANAR"

/* EXIF tags */
enum {
    kOrientation = 274,
    kXResolution = 282,
    kYResolution = 283,
    kResolutionUnit = 296,
    kYCbCrPositioning = 531,
    kExifVersion = 36864,
    kDateTimeOriginal = 36867,
    kComponentsConfiguration = 37121,
    kFlashpixVersion = 40960,
    kColorSpace = 40961,
    kPixelXDimension = 40962,
    kPixelYDimension = 40963
};

/* Where the frames come from, and what is known about them. */
typedef struct Pan {
    const Scene* scene; /* NULL for photos */
    char** photos;
    int count;
    int32_t width, height;
    int32_t rotation; /* degrees from the frames to the upright picture */
    double aov;       /* along the longer side */
    double room;      /* degrees that the canvas has to hold: a full turn shows its first frame twice */
    struct tm firstDate, lastDate; /* the present for photos that do not tell theirs */
    int isDated;                   /* the first date is the true one */
} Pan;

static double seconds(void) {
    struct timespec now;
    timespec_get(&now, TIME_UTC);
    return now.tv_sec + now.tv_nsec * 1e-9;
}

static struct tm present(void) {
    const time_t now = time(NULL);
    return *localtime(&now);
}

static kavori_ImageData newImage(int32_t width, int32_t height) {
    const size_t pixels = (size_t)width * height;
    unsigned char* luma = malloc(pixels * 3 / 2);
    if (!luma) {
        fprintf(stderr, "No memory for a picture of %dx%d pixels.\n", width, height);
        exit(1);
    }
    return (kavori_ImageData){width, height, {luma, luma + pixels}};
}

/* ------------------------------------------------------------------------------------------- the frames */

static Pan panTheScene(void) {
    Pan pan = {.scene = Scene_paint(), .count = 73, .width = 1280, .height = 720, .aov = 60, .room = 240};
    if (!pan.scene) {
        fprintf(stderr, "No memory for the town.\n");
        exit(1);
    }
    pan.firstDate = pan.lastDate = present();
    pan.isDated = 1;
    return pan;
}

/* A hand turns the camera: 2.5 degrees from frame to frame, more or less, and never quite level. */
static void photographScene(const Scene* scene, int index, double aov, const kavori_ImageData* frame) {
    const View view = {.yaw = 30 + 2.5 * index + 0.4 * sin(index * 0.9),
                       .pitch = 0.5 * sin(index * 0.23),
                       .roll = 0.4 * sin(index * 0.31),
                       .exposure = 1};
    Scene_photograph(scene, &view, aov, frame);
}

/* Opens a JPEG file and reads its header; closeCodec ends it. */
static void* openPhoto(kavori_JpegRovel* codec, const char* path, int32_t width, int32_t height) {
    void* buffer = openCodec(codec, FORMAT, width, height, KAVORI_JPEG_DECODE_WITH_EXIF, NULL);
    CHECK(kavori_JpegRovel_setInputFile(codec, path, (int32_t)strlen(path)));
    if (kavori_JpegRovel_start(codec) != 0) {
        fprintf(stderr, "%s: cannot be opened as a JPEG file.\n", path);
        exit(1);
    }
    return buffer;
}

/* A camera whose clock was never set writes blanks or zeros. *date is written only if there is one. */
static int parseDate(const char* text, struct tm* date) {
    unsigned int year, month, day, hour, minute, second;
    if (sscanf(text, "%4u:%2u:%2u %2u:%2u:%2u", &year, &month, &day, &hour, &minute, &second) != 6) return 0;
    if (year < 1900 || year > 9999 || month < 1 || month > 12 || day < 1 || day > 31 || hour > 23 ||
        minute > 59 || second > 59)
        return 0;
    *date = (struct tm){.tm_year = year - 1900,
                        .tm_mon = month - 1,
                        .tm_mday = day,
                        .tm_hour = hour,
                        .tm_min = minute,
                        .tm_sec = second};
    return 1;
}

static int readDate(const char* path, struct tm* date) {
    kavori_JpegRovel codec;
    void *buffer = openPhoto(&codec, path, 16, 16), *text;
    int32_t count;
    const int isDated = kavori_JpegRovel_getExifTagAscii(&codec, KAVORI_JPEG_IFD_EXIF, kDateTimeOriginal,
                                                         &text, &count) == 0 &&
                        parseDate(text, date);
    closeCodec(&codec, buffer);
    return isDated;
}

static Pan panOfPhotos(double aov, char** photos, int count) {
    Pan pan = {.photos = photos, .count = count, .aov = aov, .room = 360 + 1.4 * aov};
    kavori_JpegRovel codec;
    void *buffer = openPhoto(&codec, photos[0], 16, 16), *orientation;
    int32_t values;
    CHECK(kavori_JpegRovel_getImageSize(&codec, &pan.width, &pan.height));
    pan.width &= ~1;
    pan.height &= ~1;
    if (kavori_JpegRovel_getExifTagUint16(&codec, KAVORI_JPEG_IFD_0, kOrientation, &orientation, &values) ==
        0) {
        static const int32_t kRotations[9] = {[3] = 180, [6] = 90, [8] = 270};
        const uint16_t code = *(const uint16_t*)orientation;
        pan.rotation = code < 9 ? kRotations[code] : 0;
    }
    closeCodec(&codec, buffer);
    pan.firstDate = present();
    pan.isDated = readDate(photos[0], &pan.firstDate);
    pan.lastDate = pan.firstDate;
    readDate(photos[count - 1], &pan.lastDate);
    return pan;
}

static void decodePhoto(const char* path, const kavori_ImageData* frame) {
    kavori_JpegRovel codec;
    void* buffer = openPhoto(&codec, path, frame->width, frame->height);
    int32_t width, height;
    CHECK(kavori_JpegRovel_getImageSize(&codec, &width, &height));
    if ((width & ~1) != frame->width || (height & ~1) != frame->height) {
        fprintf(stderr, "%s: %dx%d pixels, but the first frame has %dx%d. All must have the same size.\n",
                path, width, height, frame->width, frame->height);
        exit(1);
    }
    CHECK(kavori_JpegRovel_setOutputImage(&codec, frame));
    const int32_t status = kavori_JpegRovel_process(&codec);
    if (status != 0) {
        fprintf(stderr, "%s: decoding gives 0x%08X.\n", path, (unsigned int)status);
        exit(1);
    }
    closeCodec(&codec, buffer);
}

static void takeFrame(const Pan* pan, int index, const kavori_ImageData* frame) {
    if (pan->scene)
        photographScene(pan->scene, index, pan->aov, frame);
    else
        decodePhoto(pan->photos[index], frame);
}

/* ----------------------------------------------------------------------------------------- the panorama */

/* The engine works inside one buffer. */
static void* openPanorama(kavori_Zelvan3* panorama, const Pan* pan, int32_t direction) {
    const double radian = 57.29577951308232, longer = fmax(pan->width, pan->height);
    const double focal = longer / 2 / tan(pan->aov / 2 / radian);
    const kavori_Zelvan3_InitParam param = {.inputFormat = FORMAT,
                                            .outputFormat = FORMAT,
                                            .previewFormat = "RGBA8888",
                                            .direction = direction,
                                            .inputWidth = pan->width,
                                            .inputHeight = pan->height,
                                            .aovx = 2 * atan(pan->width / 2.0 / focal) * radian,
                                            .aovy = 2 * atan(pan->height / 2.0 / focal) * radian,
                                            .outputRotation = pan->rotation,
                                            .goalAngle = pan->room};
    const int32_t size = kavori_Zelvan3_getBufferSize(&param);
    void* buffer = size > 0 ? malloc(size) : NULL;
    if (!buffer) {
        fprintf(stderr, "Frames of %dx%d pixels are too large for a panorama.\n", pan->width, pan->height);
        exit(1);
    }
    CHECK(kavori_Zelvan3_initialize(panorama, buffer, size, &param));
    CHECK(kavori_Zelvan3_setMotionDetectionMode(panorama, 1)); /* more work, for a level horizon */
    CHECK(kavori_Zelvan3_start(panorama));
    return buffer;
}

/* The canvas is laid out for one direction, so the first frames are looked at beforehand. */
static int32_t findDirection(const Pan* pan, const kavori_ImageData* frame) {
    kavori_Zelvan3 panorama;
    void* buffer = openPanorama(&panorama, pan, KAVORI_SWEEP_ANY);
    int32_t direction = KAVORI_SWEEP_ANY, stop = 0, outcome;
    for (int i = 0; i < pan->count && direction < KAVORI_SWEEP_UP; ++i) {
        takeFrame(pan, i, frame);
        CHECK(kavori_Zelvan3_attach(&panorama, frame, &stop));
        CHECK(kavori_Zelvan3_getCurrentDirection(&panorama, &direction));
    }
    CHECK(kavori_Zelvan3_end(&panorama, KAVORI_END_ABANDON, &outcome));
    CHECK(kavori_Zelvan3_finalize(&panorama));
    free(buffer);
    if (direction < KAVORI_SWEEP_UP) {
        fprintf(stderr, "The frames do not show a camera that turns to one side, up or down.\n");
        exit(1);
    }
    return direction;
}

static void addFrames(kavori_Zelvan3* panorama, const Pan* pan, const kavori_ImageData* frame) {
    double total = 0, longest = 0;
    int32_t stop; /* stays 0: the direction is known */
    for (int i = 0; i < pan->count; ++i) {
        takeFrame(pan, i, frame);
        const double start = seconds();
        CHECK(kavori_Zelvan3_attach(panorama, frame, &stop));
        const double time = seconds() - start;
        total += time;
        longest = fmax(longest, time);
        if ((i + 1) % 10 == 0) printf("  %d frames\n", i + 1);
    }
    printf("%d frames of %dx%d pixels, %.1f ms for each, %.1f ms at most\n", pan->count, pan->width,
           pan->height, 1000 * total / pan->count, 1000 * longest);
}

/* Hands the codec the segment that tells viewers to show the picture as a panorama. */
static int32_t supplyGalleryData(void* segment, void* buffer, int32_t* size, int32_t index) {
    const unsigned char* bytes = segment;
    (void)index;
    *size = 2 + 256 * bytes[2] + bytes[3];
    memcpy(buffer, bytes, *size);
    return 0;
}

/* The codec writes only the tags that it is given. All but the orientation and the date are required. */
static void describePicture(kavori_JpegRovel* codec, const Pan* pan, uint32_t width, uint32_t height) {
    const int32_t picture = KAVORI_JPEG_IFD_0, exif = KAVORI_JPEG_IFD_EXIF;
    const uint16_t upright = 1, inches = 2, centred = 1, srgb = 1;
    const uint32_t dotsPerInch[2] = {72, 1};
    const uint8_t yCbCr[4] = {1, 2, 3, 0};
    char date[20];
    strftime(date, sizeof date, "%Y:%m:%d %H:%M:%S", &pan->firstDate);
    CHECK(kavori_JpegRovel_setExifTagUint16(codec, picture, kOrientation, &upright, 1));
    CHECK(kavori_JpegRovel_setExifTagUrational(codec, picture, kXResolution, dotsPerInch, 1));
    CHECK(kavori_JpegRovel_setExifTagUrational(codec, picture, kYResolution, dotsPerInch, 1));
    CHECK(kavori_JpegRovel_setExifTagUint16(codec, picture, kResolutionUnit, &inches, 1));
    CHECK(kavori_JpegRovel_setExifTagUint16(codec, picture, kYCbCrPositioning, &centred, 1));
    CHECK(kavori_JpegRovel_setExifTagUndefined(codec, exif, kExifVersion, "0220", 4));
    if (pan->isDated)
        CHECK(kavori_JpegRovel_setExifTagAscii(codec, exif, kDateTimeOriginal, date, sizeof date));
    CHECK(kavori_JpegRovel_setExifTagUndefined(codec, exif, kComponentsConfiguration, yCbCr, 4));
    CHECK(kavori_JpegRovel_setExifTagUndefined(codec, exif, kFlashpixVersion, "0100", 4));
    CHECK(kavori_JpegRovel_setExifTagUint16(codec, exif, kColorSpace, &srgb, 1));
    CHECK(kavori_JpegRovel_setExifTagUint32(codec, exif, kPixelXDimension, &width, 1));
    CHECK(kavori_JpegRovel_setExifTagUint32(codec, exif, kPixelYDimension, &height, 1));
}

/* Saves a part of the canvas. */
static void save(const char* path, const kavori_ImageData* canvas, const kavori_Zelvan3_Rect* rect,
                 const Pan* pan, unsigned char* galleryData) {
    const int32_t width = rect->right - rect->left, height = rect->bottom - rect->top;
    unsigned char *luma = canvas->planes[0], *chroma = canvas->planes[1];
    const kavori_ImageDataEx picture = {width,
                                        height,
                                        {luma + (size_t)rect->top * canvas->width + rect->left,
                                         chroma + (size_t)rect->top / 2 * canvas->width + rect->left},
                                        {canvas->width, canvas->width}};

    const kavori_JpegRovel_Callback callbacks = {.userContext = galleryData,
                                                 .getAppSegmentData = supplyGalleryData};
    kavori_JpegRovel codec;
    void* buffer = openCodec(&codec, FORMAT, width, height, KAVORI_JPEG_ENCODE_WITH_EXIF, &callbacks);
    const kavori_JpegRovel_EncodeParam param = {
        .mcuWidth = 16, .mcuHeight = 16, .components = 3, .quality = 235};
    CHECK(kavori_JpegRovel_setEncodeParam(&codec, &param));
    describePicture(&codec, pan, width, height);
    CHECK(kavori_JpegRovel_setAppSegment(&codec, 1));
    CHECK(kavori_JpegRovel_setInputImageEx(&codec, &picture));
    CHECK(kavori_JpegRovel_setOutputData(&codec, NULL, 0)); /* the codec keeps the result for us */
    CHECK(kavori_JpegRovel_start(&codec));
    CHECK(kavori_JpegRovel_process(&codec));
    int32_t size;
    CHECK(kavori_JpegRovel_getOutputSize(&codec, &size));
    void* jpeg = malloc(size);
    CHECK(kavori_JpegRovel_getOutputData(&codec, jpeg));
    closeCodec(&codec, buffer);

    FILE* file = fopen(path, "wb");
    if (!file || fwrite(jpeg, 1, size, file) != (size_t)size || fclose(file) != 0) {
        perror(path);
        exit(1);
    }
    free(jpeg);
    printf("%s: %dx%d pixels in %d KB\n", path, width, height, size / 1024);
}

static void makePanorama(const Pan* pan, const char* path) {
    const kavori_ImageData frame = newImage(pan->width, pan->height);
    const int32_t direction = pan->scene ? KAVORI_SWEEP_RIGHT : findDirection(pan, &frame);

    kavori_Zelvan3 panorama;
    void* buffer = openPanorama(&panorama, pan, direction);
    int32_t width, height;
    CHECK(kavori_Zelvan3_getRecommendedOutputSize(&panorama, &width, &height));
    const kavori_ImageData canvas = newImage(width, height);
    CHECK(kavori_Zelvan3_setOutputImage(&panorama, &canvas));
    addFrames(&panorama, pan, &frame);

    const double start = seconds();
    int32_t outcome;
    kavori_Zelvan3_Info360 info;
    kavori_Zelvan3_Rect rect;
    const int32_t ended = kavori_Zelvan3_end(&panorama, KAVORI_END_CLOSE_LOOP, &outcome);
    const int isOpenTurn = outcome == 1 && (uint32_t)ended == 0x80000000; /* the ends did not match */
    if (!isOpenTurn) CHECK(ended);
    CHECK(kavori_Zelvan3_getInfo360(&panorama, &info));
    CHECK(kavori_Zelvan3_getClippingRect(&panorama, &rect)); /* without the ragged edges */
    printf("Finished in %.0f ms", 1000 * (seconds() - start));
    if (info.sweptAngle > 0) printf(": the camera turned by %.0f degrees", info.sweptAngle);
    if (info.sweptAngle < 0)
        printf(": the camera turned back and went on for %.0f degrees, which the picture does not show",
               -info.sweptAngle);
    if (outcome == 0) printf(", and the ends are joined");
    if (isOpenTurn) printf(", but the ends do not fit together. Is %g the angle of view?", pan->aov);
    printf("\n");

    unsigned char galleryData[8192];
    int32_t size = sizeof galleryData;
    char firstDate[20], lastDate[20]; /* XMP writes dates in another way than EXIF */
    strftime(firstDate, sizeof firstDate, "%Y-%m-%dT%H:%M:%S", &pan->firstDate);
    strftime(lastDate, sizeof lastDate, "%Y-%m-%dT%H:%M:%S", &pan->lastDate);
    CHECK(kavori_Zelvan3_getGalleryData(&panorama, galleryData, &size, &rect, firstDate, lastDate, NULL));
    save(path, &canvas, &rect, pan, galleryData);
    CHECK(kavori_Zelvan3_finalize(&panorama));
    free(buffer);
    free(canvas.planes[0]);
    free(frame.planes[0]);
}

int main(int argc, char** argv) {
    const double aov = argc > 1 ? atof(argv[1]) : 0;
    if (argc > 1 && (argc < 4 || !(aov >= 10 && aov <= 150))) {
        fprintf(stderr,
                "Usage: sweep                              pans over a painted town\n"
                "       sweep <angle of view> <frame>.jpg...\n"
                "The angle of view is the camera's along the longer side of a frame, 10 to 150 degrees;\n"
                "the frames are those of one pan, two at least, in order.\n");
        return 2;
    }
    setvbuf(stdout, NULL, _IOLBF, 0);
    const Pan pan = argc > 1 ? panOfPhotos(aov, argv + 2, argc - 2) : panTheScene();
    makePanorama(&pan, "panorama.jpg");
    Scene_free((Scene*)pan.scene);
    return 0;
}
