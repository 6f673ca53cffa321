/*
 * Checks a sharpening filter against a slow model that works out each pixel on its own. The model
 * blurs the luma with two Gaussians, takes the second less the first as detail, scales it, pulls
 * it towards zero by a threshold and adds it to the first blur. It also follows the filter's
 * rounding, which differs between pixels done in groups and the rest. A layout says where the luma
 * bytes lie, so one model serves planar and packed formats.
 */
#include "image_proc/gauss_rows.h"

#include <algorithm>

#include "image_proc/window_filter_test.h"

namespace KAV_ENGINE {
namespace {

struct Layout {
    ImageFormat format;
    int32_t even, odd, step;  // the luma bytes of two pixels, and how far on the next two are
    void (*filterRow)(uint16_t*, const uint8_t*, int32_t, const int16_t*);

    // Pixel 5 of YUYV is at 5 / 2 * 4 + 2 = 10. x must not be negative.
    int32_t byteOf(int32_t x) const { return x / 2 * step + (x % 2 ? odd : even); }
    // True when the luma bytes are evenly spaced, as in YUYV with 2 * 2 == 4. In YYVU they sit in
    // pairs, 2 * 1 against 4, so the exact rounding applies throughout.
    bool hasGroups() const { return 2 * (odd - even) == step; }
};

constexpr Layout kPlane = {kUint8, 0, 1, 2, ImageProc_filterGaussianRow7_uint8};
constexpr Layout kLayouts[] = {
    kPlane,
    {kYuv422Planar, 0, 1, 2, ImageProc_filterGaussianRow7_uint8},
    {kYvu420Semiplanar, 0, 1, 2, ImageProc_filterGaussianRow7_uint8},
    {kYuv422Yuyv, 0, 2, 4, ImageProc_filterGaussianRow7_yuyv},
    {kYuv422Vyuy, 1, 3, 4, ImageProc_filterGaussianRow7_uyvy},
    {kYuv422Yyvu, 0, 1, 4, ImageProc_filterGaussianRow7_yyuv},
    {kYuv422Uvyy, 2, 3, 4, ImageProc_filterGaussianRow7_uvyy},
};

// One Gaussian of the luma, with five fraction bits.
struct Gaussian {
    Gaussian(TestImage& image, const Layout& of, double sigma)
        : bytes(image), layout(of), width(image->width), taps(makeGaussTaps(7, sigma)) {}

    int32_t alongRow(int32_t x, int32_t y) const {
        const auto luma = [&](int32_t i) { return bytes(layout.byteOf(std::clamp(i, 0, width - 1)), y); };
        // Both sums drop 10 bits. The exact one rounds once, through the 512, while the grouped
        // one cuts each term, so it can come out lower.
        int32_t exact = 512, grouped = 0;
        for (int32_t k = 0; k <= 3; ++k) {
            const int32_t term = (luma(x - k) + (k ? luma(x + k) : 0)) * taps.at[k];
            exact += term;
            grouped += term >> 10;
        }
        // Groups of eight start at x = 4 and leave both edges to the exact sum. A width of 41 has
        // (41 - 17) / 8 + 1 = 4 groups, pixels 4 to 35.
        const int32_t groups = layout.hasGroups() && width > 16 ? (width - 17) / 8 + 1 : 0;
        return x >= 4 && x < 4 + 8 * groups ? grouped : exact >> 10;
    }

    int32_t at(int32_t x, int32_t y, bool isGrouped) const {
        int32_t exact = alongRow(x, y) * taps.at[0], grouped = exact >> 15;
        for (int32_t k = 1; k <= 3; ++k) {
            const int32_t term = (alongRow(x, y - k) + alongRow(x, y + k)) * taps.at[k];
            exact += term;
            grouped += (term + 16384) >> 15;
        }
        return isGrouped ? grouped : (exact + 16384) >> 15;
    }

