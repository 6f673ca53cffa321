/*
 * Sizes, lays out, allocates and copies pictures, driven by one table of pixel formats.
 * planeSize() turns the table's blocks into rows and bytes, and planeBytes(), imageBytes() and
 * setNativeImageData() all build on it, so the size of a block and the plane addresses inside it
 * agree. The table is indexed by NativeFormatCode, so its order has to follow the enum. The
 * functions for rectangles and for black assume two planes with even, unpadded rows.
 */
#include "jni/images.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace bridge {

namespace {

constexpr int32_t kPlanes = 3;

struct Format {
    const char* name;
    int32_t blockWidth, blockHeight;  // the pixels that share their chroma
    // Bytes per row and rows, for one block. {{2, 2}, {2, 1}} means two rows of 2 luma bytes and
    // one row of 2 chroma bytes; planes left out are zeros.
    PlaneSize block[kPlanes];         // what they take of each plane
};

// By code.
constexpr Format kFormats[] = {
    {nullptr, 1, 1, {}},
    {"YUV420_SEMIPLANAR", 2, 2, {{2, 2}, {2, 1}}},
    {"YUV422_YUYV", 2, 1, {{4, 1}}},
    {"YVU420_SEMIPLANAR", 2, 2, {{2, 2}, {2, 1}}},
    {"YUV420_PLANAR", 2, 2, {{2, 2}, {1, 1}, {1, 1}}},
    {"RGBA8888", 1, 1, {{4, 1}}},
};

int64_t planeBytes(NativeFormatCode format, int32_t plane, int32_t width, int32_t height) {
    constexpr int64_t kTooMany = int64_t{INT32_MAX} + 1;
    const PlaneSize size = planeSize(format, plane, width, height);
    // Limiting the row first keeps the product within 64 bits. The result is then at most one
    // above INT32_MAX, which allocate() refuses.
    return std::min(std::min(size.rowBytes, kTooMany) * size.rows, kTooMany);
}

kavori_ImageDataEx partOf(const kavori_ImageData& image, const Rect& rect) {
    // The same rounding as in planeSize(): a width of 5 has rows of 6 bytes. A part at column 4
    // and row 2 then starts at luma byte 16 and chroma byte 10, because chroma has half the rows
    // but as many bytes in each.
    const int32_t pitch = (image.width + 1) & ~1;
    return {widthOf(rect),
            heightOf(rect),
            {static_cast<uint8_t*>(image.planes[0]) + rect.top * pitch + rect.left,
             static_cast<uint8_t*>(image.planes[1]) + rect.top / 2 * pitch + rect.left},
            {pitch, pitch}};
}

}  // namespace

NativeFormatCode getNativeFormatCode(const char* name) {
    // Starts at 1, since entry 0 has a null name that strcmp() must not get.
    for (size_t code = 1; name && code < std::size(kFormats); ++code) {
        if (std::strcmp(name, kFormats[code].name) == 0) return static_cast<NativeFormatCode>(code);
    }
    return kNoFormat;
}

const char* nameOf(NativeFormatCode format) {
    return kFormats[format].name;
}

PlaneSize planeSize(NativeFormatCode code, int32_t plane, int32_t width, int32_t height) {
    const Format& format = kFormats[code];
    // Rounds up to whole blocks, in 64 bits so that the sum cannot overflow. 5 x 3 in 4:2:0
    // semi-planar is 3 x 2 blocks: luma 6 bytes by 4 rows, chroma 6 by 2.
    const int64_t columns = (int64_t{width} + format.blockWidth - 1) / format.blockWidth;
    const int64_t rows = (int64_t{height} + format.blockHeight - 1) / format.blockHeight;
    return {columns * format.block[plane].rowBytes, rows * format.block[plane].rows};
}

int64_t imageBytes(NativeFormatCode format, int32_t width, int32_t height) {
    int64_t bytes = 0;
    for (int32_t plane = 0; plane < kPlanes; ++plane) bytes += planeBytes(format, plane, width, height);
    return bytes;
}

// The image borrows the block, whose length is not checked here. Planes that the format lacks stay
// null.
Status setNativeImageData(kavori_ImageData* image, NativeFormatCode format, int32_t width, int32_t height,
                          void* block) {
    if (format == kNoFormat) return kUnsupported;
    *image = {width, height, {}};
    auto* next = static_cast<uint8_t*>(block);
    for (int32_t plane = 0; plane < kPlanes && kFormats[format].block[plane].rows > 0; ++plane) {
        image->planes[plane] = next;
        next += planeBytes(format, plane, width, height);
    }
    return kOk;
}

Status allocNativeImageData(NativeImage* image, NativeFormatCode format, int32_t width, int32_t height) {
    if (format == kNoFormat || format == kYuv422Yuyv) return kUnsupported;
    if (width < 1 || height < 1) return kInvalidArgument;
    HeapArray<uint8_t> block = allocate<uint8_t>(imageBytes(format, width, height));
    if (!block) return kOutOfMemory;
    // Stored after the last step that can fail; an earlier block is freed here. The call below
    // resets size and planes but not the block, as it sees the image as a plain kavori_ImageData.
    image->block = std::move(block);
    return setNativeImageData(image, format, width, height, image->block.get());
}

void clearToBlack(const kavori_ImageData& image) {
    // Chroma is neutral at 128, so the order of U and V does not matter.
    constexpr uint8_t kBlack[] = {0, 128};
    for (int32_t plane = 0; plane < 2; ++plane) {
        std::fill_n(static_cast<uint8_t*>(image.planes[plane]),
                    planeBytes(kYuv420Semiplanar, plane, image.width, image.height), kBlack[plane]);
    }
}

Status copyRect(const kavori_ImageData& destination, const Rect& to, const kavori_ImageData& source,
                const Rect& from, NativeFormatCode format) {
    kavori_ImageDataEx target = partOf(destination, to);
    const kavori_ImageDataEx origin = partOf(source, from);
    return kavori_Zelvan3_imageCopy(&target, &origin, nameOf(format));
}

}  // namespace bridge
