/* The panorama engine: stitches the frames of a turning camera, inside a work buffer that the caller
   provides.

   A panorama over half a turn to the right. The canvas has room for the turn and one frame, 180 + 60 degrees:

     kavori_Zelvan3_InitParam param = {.inputFormat = "YUV420_SEMIPLANAR",
                                       .outputFormat = "YUV420_SEMIPLANAR",
                                       .previewFormat = "RGBA8888",
                                       .direction = KAVORI_SWEEP_RIGHT,
                                       .inputWidth = 1280, .inputHeight = 720,
                                       .aovx = 60.0, .aovy = 36.0,
                                       .goalAngle = 240.0};
     int32_t size = kavori_Zelvan3_getBufferSize(&param);
     kavori_Zelvan3_initialize(&panorama, malloc(size), size, &param);
     kavori_Zelvan3_start(&panorama);

     kavori_Zelvan3_getRecommendedOutputSize(&panorama, &canvas.width, &canvas.height);
     ... allocate the planes of canvas ...
     kavori_Zelvan3_setOutputImage(&panorama, &canvas);

     while (nextFrame(&frame) && stop == 0) kavori_Zelvan3_attach(&panorama, &frame, &stop);

     kavori_Zelvan3_end(&panorama, KAVORI_END_CLOSE_LOOP, &outcome);
     kavori_Zelvan3_getClippingRect(&panorama, &rect);   // this part of the canvas is the picture
     kavori_Zelvan3_finalize(&panorama);                 // the buffer can be freed

   Without a fixed direction the first frames decide it: attach frames until getCurrentDirection tells one of
   the four, then ask for the output size. An instance makes one panorama.

   A function returns 0 or a negative status code:

     0x80000000  not known yet; from end: the ends of a full turn were not joined
     0x80000001  an argument is null or out of range
     0x80000002  not in this state: before start, after end, ...
     0x80000004  the work buffer is exhausted
     0x80000010  this format or function is not supported
     0xC0000000  the work buffer is missing, too small or not given back completely, or the worker threads did
                 not start

   The calls on one instance come from one thread at a time; each spreads its work over all processors. The
   engine writes the times of its steps to the error stream. */
#ifndef KAVORI_ZELVAN3_H
#define KAVORI_ZELVAN3_H

#include <stdint.h>

#include "kavori/image_data.h"

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* ---------------------------------------------------------------------------------------- the instance */

/* The handle. It points into the work buffer, which must stay where it is until finalize. */
typedef struct kavori_Zelvan3_Instance* kavori_Zelvan3;

/* Where the camera turns, in terms of the frames as they are handed over. */
enum {
    KAVORI_SWEEP_ANY = 0, /* the first frames decide */
    KAVORI_SWEEP_VERTICAL = 1,
    KAVORI_SWEEP_HORIZONTAL = 2,
    KAVORI_SWEEP_UP = 3,
    KAVORI_SWEEP_DOWN = 4,
    KAVORI_SWEEP_LEFT = 5,
    KAVORI_SWEEP_RIGHT = 6
};

typedef struct kavori_Zelvan3_InitParam {
    const char* inputFormat;   /* "YUV420_PLANAR", or the output format */
    const char* outputFormat;  /* "YUV420_SEMIPLANAR" or "YVU420_SEMIPLANAR" */
    const char* previewFormat; /* "RGBA8888" */
    int32_t direction;         /* KAVORI_SWEEP_ */
    int32_t inputWidth, inputHeight;
    double aovx, aovy;      /* the camera's angles of view across a frame's width and height, in degrees */
    int32_t outputRotation; /* degrees from the frames to the upright picture: 0, 90, 180 or 270 */
    double goalAngle;       /* degrees that the canvas has room for: those of the turn and of one frame, or
                               360 + 1.4 * aovx to close a loop */
} kavori_Zelvan3_InitParam;

typedef struct kavori_Zelvan3_Rect {
    int32_t left, top, right, bottom; /* the last two exclusive */
} kavori_Zelvan3_Rect;

