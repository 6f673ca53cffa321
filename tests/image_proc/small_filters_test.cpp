#include <algorithm>
#include <numeric>
#include <set>

#include "image_proc/window_filter_test.h"

namespace KAV_ENGINE {
namespace {

// A model from what pixel(window) makes of the samples around each pixel, row by row.
template <class Sample, class Pixel>
auto overWindows(int32_t radius, Pixel pixel) {
    return [=](TestImage& dst, TestImage& src) {
        const Samples<Sample> in(src);
        dst.set(planeFrom<Sample>(in.width, in.height, [&](int32_t x, int32_t y) {
            std::vector<Sample> window;
            for (int32_t j = -radius; j <= radius; ++j)
                for (int32_t i = -radius; i <= radius; ++i) window.push_back(in(x + i, y + j));
            return pixel(window);
        }));
    };
}

constexpr auto kTotal = [](const auto& window) { return std::accumulate(window.begin(), window.end(), 0); };
constexpr auto kLargest = [](const auto& window) { return *std::max_element(window.begin(), window.end()); };
constexpr auto kSmallest = [](const auto& window) { return *std::min_element(window.begin(), window.end()); };

auto sharpenBy(int32_t strength) {
    return [=](ImageProc* proc, Image* dst, const Image* src) {
        return ImageProc_filterSharpen(proc, dst, src, strength);
    };
}

class SmallFilters : public WindowFilterTest {};

TEST_F(SmallFilters, Sharpen) {
    for (const int32_t strength : {0, 700, -1500, 32767, INT32_MIN}) {
        const auto model = overWindows<uint8_t>(1, [=](const auto& window) {
            const int32_t detail =
                ((9 * window[4] - kTotal(window)) * std::max(strength, -32768) + 512) >> 10;
            return std::clamp(((9 * window[4] + detail) * 3640 + 16384) >> 15, 0, 255);
        });
        expectAsModel(kUint8, kUint8, sharpenBy(strength), model);
        if (strength == 700) expectAsModel(kYuv420Planar, kYuv420Planar, sharpenBy(strength), model);
    }
    TestImage image(kUint8, 3, 3);
    image.set(120).at(1, 1) = 128;
    ASSERT_EQ(kOk, ImageProc_filterSharpen(&proc_, image, image, 2048));
    EXPECT_EQ((std::vector{118, 142, 118}), image.row(1));
}

TEST_F(SmallFilters, Laplacian) {
    const auto magnitude = [](const auto& window) { return std::abs(9 * window[4] - kTotal(window)); };
    expectAsModel(
        kYvu420Semiplanar, kYvu420Semiplanar, ImageProc_filterLaplacian,
        overWindows<uint8_t>(1, [&](const auto& window) { return std::min(magnitude(window), 255); }));
    expectAsModel(kUint16, kUint16, ImageProc_filterLaplacian, overWindows<uint16_t>(1, magnitude));
    expectAsModel(kFloat, kFloat, ImageProc_filterLaplacian, overWindows<float>(1, [](const auto& window) {
                      float value = 8 * window[4];
                      for (const int32_t i : {3, 5, 0, 1, 2, 6, 7, 8}) value -= window[i];
                      return value;
                  }));
}

TEST_F(SmallFilters, Average) {
    const auto model =
        overWindows<uint8_t>(1, [](const auto& window) { return (3640 * kTotal(window) + 16384) >> 15; });
    expectAsModel(kYuv420Semiplanar, kYuv420Semiplanar, ImageProc_filterAveraging3x3, model);
    expectAsModel(kUint8, kYvu420Semiplanar, ImageProc_filterAveraging3x3, model);

    TestImage corner(kUint8, 3, 2);
    corner.at(0, 0) = 255;
    ASSERT_EQ(kOk, ImageProc_filterAveraging3x3(&proc_, corner, corner));
    EXPECT_EQ((std::vector<uint8_t>{113, 57, 0, 57, 28, 0}), corner.plane());
}

TEST_F(SmallFilters, Rank) {
    expectAsModel(kUint8, kUint8, ImageProc_filterRankMax3x3, overWindows<uint8_t>(1, kLargest));
    expectAsModel(kUint8, kYuv420Semiplanar, ImageProc_filterRankMin3x3, overWindows<uint8_t>(1, kSmallest));
    expectAsModel(kUint8, kUint8, ImageProc_filterRankMax5x5, overWindows<uint8_t>(2, kLargest));
    expectAsModel(kFloat, kFloat, ImageProc_filterRankMax3x3, overWindows<float>(1, kLargest));
    expectAsModel(kFloat, kFloat, ImageProc_filterRankMin3x3, overWindows<float>(1, kSmallest));
    expectAsModel(kFloat, kFloat, ImageProc_filterRankMax5x5, overWindows<float>(2, kLargest));
}

TEST_F(SmallFilters, TakeTheirFormatsAndSizesOnly) {
    const struct {
        Filter filter;
        std::set<int32_t> keys;  // the destination's format, then the source's
        Status refusal;
        bool takesLarger;
    } kCases[] = {
        {sharpenBy(1024), {0x3939, 0x391B, 0x391D, 0x1A1A, 0x1B1B, 0x1D1D}, kInvalidArgument, true},
        {ImageProc_filterLaplacian, {0x3939, 0x391B, 0x391D, 0x1D1D, 0x3D3D, 0x3F3F}, kInvalidArgument, true},
        {ImageProc_filterAveraging3x3, {0x3939, 0x391B, 0x391D, 0x1B1B, 0x1D1D}, kUnsupported, false},
        {ImageProc_filterRankMin3x3, {0x3939, 0x391B, 0x391D, 0x3F3F}, kInvalidArgument, false},
    };
    for (const auto& [filter, keys, refusal, takesLarger] : kCases) {
        Image dst = {}, src = {};  // formats come before emptiness
        for (dst.format = 0; dst.format < kImageFormats; ++dst.format) {
            for (src.format = 0; src.format < kImageFormats; ++src.format) {
                const int32_t key = dst.format << 8 | src.format;
                ASSERT_EQ(keys.contains(key) ? kOk : refusal, filter(&proc_, &dst, &src)) << std::hex << key;
            }
        }
        expectSoundAtLimits(kUint8, filter, takesLarger);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
