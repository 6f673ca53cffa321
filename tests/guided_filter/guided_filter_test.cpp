/*
 * Checks the guided filter pixel by pixel against a slow reference made of plain loops. When
 * constructed, SlowFilter fits a slope and an offset to windows of blocks and merges them into one
 * pair per block; at() then spreads the pairs over the full-size pixels. The fixture owns the
 * filter, and a test calls init() with a size and a shrink before executing. Forms without such a
 * reference are compared with each other and with fixed hashes.
 */
#include "guided_filter/guided_filter.h"

#include <algorithm>
#include <cmath>

#include "support/random_cases.h"
#include "support/test_env.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

using Plane = std::vector<std::vector<double>>;

// Coarse reciprocal of a positive x: nine leading bits go in, eight fractional bits come out. For
// x = 1, frexp gives 0.5 and exponent 1, 512 / 256.5 rounds to 511/256, and the exponent halves it
// to 511/512 instead of 1. Expected pixels depend on that error, so true division cannot replace
// it.
double estimate(float x) {
    int exponent;
    const double fraction = std::frexp(x, &exponent);
    const double reciprocal = 512 / (std::floor(512 * fraction) + 0.5);
    return std::ldexp(std::floor(256 * reciprocal + 0.5) / 256, -exponent);
}

// The whole filter, one window and one pixel at a time.
class SlowFilter {
  public:
    // Reach counts the blocks on each side of a window's centre: radius 9 at shrink 0 goes 9, 4,
    // 5, 2, so windows are five blocks long, while radius 2 gives single blocks. Leftover pixels
    // beyond whole blocks belong to none. Both planes must have their size before merge() writes
    // to them.
    SlowFilter(Image* image, int32_t shrink, float eps, int32_t radius)
        : image_(image),
          side_(1 << shrink),
          width_(image->width >> shrink),
          height_(image->height >> shrink),
          reach_((((radius >> shrink) | 1) >> 1 | 1) >> 1),
          eps_(eps) {
        a_ = b_ = Plane(height_, std::vector<double>(width_));
        for (int32_t y = 0; y < height_; ++y) {
            for (int32_t x = 0; x < width_; ++x) merge(x, y);
        }
    }

    // Whole block coordinates are block centres: at side 2, x = 0, 1, 2 become -0.25, 0.25, 0.75.
    // The image is read again here, so ask before its pixels are overwritten.
    int32_t at(int32_t x, int32_t y) const {
        const double half = (side_ - 1) / 2.0;
        double slope = interpolate(a_, (x - half) / side_, (y - half) / side_);
        double offset = interpolate(b_, (x - half) / side_, (y - half) / side_);
        // Side 1 has no border, as side / 2 is 0. On border rows, and at side 2 also on border
        // columns, the interpolated pair is rounded before use; elsewhere its fractions last until
        // the final rounding.
        const bool isBorderRow = y < side_ / 2 || y >= image_->height - side_ / 2;
        const bool isBorderColumn = x < side_ / 2 || x >= image_->width - side_ / 2;
        if (isBorderRow || (isBorderColumn && side_ == 2)) {
            slope = std::floor(slope + 0.5);
            offset = std::floor(offset + 0.5);
        }
        return std::min<int32_t>(std::floor(slope * rowOf(image_, y)[x] / 128 + offset + 0.5), 255);
    }

  private:
    // The coefficients of the line of samples around (x, y).
    std::pair<double, double> window(int32_t x, int32_t y, int32_t dx, int32_t dy) const {
        double sum = 0, squares = 0;
        for (int32_t i = -reach_; i <= reach_; ++i) {
            // A step beyond the border walks back, so the last block inside counts again for each
            // missing one. The walk relies on the centre being inside, which merge() checks first.
            int32_t steps = i;
            while (!isInside(x + steps * dx, y + steps * dy)) steps += steps < 0 ? 1 : -1;
            for (int32_t p = 0; p < side_ * side_; ++p) {
                const double pixel =
                    rowOf(image_, (y + steps * dy) * side_ + p / side_)[(x + steps * dx) * side_ + p % side_];
                sum += pixel;
                squares += pixel * pixel;
            }
        }
        // Float rounding is part of the expected result: in double, a slope close to a rounding
        // limit could differ by one. It can also push the variance just below 0, hence the
        // maximum.
        const float perPixel = static_cast<float>(1.0 / ((2 * reach_ + 1) * side_ * side_));
        const float mean = static_cast<float>(sum) * perPixel;
        const float meanSquare = static_cast<float>(squares) * perPixel, squareMean = mean * mean;
        const float variance = std::max(meanSquare - squareMean, 0.0f), noisy = variance + eps_;
        // Whole groups of eight columns use the estimate and the rest divide: of 37 columns, the
        // last five. Adding 1/256 before scaling by 128 rounds to nearest. Variance 50, eps 50 and
        // mean 100 give slope 64 and offset 50 either way.
        if (x < (width_ & ~7)) {
            const float slope = variance * static_cast<float>(estimate(noisy));
            const float rest = (1 - slope) * mean;
            return {std::floor(128 * (slope + 1.0f / 256)),
                    std::clamp(std::floor(0.5f + rest), 0.0f, 255.0f)};
        }
        const double slope = variance / noisy;
        return {std::floor(128 * slope + 0.5), std::min(std::floor(0.5 + (1 - slope) * mean), 255.0)};
    }

