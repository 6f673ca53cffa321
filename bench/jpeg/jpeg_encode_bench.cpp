// Encodes 12-megapixel 4:2:0 pictures, beside an independent codec: `ratio` is our time over its time.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <vector>

#include "interface/jpeg_rovel_context.h"
#include "kavori/jpeg_rovel.h"

#ifdef KAVORI_HAS_LIBJPEG
#include <jpeglib.h>
#endif

namespace {

constexpr int32_t kWidth = 4000, kHeight = 3000;

// Slopes, edges and some grain: about 2 bits a pixel at this quality.
std::vector<uint8_t> makePicture() {
    std::vector<uint8_t> pixels(size_t{3} * kWidth * kHeight);
    uint32_t seed = 1;
    for (int32_t y = 0; y < kHeight; ++y) {
        for (int32_t x = 0; x < kWidth; ++x) {
            seed = seed * 1664525 + 1013904223;
            const int32_t grain = static_cast<int32_t>(seed >> 28);
            const int32_t edge = ((x / 97 + y / 61) % 3) * 30;
            uint8_t* pixel = &pixels[3 * (size_t{kWidth} * y + x)];
            pixel[0] = static_cast<uint8_t>(x * 150 / kWidth + edge + grain);
            pixel[1] = static_cast<uint8_t>(y * 150 / kHeight + edge + grain);
            pixel[2] = static_cast<uint8_t>((x + y) * 150 / (kWidth + kHeight) + edge + grain);
        }
    }
    return pixels;
}

const std::vector<uint8_t>& picture() {
    static const std::vector<uint8_t> pixels = makePicture();
    return pixels;
}

// Work on one core is measured in the thread's own time, which a busy machine does not stretch.
double seconds(bool allCores) {
    timespec time;
    clock_gettime(allCores ? CLOCK_MONOTONIC : CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

// Returns the seconds that start to stop take. One worker, or one for each processor.
double encode(bool allCores, std::vector<uint8_t>* jpeg) {
    const int32_t size = kavori_JpegRovel_getBufferSize("RGB888", kWidth, kHeight, 0, 0, KAVORI_JPEG_ENCODE);
    static std::vector<uint8_t> work(size);
    kavori_JpegRovel codec;
    kavori_JpegRovel_initialize(&codec, work.data(), size, nullptr);
    if (!allCores) {
        KAV_ENGINE::Pel* pel = &reinterpret_cast<KAV_ENGINE::JpegRovelContext*>(codec)->pel;
        KAV_ENGINE::Pel_recycle(pel);
        pel->params.numWorkers = 1;
        KAV_ENGINE::Pel_init(pel);
    }
    const kavori_JpegRovel_EncodeParam param = {16, 16, 3, 217};
    const kavori_ImageData image = {kWidth, kHeight, {const_cast<uint8_t*>(picture().data())}};
    kavori_JpegRovel_setEncodeParam(&codec, &param);
    kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_ENCODE);
    kavori_JpegRovel_setInputImage(&codec, &image);
    kavori_JpegRovel_setOutputData(&codec, jpeg->data(), static_cast<int32_t>(jpeg->size()));
    const double start = seconds(allCores);
    kavori_JpegRovel_start(&codec);
    const int32_t status = kavori_JpegRovel_process(&codec);
    const double time = seconds(allCores) - start;
    if (status != 0) std::abort();
    kavori_JpegRovel_finalize(&codec);
    return time;
}

#ifdef KAVORI_HAS_LIBJPEG
double encodeWithLibjpeg(bool allCores, std::vector<uint8_t>* jpeg) {
    // The same quantisation tables as ours: quality 217 is the base tables times 78 / 256.
    const double start = seconds(allCores);
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* out = jpeg->data();
    unsigned long size = jpeg->size();
    jpeg_mem_dest(&info, &out, &size);
    info.image_width = kWidth;
    info.image_height = kHeight;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    jpeg_set_linear_quality(&info, 100 * 78 / 256, TRUE);
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = const_cast<JSAMPROW>(&picture()[size_t{3} * kWidth * info.next_scanline]);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    return seconds(allCores) - start;
}
#endif

void encodePicture(benchmark::State& state) {
    std::vector<uint8_t> jpeg(size_t{3} * kWidth * kHeight);
    double ours = 0, theirs = 0;
    for (auto _ : state) {
        const double time = encode(state.range(0) != 0, &jpeg);
        state.SetIterationTime(time);
        ours += time;
#ifdef KAVORI_HAS_LIBJPEG
        theirs += encodeWithLibjpeg(state.range(0) != 0, &jpeg);
#endif
    }
    if (theirs > 0) state.counters["ratio"] = ours / theirs;
}
BENCHMARK(encodePicture)->ArgName("allCores")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
