#include <algorithm>

#include "interface/jpeg_rovel/context.h"
#include "interface/jpeg_rovel/jpeg_codec.h"

namespace KAV_ENGINE {
namespace {

kavori_JpegRovel_DecodeParam param(uint32_t fitMode, uint32_t rotation = 0, uint32_t expandAlgorithm = 0) {
    return {fitMode, rotation, expandAlgorithm, 0, 0, 0};
}

uint8_t* pixelAt(Picture& picture, int32_t x, int32_t y) {
    return &picture.pixels[3 * (y * picture.width + x)];
}

// Box average over squares of `factor` pixels.
Picture shrunk(Picture picture, int32_t factor) {
    Picture small = emptyPicture(picture.width / factor, picture.height / factor);
    for (int32_t i = 0; i < static_cast<int32_t>(small.pixels.size()); ++i) {
        const int32_t x = i / 3 % small.width, y = i / 3 / small.width;
        int32_t sum = 0;
        for (int32_t k = 0; k < factor * factor; ++k) {
            sum += pixelAt(picture, x * factor + k % factor, y * factor + k / factor)[i % 3];
        }
        small.pixels[i] = static_cast<uint8_t>(sum / (factor * factor));
    }
    return small;
}

// Strips, segments of a restart interval and the drawer must all show the same picture.
TEST(JpegRovelDecode, ShowsThePictureAtEverySize) {
    const Picture picture = slopes(320, 240);
    for (const int32_t mcu : {8, 16}) {
        const Bytes jpeg = encode(picture, {mcu, mcu, 3, 245});
        Codec codec(KAVORI_JPEG_DECODE, 320, 240);
        EXPECT_LT(distance(picture, decode(codec, jpeg)), 3) << mcu;
        for (const int32_t factor : {2, 4, 8}) {
            const Picture small = decode(codec, jpeg, param(1), 320 / factor, 240 / factor);
            EXPECT_LT(distance(shrunk(picture, factor), small), 6) << mcu << " 1/" << factor;
        }
        const Picture third = decode(codec, jpeg, param(1, 0, 1), 106, 80);
        EXPECT_LT(distance(decode(codec, jpeg, param(2, 0, 1), 106, 80), third), 4);
    }
}

// Reduced by itself, a side of a pixel or two would be gone.
TEST(JpegRovelDecode, ShowsThinPictures) {
    Codec codec(KAVORI_JPEG_DECODE, 400, 400);
    for (const auto& [width, height] : {std::pair{3, 400}, {400, 1}}) {
        const Picture shown = decode(codec, encode(slopes(width, height), {8, 8, 3, 200}), param(1), 100, 40);
        EXPECT_GT(*std::max_element(shown.pixels.begin(), shown.pixels.end()), 100) << width;
    }
}

TEST(JpegRovelDecode, TurnsThePicture) {
    Picture picture = slopes(96, 64);
    const Bytes jpeg = encode(picture, {8, 8, 3, 250});
    Codec codec(KAVORI_JPEG_DECODE, 96, 64);
    for (uint32_t rotation = 0; rotation < 4; ++rotation) {
        const bool upright = rotation % 2 == 0;
        Picture turned = decode(codec, jpeg, param(0, rotation), upright ? 96 : 64, upright ? 64 : 96);
        for (const auto& [x, y] : {std::pair{10, 20}, {80, 5}, {50, 60}}) {
            const std::pair<int32_t, int32_t> places[] = {{x, y}, {y, 95 - x}, {95 - x, 63 - y}, {63 - y, x}};
            const auto [column, row] = places[rotation];
            for (int32_t i = 0; i < 3; ++i) {
                EXPECT_NEAR(pixelAt(picture, x, y)[i], pixelAt(turned, column, row)[i], 8) << rotation;
            }
        }
    }
}

TEST(JpegRovelDecode, ShowsTheTargetRectangle) {
    Picture picture = slopes(200, 100);
    const Bytes jpeg = encode(picture, {8, 8, 3, 250});
    Codec codec(KAVORI_JPEG_DECODE, 200, 100);
    const auto decodeRect = [&](kavori_JpegRovel_Rect rect, Picture* out) {
        const kavori_ImageData output = out->data();
        const kavori_JpegRovel_DecodeParam plain = {};
        kavori_JpegRovel_setDecodeParam(codec, &plain);
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE);
        kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
        kavori_JpegRovel_setOutputImage(codec, &output);
        kavori_JpegRovel_setTargetRect(codec, &rect);
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        const int32_t status = kavori_JpegRovel_process(codec);
        EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
        return status;
    };
    Picture part = emptyPicture(40, 30);
    EXPECT_EQ(0, decodeRect({100, 40, 140, 70}, &part));
    for (const auto& [x, y] : {std::pair{1, 1}, {38, 28}, {20, 15}}) {
        for (int32_t i = 0; i < 3; ++i) {
            EXPECT_NEAR(pixelAt(picture, 100 + x, 40 + y)[i], pixelAt(part, x, y)[i], 8);
        }
    }
    EXPECT_EQ(kInvalidArgument, decodeRect({100, 40, 100, 70}, &part));
    EXPECT_EQ(kInvalidArgument, decodeRect({100, 40, 90, 70}, &part));
}

// Several workers draw the noise; it must not depend on who comes first.
TEST(JpegRovelDecode, DithersTheSameEveryTime) {
    const Bytes jpeg = encode(slopes(160, 256), {8, 8, 3, 200});
    Codec codec(KAVORI_JPEG_DECODE, 160, 256, "RGB565");
    kavori_JpegRovel_DecodeParam dithered = {};
    const Picture plain = decode(codec, jpeg, dithered);
    dithered.ditherLevel = 255;
    const Picture first = decode(codec, jpeg, dithered);
    EXPECT_NE(plain.pixels, first.pixels);
    for (int32_t i = 0; i < 5; ++i) EXPECT_EQ(first.pixels, decode(codec, jpeg, dithered).pixels);
}

// A small file that claims another size.
Bytes claiming(int32_t width, int32_t height) {
    Bytes jpeg = encode(slopes(16, 16), {16, 16, 3, 100});
    const uint8_t frame[] = {0xFF, 0xC0};
    auto at = std::search(jpeg.begin(), jpeg.end(), frame, frame + 2) + 5;
    for (const int32_t byte : {height >> 8, height, width >> 8, width}) *at++ = static_cast<uint8_t>(byte);
    return jpeg;
}

// What the data does not reach is grey, and costs next to nothing.
TEST(JpegRovelDecode, EndsSoonAfterTheData) {
    const Picture picture = slopes(40, 1000);
    Bytes cut = encode(picture, {8, 8, 3, 200});
    cut.resize(cut.size() / 3);
    Codec codec(KAVORI_JPEG_DECODE, 60000, 8);
    const Picture upright = decode(codec, cut);
    Picture turned = decode(codec, cut, param(0, 2), 40, 1000);
    for (int32_t i = 0; i < 3 * 40 * 1000; ++i) {
        const int32_t opposite = 3 * (40 * 1000 - 1 - i / 3) + i % 3;
        ASSERT_NEAR(upright.pixels[i], turned.pixels[opposite], 1) << i;
    }
    const Picture huge = decode(codec, claiming(60000, 60000), param(1), 100, 100);
    EXPECT_EQ(Bytes(300 * 50, 128), Bytes(huge.pixels.end() - 300 * 50, huge.pixels.end()));
}

TEST(JpegRovelDecode, TellsWhatAnOutputWillShow) {
    struct Case {
        const char* format;
        int32_t pictureHeight;
        uint32_t rotation;
        int32_t width, height;
        int32_t fitWidth, fitHeight, marginX, marginY;
    };
    const Case cases[] = {{"YUV420_SEMIPLANAR", 3000, 0, 1000, 1000, 1000, 750, 0, 124},
                          {"RGB888", 3000, 1, 100, 100, 74, 100, 12, 0},
                          {"RGB888", 3000, 0, 1000, 750, 1000, 750, 0, 0},
                          {"RGB888", 3000, 2, 4000, 3000, 4000, 3000, 0, 0},
                          {"RGB888", 3, 0, 100, 100, 100, 1, 0, 50}};
    for (const Case& c : cases) {
        const Bytes jpeg = claiming(4000, c.pictureHeight);
        Codec codec(KAVORI_JPEG_DECODE, 4000, 3000, c.format);
        const kavori_JpegRovel_DecodeParam turned = param(0, c.rotation);
        kavori_JpegRovel_setDecodeParam(codec, &turned);
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_HEADER_ONLY);
        kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
        ASSERT_EQ(0, kavori_JpegRovel_start(codec));
        int32_t got[4] = {};
        EXPECT_EQ(0,
                  kavori_JpegRovel_getFitSize(codec, c.width, c.height, &got[0], &got[1], &got[2], &got[3]));
        EXPECT_EQ(c.fitWidth, got[0]);
        EXPECT_EQ(c.fitHeight, got[1]);
        EXPECT_EQ(c.marginX, got[2]);
        EXPECT_EQ(c.marginY, got[3]);
        EXPECT_EQ(kInvalidArgument,
                  kavori_JpegRovel_getFitSize(codec, 0, 10, &got[0], &got[1], &got[2], &got[3]));
    }
}

