#include <cstring>
#include <type_traits>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

template <class Dst, class Src>
Dst convert(Src value) {
    if constexpr (std::is_same_v<Dst, uint8_t> && std::is_same_v<Src, int32_t>) {
        return toByte(value);
    } else if constexpr (std::is_same_v<Dst, uint8_t> && std::is_same_v<Src, float>) {
        return static_cast<uint8_t>(value > 0 ? std::min(value, 255.0f) : 0.0f);
    } else if constexpr (std::is_same_v<Dst, int32_t> && std::is_same_v<Src, float>) {
        return toInt32(value);
    } else if constexpr (std::is_same_v<Dst, uint16_t> && std::is_same_v<Src, float>) {
        // Saturates as a 32-bit integer, of which the low half is kept.
        if (!(value > 0)) return 0;
        return static_cast<uint16_t>(value < 4294967296.0f ? static_cast<uint32_t>(value) : 0xFFFFFFFF);
    } else {
        return static_cast<Dst>(value);
    }
}

using RowConverter = void (*)(uint8_t* dst, const uint8_t* src, int32_t width);

template <class Dst, class Src>
void convertRow(uint8_t* dstRow, const uint8_t* srcRow, int32_t width) {
    if constexpr (std::is_same_v<Dst, Src>) {
        std::memcpy(dstRow, srcRow, width * sizeof(Dst));
    } else {
        auto* __restrict dst = reinterpret_cast<Stored<Dst>*>(dstRow);
        const auto* __restrict src = reinterpret_cast<const Stored<Src>*>(srcRow);
        for (int32_t x = 0; x < width; ++x) dst[x] = convert<Dst, Src>(src[x]);
    }
}

void greyToRgb(uint8_t* __restrict dst, const uint8_t* __restrict src, int32_t width) {
    for (int32_t x = 0; x < width; ++x) dst[3 * x] = dst[3 * x + 1] = dst[3 * x + 2] = src[x];
}

// The formats whose first plane is luma that conversions take for kUint8.
bool isLuma(ImageFormat format) {
    return (format >= kYuv422Planar && format <= kYuv420Semiplanar) || format == kYvu420Semiplanar ||
           format == kUint8;
}

constexpr struct {
    ImageFormat dst, src;
    RowConverter convert;
} kConverters[] = {
    {kUint8, kUint8, convertRow<uint8_t, uint8_t>},
    {kUint8, kUint16, convertRow<uint8_t, uint16_t>},
    {kUint8, kInt32, convertRow<uint8_t, int32_t>},
    {kUint8, kFloat, convertRow<uint8_t, float>},
    {kUint16, kUint8, convertRow<uint16_t, uint8_t>},
    {kUint16, kUint16, convertRow<uint16_t, uint16_t>},
    {kUint16, kFloat, convertRow<uint16_t, float>},
    {kInt32, kUint8, convertRow<int32_t, uint8_t>},
    {kInt32, kUint16, convertRow<int32_t, uint16_t>},
    {kInt32, kInt32, convertRow<int32_t, int32_t>},
    {kInt32, kFloat, convertRow<int32_t, float>},
    {kFloat, kUint8, convertRow<float, uint8_t>},
    {kFloat, kUint16, convertRow<float, uint16_t>},
    {kFloat, kInt32, convertRow<float, int32_t>},
    {kFloat, kFloat, convertRow<float, float>},
    {kRgb888, kUint8, greyToRgb},
    {kBgr888, kUint8, greyToRgb},
};

// Null for pairs that are not converted sample by sample.
RowConverter findConverter(ImageFormat dst, ImageFormat src) {
    const bool isYuvDst = isLuma(dst) && dst != kUint8, isYuvSrc = isLuma(src) && src != kUint8;
    if (isYuvDst && src != kInt32 && src != kFloat) return nullptr;
    if (isYuvSrc && (dst == kRgb888 || dst == kBgr888)) return nullptr;
    if (dst == kUint16 && isYuvSrc && !isSemiplanar420(src)) return nullptr;
    for (const auto& entry : kConverters) {
        if (entry.dst == (isYuvDst ? kUint8 : dst) && entry.src == (isYuvSrc ? kUint8 : src)) {
            return entry.convert;
        }
    }
    return nullptr;
}

Status convertColour(ImageProc* proc, Image* dst, const Image* src) {
    Status status = kUnsupported;
    if (src->format == kYuv420Semiplanar) {
        status = ImageProc_cvtImageYuv420(proc, dst, src);
    } else if (src->format == kYvu420Semiplanar) {
        status = ImageProc_cvtImageYvu420(proc, dst, src);
    } else if (src->format == kRgb888 || src->format == kBgr888) {
        status = ImageProc_cvtImageRgb888(proc, dst, src);
    }
    return status == kUnsupported ? kInvalidArgument : status;
}

}  // namespace

Status ImageProc_cvt(ImageProc* proc, Image* dst, const Image* src) {
    if (!src->width || !src->height || !dst->width || !dst->height) return kFailure;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    if (isSemiplanar420(dst->format) && dst->format == src->format) return Image_copy(dst, src);

    const RowConverter convert = findConverter(dst->format, src->format);
    if (!convert) return convertColour(proc, dst, src);
    return forBands(proc->executor, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) convert(rowOf(dst, y), rowOf(src, y), dst->width);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
