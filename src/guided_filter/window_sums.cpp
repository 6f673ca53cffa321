#include "guided_filter/window_sums.h"

#include <algorithm>

#include "image_proc/box_mean.h"
#include "image_proc/running_sums.h"

namespace KAV_ENGINE {

namespace {

// Windows along diagonals, which lead from row to row and kStep (1 or -1) columns to the side each time.
template <class Out, class In, int kStep>
class Slope {
  public:
    Slope(Image* dst, const Image* src, int32_t radius)
        : dst_(dst), src_(src), radius_(radius), width_(dst->width), height_(dst->height) {}

    void sumBand(Band band) const {
        Out* first = alignedSamplesOf<Out>(dst_, band.begin);
        for (int32_t x = 0; x < width_; ++x) first[x] = sumAt(x, band.begin);
        for (int32_t y = band.begin + 1; y < band.end; ++y) slideTo(y);
    }

  private:
    // How many steps the line through (x, y) goes on in the image.
    int32_t stepsDown(int32_t x, int32_t y) const {
        return std::min(height_ - 1 - y, kStep < 0 ? x : width_ - 1 - x);
    }
    int32_t stepsUp(int32_t x, int32_t y) const { return std::min(y, kStep < 0 ? width_ - 1 - x : x); }

    // The sample `steps` further on the line through (x, y), or the last one before the line leaves the
    // image.
    In sampleFrom(int32_t x, int32_t y, int32_t steps) const {
        steps = std::clamp(steps, -stepsUp(x, y), stepsDown(x, y));
        return alignedSamplesOf<const In>(src_, y + steps)[x + kStep * steps];
    }

    // The repeated ends are multiplied, so that no window takes longer than its line.
    Out sumAt(int32_t x, int32_t y) const {
        const int32_t up = std::min(radius_, stepsUp(x, y)), down = std::min(radius_, stepsDown(x, y));
        uint32_t sum = static_cast<uint32_t>(radius_ - up) * sampleFrom(x, y, -up) +
                       static_cast<uint32_t>(radius_ - down) * sampleFrom(x, y, down);
        for (int32_t i = -up; i <= down; ++i) sum += sampleFrom(x, y, i);
        return static_cast<Out>(sum);
    }

    // From the windows of the row above.
    void slideTo(int32_t y) const {
        const int32_t margin = std::min(radius_, width_ - 1) + 1;
        const int32_t end = std::max(margin, width_ - margin);
        Out* __restrict out = alignedSamplesOf<Out>(dst_, y);
        const Out* __restrict above = alignedSamplesOf<const Out>(dst_, y - 1) - kStep;

        const auto slideAt = [&](int32_t x) {
            const int32_t before = x - kStep;
            out[x] = before < 0 || before >= width_ ? sumAt(x, y)
                                                    : static_cast<Out>(above[x] + sampleFrom(x, y, radius_) -
                                                                       sampleFrom(before, y - 1, -radius_));
        };
        for (int32_t x = 0; x < margin; ++x) slideAt(x);
        const int32_t down = std::min(radius_, height_ - 1 - y), up = std::min(radius_, y - 1) + 1;
        const In* __restrict entering = alignedSamplesOf<const In>(src_, y + down) + kStep * down;
        const In* __restrict leaving = alignedSamplesOf<const In>(src_, y - up) - kStep * up;
        for (int32_t x = margin; x < end; ++x) {
            out[x] = static_cast<Out>(above[x] + entering[x] - leaving[x]);
        }
        for (int32_t x = end; x < width_; ++x) slideAt(x);
    }

