// The canvas functions on one core, on frames of 1920 x 1080. `ratio` compares with a memcpy of a frame, or
// of the larger image.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <vector>

#include "core/env.h"
#include "image/image.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/canvas/blur.h"
#include "qpanorama4/canvas/box_shrink.h"
#include "qpanorama4/canvas/planes.h"
#include "qpanorama4/canvas/quads.h"
#include "qpanorama4/canvas/sharpen.h"
#include "qpanorama4/canvas/warp.h"

namespace KAV_ENGINE {
namespace {

// Times each canvas function on this thread against a memcpy that runs right after it, and reports
// the best time of each and their ratio. Functions on whole images go through the free compare(),
// which reuses the same images. Those that stand for a capture go through Capture, which changes
// frames and canvas place with each run. The block functions also share forBlocks(), which cuts a
// frame into small turned quads. All pictures live in one static environment, so each benchmark
// has to give its memory back.
constexpr int32_t kWidth = 1920, kHeight = 1080;

// The statics are set up at the first call, in this order, and the environment is never destroyed,
// so it outlives the pictures. Gives null if the construction failed.
Env* environment() {
    static std::vector<uint8_t> buffer(160 << 20);
    static Env env;
    static const Status status = construct_Env(&env, buffer.data(), static_cast<uint32_t>(buffer.size()));
    return status == kOk ? &env : nullptr;
}

struct Picture : ScopedImage {
    explicit Picture(int32_t width = kWidth, int32_t height = kHeight, ImageFormat format = kYuv420Semiplanar)
        : ScopedImage(environment()) {
        init(format, width, height);
        Image* image = *this;
        bytes = Image_getSize(width, height, format, kTotalBytes);
        // Fills all planes in one pass from plane0, so they have to lie one after the other. The
        // last bit is set, so no byte is 0: i = 10 gives 370 >> 3 = 46, then 47. Even the canvas
        // of 14,400,000 bytes keeps i * 37 within 32 bits.
        for (int32_t i = 0; i < bytes; ++i) image->plane0[i] = static_cast<uint8_t>(i * 37 >> 3 | 1);
    }
    int32_t bytes;
};

// Of this thread alone, so that other programs do not count.
double seconds() {
    timespec now;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

// Times `function` against copying `bytes`, in turns. The best times count.
template <class Function>
void compare(benchmark::State& state, int32_t bytes, const Function& function) {
    // Filling both buffers touches their pages before the first copy is timed.
    std::vector<uint8_t> from(bytes, 1), to(bytes, 2);
    double functionTime = 1e9, copyTime = 1e9;
    for (auto _ : state) {
        const double start = seconds();
        function();
        const double middle = seconds();
        std::memcpy(to.data(), from.data(), to.size());
        benchmark::DoNotOptimize(to.data());
        // Keeps the compiler from dropping a copy that nobody reads.
        benchmark::ClobberMemory();
        const double end = seconds();
        functionTime = std::min(functionTime, middle - start);
        copyTime = std::min(copyTime, end - middle);
        // The reported time averages all runs, while the counters below use the fastest ones.
        state.SetIterationTime(middle - start);
    }
    state.counters["best_us"] = functionTime * 1e6;
    state.counters["ratio"] = functionTime / copyTime;
}

template <Status (*shrink)(Pel*, Image*, const Image*)>
void shrinkBy(benchmark::State& state) {
    // Has to match the function in the template argument, since it sets the size of the
    // destination: 4 gives 480 x 270.
    const int32_t factor = static_cast<int32_t>(state.range(0));
    Picture src, dst(kWidth / factor, kHeight / factor);
    compare(state, std::max(src.bytes, dst.bytes), [&] { shrink(nullptr, dst, src); });
}
BENCHMARK(shrinkBy<QPanorama4ImageFunc_shrink2_PEL>)->Name("shrink")->Arg(2)->UseManualTime();
BENCHMARK(shrinkBy<QPanorama4ImageFunc_shrink4_PEL>)->Name("shrink")->Arg(4)->UseManualTime();

void shrinkBy8(benchmark::State& state) {
    Picture src, dst(kWidth / 8, kHeight / 8);
    compare(state, std::max(src.bytes, dst.bytes),
            [&] { QPanorama4ImageFunc_shrinkImage(nullptr, nullptr, dst, src); });
}
BENCHMARK(shrinkBy8)->Name("shrink/8")->UseManualTime();

// A capture: each run takes other frames and another place of the canvas, so that neither the function nor
// the memcpy finds its pixels in the cache.
class Capture {
  public:
    struct Run {
        const Image* frame;
        Image* target;  // of a frame's size
        Image* canvas;
        int32_t column;  // of the canvas, where the frame belongs
    };

    // Times draw(run) against copying a frame.
    template <class Draw>
    void compare(benchmark::State& state, const Draw& draw) {
        double drawTime = 1e9, copyTime = 1e9;
        for (auto _ : state) {
            // Four frames a quarter of the ring apart, so they never coincide: run 30 takes 30, 6,
            // 14 and 22.
            const auto frame = [&](int32_t i) -> Picture& {
                return frames_[(run_ + i * kFrames / 4) % kFrames];
            };
            // The columns are 0, 1920, 3840 and 5760 in turn. The last frame ends at 7680, within
            // the canvas's 8000.
            const Run run = {frame(0), frame(1), canvas_, run_ % 4 * kWidth};
            Picture &from = frame(2), &to = frame(3);
            const double start = seconds();
            draw(run);
            const double middle = seconds();
            std::memcpy(to->plane0, from->plane0, from.bytes);
            benchmark::ClobberMemory();
            const double end = seconds();
            ++run_;
            drawTime = std::min(drawTime, middle - start);
            copyTime = std::min(copyTime, end - middle);
            state.SetIterationTime(middle - start);
        }
        state.counters["best_us"] = drawTime * 1e6;
        state.counters["ratio"] = drawTime / copyTime;
    }

  private:
    // A multiple of 4, for the quarters above. With the canvas the frames take about 114 million
    // bytes of the environment's 160 MiB.
    static constexpr int32_t kFrames = 32;

    Picture canvas_{8000, 1200};
    Picture frames_[kFrames];
    int32_t run_ = 0;
};

void blur(benchmark::State& state) {
    // The pictures are allocated and filled before the loop, so this is not timed.
    Capture().compare(state, [](const Capture::Run& run) {
        QPanorama4ImageFunc_blur(nullptr, &environment()->heap, run.target, run.frame, 1.8);
    });
}
BENCHMARK(blur)->UseManualTime();

void resize(benchmark::State& state) {
    Picture src(kWidth * 2 / 3, kHeight * 2 / 3, kUint8), dst(kWidth, kHeight, kUint8);
    compare(state, std::max(src.bytes, dst.bytes),
            [&] { QPanorama4ImageFunc_resizeImage_uint8(nullptr, &environment()->heap, dst, src); });
}
BENCHMARK(resize)->UseManualTime();

void sharpen(benchmark::State& state) {
    Picture image(kWidth, kHeight, kUint8);
    compare(state, image.bytes,
            [&] { QP4_unsharp(nullptr, &environment()->heap, image, image, 1.8, 1.2, 256, 1); });
}
BENCHMARK(sharpen)->UseManualTime();

void warp(benchmark::State& state) {
    const Mvec8Real matrix = {{0.98, 0.01, 15, -0.01, 0.97, 13, 1e-6, 2e-6, 1}, {}};
    Capture().compare(state, [&](const Capture::Run& run) {
        QPanorama4ImageFunc_render(nullptr, nullptr, run.target, run.frame, &matrix);
    });
}
BENCHMARK(warp)->UseManualTime();

// Calls body(left, top, source corners) for every block of 32 x 32 pixels, slightly turned.
template <class Body>
void forBlocks(const Body& body) {
    // Stopping 64 pixels short leaves 58 x 32 blocks and room for the turned corners, which reach
    // x = 1867 and y = 1044 at most.
    for (int32_t top = 0; top < kHeight - 64; top += 32) {
        for (int32_t left = 0; left < kWidth - 64; left += 32) {
            Quad source;
            for (int32_t corner = 0; corner < 4; ++corner) {
                const int32_t x = left + corner % 2 * 32, y = top + corner / 2 * 32;
                // Source positions have 12 fraction bits. The turn moves x by y * 40 / 4096 and y
                // by the opposite, so at x = 1856 a corner rises by 18.1 pixels; the shift of 20
                // keeps it inside the frame.
                source.x[corner] = 4096 * x + 40 * y + 4096;
                source.y[corner] = 4096 * y - 40 * x + 20 * 4096;
            }
            body(left, top, source);
        }
    }
}

void renderPartial(benchmark::State& state) {
    Capture().compare(state, [](const Capture::Run& run) {
        forBlocks([&](int32_t left, int32_t top, const Quad& source) {
            const Quad target = Quad::rectangle(run.column + left, top, 32, 32);
            QPanorama4ImageFunc_renderPartial(run.canvas, target.x, target.y, run.frame, source.x, source.y);
        });
    });
}
BENCHMARK(renderPartial)->UseManualTime();

// Makes a map even but for its left part, as in a capture, where frames blend and are corrected at the seam.
void keepSeam(const Image* map, double share, uint8_t luma, uint8_t chroma = 128) {
    // Rounded down to an even column, so that no pair of chroma bytes is split. A share of 0.4 of
    // 480 columns gives 192; a share of 1 leaves the whole map uneven.
    const int32_t seam = static_cast<int32_t>(map->width * share) & ~1;
    for (int32_t y = 0; y < map->height; ++y)
        std::fill(rowOf(map, y) + seam, rowOf(map, y) + map->width, luma);
    // A map without a second plane skips this loop.
    for (int32_t y = 0; map->plane1 && y < map->height / 2; ++y)
        std::fill(rowOf(map, y, 1) + seam, rowOf(map, y, 1) + map->width, chroma);
}

void blockRender(benchmark::State& state) {
    const bool corrects = state.range(0) != 0;
    const double seam = static_cast<double>(state.range(1)) / 100.0;
    Picture offsets(kWidth / 4, kHeight / 4), weights(kWidth / 4, kHeight / 4, kUint8);
    keepSeam(offsets, seam, 128);
    keepSeam(weights, seam, 255);
    Capture().compare(state, [&](const Capture::Run& run) {
        forBlocks([&](int32_t left, int32_t top, const Quad& source) {
            // The maps have a quarter of the frame's width and height, so the corners are divided
            // by 4: a source x of 33 pixels, 135168, becomes 33792, or 8.25. The weights and the
            // offsets use the same corners.
            Quad quarter = source;
            for (int32_t i = 0; i < 4; ++i) {
                quarter.x[i] /= 4;
                quarter.y[i] /= 4;
            }
            QPanorama4ImageFunc_blockRender(
                run.canvas, run.column + left, top, 32, 32, run.frame, source.x, source.y, weights, quarter.x,
                quarter.y, corrects ? static_cast<Image*>(offsets) : nullptr, quarter.x, quarter.y);
        });
    });
}
BENCHMARK(blockRender)->ArgNames({"colours", "seam"})->ArgsProduct({{0, 1}, {40, 100}})->UseManualTime();

void blendPartial(benchmark::State& state) {
    // Here the weights keep their pattern everywhere, so no block meets an even part of the map.
    Picture weights(kWidth / 4, kHeight / 4, kUint8);
    Capture().compare(state, [&](const Capture::Run& run) {
        forBlocks([&](int32_t left, int32_t top, const Quad& source) {
            const Quad target = Quad::rectangle(run.column + left, top, 32, 32);
            QPanorama4ImageFunc_blendPartial(run.canvas, target.x, target.y, run.frame, source.x, source.y,
                                             weights, 8192, 8192);
        });
    });
}
BENCHMARK(blendPartial)->UseManualTime();

}  // namespace
}  // namespace KAV_ENGINE
