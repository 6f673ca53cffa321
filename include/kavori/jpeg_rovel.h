/* The JPEG codec: decodes and encodes pictures inside a work buffer that the caller provides.

   To save a picture:

     int32_t size = kavori_JpegRovel_getBufferSize("RGB888", width, height, 0, 0, KAVORI_JPEG_ENCODE);
     kavori_JpegRovel_initialize(&codec, malloc(size), size, NULL);
     kavori_JpegRovel_setImageFormat(&codec, "RGB888");
     kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_ENCODE);
     kavori_JpegRovel_setInputImage(&codec, &picture);
     kavori_JpegRovel_setOutputFile(&codec, "a.jpg", 5);
     kavori_JpegRovel_start(&codec);
     kavori_JpegRovel_process(&codec);         // does all the work
     kavori_JpegRovel_stop(&codec);            // completes the file; the next run begins with setFunction
     kavori_JpegRovel_finalize(&codec);        // the buffer can be freed

   To open one, in the same frame with KAVORI_JPEG_DECODE:

     kavori_JpegRovel_setInputFile(&codec, "a.jpg", 5);
     kavori_JpegRovel_start(&codec);           // reads the header
     kavori_JpegRovel_getImageSize(&codec, &width, &height);
     kavori_JpegRovel_setOutputImage(&codec, &picture);
     kavori_JpegRovel_process(&codec);

   Pictures and buffers are not copied: they must stay until process has returned. Call stop after a start
   that failed, too. The pixel format and the parameters stay for the next run; everything else is set anew.
   Where it then gives 0x80000002 the run had not begun, and its tags are still set: do not set them again.

   Unless told otherwise a function returns 0 or a negative status code:

     0x80000000  the path is too long
     0x80000001  an argument is wrong
     0x80000002  the call is out of order
     0x80000004  the work buffer is used up
     0x80000008  the file is refused, or cannot be opened or written, or the output does not fit
     0x80000010  this format or function is not supported
     0x80000020  there is no such EXIF tag
     0xC0000000  the work buffer is missing or too small, or the worker threads did not start

   When several things go wrong in one call their codes are ORed: 0x8000000C is 0x80000004 and 0x80000008.

   The codec writes baseline files. It reads baseline, extended and progressive ones, grey or YCbCr. start
   refuses with 0x80000008, after which process gives 0x80000002:

     - arithmetic coding, lossless coding, 12 bits a sample
     - CMYK, and RGB whose components are named R, G and B (named 1, 2 and 3 they are taken for YCbCr)
     - a sampling factor of 3, or more than four blocks of one component in an MCU
     - more than 16 scans, more than 16 Huffman tables, or none, as in frames of motion JPEG
     - a header that is damaged or cut off, also between the scans of a progressive file, or has no height

   Damage in the picture data is no failure: process returns 0, and from there on the picture is wrong, grey,
   or without the detail of the later scans. Neither is a damaged EXIF block; its tags may be missing.

   The calls on one codec come from one thread at a time. process spreads its work over the processors
   where it can. A decode is quickest unturned and at 1/1, 1/2, 1/4 or 1/8 of the size. */
#ifndef KAVORI_JPEG_ROVEL_H
#define KAVORI_JPEG_ROVEL_H

#include <stdint.h>

#include "kavori/image_data.h"

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* ------------------------------------------------------------------------------------------- the codec */

/* The handle. It points into the work buffer, which must stay where it is until finalize. */
typedef struct kavori_JpegRovel_Instance* kavori_JpegRovel;

/* What a run does. The first four are also the bits of getBufferSize's mask. */
enum {
    KAVORI_JPEG_DECODE = 1,
    KAVORI_JPEG_ENCODE = 2,
    KAVORI_JPEG_DECODE_WITH_EXIF = 64,
    KAVORI_JPEG_ENCODE_WITH_EXIF = 128,
    KAVORI_JPEG_DECODE_HEADER_ONLY = -0x7FFFFFFF,  /* 0x80000001: for the size queries, without process */
    KAVORI_JPEG_ENCODE_DCF_THUMBNAIL = -0x7FFFFFFE /* 0x80000002: only a 160x120 picture of the input */
};

/* How the codec reaches files and asks for data. The user context is the first argument of every call.
   Without a table, or without createHandle in it, the codec uses the C library's files; with createHandle it
   needs the seven functions behind that too. While a decode is processed, read and seek are called from
   several threads at once, each with a handle of its own. */
