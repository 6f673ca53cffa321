/*
 * Fits a linear model of the luma to the window around each pixel and averages the models into the
 * base layer. Prefix sums along the rows and then down the columns give integral images, from
 * which a window's sum and sum of squares follow by a few additions, whatever its size. Mean and
 * variance come from these, and from them the two bytes of a model. Every pass has to be complete
 * before the next starts, as it reads what the former wrote. Rows are worked on independently,
 * except for the column sums, which are split into vertical stripes.
 */
#include "wdr2/base_layer.h"

#include <algorithm>

#include "concurrent/pel_kernel.h"
#include "core/wide_vectors.h"
#include "image_proc/box_mean.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

// Columns that are worked on together: their sums stay in the cache.
constexpr int32_t kStripe = 256;

// The integral images wrap, but a difference of their values is exact while the sum that it stands for has 32
// bits. The squares of this many bytes always do; larger windows are added up in slices.
constexpr int32_t kMostPixelsInSlice = 0xFFFFFFFF / (255 * 255);

// ----------------------------------------------------------------------------------- integral images

void sumRow(Image* sums, Image* squareSums, const Image* guide, int32_t y) {
    const uint8_t* luma = rowOf(guide, y);
    auto *sumRow = samplesOf<uint32_t>(sums, y), *squareRow = samplesOf<uint32_t>(squareSums, y);
    // Both sums restart in each row, so rows can be summed in any order. The rows above are added
    // by accumulateColumns.
    uint32_t sum = 0, squares = 0;
    for (int32_t x = 0, width = guide->width; x < width; ++x) {
        const uint32_t value = luma[x];
        sumRow[x] = sum += value;
        squareRow[x] = squares += value * value;
    }
}

void accumulateColumns(Image* image, int32_t begin, int32_t end, int32_t height) {
    // Row 0 is complete already. The order is strictly downwards, since each row needs the
    // finished one above; stripes touch only their own columns and can run side by side.
    for (int32_t y = 1; y < height; ++y) {
        const auto* __restrict above = samplesOf<uint32_t>(image, y - 1);
        auto* __restrict row = samplesOf<uint32_t>(image, y);
        for (int32_t x = begin; x < end; ++x) row[x] = row[x] + above[x];
    }
}

// -------------------------------------------------------------------------------------- coefficients

// The places of a line from `begin` to before `end`.
struct Span {
    int32_t begin, end;

    int32_t size() const { return end - begin; }
};

// Shared by the workers of all rows: the integral images are only read, and each worker writes its
// own row of coefficients.
struct Filter {
    Image* coefficients;
    const Image *sums, *squareSums;
    int32_t width, height, radius;
    float epsilon;

    // Cut off at both ends of the line: with radius 2 and a length of 10, place 0 gives 0 to 3,
    // place 5 gives 3 to 8 and place 9 gives 7 to 10, the end excluded.
    Span windowAround(int32_t place, int32_t lineLength) const {
        return {std::max(place - radius, 0), std::min(place + radius + 1, lineLength)};
    }
    // A window 101 pixels wide allows 66051 / 101 = 653 rows. The argument check in
    // Wdr2_GuidedFilter keeps this at 1 or more; at 0 the loop over slices would not advance.
    int32_t rowsInSlice() const { return kMostPixelsInSlice / std::min(2 * radius + 1, width); }
};

// Adds or takes away, for each column of a stripe, the sum of its window's columns over rows 0 to y.
template <int32_t kSign>
[[gnu::always_inline]] inline void addRowsUpTo(uint32_t* __restrict sums, const Filter& filter,
                                               const Image* integral, int32_t y, Span stripe) {
    // Above the first row there is nothing to add or take away.
    if (y < 0) return;
    const auto* __restrict row = samplesOf<uint32_t>(integral, y);
    const int32_t radius = filter.radius, first = stripe.begin;
    // From this column on the window reaches past the right edge and ends at the last column
    // instead. With width 10 and radius 2, columns 8 and 9 take the whole row.
    const int32_t cutAtRight = std::clamp(filter.width - radius, first, stripe.end);
    const uint32_t wholeRow = row[filter.width - 1];
    // A sign of -1 turns into an unsigned factor that wraps, which subtracts modulo 2 to the 32nd.
    for (int32_t x = first; x < cutAtRight; ++x) sums[x - first] += kSign * row[x + radius];
    for (int32_t x = cutAtRight; x < stripe.end; ++x) sums[x - first] += kSign * wholeRow;
    // Columns up to the radius have windows that begin at column 0, so nothing is left of them to
    // remove.
    for (int32_t x = std::max(first, radius + 1); x < stripe.end; ++x)
        sums[x - first] -= kSign * row[x - radius - 1];
}

// The window sums of a stripe, each rounded once.
[[gnu::always_inline]] inline void sumWindows(float* __restrict result, const Filter& filter,
                                              const Image* integral, Span rows, Span stripe) {
    const int32_t count = stripe.size(), rowsInSlice = filter.rowsInSlice();
    uint32_t slice[kStripe];
    const auto sumSlice = [&](int32_t top) __attribute__((always_inline)) {
        std::fill_n(slice, count, 0);
        addRowsUpTo<+1>(slice, filter, integral, std::min(top + rowsInSlice, rows.end) - 1, stripe);
        addRowsUpTo<-1>(slice, filter, integral, top - 1, stripe);
    };
    if (rows.size() <= rowsInSlice) {
        sumSlice(rows.begin);
        for (int32_t i = 0; i < count; ++i) result[i] = static_cast<float>(slice[i]);
        return;
    }
    double total[kStripe] = {};  // exact: there are 53 bits
    // 1500 rows in slices of 653 start at 0, 653 and 1306; the last slice is cut to 194 rows.
    for (int32_t top = rows.begin; top < rows.end; top += rowsInSlice) {
        sumSlice(top);
        for (int32_t i = 0; i < count; ++i) total[i] += slice[i];
    }
    for (int32_t i = 0; i < count; ++i) result[i] = static_cast<float>(total[i]);
}

