// Fills, copies, luma shrinks and colour conversions of a 12-megapixel image. `ratio` is the time against
// memcpy of the larger of the two images.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>

#include "core/heap.h"
#include "image/luma_shrink.h"
#include "image/pixel_convert.h"
#include "image/pixel_fill.h"

namespace KAV_ENGINE {
namespace {

using Work = void(Image* target, const Image* source);

template <class Function>
double secondsOf(Function work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void measure(benchmark::State& state, ImageFormat from, ImageFormat to, Work* work) {
    constexpr int32_t kWidth = 4000, kHeight = 3000;
    const size_t sourceBytes = static_cast<size_t>(Image_getSize(kWidth, kHeight, from, kTotalBytes));
    const size_t targetBytes = static_cast<size_t>(Image_getSize(kWidth, kHeight, to, kTotalBytes));
    const size_t copied = std::max(sourceBytes, targetBytes);
    const uint32_t heapBytes = static_cast<uint32_t>(2 * copied + (1 << 20));
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[heapBytes]);
    const std::unique_ptr<uint8_t[]> a(new uint8_t[copied]), b(new uint8_t[copied]);
    std::memset(a.get(), 1, copied);
    std::memset(b.get(), 2, copied);
    std::memset(buffer.get(), 100, heapBytes);

    Heap2 heap;
    construct_Heap2(&heap, buffer.get(), heapBytes);
    ScopedImage source(&heap), target(&heap);
    source.init(from, kWidth, kHeight);
    target.init(to, kWidth, kHeight);
    double copying = 0, working = 0;
    for (auto _ : state) {
        copying += secondsOf([&] {
            std::memcpy(a.get(), b.get(), copied);
            benchmark::ClobberMemory();
        });
        const double seconds = secondsOf([&] { work(target, source); });
        working += seconds;
        state.SetIterationTime(seconds);
    }
    state.counters["ratio"] = working / copying;
}

template <int32_t kFactor>
void shrink(Image* target, const Image* source) {
    const int32_t all[] = {0, 0, source->width, source->height};
    Image_toYUint8Shrink(target, source, all, kFactor);
}

template <Status (*kConvert)(Image*, const Image*)>
void convert(Image* target, const Image* source) {
    kConvert(target, source);
}

const struct {
    const char* name;
    ImageFormat from, to;
    Work* work;
} kCases[] = {
    {"fill/Uint8", kNoFormat, kUint8, [](Image* t, const Image*) { ImageUint8_clear(t, 5); }},
    {"fill/Rgb888", kNoFormat, kRgb888, [](Image* t, const Image*) { ImageRgb888_clear(t, 1, 2, 3); }},
    {"fill/Rgba8888", kNoFormat, kRgba8888,
     [](Image* t, const Image*) { ImageUint8888_clear(t, 1, 2, 3, 4); }},
    {"copy/Yuv420Semiplanar", kYuv420Semiplanar, kYuv420Semiplanar, convert<Image_copy>},
    {"shrink/Uint8/2", kUint8, kNoFormat, shrink<2>},
    {"shrink/Uint8/3", kUint8, kNoFormat, shrink<3>},
    {"shrink/Uint8/4", kUint8, kNoFormat, shrink<4>},
    {"shrink/Yuv422Yuyv/2", kYuv422Yuyv, kNoFormat, shrink<2>},
    {"convert/Yuv420Semiplanar/Rgba8888", kYuv420Semiplanar, kRgba8888,
     convert<ImageYuv420Semiplanar_toUint8888>},
    {"convert/Yuv420Planar/Rgba8888", kYuv420Planar, kRgba8888, convert<ImageYuv420Planar_toUint8888>},
    {"convert/Yuv420Semiplanar/Rgb888", kYuv420Semiplanar, kRgb888, convert<ImageYuv420Semiplanar_toRgb888>},
    {"convert/Yuv422Yuyv/Rgba8888", kYuv422Yuyv, kRgba8888, convert<ImageYuv422Interleaved_toUint8888>},
    {"convert/Rgba8888/Yuv420Semiplanar", kRgba8888, kYuv420Semiplanar,
     convert<ImageUint8888_toYuv420Semiplanar>},
    {"convert/Rgb888/Yuv420Semiplanar", kRgb888, kYuv420Semiplanar, convert<ImageRgb888_toYuv420Semiplanar>},
};

[[maybe_unused]] const bool kRegistered = [] {
    for (const auto& c : kCases) {
        benchmark::RegisterBenchmark(c.name, measure, c.from, c.to, c.work)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
}  // namespace KAV_ENGINE