TEST(JpegRovelDecode, PlacesThePicture) {
    auto context = std::make_unique<JpegRovelContext>();
    std::memset(static_cast<void*>(context.get()), 0, sizeof *context);
    JpegDec& decoder = context->decoder;
    decoder.picture.width = 4000;
    decoder.picture.height = 3000;
    decoder.picture.mcuWidth = decoder.picture.mcuHeight = 16;
    struct Case {
        uint32_t fitMode, rotation;
        int32_t width, height;
        kavori_JpegRovel_Rect target;
        int32_t scaleX, scaleY, offsetX, offsetY;
        int32_t level;
        bool direct;
    };
    const Case cases[] = {
        {1, 0, 1000, 750, {}, 8192, 8192, 0, 0, 2, true},
        {1, 0, 1000, 760, {}, 8192, 8192, 0, 4, 2, true},
        {2, 0, 1000, 760, {}, 8192, 8301, 0, 0, 0, false},
        {0, 0, 4000, 3000, {}, 32768, 32768, 0, 0, 0, true},
        {0, 0, 3000, 2000, {}, 32768, 32768, -500, -500, 0, false},
        {0, 2, 4000, 3000, {}, 32768, 32768, 0, 0, 0, false},
        {1, 1, 750, 1000, {}, 8192, 8192, 0, 0, 2, false},
        {1, 0, 500, 375, {1000, 750, 3000, 2250}, 8192, 8192, -250, -188, 2, false},
    };
    for (const Case& c : cases) {
        context->decodeParam = param(c.fitMode, c.rotation);
        context->outputImage.width = c.width;
        context->outputImage.height = c.height;
        context->targetRect = c.target;
        Placement placement;
        ASSERT_EQ(kOk, placePicture(context.get(), &placement));
        EXPECT_EQ(c.scaleX, placement.scaleX);
        EXPECT_EQ(c.scaleY, placement.scaleY);
        EXPECT_EQ(c.offsetX, placement.offsetX) << c.width;
        EXPECT_EQ(c.offsetY, placement.offsetY) << c.height;
        EXPECT_EQ(c.level, placement.level);
        EXPECT_EQ(c.direct, placement.direct) << c.width << 'x' << c.height;
    }
}

