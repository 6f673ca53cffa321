// Decodes whatever libFuzzer thinks of, through the public interface. The last bytes of the input, behind the
// end of the picture, choose how.
//
//   build/fuzz/tests/fuzz/decode_fuzz -max_total_time=60 build/fuzz/corpus tests/data
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "kavori/jpeg_rovel.h"

namespace {

constexpr int32_t kWorkSize = 24 << 20;
constexpr int32_t kMaxSide = 80;  // of the output

constexpr const char* kFormats[] = {"RGB565",        "RGB888",        "ARGB8888",          "YUV422_YUYV",
                                    "YUV422_PLANAR", "YUV420_PLANAR", "YUV420_SEMIPLANAR", "YUV444_YUV"};

kavori_JpegRovel makeCodec() {
    static std::unique_ptr<uint8_t[]> work(new uint8_t[kWorkSize]);
    kavori_JpegRovel codec;
    if (kavori_JpegRovel_initialize(&codec, work.get(), kWorkSize, nullptr) != 0) std::abort();
    return codec;
}

// Hands out the bytes from the end of the input.
struct Choices {
    const uint8_t* begin;
    const uint8_t* end;

    uint32_t next(uint32_t count) { return end > begin ? *--end % count : 0; }
};

// An image of its own for each plane, so that the sanitizer sees its borders.
struct Output {
    std::unique_ptr<uint8_t[]> planes[3];
    kavori_ImageData data = {};

    Output(int32_t width, int32_t height) {
        data.width = width;
        data.height = height;
        const size_t columns = (width + 1) & ~1, rows = (height + 1) & ~1;
        for (int32_t p = 0; p < 3; ++p) {
            planes[p].reset(new uint8_t[columns * rows * 4]);
            data.planes[p] = planes[p].get();
        }
    }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static kavori_JpegRovel codec = makeCodec();
    Choices choices = {bytes, bytes + size};
    const char* format = kFormats[choices.next(8)];
    const kavori_JpegRovel_DecodeParam param = {choices.next(3),   choices.next(4),   choices.next(2),
                                                choices.next(256), choices.next(256), choices.next(256)};
    Output output(1 + choices.next(kMaxSide), 1 + choices.next(kMaxSide));
    const int32_t left = choices.next(20), top = choices.next(20);
    const kavori_JpegRovel_Rect rect = {left, top, left + static_cast<int32_t>(choices.next(40)), top + 10};

    kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_DECODE_WITH_EXIF);
    kavori_JpegRovel_setImageFormat(&codec, format);
    kavori_JpegRovel_setDecodeParam(&codec, &param);
    kavori_JpegRovel_setTargetRect(&codec, choices.next(3) == 0 ? &rect : nullptr);
    kavori_JpegRovel_setInputData(&codec, bytes, static_cast<int32_t>(size));
    kavori_JpegRovel_start(&codec);
    kavori_JpegRovel_setOutputImage(&codec, &output.data);
    kavori_JpegRovel_process(&codec);
    kavori_JpegRovel_stop(&codec);
    return 0;
}
