// Sums and means over boxes: along the rows into a temporary, and from there down the columns.
#include <algorithm>
#include <span>

#include "image_proc/filters.h"
#include "image_proc/running_sums.h"

namespace KAV_ENGINE {

namespace {

// One call. `work` has the size of the others, and the samples of `dst`.
struct Box {
    // `executor` is null in calls from ImageProc_boxBlur. For each plane the row pass has finished
    // with `src` and filled `work` before the column pass starts writing `dst`.
    ParallelExecutor* executor;
    Image *dst, *work;
    const Image* src;
    int32_t sizeX, sizeY;
};

// An even size makes a window of one sample less, or of one more.
constexpr int32_t radiusWithin(int32_t size) {
    // A window has 2 * radius + 1 samples: size 5 gives radius 2 and all 5 samples, size 4 gives
    // radius 1 and only 3.
    return (size - 1) / 2;
}
// Size 4 gives radius 2 and 5 samples; odd sizes come out as in radiusWithin.
constexpr int32_t radiusAround(int32_t size) {
    return size / 2;
}

// The row sums are stored as Out and read back as the input of the column pass, so Out has to hold
// the sum of the whole box. Unsigned sums that outgrow it keep their low bits.
template <class Out, class Sum, class In, int kChannels, int32_t (*kRadiusOf)(int32_t)>
Status sumBoxes(const Box& box) {
    const Window alongRows = {kRadiusOf(box.sizeX)};
    const Window downColumns = {.radius = kRadiusOf(box.sizeY), .entersFromAbove = false};
    const Status status = sumRows<Out, Sum, In, kChannels>(box.executor, box.work, box.src, alongRows);
    return status != kOk ? status
                         : sumColumns<Out, Sum, Out, kChannels>(box.executor, box.dst, box.work, downColumns);
}

template <class Sample>
constexpr auto sumSamples = sumBoxes<Sample, Sample, Sample, 1, radiusAround>;
constexpr auto sumColours = sumBoxes<uint16_t, uint16_t, uint8_t, 3, radiusWithin>;

// Means divide by the size even where the window is one less.
template <class Sample, class Sum, int kChannels, class RowMean, class ColumnMean = RowMean>
Status blur(const Box& box) {
    // One window and one divisor serve both directions: sizeY is not read, and the blurring entry
    // points pass the same size twice. Row means are already reduced to Sample before the columns
    // are summed. With size 4 the window has 3 samples, so a flat 100 becomes 300 / 4 = 75 along
    // the rows and 225 / 4 = 56 down the columns.
    const Window window = {radiusWithin(box.sizeX)};
    const Status status =
        sumRows<Sample, Sum, Sample, kChannels>(box.executor, box.work, box.src, window, RowMean(box.sizeX));
    if (status != kOk) return status;
    return sumColumns<Sample, Sum, Sample, kChannels>(box.executor, box.dst, box.work, window,
                                                      ColumnMean(box.sizeX));
}

struct FloatMean {
    // The divisor is at least 1, since filter() refuses smaller sizes before it calls any way.
    explicit FloatMean(int32_t divisor) : weight(1.0f / static_cast<float>(divisor)) {}
    float operator()(float sum) const { return sum * weight; }