// Not-a-number gives 0.
inline uint8_t roundedByte(float value) {
    // The order of arguments matters: std::max returns its first one when the comparison with
    // not-a-number fails.
    return static_cast<uint8_t>(static_cast<int32_t>(std::min(255.0f, std::max(0.0f, value + 0.5f))));
}

KAV_WIDE_VECTORS void findCoefficients(const Filter filter, int32_t y) {
    const Span rows = filter.windowAround(y, filter.height);
    for (int32_t first = 0; first < filter.width; first += kStripe) {
        const Span stripe = {first, std::min(first + kStripe, filter.width)};
        float sums[kStripe], squareSums[kStripe];
        sumWindows(sums, filter, filter.sums, rows, stripe);
        sumWindows(squareSums, filter, filter.squareSums, rows, stripe);
        uint8_t* __restrict out = rowOf(filter.coefficients, y) + 2 * first;
        for (int32_t i = 0; i < stripe.size(); ++i) {
            // Counts only the pixels inside the image, so that the mean does not darken at the
            // borders: a corner with radius 2 has 9 pixels, not 25.
            const int32_t pixels = rows.size() * filter.windowAround(first + i, filter.width).size();
            const float share = 1.0f / static_cast<float>(pixels);
            const float mean = sums[i] * share;
            const float variance = squareSums[i] * share - mean * mean;
            // With variance 300, epsilon 100 and mean 80, a is 0.75, stored as 191, and b is 20.
            // Rounding can leave the variance of a flat window slightly below 0; a slightly
            // negative a is stored as 0.
            const float a = variance / (variance + filter.epsilon);
            out[2 * i] = roundedByte(a * 255.0f);
            out[2 * i + 1] = roundedByte(mean - a * mean);
        }
    }
}

}  // namespace

Status Wdr2_GuidedFilter(ImageProcGF* gf, Image* coefficients, const Image* guide, Image* sums,
                         Image* squareSums, int32_t window, float epsilon) {
    if (guide->format != kUint8 && !isSemiplanar420(guide->format)) return kUnsupported;
    // Only the bytes per pixel and the extent are compared, so another format of the same pixel
    // size passes.
    const auto fits = [&](const Image* image, ImageFormat format) {
        return pixelBytes(image->format) == pixelBytes(format) && covers(image, guide);
    };
    const int32_t width = guide->width, height = guide->height;
    // An even window counts as the next odd one, because the radius is window / 2: 4 acts as 5.
    // One row of a window must fit into a slice.
    if (!fits(coefficients, kUint88) || !fits(sums, kInt32) || !fits(squareSums, kInt32) || window < 1 ||
        std::min(window | 1, width) > kMostPixelsInSlice) {
        return kInvalidArgument;
    }
    if (isEmpty(*guide)) return kOk;

    Status status = forItems(gf->pel, height, [&](int32_t y) {
        sumRow(sums, squareSums, guide, y);
        return kOk;
    });
    if (status != kOk) return status;
    // A width of 600 makes three stripes, the last one of 88 columns.
    status = forItems(gf->pel, (width - 1) / kStripe + 1, [&](int32_t stripe) {
        const int32_t begin = stripe * kStripe, end = std::min(begin + kStripe, width);
        for (Image* image : {sums, squareSums}) accumulateColumns(image, begin, end, height);
        return kOk;
    });
    if (status != kOk) return status;
    // A larger radius would select the same pixels, as windows are cut off at the edges; the bound
    // keeps place + radius + 1 from overflowing.
    const int32_t radius = std::min(window / 2, std::max(width, height));
    const Filter filter = {coefficients, sums, squareSums, width, height, radius, epsilon};
    return forItems(gf->pel, height, [&](int32_t y) {
        findCoefficients(filter, y);
        return kOk;
    });
}

Status reduceLuma(ImageProc* proc, Image* small, Image* luma, const Image* input) {
    // `luma` refers to the pixels of the input, which have to stay valid as long as it is used.
    const Status status = Image_initSubImageY(luma, input, 0, 0, input->width, input->height);
    return status == kOk ? ImageProc_resizeImage(proc, small, luma) : status;
}

// Each pixel lies in many windows, so their models are averaged at the end, with the same radius
// that they were fitted with.
Status Wdr2Blur_createBlurImage(Wdr2Blur* blur) {
    const int32_t window = blur->parameters->smallFilterSize;
    Status status = reduceLuma(blur->proc, &blur->smallLuma, &blur->luma, blur->input);
    if (status != kOk) return status;
    status = Wdr2_GuidedFilter(blur->gf, &blur->coefficients, &blur->smallLuma, &blur->sums,
                               &blur->squareSums, window, blur->parameters->epsilon);
    if (status != kOk) return status;
    // A mean that came out too dark would brighten the whole picture.
    return exactBoxMean(nullptr, blur->proc->heap, &blur->guided, &blur->coefficients, window / 2);
}

}  // namespace KAV_ENGINE
