#include <algorithm>
#include <cmath>

#include "image_proc/filters.h"
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using CrossBilateral = ImageProcTest;

constexpr decltype(&ImageProc_CrossBilateral) kFilters[] = {
    ImageProc_CrossBilateral, ImageProc_fastCrossBilateral, ImageProc_fastCrossBilateral2,
    ImageProc_fastCrossBilateral3};

// The models work in double precision, and sum every window by itself.
struct Plane {
    Plane(int32_t width, int32_t height) : width(width), height(height), samples(width * height) {}
    double& at(int32_t x, int32_t y) {
        return samples[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)];
    }
    void each(const auto& visit) const {
        for (int32_t i = 0; i < width * height; ++i) visit(i % width, i / width);
    }
    void sumBoxes(int32_t size, int32_t times) {
        for (int32_t i = 0; i < times; ++i) {
            Plane sums(width, height);
            each([&](int32_t x, int32_t y) {
                for (int32_t k = 0; k < size * size; ++k)
                    sums.at(x, y) += at(x + k % size - size / 2, y + k / size - size / 2);
            });
            *this = sums;
        }
    }

    int32_t width, height;
    std::vector<double> samples;
};

double gaussian(int32_t distance, double sigma) {
    return 255 * std::exp(-distance * distance / (2 * sigma * sigma));
}

Plane fullModel(TestImage& src, TestImage& guide, int32_t size, double sigma) {
    Plane result(src->width, src->height), total(result);
    for (int32_t level = 0; level <= 256; level += 32) {
        Plane values(src->width, src->height), weights(values);
        values.each([&](int32_t x, int32_t y) {
            weights.at(x, y) = gaussian(guide.at(x, y) - level, sigma);
            values.at(x, y) = weights.at(x, y) * src.at(x, y);
        });
        values.sumBoxes(size, 2);
        weights.sumBoxes(size, 2);
        result.each([&](int32_t x, int32_t y) {
            const int32_t share = std::max(32 - std::abs(guide.at(x, y) - level), 0);
            result.at(x, y) += share * values.at(x, y);
            total.at(x, y) += share * weights.at(x, y);
        });
    }
    result.each([&](int32_t x, int32_t y) { result.at(x, y) /= total.at(x, y); });
    return result;
}

double fromGrid(Plane& grid, int32_t x, int32_t y, int32_t width, int32_t height) {
    const int32_t top = y < 2 ? 0 : y >= height - 2 ? height - 2 : y - (y - 2) % 4, row = top / 4;
    const int32_t blocks = (width - 2) / 8 * 8;
    if (x < 2) return grid.at(0, row);
    if (y < 2 || top + 4 > height - 2) return grid.at((x - 2) / 4, row);
    if (x >= 2 + blocks) return grid.at(blocks / 4, row);
    const int32_t column = (x - 2) / 4;
    const double right = (x - 1.5) / 4 - column, down = (y - 1.5) / 4 - row;
    return std::lerp(std::lerp(grid.at(column, row), grid.at(column + 1, row), right),
                     std::lerp(grid.at(column, row + 1), grid.at(column + 1, row + 1), right), down);
}

Plane gridModel(TestImage& src, TestImage& guide, int32_t size, double sigma) {
    const int32_t width = src->width, height = src->height;
    Plane result(width, height), total(result);
    for (int32_t level = 0; level <= 252; level += 42) {
        Plane values((width + 3) / 4, (height + 3) / 4), weights(values);
        values.each([&](int32_t column, int32_t row) {
            for (int32_t i = 0; i < 16; ++i) {
                const int32_t x =
                    std::min(4 * column + (column < values.width / 4 * 4 ? i % 4 : 0), width - 1);
                const int32_t y = std::min(4 * row + i / 4, height - 1),
                              distance = std::abs(guide.at(x, y) - level);
                const double weight = std::floor(std::lerp(std::floor(gaussian(distance / 8 * 8, sigma)),
                                                           std::floor(gaussian(distance / 8 * 8 + 8, sigma)),
                                                           distance % 8 / 8.0) /
                                                 4);
                values.at(column, row) += weight * src.at(x, y);
                weights.at(column, row) += weight;
            }
        });
        values.sumBoxes(size, 6);
        weights.sumBoxes(size, 6);
        result.each([&](int32_t x, int32_t y) {
            const int32_t share = std::max(42 - std::abs(guide.at(x, y) - level), 0);
            result.at(x, y) += share * fromGrid(values, x, y, width, height);
            total.at(x, y) += share * fromGrid(weights, x, y, width, height);
        });
    }
    result.each([&](int32_t x, int32_t y) {
        result.at(x, y) = total.at(x, y) ? result.at(x, y) / total.at(x, y) : 0;
    });
    return result;
}