typedef struct kavori_JpegRovel_Callback {
    void* userContext;
    void* (*createHandle)(void* userContext, void* environment); /* gives NULL: this stream opens nothing */
    void (*destroyHandle)(void* userContext, void* handle);
    /* mode is "rb" or "wb"; returns 0 when the file is open */
    int32_t (*open)(void* userContext, const char* path, const char* mode, void* handle, int32_t reserved);
    int32_t (*close)(void* userContext, void* handle); /* negative when written bytes were lost */
    /* both return the number of bytes moved; read returns less than count only at the end of the file */
    int32_t (*read)(void* userContext, void* buffer, int32_t count, void* handle);
    int32_t (*write)(void* userContext, const void* buffer, int32_t count, void* handle);
    int32_t (*seek)(void* userContext, void* handle, int32_t offset); /* from the file's start */
    int32_t (*tell)(void* userContext, void* handle);
    void* reserved[3];
    /* Both put at most *size bytes into buffer, set *size to their number and return 0. The maker note will
       stand at `offset` in the file. An APP segment is complete: marker, length, content. */
    int32_t (*getMakerNote)(void* userContext, int32_t offset, void* buffer, int32_t* size);
    int32_t (*getAppSegmentData)(void* userContext, void* buffer, int32_t* size, int32_t index);
} kavori_JpegRovel_Callback;

const char* kavori_JpegRovel_getVersion(void);

/* Bytes of work buffer for pictures up to this size; -1 for an unknown format. 16x16 is enough to read the
   header of a file up to 20000 pixels wide. `functions` is a sum of KAVORI_JPEG_ bits, the two reserved
   arguments are not read. */
int32_t kavori_JpegRovel_getBufferSize(const char* format, int32_t width, int32_t height, int32_t reserved0,
                                       int32_t reserved1, int32_t functions);

/* Copies a table; the destination keeps its reserved fields. */
int32_t kavori_JpegRovel_setCallback(kavori_JpegRovel_Callback* destination,
                                     const kavori_JpegRovel_Callback* source);
int32_t kavori_JpegRovel_initialize(kavori_JpegRovel* codec, void* buffer, int32_t size,
                                    const kavori_JpegRovel_Callback* callbacks);
/* Also stops a run that is still open, and then returns what stop would have. */
int32_t kavori_JpegRovel_finalize(kavori_JpegRovel* codec);

/* --------------------------------------------------------------------------------------------- one run */

/* First of all: which function, and the pixel format of the picture in memory: "RGB565", "RGB888", "BGR888",
   the orders of "RGBA8888", of "YUV422_YUYV", "YUV422_PLANAR", "YUV420_PLANAR", "YUV420_SEMIPLANAR",
   "YVU420_SEMIPLANAR", "YUV444_YUV" and others. */
int32_t kavori_JpegRovel_setFunction(kavori_JpegRovel* codec, int32_t function);
int32_t kavori_JpegRovel_setImageFormat(kavori_JpegRovel* codec, const char* format);
/* Writes `size` bytes at most: a longer name is cut, and has no 0 at its end. */
int32_t kavori_JpegRovel_getImageFormat(kavori_JpegRovel* codec, char* name, int32_t size);

/* Opens the streams; a decode reads the header. process then does all the work, and stop closes the run:
   only when it returns 0, too, is a file complete. */
int32_t kavori_JpegRovel_start(kavori_JpegRovel* codec);
int32_t kavori_JpegRovel_process(kavori_JpegRovel* codec);
int32_t kavori_JpegRovel_stop(kavori_JpegRovel* codec);

/* 4096 when the last header had a number of components other than 1 or 3, else 0. */
int32_t kavori_JpegRovel_getErrorStatus(kavori_JpegRovel* codec, int32_t* status);

/* ---------------------------------------------------------------------------------------------- decode */

typedef struct kavori_JpegRovel_DecodeParam {
    uint32_t fitMode;         /* 0 no scaling, 1 fit into the output image, 2 stretch to it */
    uint32_t rotation;        /* anticlockwise quarter turns, 0 to 3 */
    uint32_t expandAlgorithm; /* scaling: 0 nearest pixel, 1 bilinear */
    uint32_t ditherLevel;     /* of "RGB565", 0 to 255 */
    uint32_t sharpness;       /* 0 to 255 */
    uint32_t chromaEnhance;   /* 0 to 255: contrast, not colour; no effect on some YUV formats */
} kavori_JpegRovel_DecodeParam;

