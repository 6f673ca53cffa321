// Writes decoded MCUs as YUV: samples are copied, chroma is thinned out where the format has less of it.
#include <algorithm>
#include <cstring>

#include "jpeg/decoder/mcu_cells.h"
#include "jpeg/decoder/output.h"
#include "jpeg/yuv_planes.h"

namespace KAV_ENGINE {

namespace {

bool isSemiplanar(ImageFormat format) {
    return format == kYuv420Semiplanar || format == kYvu420Semiplanar || format == kYuv422Semiplanar ||
           format == kYvu422Semiplanar;
}

// Rows and columns are written in whole chroma blocks, for which every image has room.
class YuvWriter {
  public:
    YuvWriter(Image* image, const Mcu& mcu, const JpegDecRect& rect, const int32_t* curve)
        : planes_(image),
          mcu_(mcu),
          rect_(rect),
          width_(image->width),
          height_(image->height),
          // Only these formats take the curve.
          curve_(isSemiplanar(image->format) || image->format == kYuv444Yuv ? curve : nullptr),
          secondChannel_(image->format != kYvu420Semiplanar && image->format != kYvu422Semiplanar) {
        if (planes_.shiftX) width_ = evenUp(width_);
        if (planes_.shiftX) rect_.x1 = evenUp(rect_.x1);
        if (planes_.shiftY) height_ = evenUp(height_);
    }

    // Chroma that several pixels share comes from one of them. In the semi-planar formats the left pixel
    // gives the first byte and the right one the second, and of two rows the lower one stays.
    void convertAll(bool semiplanar) {
        forCells(mcu_, rect_, width_, height_,
                 [&](const McuCell& cell) { convertPixels(cell.window, semiplanar, semiplanar); });
    }

    // For MCUs with one block of each chroma component. Shared chroma is the mean of both pixels of the upper
    // row.
    void convertFast() {
        forCells(mcu_, rect_, width_, height_, [&](const McuCell& cell) {
            if (mcu_.blockShift == 0) return convertPixels(cell.window, true, false);
            for (int32_t y = cell.window.y0; y < cell.window.y1; ++y) {
                writeLuma(cell, y);
                if (!planes_.shiftX) {
                    writeChroma(cell, y);
                } else if (!planes_.shiftY || y % 2 == 0) {
                    writeSharedChroma(cell, y);
                }
            }
        });
    }

    // Where the picture ends on an odd height, the image has a spare luma row below.
    void fillSpareRow() {
        if (!planes_.shiftY || rect_.y1 != height_ - 1) return;
        const int32_t begin = std::max(rect_.x0, 0);
        const int32_t end = std::min(rect_.x1, width_);
        if (begin >= end || rect_.y1 < 1) return;
        std::memcpy(planes_.lumaRow(rect_.y1) + begin, planes_.lumaRow(rect_.y1 - 1) + begin, end - begin);
    }

  private:
    uint8_t light(uint8_t sample) const { return curve_ ? static_cast<uint8_t>(curve_[sample]) : sample; }

    void convertPixels(const JpegDecRect& window, bool splitsPairs, bool lowerRowWins) {
        for (int32_t y = window.y0; y < window.y1; ++y) {
            const bool hasChroma = !planes_.shiftY || y % 2 == 0 || lowerRowWins;
            for (int32_t x = window.x0; x < window.x1; ++x) {
                const int32_t mcuX = x - rect_.x0;
                const int32_t mcuY = y - rect_.y0;
                planes_.lumaAt(x, y) = light(mcu_.sample(0, mcuX, mcuY));
                if (!hasChroma) continue;
                const int32_t chromaX = x >> planes_.shiftX;
                const int32_t chromaY = y >> planes_.shiftY;
                const bool isRight = planes_.shiftX && x % 2 != 0;
                for (int32_t c = 0; c < 2; ++c) {
                    if (isRight && !(splitsPairs && c == secondChannel_)) continue;
                    planes_.chromaAt(c, chromaX, chromaY) = mcu_.sample(1 + c, mcuX, mcuY);
                }
            }
        }
    }

    void writeLuma(const McuCell& cell, int32_t y) {
        const uint8_t* samples =
            mcu_.blocks[0][cell.row * mcu_.cellsX + cell.column] + (y - cell.y) * 8 - cell.x;
        uint8_t* out = planes_.lumaRow(y);
        const int32_t begin = cell.window.x0;
        const int32_t end = cell.window.x1;
        if (planes_.pairBytes != 2) {
            for (int32_t x = begin; x < end; ++x) out[planes_.lumaOffset(x)] = light(samples[x]);
        } else if (curve_) {
            for (int32_t x = begin; x < end; ++x) out[x] = static_cast<uint8_t>(curve_[samples[x]]);
        } else {
            std::memcpy(out + begin, samples + begin, end - begin);
        }
    }

