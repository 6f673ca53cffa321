#include "image_proc/to_bytes.h"

#include <array>
#include <cmath>

#include "core/numbers.h"
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using ToBytes = ImageProcTest;

std::array<int32_t, 3> colourOf(int32_t y, int32_t u, int32_t v, bool isGrouped) {
    const auto rounded = [](int32_t q6) { return std::min((std::max(q6, 0) + 32) >> 6, 255); };
    if (isGrouped) {
        return {rounded(64 * y + 89 * v - 11485), rounded(64 * y + 8669 - 22 * u - 45 * v),
                rounded(64 * y + 113 * u - 14516)};
    }
    return {toByte(y + ((89 * v - 11485) >> 6)), toByte(y - ((((23396 * v + 11272 * u) >> 9) - 8669) >> 6)),
            toByte(y + ((113 * u - 14516) >> 6))};
}

TEST_F(ToBytes, SplitsEverySizeAlsoOverItsOwnLuma) {
    for (const auto& [width, height] : {std::pair{1, 1}, {8, 2}, {15, 7}, {531, 41}}) {
        TestImage src(kYuv420Semiplanar, width, height), red(kUint8, width, height, 1), green(red), blue(red);
        ASSERT_EQ(kOk, ImageProc_split2rgb888(&parallel_, red, green, blue, src.noise()));
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) {
                ASSERT_EQ(colourOf(src.at(x, y), src.at(x & ~1, y / 2, 1), src.at(x | 1, y / 2, 1),
                                   x < (width & ~7)),
                          (std::array<int32_t, 3>{red.at(x, y), green.at(x, y), blue.at(x, y)}))
                    << x << "," << y;
            }
        }
        TestImage again(kUint8, width, height);
        ASSERT_EQ(kOk, ImageProc_split2rgb888(nullptr, src, green, again, src));
        EXPECT_EQ(red.plane(), src.plane());
        EXPECT_EQ(blue.plane(), again.plane());
    }
}

TEST_F(ToBytes, RefusesWhatItCannotReadOrWrite) {
    TestImage yvu(kYvu420Semiplanar, 4, 4), grey(kUint8, 4, 4), low(kUint8, 4, 3), ints(kInt32, 3, 4);
    EXPECT_EQ(kUnsupported, ImageProc_split2rgb888(&proc_, grey, grey, grey, yvu));
    EXPECT_EQ(kOk, ImageProc_split2rgb888_yuv420semiplanar(&proc_, grey, grey, grey, yvu));
    EXPECT_EQ(kInvalidArgument, ImageProc_split2rgb888_yuv420semiplanar(&proc_, grey, grey, low, yvu));
    EXPECT_EQ(kInvalidArgument, ImageProc_split2rgb888_yuv420semiplanar(&proc_, grey, grey, grey, low));
    EXPECT_EQ(kInvalidArgument, ImageProc_ImageInt32_toUint8(&proc_, grey, ints, 0, 255));
    EXPECT_EQ(kOk,
              ImageProc_ImageFloat_toUint8(&proc_, TestImage(kUint8, 0, 4), TestImage(kFloat, 0, 4), 0, 0));
}

template <class Sample>
struct RangeCase {
    int32_t low, high;
    std::vector<Sample> samples;
    std::vector<uint8_t> bytes;
};

// Each sample fills a row. The source has one more row, whose wild samples must not count.
template <class Sample>
void expectBytes(decltype(ImageProc_ImageFloat_toUint8) convert,
                 std::initializer_list<RangeCase<Sample>> cases) {
    constexpr int32_t kWidth = 37;
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases.begin());
        const auto height = static_cast<int32_t>(c.samples.size());
        std::vector<Sample> samples((height + 1) * kWidth, 1 << 30);
        for (int32_t i = 0; i < height * kWidth; ++i) samples[i] = c.samples[i / kWidth];
        TestImage src(kInt32, kWidth, height + 1, 1), dst(kUint8, kWidth, height);
        ASSERT_EQ(kOk, convert(nullptr, dst, src.set(samples), c.low, c.high));
        for (int32_t y = 0; y < height; ++y) EXPECT_EQ(std::vector<int32_t>(kWidth, c.bytes[y]), dst.row(y));
    }
}

TEST_F(ToBytes, MapsRangesOfIntegers) {
    expectBytes<int32_t>(ImageProc_ImageInt32_toUint8,
                         {
                             {0, 256, {-5, 0, 77, 255, 256, INT32_MAX}, {0, 0, 77, 255, 255, 255}},
                             {0, 255, {128, 254, 255}, {128, 254, 255}},
                             {0, 0, {150, 100, 200}, {127, 0, 255}},
                             {5, 1, {-9, -9}, {0, 0}},
                             {-10, 10, {INT32_MAX, INT32_MIN}, {255, 0}},
                             {0, 62000, {62000, 65536}, {242, 255}},  // the reciprocal is 16 for 16.9
                             {0, 65537, {65536, 32768, 32769}, {255, 127, 128}},
                             {0, 0, {INT32_MIN, -1, 0, INT32_MAX}, {0, 127, 128, 255}},
                         });
}

TEST_F(ToBytes, MapsRangesOfFloats) {
    expectBytes<float>(ImageProc_ImageFloat_toUint8,
                       {
                           {0, 255, {12.7f, -0.5f, 300, NAN, INFINITY}, {12, 0, 255, 0, 255}},
                           {0, 0, {3, NAN, 2, 4}, {127, 0, 0, 255}},
                           {0, 0, {5, 5}, {0, 0}},
                           {0, 0, {0, 1e-10f}, {0, 25}},  // no range is narrower than 1e-9
                       });
}

}  // namespace
}  // namespace KAV_ENGINE