TEST(JpegRovelDecode, EndsInAStatusOnDamage) {
    const Picture picture = slopes(80, 60);
    const Bytes good = encode(picture, {16, 8, 3, 200});
    Codec codec(KAVORI_JPEG_DECODE_WITH_EXIF, 80, 60);
    const auto run = [&](const Bytes& jpeg, const kavori_JpegRovel_Rect& target = {}) {
        Picture output = emptyPicture(80, 60);
        const kavori_ImageData image = output.data();
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF);
        kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
        kavori_JpegRovel_setOutputImage(codec, &image);
        kavori_JpegRovel_setTargetRect(codec, &target);
        const int32_t started = kavori_JpegRovel_start(codec);
        const int32_t processed = kavori_JpegRovel_process(codec);
        EXPECT_EQ(started == 0 ? kOk : kInvalidState, processed) << "a failed header cannot be processed";
        EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
        return started;
    };
    EXPECT_EQ(kBadStream, run({'n', 'o', ' ', 'J', 'P', 'E', 'G'}));
    for (size_t size = 1; size < 650; size += 23) run({good.begin(), good.begin() + size});
    EXPECT_EQ(kBadStream, run({good.begin(), good.begin() + 585}, {500, 500, 510, 510}))
        << "it ends in the scan header, and none of the picture would show";
    for (size_t i = 0; i < 650; i += 3) {
        Bytes bad = good;
        bad[i] ^= static_cast<uint8_t>(1 << i % 8 | 0x80);
        run(bad);
    }
    EXPECT_EQ(0, run(good));
}

}  // namespace
}  // namespace KAV_ENGINE
