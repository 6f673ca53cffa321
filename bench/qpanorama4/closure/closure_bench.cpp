// Closing a panorama of a full turn, and denoising and sharpening it, against copying the canvas.
#include "qpanorama4/closure/closure.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

#include "concurrent/parallel_executor.h"
#include "concurrent/pel.h"
#include "core/env.h"
#include "core/step_timer.h"
#include "image/image.h"
#include "interface/zelvan3/finishing.h"

namespace KAV_ENGINE {
namespace {

// As frames of 1920 x 1080 and 60 degrees give it.
constexpr int32_t kFrame = 1920, kTurn = 10560, kWidth = kTurn + kFrame, kHeight = 1184;

// A heap of 256 MB with a pel and an executor on top of it. The buffer exists before the
// constructor's body runs, so env can be built in it first and pel and executor can be built on
// env. The destructor goes the other way round, and buffer_ is released only after its body.
class Workshop {
  public:
    Workshop() : buffer_(new uint8_t[kSize]) {
        construct_Env(&env, buffer_.get(), kSize);
        construct_Pel(&pel, &env);
        construct_ParallelExecutor(&executor, &env);
        Pel_init(&pel);
        ParallelExecutor_init(&executor, 64, 64);
    }
    ~Workshop() {
        destruct_ParallelExecutor(&executor);
        destruct_Pel(&pel);
        destruct_Env(&env);
    }

    Env env;
    Pel pel;
    ParallelExecutor executor;

  private:
    static constexpr uint32_t kSize = 256u << 20;
    std::unique_ptr<uint8_t[]> buffer_;
};

// The same texture a turn later, a little lower.
std::vector<uint8_t> drawCanvas() {
    // Luma and half as many bytes of chroma, 22,164,480 in all. The chroma stays at 128, which is
    // grey.
    std::vector<uint8_t> bytes(kWidth * kHeight * 3 / 2, 128);
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            // The last 1920 columns repeat the first ones with an offset of three rows: column
            // 10560 at row 0 gets the value of column 0 at row 3. All the factors of u are whole
            // numbers, so the texture also runs on without a break at the turn. The four waves add
            // up to at most 105, so values stay from 23 to 233 and fit a byte.
            const double u = 2 * M_PI * (x % kTurn) / kTurn, v = x < kTurn ? y : y + 3;
            bytes[y * kWidth + x] = static_cast<uint8_t>(
                128 + 40 * std::sin(90 * u + 2 * std::sin(v * 0.02)) + 30 * std::sin(v * 0.07 + 40 * u) +
                20 * std::sin(v * 0.31 - 400 * u) + 15 * std::sin(7 * u + v * 0.01));
        }
    }
    return bytes;
}

template <class Work>
void run(benchmark::State& state, const Work& work) {
    StepTimer::isQuiet = true;
    const auto made = std::make_unique<Workshop>();
    Workshop& workshop = *made;
    const std::vector<uint8_t> original = drawCanvas();
    std::vector<uint8_t> bytes = original;
    // The chroma plane starts right behind the luma. These pointers hold for all iterations
    // because the loop overwrites the vector's bytes but never resizes it.
    void* planes[] = {bytes.data(), bytes.data() + kWidth * kHeight};
    Image canvas;
    construct_Image(&canvas, nullptr);
    Image_init(&canvas, kWidth, kHeight, planes, kYuv420Semiplanar);
    using Clock = std::chrono::steady_clock;
    Clock::duration copying{}, working{};
    for (auto _ : state) {
        const auto start = Clock::now();
        // The work changes the canvas in place, so each iteration starts from the original again.
        // The same copy is the yardstick, and the time that the benchmark reports includes it;
        // only the ratio separates the two.
        std::memcpy(bytes.data(), original.data(), bytes.size());
        const auto copied = Clock::now();
        if (work(workshop, &canvas) != kOk) state.SkipWithError("failed");
        copying += copied - start;
        working += Clock::now() - copied;
    }
    // This divides sums over all iterations, not best times.
    state.counters["ratio"] = static_cast<double>(working.count()) / static_cast<double>(copying.count());
}

void closeTurn(benchmark::State& state) {
    run(state, [](Workshop& workshop, Image* canvas) {
        // The first and the last frame of the canvas, exactly one turn of 10560 columns apart.
        int32_t a[] = {0, 0, kFrame, kHeight}, b[] = {kTurn, 0, kWidth, kHeight}, reliability, loop[4];
        return QPanorama4Util_makePanorama360_V2(&workshop.env.heap, &workshop.executor, &workshop.pel,
                                                 canvas, a, b, 250, 0, &reliability, loop);
    });
}
BENCHMARK(closeTurn)->Unit(benchmark::kMillisecond)->UseRealTime();

void finish(benchmark::State& state) {
    run(state, [](Workshop& workshop, Image* canvas) {
        // Leaving out the first 1920 columns leaves 10560, one full turn.
        constexpr int32_t kRect[] = {kFrame, 0, kWidth, kHeight};
        // Unlike a logical or, the bitwise one makes both calls even when one fails.
        return QPanorama4Util_denoise(&workshop.executor, &workshop.pel, &workshop.env, kRect, canvas, 10,
                                      41) |
               QPanorama4Util_unsharp(&workshop.executor, &workshop.env, kRect, canvas, 1.8, 1.2, 512);
    });
}
BENCHMARK(finish)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace KAV_ENGINE
