// Hot paths on a photo, which no cache holds, on the calling thread (argument 0) or on workers (argument 1).
// The counter `ratio` compares with a memcpy over the same bytes.
#include "image_proc/image_proc.h"

#include <memory>
#include <vector>

#include "concurrent/parallel_executor.h"
#include "image_proc/arithmetic.h"
#include "image_proc/box_mean.h"
#include "image_proc/box_rows.h"
#include "image_proc/filters.h"
#include "image_proc/to_bytes.h"
#include "image_proc/warp.h"
#include "support/beside_copy.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kWidth = 4000, kHeight = 3000;

// Counts all planes, not only the first.
int32_t bytesOf(const Image* image) {
    return Image_getSize(image->width, image->height, image->format, kTotalBytes);
}

// Holds what one benchmark needs: memory, Env, ImageProc, an optional executor and up to four
// images. A benchmark makes a Bench, takes its images from image() and passes the operation to
// run(). The images belong to the Bench, so their pointers are good only while it lives.
class Bench {
  public:
    explicit Bench(benchmark::State& state) : state_(state), memory_(new uint8_t[kMemory]) {
        construct_Env(&env_, memory_.get(), kMemory);
        construct_ImageProc(&proc, &env_.heap);
        construct_ParallelExecutor(&executor_, &env_);
        // With argument 0, `proc` never gets an executor and the work stays on the calling thread.
        // With argument 1, the calling thread takes part beside the workers.
        if (state.range(0)) {
            executor_.callerParticipates = 1;
            ParallelExecutor_init(&executor_, 7, 64);
            ImageProc_setParallelExecutor(&proc, &executor_);
        }
    }
    // Goes backwards through what the heap was used for: the images first, then the executor, and
    // the Env that they rest on last. `memory_` is freed after this body.
    ~Bench() {
        // This also passes the slots that image() never handed out, which are still all zero.
        for (Image& image : images_) destruct_Image(&image);
        destruct_ParallelExecutor(&executor_);
        destruct_Env(&env_);
    }

    // Hands out the next of the four slots, with pixels from the Env's heap. There is no check on
    // the count, so a benchmark may ask for four images at most, as split() does.
    Image* image(ImageFormat format, int32_t width = kWidth, int32_t height = kHeight) {
        Image* image = &images_[count_++];
        construct_Image(image, &env_.heap);
        if (Image_init(image, width, height, nullptr, format) != kOk) state_.SkipWithError("no memory");
        uint32_t seed = 1;
        // Runs from plane0 over the bytes of all planes, so it relies on Image_init laying the
        // planes one behind the other.
        for (int32_t i = 0, end = bytesOf(image); i < end; ++i) {
            // Takes the top eight bits, since the low bits of such a generator repeat after short
            // periods. The seed starts at 1 for each image, so every run sees the same pixels.
            image->plane0[i] = static_cast<uint8_t>((seed = seed * 1664525 + 1013904223) >> 24);
            // Random bytes would also give NaNs, infinities and denormals, which can change the
            // speed of arithmetic. In little-endian order the fourth byte holds the sign and most
            // of the exponent: 0x42000000 is 32 and 0x42FFFFFF is just below 128. A divisor is
            // thus never zero.
            if (format == kFloat && i % 4 == 3) image->plane0[i] = 0x42;  // ordinary numbers, 32 to 128
        }
        return image;
    }

    // `operation` returns a Status.
    void run(const Image* dst, const Image* src, const auto& operation) {
        // A memcpy of n bytes reads n and writes n, so the mean of both sizes moves as much memory
        // as the operation. From semiplanar 4:2:0 to Rgba8888, 18,000,000 bytes are read and
        // 48,000,000 written, and the copy has 33,000,000.
        const std::vector<uint8_t> pixels((bytesOf(src) + bytesOf(dst)) / 2, 1);
        timeBesideCopy(state_, pixels, operation);
    }

    ImageProc proc;

  private:
    // Must hold all images of a benchmark and the working memory of the operation. The largest set
    // is three float images of 48,000,000 bytes each, which leaves about 158,000,000 of the
    // 301,989,888.
    static constexpr uint32_t kMemory = 288 << 20;
    benchmark::State& state_;
    std::unique_ptr<uint8_t[]> memory_;
    Env env_;
    ParallelExecutor executor_;
    Image images_[4] = {};
    int32_t count_ = 0;
};

// Both sides shrink by about 1.5, from 4000 x 3000 to 2666 x 2000, so the scale is not a whole
// number. enlarge() goes the other way, on luma alone.
void reduce(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kYuv420Semiplanar), *dst = bench.image(kYuv420Semiplanar, 2666, 2000);
    bench.run(dst, src, [&] { return ImageProc_resizeImage(&bench.proc, dst, src); });
}

