// Encodes and decodes 12-megapixel 4:2:0 pictures, beside an independent codec: `ratio` is our time over its
// time.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <vector>

#include "interface/jpeg_rovel/context.h"

#ifdef KAVORI_HAS_LIBJPEG
#include <jpeglib.h>
#endif

namespace {

// Times the encoding and decoding of one generated picture, with one worker or with all, and
// divides the summed time by libjpeg's. Each benchmark allocates its buffers first, then gives
// compare() two callables that it runs in turn. On our side a run builds a Codec, sets its
// function, input and output, and only then calls run(), which holds the clock. Codecs share one
// static work buffer, so one must be destroyed before the next is built. Without libjpeg there is
// no ratio, and the decoding benchmark, whose file libjpeg writes, is not built.
constexpr int32_t kWidth = 4000, kHeight = 3000;
using Bytes = std::vector<uint8_t>;

// Slopes, edges and some grain.
Bytes makePicture() {
    Bytes pixels(size_t{3} * kWidth * kHeight);
    uint32_t seed = 1;
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            // The seed starts at 1 and wraps modulo 2^32, so the picture is the same in every run.
            // Its top four bits give a grain of 0 to 15.
            seed = seed * 1664525 + 1013904223;
            const int32_t grain = static_cast<int32_t>(seed >> 28);
            // Tiles of 97 x 61 pixels step through 0, 30 and 60: at x = 100, y = 70 the sum is 1 +
            // 1, so the edge is 60. A slope adds at most 149 and the grain 15, so no value exceeds
            // 224 and the casts to a byte lose nothing.
            const int32_t edge = ((x / 97 + y / 61) % 3) * 30;
            uint8_t* pixel = &pixels[3 * (size_t{kWidth} * y + x)];
            pixel[0] = static_cast<uint8_t>(x * 150 / kWidth + edge + grain);
            pixel[1] = static_cast<uint8_t>(y * 150 / kHeight + edge + grain);
            pixel[2] = static_cast<uint8_t>((x + y) * 150 / (kWidth + kHeight) + edge + grain);
        }
    }
    return pixels;
}

// Built at the first call, which the benchmarks make while they size their buffers, before a clock
// runs.
Bytes& picture() {
    static Bytes pixels = makePicture();
    return pixels;
}

// Work on one core is measured in the thread's own time, which a busy machine does not stretch.
double seconds(bool allCores) {
    timespec time;
    // The thread's own time would miss the work of the other workers, so a run on all cores takes
    // the wall clock.
    clock_gettime(allCores ? CLOCK_MONOTONIC : CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

void check(int32_t status) {
    if (status != 0) std::abort();
}

class Codec {
  public:
    explicit Codec(bool allCores) {
        const int32_t size = kavori_JpegRovel_getBufferSize("RGB888", kWidth, kHeight, 0, 0, 1 | 2);
        // The size depends on constants alone, so the buffer made for the first codec also fits
        // the later ones.
        static Bytes work(size);
        check(kavori_JpegRovel_initialize(&codec_, work.data(), size, nullptr));
        if (allCores) return;
        KAV_ENGINE::Pel* pel = &reinterpret_cast<KAV_ENGINE::JpegRovelContext*>(codec_)->pel;
        // The workers are recycled before the count changes, and set up again with the new count.
        KAV_ENGINE::Pel_recycle(pel);
        pel->params.numWorkers = 1;
        check(KAV_ENGINE::Pel_init(pel));
    }
    ~Codec() { check(kavori_JpegRovel_finalize(&codec_)); }
    // A copy would finalize the same handle a second time.
    Codec(const Codec&) = delete;
    Codec& operator=(const Codec&) = delete;
    operator kavori_JpegRovel*() { return &codec_; }

    // The function, input and output must be set before this. Building the codec, its settings and
    // its finalizing stay outside the time.
    double run(bool allCores) {
        const double start = seconds(allCores);
        check(kavori_JpegRovel_start(&codec_));
        check(kavori_JpegRovel_process(&codec_));
        return seconds(allCores) - start;
    }

  private:
    kavori_JpegRovel codec_;
};

double encode(bool allCores, Bytes* jpeg) {
    Codec codec(allCores);
    const kavori_JpegRovel_EncodeParam param = {16, 16, 3, 217};
    const kavori_ImageData image = {kWidth, kHeight, {picture().data()}};
    check(kavori_JpegRovel_setEncodeParam(codec, &param));
    check(kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE));
    check(kavori_JpegRovel_setInputImage(codec, &image));
    check(kavori_JpegRovel_setOutputData(codec, jpeg->data(), static_cast<int32_t>(jpeg->size())));
    return codec.run(allCores);
}

double decode(bool allCores, const Bytes& jpeg, Bytes* pixels) {
    Codec codec(allCores);
    const kavori_ImageData image = {kWidth, kHeight, {pixels->data()}};
    check(kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE));
    check(kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size())));
    check(kavori_JpegRovel_setOutputImage(codec, &image));
    return codec.run(allCores);
}

