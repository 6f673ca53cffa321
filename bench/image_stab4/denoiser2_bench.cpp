// Denoising and sharpening a panorama of 24 megapixels, on all processors. `ratio` compares with a memcpy of
// the image, `peak_MB` is the memory that the call takes.
#include "image_stab4/denoiser2.h"

#include <memory>
#include <vector>

#include "concurrent/parallel_executor.h"
#include "image/image.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

// Executor and denoiser share one Pel. The heap holds only working memory, since the image and the
// map have vectors of their own.
void denoiseAndSharpen(benchmark::State& state) {
    constexpr int32_t kWidth = 8000, kHeight = 3000, kHeapSize = 64 << 20;
    const std::unique_ptr<uint8_t[]> buffer(new uint8_t[kHeapSize]());
    const auto pel = std::make_unique<Pel>();
    Env env;
    ParallelExecutor executor;
    ImageStab4Denoiser2 denoiser;
    construct_Env(&env, buffer.get(), kHeapSize);
    construct_Pel(pel.get(), &env);
    pel->params.callerParticipates = 1;
    Pel_init(pel.get());
    construct_ParallelExecutor(&executor, &env);
    // Set before the executor's init, like its other settings. The denoiser gets both the executor
    // and the Pel below.
    executor.pel = pel.get();
    ParallelExecutor_init(&executor, 16, 64);
    construct_ImageStab4Denoiser2(&denoiser, &env.heap);
    denoiser.executor = &executor;
    denoiser.pel = pel.get();

    ImageStab4Denoiser2Param param = {};
    // Luma and chroma have the same number of passes, so one loop fills the settings of both. With
    // 0 passes the loop does nothing and the arrays keep the zeros from `param = {}`.
    param.lumaPasses = param.chromaPasses = static_cast<int32_t>(state.range(0));
    for (int32_t i = 0; i < param.lumaPasses; ++i) {
        param.lumaRadius[i] = 7;
        param.chromaRadius[i] = 10;
        param.lumaSamples[i] = param.chromaSamples[i] = 16;
        param.lumaCenterWeight[i] = param.chromaCenterWeight[i] = 16;
        param.lumaStrength[i] = 2;
        param.chromaStrength[i] = 5;
        param.lumaSmoothBias[i] = 32;
    }
    param.sharpenAmount = static_cast<int32_t>(state.range(1));
    param.sharpenSigma1 = 0.6;
    param.sharpenSigma2 = 0.1;
    param.chromaGain = 1024;

    std::vector<uint8_t> pixels(kWidth * kHeight * 3 / 2);
    uint32_t seed = 1;
    for (size_t i = 0; i < pixels.size(); ++i) {
        // A sawtooth from 0 to 199 in steps of 640 bytes, with 0 to 7 of grain on top, so the sum
        // never passes 206.
        pixels[i] = static_cast<uint8_t>(i / 640 % 200 + ((seed = seed * 1664525 + 1013904223) >> 29));
    }
    void* planes[2] = {pixels.data(), pixels.data() + kWidth * kHeight};
    Image image = {}, map = {};
    Image_init(&image, kWidth, kHeight, planes, kYvu420Semiplanar);
    // One cell for 8 x 8 pixels and one more in each direction: 1001 x 376 cells, all with
    // strength 16. The size has to agree with the Image_init below.
    std::vector<uint8_t> strengths((kWidth / 8 + 1) * (kHeight / 8 + 1), 16);
    Image_init(&map, kWidth / 8 + 1, kHeight / 8 + 1, strengths.data(), kUint8);

    // Taken after all the setup, so that subtracting it from the peak leaves out what the Pel, the
    // executor and the denoiser hold permanently.
    const uint32_t used = Heap2_getUsedSize(&env.heap);
    timeBesideCopy(state, pixels,
                   [&] { return ImageStab4Denoiser2_reduceNoise(&denoiser, &image, &image, &map, &param); });
    state.counters["peak_MB"] = (Heap2_getMaxUsedSize(&env.heap) - used) / 1e6;
    // The executor points at the Pel, so it ends first.
    destruct_ParallelExecutor(&executor);
    destruct_Pel(pel.get());
}
// Denoising alone, both together, and sharpening alone.
BENCHMARK(denoiseAndSharpen)
    ->ArgNames({"passes", "sharpen"})
    ->Args({1, 0})
    ->Args({1, 256})
    ->Args({0, 256})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace KAV_ENGINE