void enlarge(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kUint8, 2666, 2000), *dst = bench.image(kUint8);
    bench.run(dst, src, [&] { return ImageProc_resizeImage(&bench.proc, dst, src); });
}

void decodeColour(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kYuv420Semiplanar), *dst = bench.image(kRgba8888);
    bench.run(dst, src, [&] { return ImageProc_cvt(&bench.proc, dst, src); });
}

void encodeColour(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kRgb888), *dst = bench.image(kYuv420Semiplanar);
    bench.run(dst, src, [&] { return ImageProc_cvt(&bench.proc, dst, src); });
}

// Works in place, so a repeated call blurs what the previous one left. The copy beside it has the
// 12,000,000 bytes of the one image.
void blur7(benchmark::State& state) {
    Bench bench(state);
    Image* image = bench.image(kUint8);
    bench.run(image, image, [&] { return ImageProc_gaussBlur2(&bench.proc, image, image, 1.2); });
}

template <auto kOperation, ImageFormat kFormat>
void arithmetic(benchmark::State& state) {
    Bench bench(state);
    Image *a = bench.image(kFormat), *b = bench.image(kFormat), *dst = bench.image(kFormat);
    // The copy is sized by `dst` and `a`. Reading `b` is extra work that shows up in the ratio.
    bench.run(dst, a, [&] { return kOperation(&bench.proc, dst, a, b); });
}

// For the operations whose other arguments are numbers.
template <auto kOperation, ImageFormat kDst, ImageFormat kSrc, int32_t... kNumbers>
void withNumbers(benchmark::State& state) {
    // The numbers are part of the template, so each registration names its own function:
    // <ImageProc_ImageInt32_toUint8, kUint8, kInt32, 0, 1000> calls the operation with 0 and 1000
    // after the images.
    Bench bench(state);
    Image *src = bench.image(kSrc), *dst = bench.image(kDst);
    bench.run(dst, src, [&] { return kOperation(&bench.proc, dst, src, kNumbers...); });
}

void colourDistance(benchmark::State& state) {
    Bench bench(state);
    Image *a = bench.image(kYuv420Semiplanar), *b = bench.image(kYuv420Semiplanar),
          *dst = bench.image(kUint8);
    // The copy is sized by the two sources, 18,000,000 bytes, and the smaller `dst` is left out.
    bench.run(a, b, [&] { return ImageProc_abssub(&bench.proc, dst, a, b); });
}

void split(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kYuv420Semiplanar), *r = bench.image(kUint8), *g = bench.image(kUint8),
          *b = bench.image(kUint8);
    // Counts the source on both sides, so the copy has 18,000,000 bytes although the three targets
    // together take 36,000,000.
    bench.run(src, src, [&] { return ImageProc_split2rgb888(&bench.proc, r, g, b, src); });
}

template <auto kMean, int32_t kRadius>
void meanOfBoxes(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kUint8), *dst = bench.image(kUint8);
    // These functions take a heap instead of the ImageProc, and null as their first argument. An
    // executor set on `proc` would not reach them, and they are registered for argument 0 alone.
    bench.run(dst, src, [&] { return kMean(nullptr, bench.proc.heap, dst, src, kRadius); });
}

template <auto kFilter>
void crossBilateral(benchmark::State& state) {
    // Smaller than the other photos, at 1920 x 1080. `src` is passed twice, as the image and as
    // its own guide.
    Bench bench(state);
    Image *src = bench.image(kUint8, 1920, 1080), *dst = bench.image(kUint8, 1920, 1080);
    bench.run(dst, src, [&] { return kFilter(&bench.proc, dst, src, src, 328, 20); });
}

void blend(benchmark::State& state) {
    Bench bench(state);
    Image *a = bench.image(kYuv420Semiplanar), *b = bench.image(kYuv420Semiplanar),
          *alpha = bench.image(kUint8);
    // `a` is target and source at once, and `alpha` is not counted in the copy.
    bench.run(a, b, [&] { return ImageProc_blend(&bench.proc, a, a, b, alpha); });
}

void warp(benchmark::State& state) {
    // A slight turn and scaling with some perspective. Read row by row, the corner 4000, 3000 gets
    // the divisor 1 + 0.004 + 0.006 = 1.01 and lands near 3944, 2811. With zeros in place of 1e-6
    // and 2e-6 the map would be affine.
    constexpr double kMatrix[] = {0.98, 0.02, 3, -0.02, 0.97, 9, 1e-6, 2e-6, 1};
    Bench bench(state);
    Image *src = bench.image(kYuv420Semiplanar), *dst = bench.image(kYuv420Semiplanar);
    bench.run(dst, src, [&] { return ImageProc_render(&bench.proc, dst, src, kMatrix); });
}