    // The block lies at the end of up to eight windows, so some can stay on its own side of an
    // edge. Flat windows count most: the weight is 16513 for slope 0, 4161 for 64 and 1 for 128.
    void merge(int32_t x, int32_t y) {
        double weights = 0, sumA = 0, sumB = 0;
        for (const auto& [dx, dy] : {std::pair{1, 0}, {0, 1}, {1, 1}, {-1, 1}}) {
            for (const int32_t steps : {-reach_, reach_}) {
                const int32_t centreX = x + steps * dx, centreY = y + steps * dy;
                // At least one centre must be inside, or the mean divides by zero; 2 * reach + 1
                // blocks across ensure it. With reach 0 both ends are the block itself, counted
                // twice.
                if (!isInside(centreX, centreY)) continue;
                const auto [a, b] = window(centreX, centreY, dx, dy);
                const double weight = (128 - a) * (128 - a) + (128 - a) + 1;
                weights += weight;
                sumA += weight * a;
                sumB += weight * b;
            }
        }
        // Only columns with both horizontal centres inside use the estimate, again in groups of
        // eight: 30 blocks with reach 2 give columns 2 to 25. The others round an exact quotient.
        const bool isEstimated = x >= reach_ && x < reach_ + ((width_ - 2 * reach_) & ~7);
        const auto mean = [&](double sum) {
            if (!isEstimated) return std::floor((sum + std::floor(weights / 2)) / weights);
            const float product = static_cast<float>(sum) * static_cast<float>(estimate(weights));
            return static_cast<double>(std::floor(0.5f + product));
        };
        a_[y][x] = mean(sumA);
        b_[y][x] = mean(sumB);
    }

    // Clamping repeats the outer blocks, and on a whole coordinate ceil() gives the same index as
    // the cut, so no read passes the last row or column.
    double interpolate(const Plane& plane, double x, double y) const {
        x = std::clamp(x, 0.0, width_ - 1.0);
        y = std::clamp(y, 0.0, height_ - 1.0);
        const int32_t left = x, top = y, right = std::ceil(x), bottom = std::ceil(y);
        return (plane[top][left] * (1 - x + left) + plane[top][right] * (x - left)) * (1 - y + top) +
               (plane[bottom][left] * (1 - x + left) + plane[bottom][right] * (x - left)) * (y - top);
    }

    bool isInside(int32_t x, int32_t y) const { return x >= 0 && y >= 0 && x < width_ && y < height_; }

    Image* image_;
    int32_t side_, width_, height_, reach_;
    float eps_;
    Plane a_, b_;
};

// A slope with an edge and some noise.
TestImage& drawScene(TestImage& picture) {
    // Noise comes first because the loop adds to it. Bytes wrap: at (119, 75) the added 294 counts
    // as 38.
    picture.noise(3, 12);
    for (int32_t y = 0; y < picture->height; ++y) {
        for (int32_t x = 0; x < picture->width; ++x)
            rowOf(picture, y)[x] += x + y + (2 * x > y + 30 ? 100 : 0);
    }
    return picture;
}

class GuidedFilterTest : public testing::Test {
  protected:
    GuidedFilterTest() { construct_GuidedFilter(&filter_, env_); }
    ~GuidedFilterTest() override { EXPECT_EQ(kOk, destruct_GuidedFilter(&filter_)); }
    void init(int32_t width, int32_t height, uint8_t shrink) {
        const GuidedFilterParam param = {0, shrink};
        ASSERT_EQ(kOk, GuidedFilter_init(&filter_, width, height, &param));
    }

