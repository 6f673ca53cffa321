// Tone mapping of a movie frame and of a panorama, beside a copy of their luma. Where Mesa stands in for the
// GPU, all but the analysis tell more of Mesa than of the library.
#include <vector>

#include "../../../tests/support/mesa.h"
#include "image/image_record.h"
#include "interface/wdr2/context.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

constexpr const char* kFormat = "YUV420_SEMIPLANAR";

// A sky over dark ground, with grain, and an instance for it.
struct Scene {
    // Members are initialised in the order of their declaration: `luma` needs the width and
    // height, and `chroma` needs the size of `luma`. Keep that order when adding members.
    explicit Scene(const benchmark::State& state)
        : width(static_cast<int32_t>(state.range(0))),
          height(static_cast<int32_t>(state.range(1))),
          luma(width * height),
          chroma(luma.size() / 2, 120),
          buffer(kavori_Wdr2_getBufferSize(width, height, kFormat)) {
        uint32_t seed = 1;
        for (size_t i = 0; i < luma.size(); ++i) {
            seed = seed * 1664525 + 1013904223;
            // The upper half starts at 180 and the lower at 10. A ramp adds 0 to 59 from left to
            // right and the grain 0 to 7, so the brightest pixel is 180 + 59 + 7 = 246 and no byte
            // wraps.
            luma[i] = static_cast<uint8_t>((i < luma.size() / 2 ? 180 : 10) + i % width * 60 / width +
                                           (seed >> 29));
        }
    }
    // Also runs for a Scene that was never started, and then passes the null handle.
    ~Scene() { kavori_Wdr2_finalize(&handle); }

    Status start() {
        const auto size = static_cast<int32_t>(buffer.size());
        const Status status = kavori_Wdr2_initialize(&handle, buffer.data(), size, width, height, kFormat);
        // startPicture is called whatever initialize returned. Joining the results with | relies
        // on kOk being 0: any failure leaves a bit set.
        return status | kavori_Wdr2_startPicture(&handle);
    }
    // The record only points into the vectors, so it is good while the Scene lives.
    kavori_ImageData record() { return {width, height, {luma.data(), chroma.data()}}; }

    int32_t width, height;
    std::vector<uint8_t> luma, chroma, buffer;
    kavori_Wdr2 handle = nullptr;
};

void analysisOnOneCore(benchmark::State& state) {
    Scene scene(state);
    if (scene.start() != kOk) return state.SkipWithError("there is no EGL");
    // Looks behind the public handle to reach the two analysis stages, which can then run without
    // the rest of exec.
    Wdr2* wdr = &reinterpret_cast<Wdr2Instance*>(scene.handle)->wdr;
    const kavori_ImageData record = scene.record();
    // Declared after `scene`, so it is released before the Scene finalizes the instance whose
    // `env` it uses.
    ScopedImage picture(wdr->env);
    IF_initImage(picture, &record, wdr->format);
    wdr->blur.input = wdr->histogram.input = picture;
    // Takes the workers away from `gf`, which keeps the measurement on one core. It has to follow
    // start(), which sets up the instance.
    ImageProcGF_setPel(&wdr->gf, nullptr);
    timeBesideCopy(state, scene.luma, [&] {
        return Wdr2Blur_createBlurImage(&wdr->blur) | Wdr2Histogram_analysisHistogram(&wdr->histogram);
    });
}

void exec(benchmark::State& state) {
    // `result` is never started and only lends its planes as the target.
    Scene scene(state), result(state);
    if (scene.start() != kOk) return state.SkipWithError("there is no EGL");
    const kavori_ImageData in = scene.record(), out = result.record();
    timeBesideCopy(state, scene.luma, [&] { return kavori_Wdr2_exec(&scene.handle, &out, nullptr, &in); });
}

void setUpAndTearDown(benchmark::State& state) {
    Scene scene(state);
    // The Scene and its buffer are made once, outside the timing. Each round initializes and
    // finalizes in that same buffer.
    timeBesideCopy(state, scene.luma, [&] {
        const Status status = scene.start();
        return status | kavori_Wdr2_finalize(&scene.handle);
    });
}

void frameAndPanorama(benchmark::internal::Benchmark* benchmark) {
    benchmark->Args({1920, 1080})->Args({7000, 1200})->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK(analysisOnOneCore)->Apply(frameAndPanorama);
BENCHMARK(exec)->Apply(frameAndPanorama);
BENCHMARK(setUpAndTearDown)->Apply(frameAndPanorama);

}  // namespace
}  // namespace KAV_ENGINE