typedef struct kavori_JpegRovel_Rect {
    int32_t left, top, right, bottom; /* the last two exclusive */
} kavori_JpegRovel_Rect;

/* The JPEG file or its bytes, before start. `length` is the path's, without its terminator. */
int32_t kavori_JpegRovel_setInputFile(kavori_JpegRovel* codec, const char* path, int32_t length);
int32_t kavori_JpegRovel_setInputData(kavori_JpegRovel* codec, const void* data, int32_t size);

/* The image to decode into, which can be set until process. The picture is centred in it and cut at its
   edges. The pixels around it stay as they are, but a few right of it and below it can turn black. */
int32_t kavori_JpegRovel_setOutputImage(kavori_JpegRovel* codec, const kavori_ImageData* image);
int32_t kavori_JpegRovel_setOutputImageEx(kavori_JpegRovel* codec, const kavori_ImageDataEx* image);

/* Fields out of range keep their value. */
int32_t kavori_JpegRovel_setDecodeParam(kavori_JpegRovel* codec, const kavori_JpegRovel_DecodeParam* param);
int32_t kavori_JpegRovel_getDecodeParam(kavori_JpegRovel* codec, kavori_JpegRovel_DecodeParam* param);
/* The part of the picture that is fitted into the output and centred there; NULL or zeros for all of it. It
   is not cut out: where the output has room around it, the picture goes on. */
int32_t kavori_JpegRovel_setTargetRect(kavori_JpegRovel* codec, const kavori_JpegRovel_Rect* rect);

/* After start: the picture's size, and the part of a width x height output that all of it will cover when
   fitted, to within 2 pixels. */
int32_t kavori_JpegRovel_getImageSize(kavori_JpegRovel* codec, int32_t* width, int32_t* height);
int32_t kavori_JpegRovel_getFitSize(kavori_JpegRovel* codec, int32_t width, int32_t height, int32_t* fitWidth,
                                    int32_t* fitHeight, int32_t* marginX, int32_t* marginY);

/* ---------------------------------------------------------------------------------------------- encode */

typedef struct kavori_JpegRovel_EncodeParam {
    int32_t mcuWidth;   /* 16 for the smaller file; only "RGB565" pictures lose colour by it */
    int32_t mcuHeight;  /* the same, and YUV422 pictures lose colour, too */
    int32_t components; /* 3, or 1 for grey */
    int32_t quality;    /* 1 to 256, the finest */
} kavori_JpegRovel_EncodeParam;

int32_t kavori_JpegRovel_setInputImage(kavori_JpegRovel* codec, const kavori_ImageData* image);
int32_t kavori_JpegRovel_setInputImageEx(kavori_JpegRovel* codec, const kavori_ImageDataEx* image);

/* Where the JPEG goes: a file, or a buffer that must be at least one byte larger than the result. With a NULL
   buffer the codec keeps the result in its work buffer until getOutputData has copied it out; a noisy picture
   at the highest qualities can be too large for that. */
int32_t kavori_JpegRovel_setOutputFile(kavori_JpegRovel* codec, const char* path, int32_t length);
int32_t kavori_JpegRovel_setOutputData(kavori_JpegRovel* codec, void* buffer, int32_t size);

/* Up to process. Fields out of range keep their value; the quality is clamped. 8, 8, 3, 256 at first. */
int32_t kavori_JpegRovel_setEncodeParam(kavori_JpegRovel* codec, const kavori_JpegRovel_EncodeParam* param);
int32_t kavori_JpegRovel_getEncodeParam(kavori_JpegRovel* codec, kavori_JpegRovel_EncodeParam* param);

/* Between start and process: an estimate of the file's size, from a sample of the picture. */
int32_t kavori_JpegRovel_getExpectedOutputSize(kavori_JpegRovel* codec, int32_t* bytes);

/* After process, before stop. */
int32_t kavori_JpegRovel_getOutputSize(kavori_JpegRovel* codec, int32_t* bytes);
int32_t kavori_JpegRovel_getOutputData(kavori_JpegRovel* codec, void* destination);