const char* kavori_Zelvan3_getVersion(void);

/* Bytes of work buffer for a panorama; 0x80000001 for one that is too large. Large frames can need more
   with a ShrinkRatio below 4: start or attach then gives 0x80000004. */
int32_t kavori_Zelvan3_getBufferSize(const kavori_Zelvan3_InitParam* param);
int32_t kavori_Zelvan3_initialize(kavori_Zelvan3* panorama, void* buffer, int32_t size,
                                  const kavori_Zelvan3_InitParam* param);
/* 0xC0000000 for a capture that was started and not ended: its threads are stopped all the same. */
int32_t kavori_Zelvan3_finalize(kavori_Zelvan3* panorama);

/* ------------------------------------------------------------------------------------------ the capture */

/* Starts the worker threads and prepares the capture; startForUtil starts the threads only, for the functions
   on finished pictures below. */
int32_t kavori_Zelvan3_start(kavori_Zelvan3* panorama);
int32_t kavori_Zelvan3_startForUtil(kavori_Zelvan3* panorama);

/* The canvas is the picture to draw into, in the output format. setOutputImage clears it, and the worker
   threads draw into it until end or the next setOutputImage, between calls too. Set it as soon as the
   direction is known: only the last three frames wait for it, earlier ones are lost. */
int32_t kavori_Zelvan3_getRecommendedOutputSize(kavori_Zelvan3* panorama, int32_t* width, int32_t* height);
int32_t kavori_Zelvan3_setOutputImage(kavori_Zelvan3* panorama, const kavori_ImageData* canvas);

/* Adds a frame of the size given to initialize. *stop is 1 when the camera sets off across
   KAVORI_SWEEP_VERTICAL or _HORIZONTAL: no frame is taken then, and there is no picture. Nothing else stops a
   sweep; getCurrentCenter tells when the canvas is full or the camera has strayed. */
int32_t kavori_Zelvan3_attach(kavori_Zelvan3* panorama, const kavori_ImageData* frame, int32_t* stop);
int32_t kavori_Zelvan3_attachEx(kavori_Zelvan3* panorama, const kavori_ImageDataEx* frame, int32_t* stop);

/* KAVORI_SWEEP_ codes, in terms of the frames and of the upright picture. */
int32_t kavori_Zelvan3_getCurrentDirection(kavori_Zelvan3* panorama, int32_t* direction);
int32_t kavori_Zelvan3_getCurrentDirection2(kavori_Zelvan3* panorama, int32_t* direction);
/* Where on the canvas the centre of the last frame lies. */
int32_t kavori_Zelvan3_getCurrentCenter(kavori_Zelvan3* panorama, double* x, double* y);

/* A small picture of the panorama so far, in a buffer of the caller's: update paints the last frame into it.
 */
int32_t kavori_Zelvan3_setPreviewImage(kavori_Zelvan3* panorama, const kavori_ImageData* preview);
int32_t kavori_Zelvan3_updatePreviewImage(kavori_Zelvan3* panorama);
int32_t kavori_Zelvan3_getPreviewImage(kavori_Zelvan3* panorama, kavori_ImageData* preview); /* unsupported */

/* ---------------------------------------------------------------------------------------- the panorama */

enum {
    KAVORI_END_CLOSE_LOOP = 0, /* join the ends when the sweep made a full turn */
    KAVORI_END_OPEN = 1,
    KAVORI_END_ABANDON = 2 /* leave the picture unfinished, and only give back the memory */
};

/* Draws what still waits and finishes the picture. *outcome is 0 when the ends were joined to a loop, 1 when
   they were not, 2 when the picture was not finished. A full turn whose ends could not be joined gives a
   status code with the outcome 1: 0x80000000 when they do not show the same scene, which is also so on a
   canvas too short to show enough of the beginning again (see goalAngle). The picture is good all the same,
   and cut to one turn. */
int32_t kavori_Zelvan3_end(kavori_Zelvan3* panorama, int32_t mode, int32_t* outcome);
/* For end: by how many degrees the camera has turned from the first frame to the last, if that is known from
   elsewhere; turning back counts against it. Otherwise it is measured on the canvas. */
