/*
 * Computes square means as a pass along the rows followed by a pass down the columns, both built
 * on the running sums of running_sums.h. How a sum becomes a mean is a template parameter handed
 * through all the helpers, and the radius decides at run time how wide the sums are. The full
 * means join the two passes through a temporary image, while callers with their own buffers run
 * the same passes singly. No state outlives a call.
 */
#include "image_proc/box_mean.h"

#include "image_proc/running_sums.h"

namespace KAV_ENGINE {

namespace {

template <class Sum>
struct Q15Mean : ScaledMean<uint32_t, 15> {
    using ScaledMean::ScaledMean;
};

// The same in one instruction. A window of one sample is still exact with the largest factor of 16 bits.
template <>
struct Q15Mean<uint16_t> {
    // The reciprocal is truncated: a divisor of 3 gives 10922, and a sum of 300 still comes out as
    // 100. A divisor of 1 would give 32768, one more than int16_t holds, hence the minimum.
    explicit Q15Mean(uint32_t divisor) : weight(static_cast<int16_t>(std::min(32768 / divisor, 32767u))) {}
    // The sum survives the cast to a signed type because the longest window used here, 127
    // samples, adds up to at most 127 * 255 = 32385. With radius 64 it could reach 32895 and turn
    // negative.
    int16_t operator()(uint16_t sum) const { return roundedProduct(static_cast<int16_t>(sum), weight); }

    int16_t weight;
};

// Calls pass(mean, a value of the narrowest type that holds the window's sums).
template <template <class> class Mean, class Pass>
Status withMean(int32_t radius, const Pass& pass) {
    const uint32_t length = 2u * radius + 1;
    return radius <= kLargestShortRadius ? pass(Mean<uint16_t>(length), uint16_t{})
                                         : pass(Mean<uint32_t>(length), uint32_t{});
}

template <template <class> class Mean>
Status meanOfRows(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius) {
    return withMean<Mean>(radius, [=]<class Sum>(auto mean, Sum) {
        // Along a row the next sample of the same channel is two bytes away in a pair, so the
        // channel count matters here, while meanOfColumns can do without it.
        return channels == 2 ? sumRows<uint8_t, Sum, uint8_t, 2>(pel, dst, src, {radius}, mean)
                             : sumRows<uint8_t, Sum, uint8_t>(pel, dst, src, {radius}, mean);
    });
}

template <template <class> class Mean>
Status meanOfColumns(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius,
                     uint8_t* lastSums) {
    // Down a column the bytes of a pair never mix, so 10 pairs are treated as 20 single bytes.
    // `lastSums` therefore gets one sum for each byte, not for each pair.
    Image bytes = *src;
    bytes.width *= channels;
    return withMean<Mean>(radius, [&]<class Sum>(auto mean, Sum) {
        return sumColumns<uint8_t, Sum, uint8_t>(pel, dst, &bytes, {radius}, mean, lastSums);
    });
}

template <template <class> class Mean>
Status meanOfSquares(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius) {
    const int32_t channels = src->format == kUint88 ? 2 : 1;
    ScopedImage rowMeans(heap);
    Status status = rowMeans.init(channels == 2 ? kUint88 : kUint8, src->width, src->height);
    // All row means have to be there before the columns start, and `dst` is untouched until then,
    // which is what lets it be the source image.
    if (status == kOk) status = meanOfRows<Mean>(pel, rowMeans, src, channels, radius);
    return status != kOk ? status : meanOfColumns<Mean>(pel, dst, rowMeans, channels, radius, nullptr);
}

}  // namespace

Status boxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius) {
    return meanOfSquares<Q15Mean>(pel, heap, dst, src, radius);
}

Status exactBoxMean(Pel* pel, Heap2* heap, Image* dst, const Image* src, int32_t radius) {
    return meanOfSquares<ExactMean>(pel, heap, dst, src, radius);
}

Status boxMeanOfRows(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius) {
    return meanOfRows<Q15Mean>(pel, dst, src, channels, radius);
}

Status boxMeanOfColumns(Pel* pel, Image* dst, const Image* src, int32_t channels, int32_t radius,
                        uint8_t* lastSums) {
    return meanOfColumns<Q15Mean>(pel, dst, src, channels, radius, lastSums);
}

}  // namespace KAV_ENGINE