template <int kFactor>
void shrinkBy(benchmark::State& state) {
    Bench bench(state);
    // 4000 and 3000 are multiples of 2, 4 and 8, so no source column or row is left over: factor 8
    // gives 500 x 375.
    Image *src = bench.image(kUint8), *dst = bench.image(kUint8, kWidth / kFactor, kHeight / kFactor);
    const BoxSource source = {src->plane0, src->pitch0, src->width, src->height};
    bench.run(dst, src, [&] {
        // Calls the row kernel directly, one target row at a time and without `proc`, so this
        // measures the kernel alone.
        for (int32_t y = 0; y < dst->height; ++y) boxRow<kFactor, 1>(rowOf(dst, y), dst->width, source, y);
        return kOk;
    });
}

// `kFilter` takes `kArguments` after its images.
template <auto kFilter, ImageFormat kFormat, int32_t... kArguments>
void filter(benchmark::State& state) {
    // A filter keeps the format, so source and target share `kFormat`.
    withNumbers<kFilter, kFormat, kFormat, kArguments...>(state);
}

void weightedAveraging(benchmark::State& state) {
    Bench bench(state);
    Image *src = bench.image(kUint8), *dst = bench.image(kUint8);
    bench.run(dst, src, [&] {
        // The second source image is why this does not go through withNumbers(), which passes only
        // numbers after `src`.
        return ImageProc_ImageUint8_weightedAveraging(&bench.proc, dst, src, src, 10 << 15, 4);
    });
}

// The argument arrives as state.range(0), which the constructor of Bench reads. Manual time means
// that only the seconds reported to the state count, not the setup or the memcpy.
void onOneThreadAndOnWorkers(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}
void onOneThread(benchmark::internal::Benchmark* benchmark) {
    benchmark->Arg(0)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(reduce)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(enlarge)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(decodeColour)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(encodeColour)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(blur7)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(arithmetic<ImageProc_add, kUint8>)->Apply(onOneThread);
BENCHMARK(arithmetic<ImageProc_abssub, kUint8>)->Apply(onOneThread);
BENCHMARK(arithmetic<ImageProc_mul, kUint16>)->Apply(onOneThread);
BENCHMARK(arithmetic<ImageProc_div, kFloat>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_n_add, kUint8, 9>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_n_mul, kUint8, 2>)->Apply(onOneThread);
BENCHMARK(withNumbers<ImageProc_n_shift, kUint8, kUint16, 4>)->Apply(onOneThread);
BENCHMARK(withNumbers<ImageProc_ImageInt32_toUint8, kUint8, kInt32, 0, 1000>)->Apply(onOneThread);
BENCHMARK(withNumbers<ImageProc_ImageFloat_toUint8, kUint8, kFloat, 0, 255>)->Apply(onOneThread);
BENCHMARK(colourDistance)->Apply(onOneThread);
BENCHMARK(split)->Apply(onOneThread);
BENCHMARK(meanOfBoxes<boxMean, 7>)->Apply(onOneThread);
BENCHMARK(meanOfBoxes<exactBoxMean, 7>)->Apply(onOneThread);
// Beside radius 7 on the same images, radius 134 shows whether the cost grows with the box.
BENCHMARK(meanOfBoxes<exactBoxMean, 134>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_boxBlur, kUint8, 15>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_boxBlur2, kUint8, 15>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_boxSum, kFloat, 15>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(crossBilateral<ImageProc_CrossBilateral>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(crossBilateral<ImageProc_fastCrossBilateral>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(blend)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(warp)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterSharpen, kUint8, 1024>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterLaplacian, kUint8>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_filterLaplacian, kUint16>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_filterAveraging3x3, kUint8>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterRankMax3x3, kUint8>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterRankMax5x5, kUint8>)->Apply(onOneThread);
BENCHMARK(filter<ImageProc_filterGaussianBlur3x3_uint16, kUint16, 1>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterGaussianBlur5x5_uint16, kUint16, 1>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterAdaSharp7x7_uint8, kUint8, 2, 1, 3, 2>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterAdaSharp7x7_uint8, kYuv422Yuyv, 2, 1, 3, 2>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_filterAdaSharp7x7_uint8, kYuv422Yyuv, 2, 1, 3, 2>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(filter<ImageProc_ImageUint8_noiseReduction, kUint8, 10 << 15, 4>)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(weightedAveraging)->Apply(onOneThreadAndOnWorkers);
BENCHMARK(shrinkBy<2>)->Apply(onOneThread);
BENCHMARK(shrinkBy<4>)->Apply(onOneThread);
BENCHMARK(shrinkBy<8>)->Apply(onOneThread);

}  // namespace
}  // namespace KAV_ENGINE