    TestEnv env_;
    TestPel pel_{env_, 3};
    GuidedFilter filter_;
};

TEST_F(GuidedFilterTest, SmoothsAlongEdges) {
    const struct {
        uint8_t shrink;
        int32_t width, height, radius;
    } cases[] = {{0, 37, 24, 9}, {1, 70, 40, 21}, {2, 120, 76, 41}, {2, 64, 8, 2}, {1, 2, 2, 2}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "shrink " << +c.shrink << ", width " << c.width);
        TestImage src(kYuv420Semiplanar, c.width, c.height), dst(kYuv420Semiplanar, c.width, c.height);
        drawScene(src);
        dst.noise(9);
        const std::vector<uint8_t> chroma = dst.plane(1), source = src.bytes();
        init(c.width, c.height, c.shrink);
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, dst, src, 50, c.radius));
        const SlowFilter expected(src, c.shrink, 50, c.radius);
        for (int32_t y = 0; y < c.height; ++y) {
            for (int32_t x = 0; x < c.width; ++x) {
                ASSERT_EQ(expected.at(x, y), rowOf(dst, y)[x]) << x << "," << y;
            }
        }
        EXPECT_EQ(chroma, dst.plane(1));
        EXPECT_EQ(source, src.bytes());

        // In place, src is overwritten, so this has to follow the comparison that still reads it.
        // Detaching the workers lets the next case start without them.
        GuidedFilter_setPel(&filter_, pel_);
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, src, 50, c.radius));
        EXPECT_EQ(dst.plane(), src.plane()) << "in place, on workers";
        GuidedFilter_setPel(&filter_, nullptr);
    }
}

TEST_F(GuidedFilterTest, AgreesWithPlainLoops) {
    Dice dice(1);
    for (int32_t round = 0; round < 60; ++round) {
        const int32_t shrink = round % 3;
        const bool isWide = round % 10 == 0;  // rows are merged in pieces
        // Keeps the windows inside the blocks: radius 101 at shrink 0 has reach 25 and spans 51,
        // which is 101 / 2 + 1.
        const int32_t radius = dice.roll(2, isWide ? 20 : 101), smallest = (radius >> shrink) / 2 + 1;
        const int32_t width = (isWide ? dice.roll(250, 530) : smallest + dice.roll(0, 24)) << shrink;
        const int32_t height = (smallest + dice.roll(0, 4)) << shrink;
        const auto eps = static_cast<float>(std::exp2(dice.roll(-4, 12)) * dice.between(1, 2));
        SCOPED_TRACE(testing::Message() << "round " << round << ": " << width << "x" << height);
        TestImage src(kUint8, width, height), found(kUint8, width, height, kWideGap), expected(src);
        drawNoise(src, dice);
        init(width, height, shrink);
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, found, src, eps, radius));
        const SlowFilter slow(src, shrink, eps, radius);
        ASSERT_TRUE(haveSameBytes(found, expected.fill([&](int32_t x, int32_t y) { return slow.at(x, y); })));
    }
}

// The first step of the lite form shows in the sums that it leaves in the guide.
TEST_F(GuidedFilterTest, FiltersBlocksAsPlainLoopsDo) {
    Dice dice(2);
    for (int32_t round = 0; round < kRounds; ++round) {
        const int32_t shrink = dice.roll(1, 2), pixels = 1 << 2 * shrink, width = dice.roll(1, 40);
        const auto eps = static_cast<float>(std::exp2(dice.roll(-4, 12)) * dice.between(1, 2));
        TestImage blocks(kUint8, pixels, width);
        drawNoise(blocks, dice);
        std::vector<uint16_t> sums, filteredSums;
        std::vector<uint32_t> squares, filteredSquares;
        for (int32_t x = 0; x < width; ++x) {
            int32_t sum = 0, square = 0;
            for (const int32_t pixel : blocks.row(x)) sum += pixel, square += pixel * pixel;
            // Nothing is divided yet, so the variance is pixels * pixels times its true size; eps
            // is scaled alike, which leaves the slope unaffected. The variance stays below 2^24,
            // so the float holds it exactly.
            const float variance = pixels * square - sum * sum, noisy = variance + pixels * pixels * eps;
            const float slope =
                x < (width & ~7) ? variance * static_cast<float>(estimate(noisy)) : variance / noisy;
            // The slope is cut off, not rounded. Pixels 10, 20, 30, 40 with eps 125 have sum 100,
            // squares 3000 and slope 2000 / 4000. Division gives a = 64, b = 13 and new sums 102
            // and 2726, but the estimate gives 0.4997 and a = 63.
            const int32_t a = 128 * slope, b = ((128 - a) * ((sum + pixels / 2) / pixels) + 64) / 128;
            sums.push_back(sum);
            squares.push_back(square);
            filteredSums.push_back(pixels * b + (sum * a + 64) / 128);
            filteredSquares.push_back(pixels * b * b +
                                      (square * ((a * a + 64) / 128) + 2 * sum * a * b + 64) / 128);
        }
        TestImage a(kUint8, width, 1), b(a), guide(kUint16, width, 1), guideSq(kInt32, width, 1);
        init(width << shrink, 1 << shrink, shrink);
        ASSERT_EQ(kOk, GuidedFilterCoeff_calcCoeff_two_step_lite(&filter_.coeff, a, b, guide.set(sums),
                                                                 guideSq.set(squares), eps, 1, 1));
        ASSERT_EQ(filteredSums, guide.plane<uint16_t>()) << "round " << round;
        ASSERT_EQ(filteredSquares, guideSq.plane<uint32_t>()) << "round " << round;
    }
}

