// Between the interfaces' image records and Image, sizes by format name, and display modes.
#pragma once

#include "image/image.h"
#include "kavori/image_data.h"

namespace KAV_ENGINE {

using ImageData = ::kavori_ImageData;
using ImageDataEx = ::kavori_ImageDataEx;

// Whether a record has a plane for each that the format has and, if it tells the pitches, room for its rows.
bool hasRoom(const ImageData* data, ImageFormat format);
bool hasRoom(const ImageDataEx* data, ImageFormat format);

// `image` describes the record's planes. A record of a one-plane format without pixels makes it own a block.
Status IF_initImage(Image* image, const ImageData* data, ImageFormat format) KAV_SYMBOL(IF_initImage);
Status IF_initImageEx(Image* image, const ImageDataEx* data, ImageFormat format) KAV_SYMBOL(IF_initImageEx);

// Writes the size and the planes that the image's format has.
Status IF_initImageData(ImageData* data, const Image* image) KAV_SYMBOL(IF_initImageData);

// Whether the pitches can hold rows of the record's width; only odd widths are tested.
int32_t IF_isAvailableImageEx(const ImageDataEx* data, ImageFormat format) KAV_SYMBOL(IF_isAvailableImageEx);
int32_t IF_isAvailableImage(const ImageData* data, ImageFormat format) KAV_SYMBOL(IF_isAvailableImage);

// Bytes of an image without gaps, in all and by plane; 0 for an unknown name.
int32_t IF_getImageSize(int32_t width, int32_t height, const char* format) KAV_SYMBOL(IF_getImageSize);
int32_t IF_getImageSizeY(int32_t width, int32_t height, const char* format) KAV_SYMBOL(IF_getImageSizeY);
int32_t IF_getImageSizeU(int32_t width, int32_t height, const char* format) KAV_SYMBOL(IF_getImageSizeU);
int32_t IF_getImageSizeV(int32_t width, int32_t height, const char* format) KAV_SYMBOL(IF_getImageSizeV);
int32_t IF_getImageSizeUV(int32_t width, int32_t height, const char* format) KAV_SYMBOL(IF_getImageSizeUV);

// The class of an image by its number of pixels: 0 (largest) to 22, 23 for less and 24 for more than all of
// them; and the smallest number of pixels of a class, 0 for the last two.
int32_t IF_getDisplayMode(int32_t width, int32_t height) KAV_SYMBOL(IF_getDisplayMode);
int32_t IF_getPixelSize(int32_t mode) KAV_SYMBOL(IF_getPixelSize);

}  // namespace KAV_ENGINE