/* -------------------------------------------------------------------------------------------- metadata */

/* For KAVORI_JPEG_ENCODE_WITH_EXIF, between setFunction and start. The thumbnail fits into width x height:
   at least 4x4, and at most as many pixels as 320x240 has. The other one has exactly 160x120, with black
   margins. The maker note comes from the callback. Tags, note and thumbnail share 64 kB. */
int32_t kavori_JpegRovel_setExifThumbnail(kavori_JpegRovel* codec, int32_t width, int32_t height);
int32_t kavori_JpegRovel_setDcfThumbnail(kavori_JpegRovel* codec);
int32_t kavori_JpegRovel_setExifMakernote(kavori_JpegRovel* codec);
int32_t kavori_JpegRovel_setTiffEndian(kavori_JpegRovel* codec, int32_t bigEndian);
/* Also for KAVORI_JPEG_ENCODE: the number of further APP segments, which the callback supplies. */
int32_t kavori_JpegRovel_setAppSegment(kavori_JpegRovel* codec, int32_t count);

/* After start of KAVORI_JPEG_DECODE_WITH_EXIF. */
int32_t kavori_JpegRovel_getTiffEndian(kavori_JpegRovel* codec, int32_t* bigEndian);

/* EXIF tags live in five directories. */
enum {
    KAVORI_JPEG_IFD_0,    /* the picture */
    KAVORI_JPEG_IFD_EXIF, /* how it was taken */
    KAVORI_JPEG_IFD_INTEROPERABILITY,
    KAVORI_JPEG_IFD_GPS,
    KAVORI_JPEG_IFD_1 /* the thumbnail */
};

/* One pair for each type of value. set appends a tag with `count` values in the machine's byte order, before
   start; rationals are pairs of 32-bit numbers, and the count of a text includes its 0. get hands out the
   values where they lie, valid until stop; a text has a 0 behind it, also when the file has none. */
#define KAVORI_JPEG_EXIF_TAG(Type)                                                               \
    int32_t kavori_JpegRovel_setExifTag##Type(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, \
                                              const void* data, int32_t count);                  \
    int32_t kavori_JpegRovel_getExifTag##Type(kavori_JpegRovel* codec, int32_t ifd, int32_t tag, \
                                              void** data, int32_t* count);
KAVORI_JPEG_EXIF_TAG(Uint8)
KAVORI_JPEG_EXIF_TAG(Ascii)
KAVORI_JPEG_EXIF_TAG(Uint16)
KAVORI_JPEG_EXIF_TAG(Uint32)
KAVORI_JPEG_EXIF_TAG(Urational)
KAVORI_JPEG_EXIF_TAG(Int8)
KAVORI_JPEG_EXIF_TAG(Undefined)
KAVORI_JPEG_EXIF_TAG(Int16)
KAVORI_JPEG_EXIF_TAG(Int32)
KAVORI_JPEG_EXIF_TAG(Rational)
KAVORI_JPEG_EXIF_TAG(Float)
KAVORI_JPEG_EXIF_TAG(Double)
#undef KAVORI_JPEG_EXIF_TAG

typedef struct kavori_JpegRovel_ExifTagInfo {
    uint16_t tag;
    uint32_t type;  /* as in the file: 1 for Uint8 to 12 for Double, in the order above */
    uint32_t count; /* values */
    uint32_t size;  /* their bytes */
} kavori_JpegRovel_ExifTagInfo;

int32_t kavori_JpegRovel_getExifTagCount(kavori_JpegRovel* codec, int32_t ifd, int32_t* count);
/* Describes the first `count` tags at most. */
int32_t kavori_JpegRovel_getExifTagsInfo(kavori_JpegRovel* codec, int32_t ifd,
                                         kavori_JpegRovel_ExifTagInfo* tags, int32_t count);

/* After start of a decode, before process: how many segments of each kind APP0 to APP15 the file has, and
 *size bytes of the k-th APPn segment from `offset` on; offset 0 is its marker, 4 its content. */
int32_t kavori_JpegRovel_getAppSegmentInfo(kavori_JpegRovel* codec, int32_t counts[16]);
int32_t kavori_JpegRovel_getAppSegmentPartial(kavori_JpegRovel* codec, int32_t n, int32_t k, void* buffer,
                                              int32_t* size, uint16_t offset);

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif

#endif
