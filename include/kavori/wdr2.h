/* The tone-mapping engine, for scenes of a wide dynamic range: opens up the dark parts of a picture and holds
   back the bright ones, inside a work buffer that the caller provides. The processors analyse the picture,
   and OpenGL ES 3.0 draws the result.

   One picture, in place:

     uint32_t size = kavori_Wdr2_getBufferSize(picture.width, picture.height, "YUV420_SEMIPLANAR");
     kavori_Wdr2_initialize(&wdr, malloc(size), size, picture.width, picture.height, "YUV420_SEMIPLANAR");
     kavori_Wdr2_startPicture(&wdr);
     kavori_Wdr2_exec(&wdr, &picture, NULL, &picture);
     kavori_Wdr2_finalize(&wdr);   // the buffer can be freed

   A movie, where each frame is handed over once as the next one before its own turn comes:

     kavori_Wdr2_startMovie(&wdr);
     for (i = 0; i < n; ++i) kavori_Wdr2_exec(&wdr, &out[i], i + 1 < n ? &in[i + 1] : NULL, &in[i]);

   An instance draws in an EGL context of its own, on the default display, which it leaves initialized. The
   context that is current on the calling thread is current again when a call returns. On a machine without a
   screen, Mesa finds that display only with EGL_PLATFORM=surfaceless in the environment.

   A function returns 0 or a negative status code:

     0x80000000  EGL or OpenGL ES failed: there is no GPU, or the picture is too large for it
     0x80000001  an argument is null or out of range
     0x80000002  not in this state: exec before a start
     0x80000004  the work buffer is exhausted
     0x80000010  this format is not supported
     0x80000040  the work buffer is missing or far too small, or was not given back completely
     0xC0000000  the worker threads did not start

   The calls on one instance come from one thread at a time; each spreads its work over all processors. */
#ifndef KAVORI_WDR2_H
#define KAVORI_WDR2_H

#include <stdint.h>

#include "kavori/image_data.h"

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* ---------------------------------------------------------------------------------------- the instance */

/* The handle. It points into the work buffer, which must stay where it is until finalize. */
typedef struct kavori_Wdr2_Instance* kavori_Wdr2;

/* Only `reserved` is taken from a caller's record, and nothing depends on it yet: the other settings are
   always those in the comments. */
typedef struct kavori_Wdr2_InitParams {
    int32_t movingAverageLength; /* 4 frames */
    float gamma;                 /* 1 + 0.24 x the gamma level */
    float blurScale;             /* 4: the local brightness is found at a quarter of the size */
    float analysisScale;         /* 4: and so is the histogram */
    int32_t debug;               /* 0 */
    int32_t expandHistogram;     /* 1 */
    int32_t format;              /* the code of the format */
    int32_t reserved[3];
} kavori_Wdr2_InitParams;

const char* kavori_Wdr2_getVersion(void);

/* An instance serves pictures of one size and format: width and height are even and at least 16, and the
   format is "YUV420_SEMIPLANAR" or "YVU420_SEMIPLANAR", with luma and chroma over the full range of 0 to 255.

   Bytes of work buffer, enough at every level; 0xFFFFFFFF for any other picture, or one that would need
   2 GiB or more. The GPU keeps about 8 bytes for each pixel besides. */
uint32_t kavori_Wdr2_getBufferSize(int32_t width, int32_t height, const char* format);

/* The gamma level, 0 to 10, is the strength of the effect: at 0 only the contrast is stretched. It is 5 for
   initialize, and stays for the life of the instance. `params` may be null. A call that fails leaves the
   handle as it was, and nothing to finalize. */
int32_t kavori_Wdr2_initialize(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width, int32_t height,
                               const char* format);
int32_t kavori_Wdr2_initializeWithParameter(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width,
                                            int32_t height, const char* format, int32_t gammaLevel);
int32_t kavori_Wdr2_initializeWithParameter2(kavori_Wdr2* wdr, void* buffer, int32_t size, int32_t width,
                                             int32_t height, const char* format, int32_t gammaLevel,
                                             const kavori_Wdr2_InitParams* params);
/* Stops the threads and clears the handle, also when it tells of a failure. */
int32_t kavori_Wdr2_finalize(kavori_Wdr2* wdr);

/* ---------------------------------------------------------------------------------------- the pictures */

/* Pictures are each mapped by themselves. In a movie the contrast follows the last few frames, so that it
   does not flicker. Either may be started at any time, and forgets what went before. */
int32_t kavori_Wdr2_startPicture(kavori_Wdr2* wdr);
int32_t kavori_Wdr2_startMovie(kavori_Wdr2* wdr);

/* Maps `in` into `out`, which may be the same picture; all have the size given to initialize. Nothing is
   used any more when the call returns.

   `nextIn` is for movies, and null at their end. It is analysed while `out` is written, so the two must not
   share memory. Only the first frame of a movie is analysed as `in`: every other is drawn with the analysis
   of the last `nextIn`. */
int32_t kavori_Wdr2_exec(kavori_Wdr2* wdr, const kavori_ImageData* out, const kavori_ImageData* nextIn,
                         const kavori_ImageData* in);

/* ------------------------------------------------------------------------------------------ the levels */

/* A level acts from the next exec on. In a movie all but the gain act on the analysis, and so show one frame
   later. */

int32_t kavori_Wdr2_getGammaLevel(kavori_Wdr2* wdr, int32_t* level);

/* The size of the surroundings whose brightness decides how a pixel changes, in percent of the picture's
   shorter side: 0 to 100, at first 8. */
int32_t kavori_Wdr2_setFilterSizeRate(kavori_Wdr2* wdr, int32_t percent);
int32_t kavori_Wdr2_getFilterSizeRate(kavori_Wdr2* wdr, int32_t* percent);

/* How strong an edge must be to part one surrounding from the next: 0 to 10, at first 5. Low levels give a
   flatter picture, high ones more local contrast and, in the end, a glow along strong edges. */
int32_t kavori_Wdr2_setSigmaLevel(kavori_Wdr2* wdr, int32_t level);
int32_t kavori_Wdr2_getSigmaLevel(kavori_Wdr2* wdr, int32_t* level);

/* The result is stretched until 0.4 % of its pixels for each level are black, and likewise white: 0 to 10,
   at first 5. A picture that has hardly any contrast is stretched less. And the stretch makes no luma above
   40 black, and none below 208 white: snow stays bright, and dusk stays dark. */
int32_t kavori_Wdr2_setShadowContrastLevel(kavori_Wdr2* wdr, int32_t level);
int32_t kavori_Wdr2_getShadowContrastLevel(kavori_Wdr2* wdr, int32_t* level);
int32_t kavori_Wdr2_setHighlightContrastLevel(kavori_Wdr2* wdr, int32_t level);
int32_t kavori_Wdr2_getHighlightContrastLevel(kavori_Wdr2* wdr, int32_t* level);

/* No pixel becomes more than 1 + level / 2 times as bright, which keeps the noise of deep shadows down:
   0 to 9, or 10 for no limit; at first 6. */
int32_t kavori_Wdr2_setGainLevel(kavori_Wdr2* wdr, int32_t level);
int32_t kavori_Wdr2_getGainLevel(kavori_Wdr2* wdr, int32_t* level);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif

#endif