int32_t kavori_Zelvan3_setOutputAngleHw(kavori_Zelvan3* panorama, double angle);

typedef struct kavori_Zelvan3_Info360 {
    double sweptAngle; /* degrees; negative when the camera went back beyond its start. 0 for sweeps up and
                          down, and after KAVORI_END_OPEN */
    int32_t closure;   /* how well the ends matched, 0 to 32640 */
    int32_t reserved;
} kavori_Zelvan3_Info360;

typedef struct kavori_Zelvan3_StitchingInfo {
    int32_t attachNum; /* frames */
    int32_t drawNum;   /* frames in the picture, not counting the first */
    double maxMovDraw; /* the largest and the mean angle between frames in the picture, in degrees */
    double aveMovDraw;
    double aveMovAll;      /* the mean angle of all frames to the nearest one drawn before */
    int32_t useSensorCnt1; /* frames whose motion the pixels did not show */
    int32_t useSensorCnt2; /* frames whose pixels and sensors disagreed */
} kavori_Zelvan3_StitchingInfo;

/* After end: the part of the canvas without gaps, the two strips that were joined, and what is known about
   the sweep. getImageSize gives 0 x 0: the canvas is the caller's. */
int32_t kavori_Zelvan3_getClippingRect(kavori_Zelvan3* panorama, kavori_Zelvan3_Rect* rect);
int32_t kavori_Zelvan3_get360Rect(kavori_Zelvan3* panorama, kavori_Zelvan3_Rect* a, kavori_Zelvan3_Rect* b);
int32_t kavori_Zelvan3_getImageSize(kavori_Zelvan3* panorama, int32_t* width, int32_t* height);
int32_t kavori_Zelvan3_getInfo360(kavori_Zelvan3* panorama, kavori_Zelvan3_Info360* info);
int32_t kavori_Zelvan3_getStitchingInfo(kavori_Zelvan3* panorama, kavori_Zelvan3_StitchingInfo* info);

/* The picture as a part of the full sphere, 360 x 180 degrees, in pixels. */
typedef struct kavori_Zelvan3_GalleryInfo {
    int32_t wholeWidth, wholeHeight;
    int32_t cropLeft, cropTop, cropWidth, cropHeight;
} kavori_Zelvan3_GalleryInfo;

/* Writes the JPEG APP1 segment that tells viewers to show the picture as a panorama. `rect` is the part of
   the canvas that is saved; *size holds the buffer's size, at least 4096, and receives the segment's. The
   second function is for a picture that the caller has padded to the whole sphere. `info` may be NULL.

   The dates are written as they are given, with XML's escapes; viewers expect "2026-01-02T03:04:05". A viewer
   takes rows and columns to have one scale, so it shows the heights in a horizontal sweep 9 % too large
   unless AspectRatioGain is 1. */
int32_t kavori_Zelvan3_getGalleryData(kavori_Zelvan3* panorama, uint8_t* buffer, int32_t* size,
                                      const kavori_Zelvan3_Rect* rect, const char* firstPhotoDate,
                                      const char* lastPhotoDate, kavori_Zelvan3_GalleryInfo* info);
int32_t kavori_Zelvan3_getGalleryData2(kavori_Zelvan3* panorama, uint8_t* buffer, int32_t* size,
                                       const kavori_Zelvan3_Rect* rect, const char* firstPhotoDate,
                                       const char* lastPhotoDate, kavori_Zelvan3_GalleryInfo* info);

/* --------------------------------------------------------------------------------------------- settings */

/* Each has a pair of functions, setShrinkRatio(panorama, value) and getShrinkRatio(panorama, &value). The
   number is the value at first. Set those marked * before start; the others are read when they are needed. */
#define KAVORI_ZELVAN3_SETTING(Name, Type)                                  \
    int32_t kavori_Zelvan3_set##Name(kavori_Zelvan3* panorama, Type value); \
    int32_t kavori_Zelvan3_get##Name(kavori_Zelvan3* panorama, Type* value);
