// Encodes 12-megapixel 4:2:0 pictures, beside an independent codec: `ratio` is our time over its time.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <vector>

#include "codec.h"

#ifdef KAVORI_HAS_LIBJPEG
#include <cstdio>

#include <jpeglib.h>
#endif

namespace {

// Returns the seconds that start to stop take. One worker, or one for each processor.
double encode(bool allCores, std::vector<uint8_t>* jpeg) {
    // Sized for encoding and kept between calls. The codec is finalized before the return, so one
    // at a time uses it.
    static WorkBuffer work(KAVORI_JPEG_ENCODE);
    kavori_JpegRovel codec = work.makeCodec(allCores);
    const kavori_JpegRovel_EncodeParam param = {16, 16, 3, 217};
    // The first call builds the picture here, before the clock starts. The cast is for the type of
    // the field.
    const kavori_ImageData image = {kWidth, kHeight, {const_cast<uint8_t*>(picture().data())}};
    kavori_JpegRovel_setEncodeParam(&codec, &param);
    kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_ENCODE);
    kavori_JpegRovel_setInputImage(&codec, &image);
    // The whole vector is offered as room: 36,000,000 bytes, as many as the raw pixels.
    kavori_JpegRovel_setOutputData(&codec, jpeg->data(), static_cast<int32_t>(jpeg->size()));
    const double start = seconds(allCores);
    kavori_JpegRovel_start(&codec);
    const int32_t status = kavori_JpegRovel_process(&codec);
    const double time = seconds(allCores) - start;
    // Checked after the clock has been read, so that a failed run ends the program instead of
    // giving a time.
    if (status != 0) std::abort();
    kavori_JpegRovel_finalize(&codec);
    return time;
}

#ifdef KAVORI_HAS_LIBJPEG
// Its time runs from creating the compressor to destroying it, setup included.
double encodeWithLibjpeg(bool allCores, std::vector<uint8_t>* jpeg) {
    // The same quantisation tables as ours: quality 217 is the base tables times 78 / 256.
    const double start = seconds(allCores);
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* out = jpeg->data();
    unsigned long size = jpeg->size();
    // Both variables are updated by libjpeg, which would move to a buffer of its own if this one
    // were too small. The file's length is not passed on.
    jpeg_mem_dest(&info, &out, &size);
    info.image_width = kWidth;
    info.image_height = kHeight;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    // 100 * 78 / 256 is 30 in integers, the percentage applied to the base tables. TRUE keeps the
    // entries within a byte.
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
        // The loop also runs libjpeg, so our time has to be reported by hand.
        state.SetIterationTime(time);
        ours += time;
#ifdef KAVORI_HAS_LIBJPEG
        theirs += encodeWithLibjpeg(state.range(0) != 0, &jpeg);
#endif
    }
    // Without libjpeg the sum stays 0, and no ratio is reported.
    if (theirs > 0) state.counters["ratio"] = ours / theirs;
}
BENCHMARK(encodePicture)->ArgName("allCores")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