// Division by estimates darkens white by one where whole groups of eight have all their windows.
TEST_F(GuidedFilterTest, FlatImagesStayFlat) {
    TestImage image(kUint8, 30, 20);
    for (const int32_t value : {0, 100, 253, 255}) {
        image.set(std::vector<uint8_t>(600, value));
        init(30, 20, 0);
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, image, 5, 9));
        for (int32_t y = 0; y < 20; ++y) {
            for (int32_t x = 0; x < 30; ++x) {
                // Slopes are 0, so eight windows weigh 132104, and the estimate yields 0.99803 of
                // the true mean: 255 becomes 254.498 and rounds to 254, while 253 becomes 252.502
                // and stays. Near the border, fewer windows or exact division keep 255.
                const bool isEstimated = x >= 2 && x < 26 && y >= 2 && y < 18;
                ASSERT_EQ(value == 255 && isEstimated ? 254 : value, rowOf(image, y)[x]) << x << "," << y;
            }
        }
    }
}

// Odd sizes leave pixels that no block covers; nothing beyond the rectangle changes.
TEST_F(GuidedFilterTest, KeepsToItsRectangle) {
    TestImage image(kUint8, 101, 61, 5);
    drawScene(image);
    const std::vector<uint8_t> pixels = image.plane();
    init(101, 61, 2);
    ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, image, 50, 41));
    EXPECT_NEAR(rowOf(image, 60)[100], pixels.back(), 12);

    image.set(pixels);
    // Left, top, right and bottom. Changes may reach the whole blocks of 4 pixels touched: 21 and
    // 9 go down to 20 and 8, 70 and 50 up to 72 and 52.
    const int32_t rect[4] = {21, 9, 70, 50}, widened[4] = {20, 8, 72, 52};
    ASSERT_EQ(kOk, GuidedFilter_setRect(&filter_, rect));
    ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, image, 50, 41));
    int32_t changed = 0;
    for (int32_t y = 0; y < 61; ++y) {
        for (int32_t x = 0; x < 101; ++x) {
            if (rowOf(image, y)[x] == pixels[y * 101 + x]) continue;
            ++changed;
            ASSERT_TRUE(x >= widened[0] && y >= widened[1] && x < widened[2] && y < widened[3])
                << x << "," << y;
        }
    }
    EXPECT_GT(changed, 1000);
}

