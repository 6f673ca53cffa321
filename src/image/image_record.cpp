#include "image/image_record.h"

#include <algorithm>
#include <functional>
#include <iterator>

namespace KAV_ENGINE {
namespace {

// The fewest pixels of each display mode.
constexpr int32_t kModePixels[] = {33177600, 12000000, 10077696, 7990272, 7680000, 5038848, 3981312, 3145728,
                                   2073600,  1920000,  1470000,  1310720, 1228800, 1049088, 995328,  921600,
                                   786432,   480000,   307200,   76800,   57600,   25344,   12288};
constexpr int32_t kModes = static_cast<int32_t>(std::size(kModePixels));
constexpr int32_t kLargerThanAll = kModes + 1;

// How many of a record's slots a format uses.
int32_t slotCount(ImageFormat format) {
    return isKnownFormat(format) ? planeCount(formatLayout(format)) : 1;
}

template <class Record>
bool hasPlanes(const Record* data, ImageFormat format) {
    return data && data->width >= 0 && data->height >= 0 &&
           std::all_of(data->planes, data->planes + planeCount(formatLayout(format)),
                       [](const void* plane) { return plane != nullptr; });
}

int32_t sizeByName(int32_t width, int32_t height, const char* format, ImageSize what) {
    return Image_getSize(width, height, Image_getImageFormat(format), what);
}

}  // namespace

bool hasRoom(const ImageData* data, ImageFormat format) {
    return hasPlanes(data, format);
}

bool hasRoom(const ImageDataEx* data, ImageFormat format) {
    if (!hasPlanes(data, format)) return false;
    const ImageSizes sizes = imageSizes(data->width, data->height, format);
    for (int32_t i = 0; i < planeCount(formatLayout(format)); ++i) {
        if (data->pitches[i] < 0 || static_cast<uint64_t>(data->pitches[i]) < sizes.pitch[i]) return false;
    }
    return true;
}

Status IF_initImage(Image* image, const ImageData* data, ImageFormat format) {
    if (!data) return kInvalidArgument;
    void* planes[] = {data->planes[0], data->planes[1], data->planes[2]};
    return Image_init(image, data->width, data->height, slotCount(format) > 1 ? planes : planes[0], format);
}

Status IF_initImageEx(Image* image, const ImageDataEx* data, ImageFormat format) {
    if (!data) return kInvalidArgument;
    const int32_t count = slotCount(format);
    void* planes[6];
    for (int32_t p = 0; p < count; ++p) {
        planes[p] = data->planes[p];
        planes[count + p] = pitchSlot(data->pitches[p]);
    }
    return Image_initWithPitch(image, data->width, data->height, planes, format);
}

Status IF_initImageData(ImageData* data, const Image* image) {
    data->width = image->width;
    data->height = image->height;
    for (int32_t p = 0; p < slotCount(image->format); ++p) data->planes[p] = planeOf(image, p);
    return kOk;
}

int32_t IF_isAvailableImage(const ImageData*, ImageFormat) {
    return 1;
}

int32_t IF_isAvailableImageEx(const ImageDataEx* data, ImageFormat format) {
    if (!data) return 0;
    const int32_t count = slotCount(format);
    const bool pairsColumns = count > 1 && formatLayout(format).blockXShift == 1;
    if (data->width % 2 == 0 || !pairsColumns) return 1;
    constexpr ImageSize kPitches[] = {kPitch0, kPitch1, kPitch2};
    for (int32_t p = 0; p < count; ++p) {
        if (data->pitches[p] < Image_getSize(data->width, 1, format, kPitches[p])) return 0;
    }
    return 1;
}

int32_t IF_getImageSize(int32_t width, int32_t height, const char* format) {
    return sizeByName(width, height, format, kTotalBytes);
}

int32_t IF_getImageSizeY(int32_t width, int32_t height, const char* format) {
    return sizeByName(width, height, format, kBytes0);
}

int32_t IF_getImageSizeU(int32_t width, int32_t height, const char* format) {
    return sizeByName(width, height, format, kBytes1);
}

int32_t IF_getImageSizeV(int32_t width, int32_t height, const char* format) {
    return sizeByName(width, height, format, kBytes2);
}

int32_t IF_getImageSizeUV(int32_t width, int32_t height, const char* format) {
    return sizeByName(width, height, format, kBytes1);
}

int32_t IF_getDisplayMode(int32_t width, int32_t height) {
    const int64_t pixels = int64_t{width} * height;
    if (pixels > kModePixels[0]) return kLargerThanAll;
    return static_cast<int32_t>(
        std::lower_bound(kModePixels, std::end(kModePixels), pixels, std::greater<int64_t>()) - kModePixels);
}

int32_t IF_getPixelSize(int32_t mode) {
    return mode >= 0 && mode < kModes ? kModePixels[mode] : 0;
}

}  // namespace KAV_ENGINE
