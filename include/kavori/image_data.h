/* The image records that the library's interfaces take. The format is named apart from the record and decides
   how many planes are read: planar YUV formats have y, u and v, semi-planar ones y and the interleaved
   chroma, every other format has its pixels in planes[0]. */
#ifndef KAVORI_IMAGE_DATA_H
#define KAVORI_IMAGE_DATA_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Rows follow each other without gaps, in whole blocks of the format: a 4:2:0 image of 5 columns has luma
   rows of 6 bytes. */
typedef struct kavori_ImageData {
    int32_t width;
    int32_t height;
    void* planes[3];
} kavori_ImageData;

/* The same with the bytes from one row of each plane to the next. */
typedef struct kavori_ImageDataEx {
    int32_t width;
    int32_t height;
    void* planes[3];
    int32_t pitches[3];
} kavori_ImageDataEx;

#ifdef __cplusplus
}
#endif

#endif