// The forms that nothing checks pixel by pixel give the same on every machine.
TEST_F(GuidedFilterTest, OtherForms) {
    for (uint8_t shrink = 0; shrink <= 2; ++shrink) {
        SCOPED_TRACE(+shrink);
        TestImage src(kUint8, 90, 60), square(kUint8, 90, 60), twice(kUint8, 90, 60), steps(kUint8, 90, 60),
            lite(kUint8, 90, 60);
        const std::vector<uint8_t> before = drawScene(src).plane();
        init(90, 60, shrink);
        ASSERT_EQ(kOk, GuidedFilter_execute_square(&filter_, square, src, 50, 21));
        ASSERT_EQ(kOk, GuidedFilter_execute_two_step(&filter_, twice, src, 50, 20, 21));
        // The second step needs a first step on the same filter and is refused without one.
        // Together they must equal the single call above.
        ASSERT_EQ(kOk, GuidedFilter_execute_first_step(&filter_, steps, src, 50, 21));
        ASSERT_EQ(kOk, GuidedFilter_execute_second_step(&filter_, steps, src, 20, 21));
        EXPECT_EQ(twice.plane(), steps.plane());
        EXPECT_EQ(shrink ? kOk : kUnsupported,
                  GuidedFilter_execute_two_step_lite(&filter_, lite, src, 50, 20, 21));
        EXPECT_EQ(before, src.plane());

        // A row for each shrink: square, two-step and lite. The 0 is not compared, as the lite
        // form is unsupported at shrink 0.
        constexpr uint32_t kExpected[3][3] = {{143071138, 2620947894, 0},
                                              {2877945030, 3056035346, 3002459548},
                                              {2601620656, 2687693928, 2262919670}};
        EXPECT_EQ(kExpected[shrink][0], square.hash());
        EXPECT_EQ(kExpected[shrink][1], twice.hash());
        if (shrink > 0) {
            EXPECT_EQ(kExpected[shrink][2], lite.hash());
            continue;
        }
        // At full size the second step is a filter of its own.
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, src, 50, 21));
        ASSERT_EQ(kOk, GuidedFilter_execute(&filter_, nullptr, src, 20, 21));
        EXPECT_EQ(twice.plane(), src.plane());
    }
}

TEST_F(GuidedFilterTest, WithoutNoiseOrRadiusItCopies) {
    TestImage src(kUint8, 24, 16), dst(kUint8, 24, 16);
    src.noise(1);
    init(24, 16, 0);
    // NaN fails every ordered comparison, so a guard of the form eps <= limit would let it through
    // to the filter.
    const struct {
        float eps;
        int32_t radius;
    } cases[] = {{0, 9}, {1e-13f, 9}, {-4, 9}, {NAN, 9}, {50, 1}};
    for (const auto& c : cases) {
        dst.noise(2);
        EXPECT_EQ(kOk, GuidedFilter_execute(&filter_, dst, src, c.eps, c.radius));
        EXPECT_EQ(src.plane(), dst.plane());
        dst.noise(2);
        EXPECT_EQ(kOk, GuidedFilter_execute_first_step(&filter_, dst, src, c.eps, c.radius));
        EXPECT_EQ(src.plane(), dst.plane());
    }
}

TEST_F(GuidedFilterTest, Refusals) {
    TestImage image(kUint8, 24, 16), small(kUint8, 20, 16), interleaved(kYuv422Yuyv, 24, 16);
    image.noise(1);
    const std::vector<uint8_t> before = image.plane();
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, nullptr, image, 50, 9)) << "not initialised";
    GuidedFilterParam param = {0, 3};
    EXPECT_EQ(kInvalidArgument, GuidedFilter_init(&filter_, 24, 16, &param));
    GuidedFilterParam_setDefault(&param);
    ASSERT_EQ(kOk, GuidedFilter_init(&filter_, 24, 16, &param));
    EXPECT_EQ(kInvalidState, GuidedFilter_execute_second_step(&filter_, nullptr, image, 50, 9));
    // 102 exceeds the largest radius. 101 is refused further down only because this image cannot
    // hold its windows.
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, nullptr, image, 50, 102));
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, nullptr, small, 50, 9));
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, small, image, 50, 9));
    EXPECT_EQ(kUnsupported, GuidedFilter_execute(&filter_, nullptr, interleaved, 50, 9));
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, nullptr, image, 50, 101))
        << "windows do not fit";
    // The width, 24 + 2147483647, does not fit in 32 bits, so a check by width would overflow.
    constexpr int32_t kOutside[4] = {-2147483647, 0, 24, 16};
    GuidedFilter_setRect(&filter_, kOutside);
    EXPECT_EQ(kInvalidArgument, GuidedFilter_execute(&filter_, nullptr, image, 50, 9));
    EXPECT_EQ(before, image.plane());

    EXPECT_LE(env_.used(), GuidedFilter_getBufferSize(24, 16, kUint8, &param) + 20 * 64 + 4096);
    TestEnv tiny(4096);
    GuidedFilter starved;
    construct_GuidedFilter(&starved, tiny);
    EXPECT_EQ(kOutOfMemory, GuidedFilter_init(&starved, 400, 300, &param));
    // Release has to succeed after an init that ran out of memory.
    EXPECT_EQ(kOk, destruct_GuidedFilter(&starved));
}

}  // namespace
}  // namespace KAV_ENGINE
