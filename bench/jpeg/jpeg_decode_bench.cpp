// Decodes 12-megapixel 4:2:0 pictures to RGB, beside an independent codec: `ratio` is our time over its time. All cores
// can share the work only on a file with restart markers.
#include <benchmark/benchmark.h>

#ifdef KAVORI_HAS_LIBJPEG

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "codec.h"

#include <jpeglib.h>

namespace {

// Writes one JPEG file with libjpeg, then decodes it in turn with our codec and with libjpeg, and
// reports our time and the ratio of the sums. The file is made before the loop and so costs no
// measured time; it has restart markers just for the run on all cores. Our decoder builds its
// codec in a static work buffer and finalizes it before it returns, so that the next call can use
// the same memory. Both decoders write to the same pixels, which nothing reads afterwards.
std::vector<uint8_t> encode(bool restarts) {
    jpeg_compress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_compress(&info);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // With a null buffer libjpeg allocates one with malloc and enlarges it as needed. It belongs
    // to the caller, hence the free() below.
    jpeg_mem_dest(&info, &bytes, &size);
    info.image_width = kWidth;
    info.image_height = kHeight;
    info.input_components = 3;
    info.in_color_space = JCS_RGB;
    jpeg_set_defaults(&info);
    // Quality 85 scales the base tables by 200 - 2 * 85 = 30 percent.
    jpeg_set_quality(&info, 85, TRUE);
    // True becomes 1: a marker after each row of 16 lines, so 188 intervals for 3000 lines.
    info.restart_in_rows = restarts;
    jpeg_start_compress(&info, TRUE);
    while (info.next_scanline < info.image_height) {
        JSAMPROW row = const_cast<JSAMPROW>(&picture()[size_t{3} * kWidth * info.next_scanline]);
        jpeg_write_scanlines(&info, &row, 1);
    }
    jpeg_finish_compress(&info);
    jpeg_destroy_compress(&info);
    // The pointer and the size are final only after jpeg_finish_compress, so the copy has to come
    // after it.
    const std::vector<uint8_t> jpeg(bytes, bytes + size);
    std::free(bytes);
    return jpeg;
}

// Both return the seconds from the header to the last pixel.
double decode(bool allCores, const std::vector<uint8_t>& jpeg, std::vector<uint8_t>* pixels) {
    static WorkBuffer work(KAVORI_JPEG_DECODE);
    kavori_JpegRovel codec = work.makeCodec(allCores);
    const kavori_ImageData image = {kWidth, kHeight, {pixels->data()}};
    kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_DECODE);
    kavori_JpegRovel_setInputData(&codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
    const double start = seconds(allCores);
    kavori_JpegRovel_start(&codec);
    // The output is set after the start and before the processing, inside the measured time.
    kavori_JpegRovel_setOutputImage(&codec, &image);
    const int32_t status = kavori_JpegRovel_process(&codec);
    const double time = seconds(allCores) - start;
    // Checked once the clock has been read. A failed run aborts, so its time never enters the
    // ratio.
    if (status != 0) std::abort();
    kavori_JpegRovel_finalize(&codec);
    return time;
}

double decodeWithLibjpeg(bool allCores, const std::vector<uint8_t>& jpeg, std::vector<uint8_t>* pixels) {
    const double start = seconds(allCores);
    jpeg_decompress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    jpeg_mem_src(&info, jpeg.data(), jpeg.size());
    jpeg_read_header(&info, TRUE);
    jpeg_start_decompress(&info);
    while (info.output_scanline < info.output_height) {
        // The position is counted in size_t, three bytes a pixel and no padding between rows.
        // jpeg_read_scanlines advances output_scanline, which ends the loop.
        JSAMPROW row = pixels->data() + size_t{3} * kWidth * info.output_scanline;
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    jpeg_destroy_decompress(&info);
    return seconds(allCores) - start;
}

void decodePicture(benchmark::State& state) {
    const bool allCores = state.range(0) != 0;
    const std::vector<uint8_t> jpeg = encode(allCores);
    std::vector<uint8_t> pixels(size_t{3} * kWidth * kHeight);
    double ours = 0, theirs = 0;
    for (auto _ : state) {
        const double time = decode(allCores, jpeg, &pixels);
        state.SetIterationTime(time);
        ours += time;
        theirs += decodeWithLibjpeg(allCores, jpeg, &pixels);
    }
    state.counters["ratio"] = ours / theirs;
}
BENCHMARK(decodePicture)->ArgName("allCores")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace

#endif