    // The chroma samples beside a row of a cell; column x of the image takes the one at (x - cell.x) >>
    // shift.
    const uint8_t* chromaRow(const McuCell& cell, int32_t component, int32_t y) const {
        const int32_t size = 1 << mcu_.blockShift;
        const int32_t row = (cell.row * size + y - cell.y) >> (mcu_.cellsY - 1);
        return mcu_.blocks[component][0] + row * 8 + (cell.column * size >> (mcu_.cellsX - 1));
    }

    void writeChroma(const McuCell& cell, int32_t y) {
        const int32_t shift = mcu_.cellsX - 1;
        for (int32_t c = 0; c < 2; ++c) {
            const uint8_t* samples = chromaRow(cell, 1 + c, y);
            for (int32_t x = cell.window.x0; x < cell.window.x1; ++x) {
                planes_.chromaAt(c, x, y) = samples[(x - cell.x) >> shift];
            }
        }
    }

    void writeSharedChroma(const McuCell& cell, int32_t y) {
        const int32_t shift = mcu_.cellsX - 1;
        const int32_t first = cell.window.x0 - cell.x;
        const int32_t last = cell.window.x1 - 1 - cell.x;
        const int32_t begin = cell.window.x0 >> 1;
        const int32_t end = (cell.window.x1 + 1) >> 1;
        for (int32_t c = 0; c < 2; ++c) {
            const uint8_t* samples = chromaRow(cell, 1 + c, y);
            uint8_t* out = &planes_.chromaAt(c, 0, y >> planes_.shiftY);
            for (int32_t pair = begin; pair < end; ++pair) {
                const int32_t left = std::max(2 * pair - cell.x, first) >> shift;
                const int32_t right = std::min(2 * pair + 1 - cell.x, last) >> shift;
                out[pair * planes_.chromaBytes] = (samples[left] + samples[right]) >> 1;
            }
        }
    }

    const YuvPlanes planes_;
    const Mcu& mcu_;
    JpegDecRect rect_;
    int32_t width_, height_;
    const int32_t* curve_;
    int32_t secondChannel_;  // of a semi-planar pair: 1 for V, 0 for U
};

Status clear(Image* image, const JpegDecRect* rect) {
    const YuvPlanes planes(image);
    // Chroma that is shared with the column on the left, or the row above, has been written already.
    const int32_t begin = (rect->x0 + planes.shiftX) >> planes.shiftX;
    const int32_t end = (rect->x1 + planes.shiftX) >> planes.shiftX;
    for (int32_t y = rect->y0; y < rect->y1; ++y) {
        uint8_t* luma = planes.lumaRow(y);
        for (int32_t x = rect->x0; x < rect->x1; ++x) luma[planes.lumaOffset(x)] = 0;
        if (planes.shiftY && y % 2 != 0) continue;
        for (int32_t x = begin; x < end; ++x) {
            planes.chromaAt(0, x, y >> planes.shiftY) = planes.chromaAt(1, x, y >> planes.shiftY) = 128;
        }
    }
    return kOk;
}

}  // namespace

// The image's format tells the members apart.
#define KAV_CONVERT(name, convert)                                                                   \
    Status name(Image* image, uint8_t* const luma[4], uint8_t* const cb[4], uint8_t* const cr[4],    \
                const JpegDecRect* rect, int32_t h0, int32_t v0, int32_t h1, int32_t v1, int32_t h2, \
                int32_t v2, int32_t scale, const uint8_t*, const int32_t* enhanceCurve, int32_t,     \
                uint32_t*) {                                                                         \
        const Mcu mcu(luma, cb, cr, h0, v0, h1, v1, h2, v2, scale);                                  \
        YuvWriter writer(image, mcu, *rect, enhanceCurve);                                           \
        writer.convert;                                                                              \
        writer.fillSpareRow();                                                                       \
        return kOk;                                                                                  \
    }

#define KAV_MEMBER(name)                                                                      \
    Status JpegDecImageFunc##name##_clearImage(Image* image, const JpegDecRect* rect) {       \
        return clear(image, rect);                                                            \
    }                                                                                         \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageAll, convertAll(isSemiplanar(image->format))) \
    KAV_CONVERT(JpegDecImageFunc##name##_toImageFast, convertFast())

KAV_MEMBER(Yuv420Planar)
KAV_MEMBER(Yuv420Semiplanar)
KAV_MEMBER(Yuv422Interleaved)
KAV_MEMBER(Yuv422Planar)
KAV_MEMBER(Yuv422Semiplanar)
KAV_MEMBER(Yuv444Yuv)

}  // namespace KAV_ENGINE