    float weight;
};

template <class Product>
using TruncatedQ15 = ScaledMean<Product, 15, false>;
template <class Product>
using RoundedQ15 = ScaledMean<Product, 15>;

template <int kChannels>
Status blurBytes(const Box& box) {
    using RowMean = ScaledMean<uint32_t, 10>;
    using ColumnMean = ScaledMean<uint32_t, 20>;
    // 257 bytes of 255 add up to exactly 65535, the most that uint16_t holds; a 258th would wrap.
    // The window is never longer than the size, so comparing the size is enough.
    constexpr int32_t kMostBytesInAWord = 65535 / 255;
    return box.sizeX <= kMostBytesInAWord ? blur<uint8_t, uint16_t, kChannels, RowMean, ColumnMean>(box)
                                          : blur<uint8_t, uint32_t, kChannels, RowMean, ColumnMean>(box);
}

Status blurLumaAndChroma(const Box& box) {
    Image dst = planeView(box.dst, 1), work = planeView(box.work, 1);
    const Image src = planeView(box.src, 1);
    // Chroma has half the resolution, so its box is about half as large, and the last bit makes it
    // odd so that window and divisor agree: size 5 gives 3, size 7 gives 4 and then 5, size 1
    // stays 1.
    const int32_t size = (box.sizeX / 2 + 1) | 1;
    Status status = blurBytes<1>(box);
    if (status == kOk)
        status =
            blur<uint8_t, uint32_t, 2, RoundedQ15<uint32_t>>({box.executor, &dst, &work, &src, size, size});
    // This works on finished chroma, so it has to follow both blurs and is left out if either
    // failed.
    if (status == kOk) repeatLastChroma(box.dst);
    return status;
}

// One supported pair of formats with its filter. filter() compares both sizes with `largestSize`;
// entries that leave it out have no practical limit.
struct Way {
    ImageFormat dst, src;
    Status (*filter)(const Box&);
    int32_t largestSize = std::numeric_limits<int32_t>::max();
};

// For the semi-planar formats this filters luma alone: unlike blurLumaAndChroma, it makes no view
// of plane 1.
constexpr auto blurLumaTruncating = blur<uint8_t, uint32_t, 1, TruncatedQ15<uint32_t>>;

constexpr Way kBoxBlur[] = {
    {kUint8, kUint8, blurLumaTruncating},
    {kYuv420Semiplanar, kYuv420Semiplanar, blurLumaTruncating},
    {kYvu420Semiplanar, kYvu420Semiplanar, blurLumaTruncating},
    {kUint16, kUint16, blur<uint16_t, uint32_t, 1, TruncatedQ15<uint32_t>>},
    {kInt32, kInt32, blur<uint32_t, uint32_t, 1, TruncatedQ15<int64_t>>},
    {kFloat, kFloat, blur<float, float, 1, FloatMean>},
};
// Unlike kBoxBlur, the integer ways here round, and semi-planar images get their chroma blurred
// too, unless the destination is kUint8 and takes only the luma.
constexpr Way kBoxBlur2[] = {
    {kUint8, kUint8, blurBytes<1>},
    {kUint8, kYuv420Semiplanar, blurBytes<1>},
    {kUint8, kYvu420Semiplanar, blurBytes<1>},
    {kYuv420Semiplanar, kYuv420Semiplanar, blurLumaAndChroma},
    {kYvu420Semiplanar, kYvu420Semiplanar, blurLumaAndChroma},
    {kUint88, kUint88, blurBytes<2>},
    {kRgb888, kRgb888, blurBytes<3>},
    {kUint16, kUint16, blur<uint16_t, uint32_t, 1, RoundedQ15<uint32_t>>},
    {kInt32, kInt32, blur<uint32_t, uint32_t, 1, RoundedQ15<int64_t>>},
    {kFloat, kFloat, blur<float, float, 1, FloatMean>},
};
// kInt32 is summed as uint32_t, so an overflow wraps instead of being undefined. For colours, a
// full box of size 15 reaches 15 * 15 * 255 = 57375, which still fits 16 bits.
constexpr Way kBoxSum[] = {
    {kUint16, kUint16, sumSamples<uint16_t>},
    {kInt32, kInt32, sumSamples<uint32_t>},
    {kFloat, kFloat, sumSamples<float>},
    {kRgb161616, kRgb888, sumColours, 15},
};
constexpr Way kBoxSum2[] = {
    {kInt32, kInt32, sumSamples<uint32_t>},
    {kFloat, kFloat, sumSamples<float>},
    {kRgb161616, kRgb888, sumColours, 25},
};

Status filter(std::span<const Way> ways, const ImageProc& proc, Image* dst, const Image* src, int32_t sizeX,
              int32_t sizeY) {
    const auto way = std::find_if(ways.begin(), ways.end(), [=](const Way& each) {
        return each.dst == dst->format && each.src == src->format;
    });
    if (way == ways.end()) return kInvalidArgument;
    // The limit belongs to the way, so the formats have to be matched first.
    if (std::min(sizeX, sizeY) < 1 || std::max(sizeX, sizeY) > way->largestSize) return kInvalidArgument;
    // An empty source succeeds before the sizes are compared and before anything is allocated.
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src)) return kInvalidArgument;
    ScopedImage work(proc.heap);
    // `work` takes the destination's format because it holds results of the row pass: for kRgb888
    // into kRgb161616 these are already 16-bit sums.
    const Status status = work.init(dst->format, src->width, src->height);
    return status != kOk ? status : way->filter({proc.executor, dst, work, src, sizeX, sizeY});
}

}  // namespace

Status ImageProc_boxBlur(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    // Hands on the heap but no executor, unlike the three functions below, which pass the whole
    // `proc`.
    return filter(kBoxBlur, {proc->heap, nullptr}, dst, src, size, size);
}

Status ImageProc_boxBlur2(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    return filter(kBoxBlur2, *proc, dst, src, size, size);
}

Status ImageProc_boxSum(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    return filter(kBoxSum, *proc, dst, src, size, size);
}

Status ImageProc_boxSum2(ImageProc* proc, Image* dst, const Image* src, int32_t sizeX, int32_t sizeY) {
    // The two sizes may differ because every way in kBoxSum2 is a sumBoxes, which reads both. A
    // blur added to that table would ignore sizeY.
    return filter(kBoxSum2, *proc, dst, src, sizeX, sizeY);
}

}  // namespace KAV_ENGINE
