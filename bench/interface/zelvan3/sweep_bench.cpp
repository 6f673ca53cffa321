// A full turn through the public interface: the time that each frame and the end take, against copying a
// frame, and on a busy machine against a quiet one.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <memory>
#include <numeric>
#include <thread>
#include <vector>

#include "../../../tests/support/virtual_camera.h"
#include "kavori/zelvan3.h"

namespace {

// Steps of 4.5 below 365 give 82 frames, the last at 364.5 degrees. Even with the 60 degrees of
// view the sweep spans 424.5, short of the goal of 440, so it is the call to end that finishes the
// panorama.
constexpr double kAov = 60.0, kStep = 4.5, kTurn = 365.0, kGoal = 440.0;

double milliseconds(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

template <class Body>
double timed(const Body& body) {
    const auto start = std::chrono::steady_clock::now();
    body();
    return milliseconds(start);
}

// What one sweep took in milliseconds: each attach on its own, then the end. `outcome` is what the
// end reported.
struct Times {
    std::vector<double> frames;
    double end;
    int32_t outcome;

    // Needs at least one frame, as it divides by their number.
    double meanFrame() const {
        return std::accumulate(frames.begin(), frames.end(), 0.0) / static_cast<double>(frames.size());
    }
};

// Goes through the whole life of a panorama: size, initialize, start, output image, frames, end,
// finalize. Only attach and end are timed, so setup and the allocation of buffer and canvas stay
// out of the figures.
Times sweep(const VirtualCamera& camera, std::vector<Picture>& frames) {
    const kavori_Zelvan3_InitParam param = {.inputFormat = "YUV420_SEMIPLANAR",
                                            .outputFormat = "YUV420_SEMIPLANAR",
                                            .previewFormat = "RGBA8888",
                                            .direction = KAVORI_SWEEP_RIGHT,
                                            .inputWidth = camera.width,
                                            .inputHeight = camera.height,
                                            .aovx = camera.aovx,
                                            .aovy = camera.aovy(),
                                            .outputRotation = 0,
                                            .goalAngle = kGoal};
    const int32_t size = kavori_Zelvan3_getBufferSize(&param);
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[size]);
    kavori_Zelvan3 panorama;
    int32_t width = 0, height = 0, stop = 0;
    kavori_Zelvan3_initialize(&panorama, buffer.get(), size, &param);
    kavori_Zelvan3_start(&panorama);
    // The canvas can be made only after this call, which gives its size. It is declared in this
    // function, so it outlives finalize.
    kavori_Zelvan3_getRecommendedOutputSize(&panorama, &width, &height);
    Picture canvas(width, height);
    const kavori_ImageData output = canvas.record();
    kavori_Zelvan3_setOutputImage(&panorama, &output);

    Times times = {};
    for (Picture& frame : frames) {
        const kavori_ImageData record = frame.record();
        // The record is made and the result stored outside the timed body, so growth of the vector
        // does not count.
        times.frames.push_back(timed([&] { kavori_Zelvan3_attach(&panorama, &record, &stop); }));
    }
    times.end = timed([&] { kavori_Zelvan3_end(&panorama, KAVORI_END_CLOSE_LOOP, &times.outcome); });
    kavori_Zelvan3_finalize(&panorama);
    return times;
}

std::vector<Picture> shootTurn(const VirtualCamera& camera) {
    std::vector<Picture> frames;
    for (double yaw = 0.0; yaw < kTurn; yaw += kStep) frames.push_back(camera.shoot({.yaw = yaw}));
    return frames;
}

void fullTurn(benchmark::State& state) {
    const VirtualCamera camera(static_cast<int32_t>(state.range(0)), static_cast<int32_t>(state.range(1)),
                               kAov);
    std::vector<Picture> frames = shootTurn(camera);
    Picture copy = frames[0];
    // The time for copying all frames, not one. ClobberMemory keeps the compiler from dropping
    // copies that nobody reads.
    const double copied = timed([&] {
        for (const Picture& frame : frames) {
            std::memcpy(copy.bytes.data(), frame.bytes.data(), frame.bytes.size());
            benchmark::ClobberMemory();
        }
    });

    Times times = {};
    // Each round replaces the times of the one before, so the counters below describe the last of
    // the two.
    for (auto _ : state) times = sweep(camera, frames);
    if (times.outcome != 0) state.SkipWithError("the ends were not joined");
    std::sort(times.frames.begin(), times.frames.end());
    // Of 82 sorted frames this is number 41 counted from 0, the upper of the middle two. A few
    // slow frames hardly move it; the slowest is reported separately.
    const double median = times.frames[times.frames.size() / 2];
    state.counters["frames"] = static_cast<double>(frames.size());
    state.counters["median_ms"] = median;
    state.counters["largest_ms"] = times.frames.back();
    state.counters["end_ms"] = times.end;
    // `copied` covers all frames, so the median is multiplied by their number to match.
    state.counters["ratio"] = median * static_cast<double>(frames.size()) / copied;
}

BENCHMARK(fullTurn)
    ->Args({1280, 720})
    ->Args({1920, 1080})
    ->Unit(benchmark::kMillisecond)
    ->Iterations(2)
    ->UseRealTime();

// While it lives, there is a thread for each processor that never sleeps.
class BusyMachine {
  public:
    // hardware_concurrency may return 0 when the count is unknown, and then there are no threads
    // and no load.
    BusyMachine() : threads_(std::thread::hardware_concurrency()) {
        for (std::thread& thread : threads_) {
            // The thread keeps `this`, so the object must stay in place; the atomic member already
            // rules out copying and moving it.
            thread = std::thread([this] {
                while (!ends_) benchmark::ClobberMemory();
            });
        }
    }
    ~BusyMachine() {
        // The flag has to be set before the joins, or the first join would wait forever.
        ends_ = true;
        for (std::thread& thread : threads_) thread.join();
    }

  private:
    std::atomic<bool> ends_ = false;
    std::vector<std::thread> threads_;
};

void busyAgainstQuiet(benchmark::State& state) {
    const VirtualCamera camera(1280, 720, kAov);
    std::vector<Picture> frames = shootTurn(camera);
    // Has to run before `others` exists, since the load starts with its constructor and lasts
    // until the function returns.
    const double quiet = sweep(camera, frames).meanFrame();
    const BusyMachine others;
    double busy = 0.0;
    for (auto _ : state) busy = sweep(camera, frames).meanFrame();
    state.counters["quiet_ms"] = quiet;
    state.counters["busy_ms"] = busy;
    state.counters["ratio"] = busy / quiet;
}

// Real time, because the wait for a processor is what the load causes, and CPU time would not show
// it.
BENCHMARK(busyAgainstQuiet)->Unit(benchmark::kMillisecond)->Iterations(1)->UseRealTime();

}  // namespace