TEST_F(CrossBilateral, TruncatesTheWeightedMean) {
    const struct {
        bool isGrid;
        int32_t width, height, reach, size;
    } cases[] = {
        {false, 45, 37, 3277, 5}, {false, 7, 3, 0, 1},  {false, 1, 1, 32768, 3},
        {true, 45, 37, 0, 1},     {true, 63, 34, 0, 1}, {true, 26, 32, 0, 1},
        {true, 70, 67, 3277, 3},  {true, 1, 1, 0, 1},   {true, 3, 5, 0, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        TestImage src(kUint8, c.width, c.height), guide(kUint8, c.width + 1, c.height + 2, 9), dst(src);
        Plane model = (c.isGrid ? gridModel : fullModel)(src.noise(1), guide.noise(2), c.size, 20);
        ASSERT_EQ(kOk, kFilters[c.isGrid](&parallel_, dst, src, guide, c.reach, 20));
        model.each([&](int32_t x, int32_t y) {
            EXPECT_NEAR(model.at(x, y) - 0.5, dst.at(x, y), 0.52) << x << "," << y;
        });
        ASSERT_EQ(kOk, kFilters[c.isGrid](&proc_, src, src, guide, c.reach, 20));
        EXPECT_TRUE(src == dst);
    }
}

TEST_F(CrossBilateral, SmoothsNoiseButNotAcrossAnEdge) {
    for (const auto filter : kFilters) {
        TestImage image(kYuv420Semiplanar, 96, 72);
        image.noise(3, 21).set(50, 1).fill(
            [&](int32_t x, int32_t y) { return image.at(x, y) + (x < 48 ? 50 : 190); });
        ASSERT_EQ(kOk, filter(&parallel_, image, image, image, 5000, 20));
        for (int32_t y = 8; y < 64; ++y) {
            for (const int32_t x : {10, 30, 46, 49, 70})
                ASSERT_NEAR(x < 48 ? 60 : 200, image.at(x, y), 4) << x << "," << y;
        }
        EXPECT_EQ(std::vector<uint8_t>(96 * 36, 50), image.plane(1));
    }
}

// The guide passes through levels, where it weighs most, and the middles between them, where next to nothing.
TEST_F(CrossBilateral, KeepsAConstantUnderSmallSigmas) {
    TestImage src(kUint8, 240, 90), guide(src), dst(src);
    src.set(100);
    guide.noise(1, 4).fill([&](int32_t x, int32_t y) { return guide.at(x, y) + x / 2 + y / 4; });
    uint32_t hash = 2166136261;  // of all results, which are the same on every machine
    for (const auto& filter : kFilters) {
        for (const double sigma : {0.5, 2.0, 3.0}) {
            ASSERT_EQ(kOk, filter(&parallel_, dst, src, guide, 1000, sigma));
            const auto isWrong = [&](uint8_t value) {
                return value != 100 && value != 99 && (value != 0 || filter != ImageProc_fastCrossBilateral);
            };
            EXPECT_EQ(0, std::ranges::count_if(dst.plane(), isWrong)) << &filter - kFilters << " " << sigma;
            hash = dst.hash(hash);
        }
    }
    EXPECT_EQ(2633889149u, hash);
}

TEST_F(CrossBilateral, VariantsFilterReducedCopies) {
    for (const auto& [filter, divisor] :
         {std::pair{&ImageProc_fastCrossBilateral2, 3}, {ImageProc_fastCrossBilateral3, 2}}) {
        for (const auto& [width, height] : {std::pair{50, 41}, {1, 2}}) {
            TestImage src(kUint8, width, height), guide(src), expected(src), wider(kUint8, width + 9, height);
            TestImage small(kUint8, std::max(width / divisor, 1), std::max(height / divisor, 1)),
                smallGuide(small);
            wider.noise(2);
            ImageProc_resizeImage(&proc_, small, src.noise());
            ImageProc_resizeImage(&proc_, smallGuide,
                                  guide.fill([&](int32_t x, int32_t y) { return wider.at(x, y); }));
            ImageProc_CrossBilateral(&proc_, small, small, smallGuide, 6000, 25);
            ImageProc_resizeImage(&proc_, expected, small);
            ASSERT_EQ(kOk, filter(&parallel_, src, src, wider, 6000, 25));
            EXPECT_TRUE(src == expected);
        }
    }
}

TEST_F(CrossBilateral, TheGridIsBlackOnlyWhereNoWeightIsLeft) {
    TestImage src(kUint8, 64, 64), guide(src), dst(src);
    ASSERT_EQ(kOk, ImageProc_fastCrossBilateral(&proc_, dst.set(1), src.set(128), guide.set(21), 3277, 6));
    EXPECT_EQ(std::vector<uint8_t>(64 * 64, 0), dst.plane());
    for (const auto& [reach, sigma] : {std::pair{1 << 20, 6.0}, {3277, 1e-30}}) {  // boxes of 705; no spread
        ASSERT_EQ(kOk, ImageProc_fastCrossBilateral(&proc_, dst.set(1), src, guide.set(42), reach, sigma));
        EXPECT_TRUE(dst == src) << reach;
    }
    TestImage wide(kUint8, 16000, 4), halves(wide), out(wide);           // wide enough for boxes of 201
    halves.fill([](int32_t x, int32_t) { return x < 8000 ? 42 : 21; });  // with and without weight
    ASSERT_EQ(kOk, ImageProc_fastCrossBilateral(&proc_, out, wide.set(100), halves, 1638, 5));
    const auto isNoise = [](uint8_t value) { return value != 0 && value != 99 && value != 100; };
    EXPECT_EQ(0, std::ranges::count_if(out.plane(), isNoise));
}

TEST_F(CrossBilateral, RefusesWithoutWriting) {
    TestImage src(kUint8, 40, 40), dst(src), low(kUint8, 40, 39), empty(kUint8, 0, 0);
    const TestImage untouched(dst);
    src.set(99);
    for (const auto filter : kFilters) {
        EXPECT_EQ(kInvalidArgument, filter(&proc_, dst, src, src, -1, 10));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, dst, src, src, INT32_MAX, 10));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, dst, src, src, 1000, 0));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, dst, src, low, 1000, 10));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, low, src, src, 1000, 10));
        EXPECT_EQ(kOk, filter(&proc_, dst, empty, src, 1000, 10));
        Status status = kOutOfMemory;
        for (uint32_t size = 256; status == kOutOfMemory; size += 256) {
            ASSERT_TRUE(dst == untouched) << size;
            TestEnv env(size);
            ImageProc proc = {env.heap(), nullptr};
            status = filter(&proc, dst, src, src, 1000, 10);
        }
        EXPECT_EQ(kOk, status);
        EXPECT_NEAR(99, dst.at(20, 20), 1);
        dst = untouched;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