    Image* dst_;
    const Image* src_;
    int32_t radius_, width_, height_;
};

// Every band begins with windows that are summed in full, so it is worth its while only when it is high.
template <class Out, class In, int kStep>
Status sumSlopes(Image* dst, const Image* src, int32_t radius, Pel* pel) {
    const Slope<Out, In, kStep> slope(dst, src, radius);
    const BandRule rule = {.alignment = 1, .smallest = 32 + 2 * std::min(radius, dst->height)};
    return forBands(pel, cutRows(pel, dst->height, rule), [&](Band band) {
        slope.sumBand(band);
        return kOk;
    });
}

template <class Out, class In>
Status sum(Line line, Image* dst, const Image* src, int32_t radius, Pel* pel) {
    if (!dst || !src || radius < 0) return kInvalidArgument;
    Image area = *src;  // a guide may be larger than the rectangle that is worked on
    area.width = dst->width;
    area.height = dst->height;
    switch (line) {
        case Line::row:
            return sumRows<Out, Out, In>(pel, dst, &area, {radius});
        case Line::column:
            return sumColumns<Out, Out, In>(pel, dst, &area, {radius});
        case Line::diagonal:
            return sumSlopes<Out, In, 1>(dst, src, radius, pel);
        case Line::antidiagonal:
            return sumSlopes<Out, In, -1>(dst, src, radius, pel);
    }
    return kInvalidArgument;
}

template <class Out, class In>
Status sumSquares(Image* dst, const Image* src, Image* work, int32_t radius, Pel* pel) {
    if (!dst || !src || !work) return kInvalidArgument;
    const Status status = sum<Out, In>(Line::row, work, src, radius, pel);
    return status != kOk ? status : sum<Out, Out>(Line::column, dst, work, radius, pel);
}

// Calls `function` with a value of the destination's and one of the source's sample type.
template <class Function>
Status withSampleTypes(const Image* dst, const Image* src, const Function& function) {
    if (!dst || !src) return kInvalidArgument;
    constexpr uint8_t u8 = 0;
    constexpr uint16_t u16 = 0;
    constexpr uint32_t u32 = 0;
    if (dst->format == kUint16 && src->format == kUint8) return function(u16, u8);
    if (dst->format == kUint16 && src->format == kUint16) return function(u16, u16);
    if (dst->format == kInt32 && src->format == kUint8) return function(u32, u8);
    if (dst->format == kInt32 && src->format == kUint16) return function(u32, u16);
    if (dst->format == kInt32 && src->format == kInt32) return function(u32, u32);
    return kUnsupported;
}

Status blur8(int32_t channels, Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
             int32_t lengthY, Pel* pel) {
    if (!dst || !src || !work || !rowBuffer || lengthX < 0 || lengthY < 0) return kInvalidArgument;
    if (lengthY >> 1 > kLargestShortRadius) return kInvalidArgument;  // the row buffer cannot hold such sums
    const Status status = boxMeanOfRows(pel, work, src, channels, lengthX >> 1);
    return status != kOk ? status
                         : boxMeanOfColumns(pel, dst, work, channels, lengthY >> 1, rowBuffer->plane0);
}

}  // namespace

Status sumLines(Line line, Image* dst, const Image* src, int32_t radius, Pel* pel) {
    const bool isStraight = line == Line::row || line == Line::column;
    return withSampleTypes(dst, src, [=]<class Out, class In>(Out, In) {
        return isStraight && sizeof(Out) == 4 && sizeof(In) == 1 ? kUnsupported
                                                                 : sum<Out, In>(line, dst, src, radius, pel);
    });
}

Status sum_hori(Image* dst, const Image* src, int32_t r, Pel* pel) {
    return sumLines(Line::row, dst, src, r, pel);
}
Status sum_vert(Image* dst, const Image* src, int32_t r, Pel* pel) {
    return sumLines(Line::column, dst, src, r, pel);
}
Status sum_diag(Image* dst, const Image* src, int32_t r) {
    return sumLines(Line::diagonal, dst, src, r, nullptr);
}
Status sum_anti(Image* dst, const Image* src, int32_t r) {
    return sumLines(Line::antidiagonal, dst, src, r, nullptr);
}

Status sum_sqre(Image* dst, const Image* src, Image* work, int32_t r, Pel* pel) {
    return withSampleTypes(
        dst, src, [=]<class Out, class In>(Out, In) { return sumSquares<Out, In>(dst, src, work, r, pel); });
}

#define KAV_SUMS_ON_PEL(name, line, Out, In)                         \
    Status name(Image* dst, const Image* src, int32_t r, Pel* pel) { \
        return sum<Out, In>(Line::line, dst, src, r, pel);           \
    }
#define KAV_SUMS(name, line, Out, In)                          \
    Status name(Image* dst, const Image* src, int32_t r) {     \
        return sum<Out, In>(Line::line, dst, src, r, nullptr); \
    }
#define KAV_SQUARE_SUMS(name, Out, In)                                            \
    Status name(Image* dst, const Image* src, Image* work, int32_t r, Pel* pel) { \
        return sumSquares<Out, In>(dst, src, work, r, pel);                       \
    }
KAV_SUMS_ON_PEL(sum_hori_u8_to_u16, row, uint16_t, uint8_t)
KAV_SUMS_ON_PEL(sum_hori_u16_to_u16, row, uint16_t, uint16_t)
KAV_SUMS_ON_PEL(sum_hori_u16_to_u32, row, uint32_t, uint16_t)
KAV_SUMS_ON_PEL(sum_hori_u32_to_u32, row, uint32_t, uint32_t)
KAV_SUMS_ON_PEL(sum_vert_u8_to_u16, column, uint16_t, uint8_t)
KAV_SUMS_ON_PEL(sum_vert_u16_to_u16, column, uint16_t, uint16_t)
KAV_SUMS_ON_PEL(sum_vert_u16_to_u32, column, uint32_t, uint16_t)
KAV_SUMS_ON_PEL(sum_vert_u32_to_u32, column, uint32_t, uint32_t)
KAV_SUMS(sum_diag_u8_to_u16, diagonal, uint16_t, uint8_t)
KAV_SUMS(sum_diag_u8_to_u32, diagonal, uint32_t, uint8_t)
KAV_SUMS(sum_diag_u16_to_u16, diagonal, uint16_t, uint16_t)
KAV_SUMS(sum_diag_u16_to_u32, diagonal, uint32_t, uint16_t)
KAV_SUMS(sum_diag_u32_to_u32, diagonal, uint32_t, uint32_t)
KAV_SUMS(sum_anti_u8_to_u16, antidiagonal, uint16_t, uint8_t)
KAV_SUMS(sum_anti_u8_to_u32, antidiagonal, uint32_t, uint8_t)
KAV_SUMS(sum_anti_u16_to_u16, antidiagonal, uint16_t, uint16_t)
KAV_SUMS(sum_anti_u16_to_u32, antidiagonal, uint32_t, uint16_t)
KAV_SUMS(sum_anti_u32_to_u32, antidiagonal, uint32_t, uint32_t)
KAV_SQUARE_SUMS(sum_sqre_u8_to_u16, uint16_t, uint8_t)
KAV_SQUARE_SUMS(sum_sqre_u8_to_u32, uint32_t, uint8_t)
KAV_SQUARE_SUMS(sum_sqre_u16_to_u16, uint16_t, uint16_t)
KAV_SQUARE_SUMS(sum_sqre_u16_to_u32, uint32_t, uint16_t)
KAV_SQUARE_SUMS(sum_sqre_u32_to_u32, uint32_t, uint32_t)

Status box_blur_u8(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                   int32_t lengthY, Pel* pel) {
    return blur8(1, dst, src, work, rowBuffer, lengthX, lengthY, pel);
}

Status box_blur_u88(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                    int32_t lengthY, Pel* pel) {
    return blur8(2, dst, src, work, rowBuffer, lengthX, lengthY, pel);
}

Status box_blur_u16(Image* dst, const Image* src, Image* work, Image* rowBuffer, int32_t lengthX,
                    int32_t lengthY, Pel* pel) {
    if (!dst || !src || !work || !rowBuffer || lengthX < 0 || lengthY < 0) return kInvalidArgument;
    const ScaledMean<uint32_t, 15> rowMean(lengthX | 1);
    const ScaledMean<uint64_t, 31> columnMean(lengthY | 1);
    const Status status = sumRows<uint16_t, uint32_t, uint16_t>(pel, work, src, {lengthX >> 1}, rowMean);
    if (status != kOk) return status;
    return sumColumns<uint16_t, uint32_t, uint16_t>(pel, dst, work, {lengthY >> 1}, columnMean,
                                                    rowBuffer->plane0);
}

}  // namespace KAV_ENGINE