#ifdef KAVORI_HAS_LIBJPEG
// With the quantisation that quality 217 stands for: the base tables times 78 / 256.
double encodeWithLibjpeg(bool allCores, Bytes* jpeg, int32_t restartRows = 0) {
    const double start = seconds(allCores);
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    // The standard handler ends the process on a fatal error, so the calls below have no status to
    // check.
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* out = jpeg->data();
    unsigned long size = jpeg->size();
    // libjpeg would allocate another buffer if this one were too small. The length of the file
    // comes back in the local size alone; the vector keeps its own.
    jpeg_mem_dest(&info, &out, &size);
    info.image_width = kWidth;
    info.image_height = kHeight;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    // The integer division gives 30, a percentage of the base tables. The defaults must be set
    // first, as they would overwrite these tables.
    jpeg_set_linear_quality(&info, 100 * 78 / 256, TRUE);
    // Counted in rows of 16 lines at 4:2:0, so 4 puts a marker after every 64 lines, which makes
    // 47 intervals of 3000 lines. 0 writes no markers.
    info.restart_in_rows = restartRows;
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = &picture()[size_t{3} * kWidth * info.next_scanline];
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    return seconds(allCores) - start;
}

double decodeWithLibjpeg(bool allCores, const Bytes& jpeg, Bytes* pixels) {
    const double start = seconds(allCores);
    jpeg_decompress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, jpeg.data(), jpeg.size());
    jpeg_read_header(&info, TRUE);
    info.do_fancy_upsampling = FALSE;  // as ours
    jpeg_start_decompress(&info);
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = &(*pixels)[size_t{3} * kWidth * info.output_scanline];
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    jpeg_destroy_decompress(&info);
    return seconds(allCores) - start;
}
#endif

template <class Ours, class Theirs>
void compare(benchmark::State& state, Ours ours, Theirs theirs) {
    double ourTime = 0, theirTime = 0;
    for (auto _ : state) {
        const double time = ours();
        state.SetIterationTime(time);
        ourTime += time;
        theirTime += theirs();
    }
    // The ratio is of the sums, not a mean of ratios. Without libjpeg its sum stays 0 and the
    // counter is left out.
    if (theirTime > 0) state.counters["ratio"] = ourTime / theirTime;
}

void encodePicture(benchmark::State& state) {
    const bool allCores = state.range(0) != 0;
    Bytes jpeg(picture().size());
    compare(
        state, [&] { return encode(allCores, &jpeg); },
        [&] {
#ifdef KAVORI_HAS_LIBJPEG
            return encodeWithLibjpeg(allCores, &jpeg);
#else
            return 0.0;
#endif
        });
}
BENCHMARK(encodePicture)->ArgName("allCores")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

#ifdef KAVORI_HAS_LIBJPEG
// On all cores the file has restart markers.
void decodePicture(benchmark::State& state) {
    const bool allCores = state.range(0) != 0;
    Bytes jpeg(picture().size()), pixels(picture().size());
    // Written once, before the loop, so both decoders read the same bytes. The first argument only
    // selects the clock, whose result is dropped here.
    encodeWithLibjpeg(false, &jpeg, allCores ? 4 : 0);
    compare(
        state, [&] { return decode(allCores, jpeg, &pixels); },
        [&] { return decodeWithLibjpeg(allCores, jpeg, &pixels); });
}
BENCHMARK(decodePicture)->ArgName("allCores")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);
#endif

}  // namespace