    Samples<uint8_t> bytes;
    Layout layout;
    int32_t width;
    GaussTaps taps;
};

auto modelOf(const Layout& layout, double sigma1, double sigma2, int32_t gainQ8, int32_t threshold) {
    // Captures by value because the returned function outlives these parameters.
    return [=](TestImage& dst, TestImage& src) {
        const Gaussian first(src, layout, sigma1), second(src, layout, sigma2);
        for (int32_t y = 0; y < src->height; ++y) {
            for (int32_t x = 0; x < src->width; ++x) {
                const bool isGrouped = layout.hasGroups() && x < src->width / 8 * 8;
                const int32_t base = first.at(x, y, isGrouped),
                              difference = second.at(x, y, isGrouped) - base;
                int32_t detail = (difference * gainQ8 + 128) >> 8;
                if (isGrouped) {
                    // Sixteen times the difference fits 16 bits up to 2048 / 32 = 64 grey levels
                    // and saturates beyond. The outer limit matters for -32768 * -4096, which
                    // would give 32768.
                    detail =
                        std::min((std::clamp(16 * difference, -32768, 32767) * gainQ8 + 2048) >> 12, 32767);
                }
                // With a threshold of 2, which is 64 in these units, a detail of 50 becomes 0 and
                // one of 100 becomes 36.
                detail -= std::clamp(detail, -32 * threshold, 32 * threshold);
                dst.at(layout.byteOf(x), y) = toByte((base + detail + 16) >> 5);
            }
        }
    };
}

auto sharpenWith(double sigma1, double sigma2, double gain, int32_t threshold) {
    return [=](ImageProc* proc, Image* dst, const Image* src) {
        return ImageProc_filterAdaSharp7x7_uint8(proc, dst, src, sigma1, sigma2, gain, threshold);
    };
}

class LumaSharpening : public WindowFilterTest {};

TEST_F(LumaSharpening, FindsLumaInEveryLayout) {
    for (const Layout& layout : kLayouts) {
        expectAsModel(layout.format, layout.format, sharpenWith(1.7, 0.9, 2.3, 2),
                      modelOf(layout, 1.7, 0.9, 588, 2));

        TestImage row(layout.format, 41, 1);
        const Gaussian model(row.noise(), layout, 1.4);
        const int32_t count = 7;
        int16_t taps[7];
        ImageProc_makeGaussianKernel(taps, &count, 1.4);
        std::vector<uint16_t> values(41);
        // The row filter takes a pointer to the middle tap, and its output keeps the five fraction
        // bits.
        layout.filterRow(values.data(), row->plane0, 41, taps + 3);
        EXPECT_EQ(planeFrom<uint16_t>(41, 1, [&](int32_t x, int32_t) { return model.alongRow(x, 0); }),
                  values);
    }
}

TEST_F(LumaSharpening, TakesTheNearestParametersInRange) {
    // The gain is cut towards zero to steps of 1/256, so -1.499 * 256 = -383.7 becomes -383, and
    // is held within -4096 to 4095. The threshold counts by its size, so -3 acts as 3, and ends at
    // 1023.
    const struct {
        double sigma1, sigma2, gain;
        int32_t threshold, gainQ8, greyLevels;
    } kCases[] = {
        {1.8, 0.1, 0.9, 0, 230, 0},  // differences beyond 64 grey levels
        {0.8, 1.5, -1.499, -3, -383, 3},
        {1.8, 0.1, 1e30, 900, 4095, 900},
        {1.8, 0.1, -17, INT32_MIN, -4096, 1023},
    };
    for (const auto& c : kCases) {
        expectAsModel(kUint8, kUint8, sharpenWith(c.sigma1, c.sigma2, c.gain, c.threshold),
                      modelOf(kPlane, c.sigma1, c.sigma2, c.gainQ8, c.greyLevels));
    }
    // The expected result is the source itself, so with these two sigmas a gain of 3 must add
    // nothing.
    expectAsModel(kUint8, kUint8, sharpenWith(0.2, 0, 3, 0),
                  [](TestImage& dst, TestImage& src) { dst = src; });
}

TEST_F(LumaSharpening, WithoutThresholdTakesAnyFormatForBytes) {
    const auto filter = [](ImageProc* proc, Image* dst, const Image* src) {
        return ImageProc_filterAdaSharp7x7_uint8Ycyc(proc, dst, src, 1.7, 0.9, 2);
    };
    expectAsModel(kYuv420Planar, kUint8, filter, modelOf(kPlane, 1.7, 0.9, 512, 0));
    // Packed bytes count as plain samples here: the model changes the first width bytes of a row,
    // chroma included.
    expectAsModel(kYuv422Uyvy, kYuv422Uyvy, filter, modelOf(kPlane, 1.7, 0.9, 512, 0));
}

TEST_F(LumaSharpening, RefusesWhatItCannotFilter) {
    const auto filter = sharpenWith(1.7, 0.9, 2, 1);
    TestImage grey(kUint8, 8, 8), full(kYuv444Planar, 8, 8), packed(kYuv422Yuyv, 8, 8);
    EXPECT_EQ(kUnsupported, filter(&proc_, grey, full));
    EXPECT_EQ(kInvalidArgument, filter(&proc_, grey, packed));
    expectSoundAtLimits(kYuv422Yuyv, filter, false);
}

}  // namespace
}  // namespace KAV_ENGINE
