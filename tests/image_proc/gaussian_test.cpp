/*
 * Tests the Gaussian filters from the bottom up: first the fixed-point taps, then single row and
 * column passes, then whole blurs. The taps are scaled to add up to 32768, and filterAt applies
 * them straight from the definition as the reference for the passes. What makes this intricate is
 * that columns handled in groups of eight round differently from the remaining ones, so each test
 * works out which columns are grouped before it compares. The whole-image tests then check the
 * spread, vanishing sigmas, white samples, planes and refusals.
 */
#include "image_proc/gauss_rows.h"

#include <algorithm>

#include "image_proc/window_filter_test.h"

namespace KAV_ENGINE {
namespace {

// Only half of each symmetric kernel is listed, centre first, so the sum is at[0] + 2 * (at[1] +
// at[2] + at[3]): 13076 + 2 * (7931 + 1770 + 145) = 32768. Taps left out of a row are zero and are
// compared as well. The row for -1.2 falls off as for 1.2, since 7719 / 10922 is about exp(-1 /
// 2.88). With a rounding of 1.0 even a vanishing sigma leaves outer taps of 1, and the centre
// gives up 4 for them.
TEST(GaussTaps, AddUpToOneWhateverTheSigma) {
    const struct {
        int32_t count;
        double sigma, rounding;
        uint16_t taps[4];
    } kCases[] = {
        {7, 1.0, 0.5, {13076, 7931, 1770, 145}},
        {7, 1.8, 0.5, {7634, 6544, 4119, 1904}},
        {5, 1.0, 0.5, {13194, 8002, 1785}},
        {3, 1.0, 0.5, {14806, 8981}},
        {7, -1.2, 0.5, {10922, 7719, 2724, 480}},
        {7, 0.2, 0.5, {32768}},
        {7, 0, 0.5, {32768}},
        {5, 1.44, 1.0, {9826, 7724, 3747}},
        {5, 1e-9, 1.0, {32764, 1, 1}},
    };
    for (const auto& [count, sigma, rounding, taps] : kCases) {
        const GaussTaps made = makeGaussTaps(count, sigma, rounding);
        for (int32_t k = 0; k < 4; ++k) EXPECT_EQ(taps[k], made.at[k]) << sigma << " at " << k;
    }
}

TEST(GaussTaps, AreHandedOutWhole) {
    const auto kernel = [](int32_t count, double sigma, Status status = kOk) {
        // The count may be negative here, which must not reach the vector's size.
        std::vector<int16_t> taps(std::max(count, 0));
        EXPECT_EQ(status, ImageProc_makeGaussianKernel(taps.data(), &count, sigma)) << count;
        return taps;
    };
    EXPECT_EQ((std::vector<int16_t>{9, 3488, 25774, 3488, 9}), kernel(5, 0.5));
    // A lone centre tap of 32768 does not fit in int16_t and is stored as INT16_MIN; whoever reads
    // the kernel has to take it as unsigned.
    EXPECT_EQ((std::vector<int16_t>{0, INT16_MIN, 0}), kernel(3, 0.2));
    // Counts must be odd, positive and at most 7.
    for (const int32_t count : {-1, 0, 4, 9}) kernel(count, 1, kInvalidArgument);
}

// The filters against their definition, sample by sample: a column's place in the row decides how it rounds.
int32_t filterAt(const std::vector<int32_t>& line, int32_t x, const GaussTaps& taps, int32_t bits,
                 bool truncates, int32_t rounding) {
    // Samples beyond either end repeat the edge. They are widened to 64 bits because two 16-bit
    // samples times a tap can exceed 32 bits.
    const auto at = [&](int32_t i) {
        return int64_t{line[std::clamp<int32_t>(i, 0, static_cast<int32_t>(line.size()) - 1)]};
    };
    // Truncating shifts each term down on its own; otherwise the rounding is added once and the
    // whole sum shifted. For 255 everywhere, the sigma 1 taps and 10 bits, the terms give 3256 +
    // 3950 + 881 + 72 = 8159, while the whole sum gives 8160.
    int64_t sum = truncates ? 0 : rounding;
    int64_t result = 0;
    for (int32_t k = 0; k <= 3; ++k) {
        // The centre has no partner, so it is kept apart from the pairs and counted once.
        const int64_t term = (k == 0 ? at(x) : at(x - k) + at(x + k)) * taps.at[k];
        truncates ? result += term >> bits : sum += term;
    }
    return static_cast<int32_t>(truncates ? result : sum >> bits);
}

TEST(GaussRows, RoundByColumn) {
    const GaussTaps taps = makeGaussTaps(7, 1.1);
    const int32_t count = 7;
    int16_t kernel[count];
    ImageProc_makeGaussianKernel(kernel, &count, 1.1);
    for (const int32_t width : {1, 3, 7, 16, 17, 24, 25, 50}) {
        std::vector<uint8_t> row(2 * width);
        std::vector<uint16_t> row16(width), out(2 * width);
        for (int32_t i = 0; i < 2 * width; ++i) row[i] = static_cast<uint8_t>(i * i * 37 + i * 11);
        for (int32_t i = 0; i < width; ++i) row16[i] = static_cast<uint16_t>(i * i * 3001 + 65535);
        // Groups begin at column 4 and need a width of 17. Widths 17 to 24 have one group, columns
        // 4 to 11; 25 has two and ends at 20; 50 has five and ends at 44. The widths above sit on
        // both sides of these steps.
        const int32_t groupsEnd = width < 17 ? 0 : 4 + 8 * ((width - 17) / 8 + 1);
        const auto inGroup = [&](int32_t x) { return x >= 4 && x < groupsEnd; };

        // The filter takes a pointer to the centre tap. Shifting by 10 and not 15 keeps 5 extra
        // bits for the column pass, so that 255 becomes 8160.
        ImageProc_filterGaussianRow7_uint88(out.data(), row.data(), width, kernel + 3);
        for (int32_t c = 0; c < 2; ++c) {
            std::vector<int32_t> line(width);
            for (int32_t x = 0; x < width; ++x) line[x] = row[2 * x + c];
            for (int32_t x = 0; x < width; ++x) {
                ASSERT_EQ(filterAt(line, x, taps, 10, inGroup(x), 512), out[2 * x + c]) << width << " " << x;
            }
        }
        ImageProc_filterGaussianRow7_uint16(out.data(), row16.data(), width, kernel + 3);
        const std::vector<int32_t> line16(row16.begin(), row16.end());
        for (int32_t x = 0; x < width; ++x) {
            ASSERT_EQ(filterAt(line16, x, taps, 15, inGroup(x), 16384), out[x]) << width << " " << x;
        }
        // This variant rounds the whole sum in every column, so no width has truncating groups.
        gaussRow<3, 1, false>(out.data(), row.data(), width, taps);
        const std::vector<int32_t> line(row.begin(), row.begin() + width);
        for (int32_t x = 0; x < width; ++x) {
            ASSERT_EQ(filterAt(line, x, taps, 10, false, 512), out[x]) << width << " " << x;
        }
    }
}

TEST(GaussRows, CombineByColumn) {
    const GaussTaps taps = makeGaussTaps(7, 1.1);
    // Two groups of eight and three leftover columns, so both ways of rounding are reached.
    constexpr int32_t kCount = 19;
    uint16_t values[7][kCount];
    const uint16_t* rows[7];
    for (int32_t r = 0; r < 7; ++r) {
        rows[r] = values[r];
        // The modulus keeps values at or below 8160 = 255 * 32, the most that the 8-bit row pass
        // gives.
        for (int32_t x = 0; x < kCount; ++x)
            values[r][x] = static_cast<uint16_t>((r * r * 977 + x * 613) % 8161);
    }
    uint8_t exact[kCount], rounded[kCount];
    Stored<uint16_t> out16[kCount];
    gaussColumn<true>(exact, rows, kCount, taps);
    gaussColumn<false>(rounded, rows, kCount, taps);
    gaussColumn16<3>(out16, rows, kCount, taps);
    for (int32_t x = 0; x < kCount; ++x) {
        // In grouped columns each pair of rows is rounded to the row pass's scale first, and the 5
        // extra bits go at the end. Singles differ in that the row above and the row below are
        // rounded separately.
        int32_t sum = 0, pairs = (values[3][x] * taps.at[0] + 16384) >> 15, singles = pairs;
        for (int32_t k = 1; k <= 3; ++k) {
            const int32_t above = values[3 - k][x], below = values[3 + k][x];
            pairs += ((above + below) * taps.at[k] + 16384) >> 15;
            singles += ((above * taps.at[k] + 16384) >> 15) + ((below * taps.at[k] + 16384) >> 15);
        }
        std::vector<int32_t> column;
        for (const auto& row : values) column.push_back(row[x]);
        // The exact variant removes all 20 bits, 15 of the taps and 5 of the row pass, with a
        // single rounding in the leftover columns.
        sum = filterAt(column, 3, taps, 20, false, 524288);
        const bool inGroup = x < 16;
        EXPECT_EQ(inGroup ? (pairs + 16) >> 5 : sum, exact[x]) << x;
        EXPECT_EQ(((inGroup ? pairs : singles) + 16) >> 5, rounded[x]) << x;
        EXPECT_EQ(filterAt(column, 3, taps, 15, inGroup, 16384), out16[x]) << x;
    }
}

class GaussianBlur : public WindowFilterTest {};

// On all 16 bits. The model takes its rows from the row filter, and holds them against the definition.
TEST_F(GaussianBlur, SmallKernelsRoundByColumn) {
    // The last two numbers are the first column of the first group and the least width that has a
    // group; they differ with the kernel's reach.
    const struct {
        int32_t count;
        decltype(&ImageProc_filterGaussianBlur3x3_uint16) blur;
        decltype(&ImageProc_filterGaussianRow3_uint16) filterRow;
        int32_t firstGrouped, narrowestGrouped;
    } kCases[] = {
        {3, ImageProc_filterGaussianBlur3x3_uint16, ImageProc_filterGaussianRow3_uint16, 2, 15},
        {5, ImageProc_filterGaussianBlur5x5_uint16, ImageProc_filterGaussianRow5_uint16, 3, 16},
    };
    for (const auto& c : kCases) {
        // Sigma 0.2 brings in the single tap of 32768 that an int16_t kernel holds as a negative
        // number.
        for (const double sigma : {1.0, 0.2}) {
            const GaussTaps taps = makeGaussTaps(c.count, sigma);
            std::vector<int16_t> kernel(c.count);
            ImageProc_makeGaussianKernel(kernel.data(), &c.count, sigma);
            const auto filter = [&](ImageProc* proc, Image* dst, const Image* src) {
                return c.blur(proc, dst, src, sigma);
            };
            expectAsModel(kUint16, kUint16, filter, [&](TestImage& dst, TestImage& src) {
                const Samples<uint16_t> in(src);
                // For three taps, width 22 gives one group, columns 2 to 9, and width 23 gives
                // two, columns 2 to 17.
                const int32_t groups =
                    in.width < c.narrowestGrouped ? 0 : (in.width - c.narrowestGrouped) / 8 + 1;
                // Row results are collected by column, so that filterAt can run down them like a
                // line.
                std::vector<std::vector<int32_t>> columns(in.width);
                for (int32_t y = 0; y < in.height; ++y) {
                    const uint16_t* row = &in.all[y * in.width];
                    const std::vector<int32_t> line(row, row + in.width);
                    std::vector<uint16_t> out(in.width);
                    c.filterRow(out.data(), row, in.width, &kernel[c.count / 2]);
                    for (int32_t x = 0; x < in.width; ++x) {
                        const bool inGroup = x >= c.firstGrouped && x < c.firstGrouped + 8 * groups;
                        ASSERT_EQ(filterAt(line, x, taps, 15, inGroup, 16384), out[x]) << x;
                        columns[x].push_back(out[x]);
                    }
                }
                // The column pass groups from column 0, unlike the row pass: at width 21 columns 0
                // to 15 truncate and the last five round.
                dst.set(planeFrom<uint16_t>(in.width, in.height, [&](int32_t x, int32_t y) {
                    return filterAt(columns[x], y, taps, 15, x < in.width / 8 * 8, 16384);
                }));
            });
            expectSoundAtLimits(kUint16, filter, false);
        }
    }
}

// The response to a single bright pixel shows the taps: sigma 1 has 13076, 7931, 1770, 145 of 32768.
TEST_F(GaussianBlur, SpreadsAPixelByTheKernel) {
    TestImage image(kRgb888, 15, 15);
    std::vector<uint8_t> samples(15 * 15 * 3, 0);
    // The only bright byte is the middle channel of the centre pixel. Seven pixels to each border
    // keep edge handling out of the result.
    samples[(7 * 15 + 7) * 3 + 1] = 255;
    image.set(samples);
    ASSERT_EQ(kOk, ImageProc_gaussBlur2(&proc_, image, image, 1));
    const std::vector<uint8_t> result = image.plane();
    const double taps[] = {13076 / 32768.0, 7931 / 32768.0, 1770 / 32768.0, 145 / 32768.0, 0};
    // One quadrant is enough to show the falloff, and at a distance of 4 the expected value is
    // zero. The centre should be 255 * 0.399 * 0.399 = 40.6, so 41 is within the tolerance and 40
    // is just outside.
    for (int32_t y = 3; y <= 7; ++y) {
        for (int32_t x = 3; x <= 7; ++x) {
            const int32_t at = (y * 15 + x) * 3;
            EXPECT_NEAR(255 * taps[7 - x] * taps[7 - y], result[at + 1], 0.6) << x << " " << y;
            EXPECT_EQ(0, result[at] + result[at + 2]);
        }
    }
}

TEST_F(GaussianBlur, LeavesImagesAloneForVanishingSigmas) {
    for (const ImageFormat format : {kUint8, kUint16, kUint88, kRgb888, kYuv420Semiplanar}) {
        // A negative sigma leaves the image alone here, although makeGaussTaps shapes taps from
        // its magnitude. NaN fails every ordered comparison, so a plain test for sigma <= 0 would
        // let it through.
        for (const double sigma : {0.0, -1.0, 0.2, std::numeric_limits<double>::quiet_NaN()}) {
            TestImage src(format, 21, 11), dst(format, 21, 11);
            ASSERT_EQ(kOk, ImageProc_gaussBlur2(&proc_, dst, src.noise(5), sigma));
            EXPECT_EQ(src.plane(), dst.plane()) << format << " " << sigma;
        }
    }
}

TEST_F(GaussianBlur, KeepsWhiteSixteenBitSamples) {
    for (const double sigma : {1.0, 3.0, 8.0}) {
        TestImage image(kUint16, 40, 20);
        image.set(std::vector<uint16_t>(800, 65535));
        ASSERT_EQ(kOk, ImageProc_gaussBlur2(&proc_, image, image, sigma));
        // Truncated terms may cost a white sample a little, but a sum that wrapped past 65535
        // would come out nearly black.
        for (const uint16_t sample : image.plane<uint16_t>()) ASSERT_GE(sample, 65520) << sigma;
    }
}

TEST_F(GaussianBlur, TreatsPlanesAsImagesOfTheirOwn) {
    if (!kPlanarYuvRoutes) GTEST_SKIP();
    TestImage image(kYuv420Planar, 20, 12), v(kUint8, 10, 6);
    // The V plane has to be copied before the blur, which works in place. At half the resolution
    // it gets half the sigma, 1.5 for 3.
    v.set(image.noise(9).plane(2));
    ASSERT_EQ(kOk, ImageProc_pgaussBlur(&proc_, image, image, 3));
    ASSERT_EQ(kOk, ImageProc_pgaussBlur(&proc_, v, v, 1.5));
    EXPECT_EQ(v.plane(), image.plane(2));
}

TEST_F(GaussianBlur, RefusesOtherFormatsBeforeWriting) {
    TestImage bgr(kBgr888, 40, 40), planar(kYuv420Planar, 40, 40), yuv(kYuv420Semiplanar, 40, 40),
        yvu(kYvu420Semiplanar, 40, 40);
    const std::vector<uint8_t> before = bgr.noise(1).bytes();
    EXPECT_EQ(kInvalidArgument, ImageProc_gaussBlur2(&proc_, yuv, yvu, 1));
    // Both a small and a large sigma are tried, since the format must be refused whichever way the
    // blur would go.
    EXPECT_EQ(kInvalidArgument, ImageProc_pgaussBlur(&proc_, bgr, bgr, 1));
    EXPECT_EQ(kInvalidArgument, ImageProc_pgaussBlur(&proc_, bgr, bgr, 4));
    EXPECT_EQ(kInvalidArgument,
              ImageProc_pgaussBlur(&proc_, TestImage(kUint8, 50, 40), TestImage(kUint8, 40, 40), 4));
    EXPECT_EQ(kPlanarYuvRoutes ? kOk : kInvalidArgument, ImageProc_pgaussBlur(&proc_, planar, planar, 4));
    EXPECT_EQ(before, bgr.bytes());
}

}  // namespace
}  // namespace KAV_ENGINE
