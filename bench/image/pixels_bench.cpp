// Fills, copies, luma shrinks and colour conversions of a 12-megapixel image. `ratio` compares with a memcpy
// of the larger of the two images.
#include <memory>
#include <vector>

#include "core/heap.h"
#include "image/luma_shrink.h"
#include "image/pixel_convert.h"
#include "image/pixel_fill.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

using Work = Status(Image* target, const Image* source);

// Runs one row of kCases. All memory for both images comes from a single heap, set up before the
// timing starts.
void measure(benchmark::State& state, ImageFormat from, ImageFormat to, Work* work) {
    constexpr int32_t kWidth = 4000, kHeight = 3000;
    const int32_t larger = std::max(Image_getSize(kWidth, kHeight, from, kTotalBytes),
                                    Image_getSize(kWidth, kHeight, to, kTotalBytes));
    // Room for two images of the larger size and 1 MB to spare. From semiplanar 4:2:0 to Rgba8888
    // the sizes are 18,000,000 and 48,000,000 bytes, so the heap gets 97,048,576.
    const uint32_t heapBytes = 2 * static_cast<uint32_t>(larger) + (1 << 20);
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[heapBytes]);
    // new[] leaves the bytes without a value. Writing them here also touches the pages, so their
    // first use does not fall into the measured time.
    std::memset(buffer.get(), 100, heapBytes);

    Heap2 heap;
    construct_Heap2(&heap, buffer.get(), heapBytes);
    // Declared after the heap and its buffer, so both images are released before the heap goes
    // away.
    ScopedImage source(&heap), target(&heap);
    source.init(from, kWidth, kHeight);
    target.init(to, kWidth, kHeight);
    timeBesideCopy(state, std::vector<uint8_t>(larger, 2), [&] { return work(target, source); });
}

// The factor is a template argument because Work has room for the two images only. These cases set
// up their target with kNoFormat.
template <int32_t kFactor>
Status shrink(Image* target, const Image* source) {
    const int32_t all[] = {0, 0, source->width, source->height};
    return Image_toYUint8Shrink(target, source, all, kFactor);
}

// `name` is what the benchmark is listed as, and the rest goes to measure(). The lambdas capture
// nothing, so they convert to plain function pointers.
const struct {
    const char* name;
    ImageFormat from, to;
    Work* work;
} kCases[] = {
    {"fill/Uint8", kNoFormat, kUint8, [](Image* t, const Image*) { return ImageUint8_clear(t, 5); }},
    {"fill/Rgb888", kNoFormat, kRgb888, [](Image* t, const Image*) { return ImageRgb888_clear(t, 1, 2, 3); }},
    {"fill/Rgba8888", kNoFormat, kRgba8888,
     [](Image* t, const Image*) { return ImageUint8888_clear(t, 1, 2, 3, 4); }},
    {"copy/Yuv420Semiplanar", kYuv420Semiplanar, kYuv420Semiplanar, Image_copy},
    {"shrink/Uint8/2", kUint8, kNoFormat, shrink<2>},
    {"shrink/Uint8/3", kUint8, kNoFormat, shrink<3>},
    {"shrink/Uint8/4", kUint8, kNoFormat, shrink<4>},
    {"shrink/Yuv422Yuyv/2", kYuv422Yuyv, kNoFormat, shrink<2>},
    {"convert/Yuv420Semiplanar/Rgba8888", kYuv420Semiplanar, kRgba8888, ImageYuv420Semiplanar_toUint8888},
    {"convert/Yuv420Planar/Rgba8888", kYuv420Planar, kRgba8888, ImageYuv420Planar_toUint8888},
    {"convert/Yuv420Semiplanar/Rgb888", kYuv420Semiplanar, kRgb888, ImageYuv420Semiplanar_toRgb888},
    {"convert/Yuv422Yuyv/Rgba8888", kYuv422Yuyv, kRgba8888, ImageYuv422Interleaved_toUint8888},
    {"convert/Rgba8888/Yuv420Semiplanar", kRgba8888, kYuv420Semiplanar, ImageUint8888_toYuv420Semiplanar},
    {"convert/Rgb888/Yuv420Semiplanar", kRgb888, kYuv420Semiplanar, ImageRgb888_toYuv420Semiplanar},
};

// The initialiser of this constant runs before main and registers the cases, so the table has to
// stand above it. Nothing reads the value.
[[maybe_unused]] const bool kRegistered = [] {
    for (const auto& c : kCases) {
        // The arguments after `measure` are kept and passed to it behind the state.
        benchmark::RegisterBenchmark(c.name, measure, c.from, c.to, c.work)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
}  // namespace KAV_ENGINE