/* Finding the way.

   At 1280x720 the first values keep the angle of a slow sweep to about 1 %. Motion detection mode 1 halves
   the errors of the angle and of the horizon, on average, for up to 1.5 times the work. A shrink ratio of 4
   does so too, but takes more.

   ZrotationCoeff multiplies the whole roll since the start, at every frame. That keeps errors from tilting
   the picture, but a true roll fades as well, at 0.95 to half in 14 frames; 1 keeps it. */
KAVORI_ZELVAN3_SETTING(ShrinkRatio, double) /* 8 *: motion and seams are searched on smaller frames */
KAVORI_ZELVAN3_SETTING(MotionDetectionMode, int32_t) /* 0 *; 1: motion is measured on the full frames */
KAVORI_ZELVAN3_SETTING(AovGain, double)              /* 1 *: at 1.01, turns are measured 2 to 3 % larger */
KAVORI_ZELVAN3_SETTING(RotationRatio, double)        /* 1: a factor on the measured rotations */
KAVORI_ZELVAN3_SETTING(ZrotationCoeff, double)       /* 0.95: a factor on the summed roll */
/* Stitching */
KAVORI_ZELVAN3_SETTING(DrawThreshold, double)           /* 1: degrees between the frames that are drawn */
KAVORI_ZELVAN3_SETTING(CalcseamPixnum, int32_t)         /* 32400 *: pixels that a seam is searched on */
KAVORI_ZELVAN3_SETTING(SeamsearchRatio, double)         /* 0.6: the part of the frame that the seam may use */
KAVORI_ZELVAN3_SETTING(UseDeform, int32_t)              /* 0; 1: bend frames to fit at their seams */
KAVORI_ZELVAN3_SETTING(UseLuminanceCorrection, int32_t) /* 0; 1: even out the brightness of frames */
KAVORI_ZELVAN3_SETTING(ProjectionMode, int32_t) /* 0; 1: perspective across the sweep; 2: with the lens */
KAVORI_ZELVAN3_SETTING(AspectRatioGain, double) /* 0.915 *: the canvas's length for its height */
/* Finishing, by end */
KAVORI_ZELVAN3_SETTING(UnsharpParam, int32_t)        /* 512: strength of sharpening, 0 for none */
KAVORI_ZELVAN3_SETTING(NoiseReductionParam, int32_t) /* 0: a level as for noiseReduction */
#undef KAVORI_ZELVAN3_SETTING

/* Radial lens distortion, all 0 at first, read by start: what the frame shows at radius r, 1 at its corner,
   belongs at r (1 + k1 r^2 + k2 r^4 + k3 r^6 + k4 r^8). aovx and aovy are then those without the distortion.
   Best with motion detection mode 1: in mode 0 the correction also scales the frames, which AovGain has to
   make up for. */
int32_t kavori_Zelvan3_setDistortionCorrectionParam(kavori_Zelvan3* panorama, double k1, double k2, double k3,
                                                    double k4);
int32_t kavori_Zelvan3_getDistortionCorrectionParam(kavori_Zelvan3* panorama, double* k1, double* k2,
                                                    double* k3, double* k4);
/* Squeezes frames of horizontal sweeps towards their sides; negative, as at first: chosen by the lens.
   Without a lens distortion it has no effect. */
int32_t kavori_Zelvan3_settranslationCancelParam(kavori_Zelvan3* panorama, double value);

/* ---------------------------------------------------------------------------------------------- sensors */

/* In the first two modes, samples that are sent stand in where the pixels fail, or differ from them by more
   than 4 degrees. Only without samples do the pixels alone count. */
enum {
    KAVORI_SENSOR_UNUSED = 0, /* at first: the pixels are searched without the sensors' help */
    KAVORI_SENSOR_HINT = 1,   /* the sensors say where the pixels are searched */
    KAVORI_SENSOR_ONLY = 2    /* the sensors alone, for a whole capture */
};
int32_t kavori_Zelvan3_setSensorMode(kavori_Zelvan3* panorama, int32_t mode);

