// Decodes whatever libFuzzer thinks of, through the public interface. The last bytes of the input, behind the
// end of the picture, choose how.
//
//   build/fuzz/tests/fuzz/decode_fuzz -max_total_time=60 build/fuzz/corpus tests/data
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "image/format.h"
#include "kavori/jpeg_rovel.h"

using namespace KAV_ENGINE;

namespace {

constexpr int32_t kWorkSize = 24 << 20;
constexpr int32_t kMaxSide = 80;  // of the output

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

// A block of the exact size for each plane, so that the sanitizer sees its borders.
struct Output {
    std::unique_ptr<uint8_t[]> planes[3];
    kavori_ImageData data = {};

    Output(int32_t width, int32_t height, ImageFormat format) {
        data.width = width;
        data.height = height;
        const ImageSize sizes[3] = {kBytes0, kBytes1, kBytes2};
        for (int32_t p = 0; p < 3; ++p) {
            const int32_t bytes = Image_getSize(width, height, format, sizes[p]);
            if (bytes > 0) planes[p].reset(new uint8_t[bytes]);
            data.planes[p] = planes[p].get();
        }
    }
};

// Any size, or one that the decoder reaches without scaling afterwards.
Output makeOutput(kavori_JpegRovel* codec, ImageFormat format, Choices* choices) {
    int32_t sides[2] = {};
    kavori_JpegRovel_getImageSize(codec, &sides[0], &sides[1]);
    const uint32_t reduction = choices->next(8);
    for (int32_t& side : sides) {
        const auto any = static_cast<int32_t>(1 + choices->next(kMaxSide));
        side = reduction < 4 ? std::clamp(side >> reduction, 1, kMaxSide) : any;
    }
    return Output(sides[0], sides[1], format);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static kavori_JpegRovel codec = makeCodec();
    Choices choices = {bytes, bytes + size};
    const auto format = static_cast<ImageFormat>(kRgb565 + choices.next(kYuv444Yuv));
    const kavori_JpegRovel_DecodeParam param = {choices.next(3),   choices.next(4),   choices.next(2),
                                                choices.next(256), choices.next(256), choices.next(256)};
    const int32_t left = choices.next(20), top = choices.next(20);
    const kavori_JpegRovel_Rect rect = {left, top, left + static_cast<int32_t>(choices.next(40)), top + 10};

    kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_DECODE_WITH_EXIF);
    kavori_JpegRovel_setImageFormat(&codec, Image_getImageFormatStr(format));
    kavori_JpegRovel_setDecodeParam(&codec, &param);
    kavori_JpegRovel_setTargetRect(&codec, choices.next(3) == 0 ? &rect : nullptr);
    kavori_JpegRovel_setInputData(&codec, bytes, static_cast<int32_t>(size));
    kavori_JpegRovel_start(&codec);
    const Output output = makeOutput(&codec, format, &choices);
    kavori_JpegRovel_setOutputImage(&codec, &output.data);
    kavori_JpegRovel_process(&codec);
    kavori_JpegRovel_stop(&codec);
    return 0;
}
