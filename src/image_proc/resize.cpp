#include "concurrent/bands.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"
#include "image_proc/resample.h"

namespace KAV_ENGINE {

namespace {

template <class Layout>
Status resample(ImageProc* proc, const Image& dst, const Image& src) {
    return resamplePlane<Layout>(proc->heap, proc->executor, dst, src);
}

// The 32-bit orders other than kRgba8888: rows are mixed before columns, and everything is truncated.
Status resampleTruncating(ImageProc* proc, const Image& dst, const Image& src) {
    if (isEmpty(dst) || isEmpty(src)) return kOk;
    if (!Stretch::takes(dst) || !Stretch::takes(src)) return kInvalidArgument;
    const Stretch stretch(src.width, dst.width);
    return forBands(proc->executor, dst.height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const RowPair rows(y, src.height, dst.height);
            const uint8_t *upper = rowOf(&src, rows.upper), *lower = rowOf(&src, rows.lower);
            uint8_t* out = rowOf(&dst, y);
            const auto mixed = [&](int32_t i) {
                return upper[i] * (32768 - rows.weight) + lower[i] * rows.weight;
            };
            const auto fill = [&](int32_t begin, int32_t end, int32_t column) {
                for (int32_t i = begin * 4; i < end * 4; ++i) {
                    out[i] = static_cast<uint8_t>(mixed(column * 4 + i % 4) >> 15);
                }
            };
            fill(0, stretch.left, 0);
            for (int32_t x = stretch.left; x < stretch.right; ++x) {
                const int64_t position = stretch.offset + int64_t{x} * stretch.step;
                const auto column = static_cast<int32_t>(position >> 15) * 4;
                const auto weight = static_cast<int32_t>(position & 32767);
                for (int32_t c = 0; c < 4; ++c) {
                    const int32_t left = mixed(column + c) >> 10, right = mixed(column + 4 + c) >> 10;
                    out[x * 4 + c] = static_cast<uint8_t>((left * (32768 - weight) + right * weight) >> 20);
                }
            }
            fill(stretch.right, dst.width, src.width - 1);
        }
        return kOk;
    });
}

// A source without chroma of the destination's kind gives the luma only.
Status resampleYuv(ImageProc* proc, const Image* dst, const Image* src) {
    Status status = resample<Bytes<1>>(proc, *dst, *src);
    const bool hasPairs = isSemiplanar420(dst->format);
    if (hasPairs ? !isSemiplanar420(src->format) : !Image_isYuvPlanar(src->format)) return status;
    if (hasPairs) {
        status |= resample<BytePairs>(proc, planeView(dst, 1), planeView(src, 1));
    } else {
        status |= resample<Bytes<1>>(proc, planeView(dst, 1), planeView(src, 1));
        status |= resample<Bytes<1>>(proc, planeView(dst, 2), planeView(src, 2));
    }
    if (status == kOk && !isEmpty(*dst) && !isEmpty(*src)) repeatLastChroma(dst);
    return status;
}

bool canResample(ImageFormat format) {
    const bool isPlanar = format == kYuv420Planar || (kPlanarYuvRoutes && format == kYuv422Planar);
    return isPlanar || isSemiplanar420(format) || Image_isUint8888(format) || format == kRgb888 ||
           format == kBgr888 || format == kUint8 || format == kUint16 || format == kInt32 ||
           format == kFloat || format == kUint88;
}

}  // namespace

Status ImageProc_resizeImage(ImageProc* proc, Image* dst, const Image* src) {
    if (haveOneSize(dst, src)) {
        return dst->format == src->format ? Image_copy(dst, src) : ImageProc_cvt(proc, dst, src);
    }
    if (!canResample(dst->format)) return kUnsupported;
    if (pixelBytes(dst->format) != pixelBytes(src->format)) return kInvalidArgument;

    switch (dst->format) {
        case kRgb888:
        case kBgr888:
            return resample<Bytes<3>>(proc, *dst, *src);
        case kRgba8888:
            return resample<Bytes<4>>(proc, *dst, *src);
        case kUint8:
            return resample<Bytes<1>>(proc, *dst, *src);
        case kUint88:
            return resample<BytePairs>(proc, *dst, *src);
        case kUint16:
            return resample<Uint16s>(proc, *dst, *src);
        case kInt32:
            return resample<Int32s>(proc, *dst, *src);
        case kFloat:
            return resample<Floats>(proc, *dst, *src);
        default:
            return Image_isUint8888(dst->format) ? resampleTruncating(proc, *dst, *src)
                                                 : resampleYuv(proc, dst, src);
    }
}

}  // namespace KAV_ENGINE