typedef struct kavori_Zelvan3_GyroscopeData {
    int64_t timestamp; /* nanoseconds */
    double x, y, z;    /* radians per second about the device's axes */
} kavori_Zelvan3_GyroscopeData;

/* Between start and end, before the frame that they lead up to: gyroscope samples in order or, without a
   gyroscope, the latest rotation vector: x, y and z of a quaternion, negated where its w is below 0. Values
   newer than the frame belong to the next one. Hand over new values only: the last one again would say that
   the camera stood still.

   The axes are Android's, for a camera on the back whose SENSOR_ORIENTATION is 90. At 270, hand over -x, -y,
   z of the gyroscope and of gravity, and y, -x, w of the rotation vector, whose w is -z then. */
int32_t kavori_Zelvan3_setGyroscopeData(kavori_Zelvan3* panorama, const kavori_Zelvan3_GyroscopeData* samples,
                                        int32_t count);
int32_t kavori_Zelvan3_setRotationVector(kavori_Zelvan3* panorama, const double* vector, int32_t count);
/* Gravity in the device's axes, before the first frame: a sweep that looks up or down then stays level. It
   counts at an output rotation of 90 only. */
int32_t kavori_Zelvan3_setInitialRotationByGravity(kavori_Zelvan3* panorama, double x, double y, double z);

/* ------------------------------------------------------------------------------------- finished pictures */

/* Work on whole pictures in the input format, which must be semi-planar, with the threads of start or
   startForUtil if there are any. A level or strength of 0 changes nothing, and a filter that the picture is
   too small for is left out. Of a panorama, copy the clipping rectangle out first: the black around it would
   smear into the picture.

   `level` has two scales:

     luma noise, sigma             3     6    12
     noiseReduction               20   100   400
     noiseReduction_unsharpMask   20    40    80

   The combined call always smooths a little: below a strength of 300 the picture comes out softer. */
int32_t kavori_Zelvan3_unsharpMask(kavori_Zelvan3* panorama, kavori_ImageData* image, int32_t strength);
int32_t kavori_Zelvan3_noiseReduction(kavori_Zelvan3* panorama, kavori_ImageData* image, int32_t level);
int32_t kavori_Zelvan3_noiseReduction_unsharpMask(kavori_Zelvan3* panorama, kavori_ImageData* image,
                                                  int32_t level, int32_t strength);
/* Removes the lens distortion; without a destination, in place. */
int32_t kavori_Zelvan3_distortionCorrection(kavori_Zelvan3* panorama, kavori_ImageData* destination,
                                            const kavori_ImageData* source);

/* Joins the ends of a full turn that was ended with KAVORI_END_OPEN. `overlapWidth` is the number of columns
   that the canvas shows at both ends: the width of the clipping rectangle less that of a turn, which is the
   canvas's width * 360 / goalAngle. loopRect receives left, top, right and bottom of the loop. */
int32_t kavori_Zelvan3_makePanorama360(kavori_Zelvan3* panorama, const kavori_ImageData* canvas,
                                       int32_t overlapWidth, int32_t loopRect[4]);
int32_t kavori_Zelvan3_makePanorama360internal(kavori_Zelvan3* panorama,
                                               kavori_ImageData* image); /* no effect */

/* Copies a picture between buffers of different pitches; its size must be the same in both. An unknown format
   gives 0, but nothing is copied. */
int32_t kavori_Zelvan3_imageCopy(kavori_ImageDataEx* destination, const kavori_ImageDataEx* source,
                                 const char* format);

/* Reserved for filling what a panorama leaves blank in a padded picture: the picture stays as it is. The work
   buffer has the size that the first function tells. */
int32_t kavori_Zelvan3_getBufferSize_forFillBlank(int32_t width, int32_t height, const char* format);
int32_t kavori_Zelvan3_fillBlank(kavori_ImageData* image, const kavori_Zelvan3_Rect* content,
                                 const char* format, void* work, int32_t workSize);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif

#endif
