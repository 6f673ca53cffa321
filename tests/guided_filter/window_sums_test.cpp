/*
 * Checks window sums and box means against slow loops and hand-computed values. sampleAt() reads
 * the three sample types as unsigned numbers, slowSum() adds up one window the plain way, and the
 * first test compares its sums with the library's along four line directions, with and without
 * workers. The other tests use small or flat images whose results can be worked out by hand: huge
 * radii, wrapping sums, truncated weights and refused arguments.
 */
#include "guided_filter/window_sums.h"

#include "support/test_env.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

uint32_t sampleAt(Image* image, int32_t x, int32_t y) {
    const uint8_t* row = rowOf(image, y);
    return image->format == kUint8    ? row[x]
           : image->format == kUint16 ? reinterpret_cast<const uint16_t*>(row)[x]
                                      : reinterpret_cast<const uint32_t*>(row)[x];
}

bool isInside(const Image* image, int32_t x, int32_t y) {
    return x >= 0 && y >= 0 && x < image->width && y < image->height;
}

// Walks from (x, y) and stays on the last sample of the line.
uint32_t slowSum(Image* src, int32_t x, int32_t y, int32_t dx, int32_t dy, int32_t radius) {
    // The centre counts once, then radius samples on either side; at the border the walk stands
    // still and adds the end again. In the row 1, 2, 3 with radius 2, the first sum is 1 + (1 + 1)
    // + (2 + 3) = 8.
    uint32_t sum = sampleAt(src, x, y);
    for (const int32_t sign : {-1, 1}) {
        int32_t atX = x, atY = y;
        for (int32_t i = 0; i < radius; ++i) {
            // Both coordinates move or neither does, so a diagonal stops at the first border it
            // meets.
            if (isInside(src, atX + sign * dx, atY + sign * dy)) {
                atX += sign * dx;
                atY += sign * dy;
            }
            sum += sampleAt(src, atX, atY);
        }
    }
    return sum;
}

class WindowSums : public testing::Test {
  protected:
    TestEnv env_;
    TestPel pel_{env_, 3};
};

TEST_F(WindowSums, RepeatTheEndsOfTheirLine) {
    // Radius 130 on 5 x 3 pixels makes windows far longer than the lines, and up to 261 * 255 =
    // 66555 can pass 16 bits, hence the mask below.
    const struct {
        ImageFormat dst, src;
        int32_t width, height, radius;
    } cases[] = {
        {kUint16, kUint8, 40, 200, 3}, {kUint16, kUint16, 33, 70, 0}, {kInt32, kUint16, 12, 9, 5},
        {kInt32, kInt32, 20, 90, 2},   {kUint16, kUint8, 5, 3, 130},  {kInt32, kUint8, 1, 6, 2},
    };
    // In the order of the Line values, which the loop casts from its index.
    constexpr int32_t kSteps[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    for (const auto& c : cases) {
        TestImage src(c.src, c.width, c.height);
        src.noise(7);
        for (int32_t line = 0; line < 4; ++line) {
            for (Pel* pel : {static_cast<Pel*>(nullptr), pel_.get()}) {
                SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << " line " << line);
                TestImage dst(c.dst, c.width, c.height);
                const Status status = sumLines(static_cast<Line>(line), dst, src, c.radius, pel);
                // From bytes to 32 bits, only the two diagonals are supported.
                if (line < 2 && c.dst == kInt32 && c.src == kUint8) {
                    EXPECT_EQ(kUnsupported, status);
                    continue;
                }
                ASSERT_EQ(kOk, status);
                for (int32_t y = 0; y < c.height; ++y) {
                    for (int32_t x = 0; x < c.width; ++x) {
                        const uint32_t sum = slowSum(src, x, y, kSteps[line][0], kSteps[line][1], c.radius);
                        ASSERT_EQ(c.dst == kUint16 ? sum & 0xFFFF : sum, sampleAt(dst, x, y))
                            << x << "," << y;
                    }
                }
            }
        }
    }
}

TEST_F(WindowSums, DiagonalsTakeTheLargestRadius) {
    TestImage src(kUint8, 2, 2), diagonal(kInt32, 2, 2), antidiagonal(diagonal);
    src.set(std::vector<uint8_t>{1, 0, 0, 0});
    // With radius R = 0x7FFFFFFF, (0, 0) meets its own 1 in the centre and R times before it,
    // which gives R + 1; (1, 1) meets it R times. The antidiagonal through (0, 0) has one sample,
    // so it counts 2R + 1 times.
    ASSERT_EQ(kOk, sumLines(Line::diagonal, diagonal, src, INT32_MAX, pel_));
    ASSERT_EQ(kOk, sumLines(Line::antidiagonal, antidiagonal, src, INT32_MAX, pel_));
    EXPECT_EQ((std::vector<uint32_t>{0x80000000, 0, 0, 0x7FFFFFFF}), diagonal.plane<uint32_t>());
    EXPECT_EQ((std::vector<uint32_t>{0xFFFFFFFF, 0, 0, 0}), antidiagonal.plane<uint32_t>());
}

TEST_F(WindowSums, SquaresWrapAround) {
    TestImage white(kUint8, 30, 30), sums(kUint16, 30, 30), work(kUint16, 30, 30), wide(kInt32, 30, 30),
        wideWork(kInt32, 30, 30);
    white.set(std::vector<uint8_t>(900, 255));
    ASSERT_EQ(kOk, sum_sqre(sums, white, work, 8, pel_));
    // A radius of 8 covers 17 * 17 = 289 pixels, and 289 * 255 = 73695 less 65536 leaves 8159.
    EXPECT_EQ(std::vector<uint16_t>(900, 8159), sums.plane<uint16_t>());
    ASSERT_EQ(kOk, sum_sqre(wide, white, wideWork, 8, nullptr));
    EXPECT_EQ(std::vector<uint32_t>(900, 289 * 255), wide.plane<uint32_t>());
    EXPECT_EQ(kUnsupported, sum_sqre(sums, wide, work, 1, nullptr));
    EXPECT_EQ(kInvalidArgument, sum_sqre(sums, white, nullptr, 1, nullptr));
}

// The truncated weight darkens white in both passes; along the columns it is finer for 16 bits.
TEST_F(WindowSums, BoxMeansOfFlatImages) {
    TestImage white(kUint8, 30, 30), dst(kUint8, 30, 30), work(kUint8, 30, 30), row(kUint16, 30, 1);
    white.set(std::vector<uint8_t>(900, 255));
    for (const auto& [length, mean] : {std::pair{99, 253}, {127, 255}, {1, 255}, {0, 255}}) {
        ASSERT_EQ(kOk, box_blur_u8(dst, white, work, row, length, length, pel_));
        EXPECT_EQ(std::vector<uint8_t>(900, mean), dst.plane()) << length;
    }
    TestImage white16(kUint16, 30, 30), dst16(kUint16, 30, 30), work16(kUint16, 30, 30), row32(kInt32, 30, 1);
    white16.set(std::vector<uint16_t>(900, 65535));
    ASSERT_EQ(kOk, box_blur_u16(dst16, white16, work16, row32, 3, 3, pel_));
    EXPECT_EQ(std::vector<uint16_t>(900, 65531), dst16.plane<uint16_t>());

    // An even length takes one sample more.
    TestImage dot(kUint16, 9, 9);
    std::vector<uint16_t> samples(81);
    // The dot is the centre, 4 * 9 + 4. Length 4 acts as 5, so each window that holds it averages
    // 25 samples to 100.
    samples[40] = 2500;
    dot.set(samples);
    TestImage blurred(kUint16, 9, 9), dotWork(kUint16, 9, 9), dotRow(kInt32, 9, 1);
    ASSERT_EQ(kOk, box_blur_u16(blurred, dot, dotWork, dotRow, 4, 4, nullptr));
    for (int32_t y = 0; y < 9; ++y) {
        for (int32_t x = 0; x < 9; ++x) {
            EXPECT_EQ(x >= 2 && x <= 6 && y >= 2 && y <= 6 ? 100u : 0u, sampleAt(blurred, x, y));
        }
    }
}

TEST_F(WindowSums, BoxMeansGoByTheirNameAndLeaveTheLastColumnSums) {
    TestImage pairs(kUint16, 3, 1), dst(pairs), work(pairs), row(kUint16, 6, 1);
    // Two interleaved bytes per sample. Along the row the first bytes give (30 + 30 + 0) / 3 = 20,
    // then 10 and 0. The only row then counts three times in each column, so the buffer keeps 60
    // for the first byte.
    pairs.set(std::vector<uint8_t>{30, 0, 0, 0, 0, 90});
    ASSERT_EQ(kOk, box_blur_u88(dst, pairs, work, row, 3, 3, pel_));
    EXPECT_EQ((std::vector<uint8_t>{20, 0, 10, 30, 0, 60}), dst.plane());
    EXPECT_EQ((std::vector<uint16_t>{60, 0, 30, 90, 0, 180}), row.plane<uint16_t>());
}

TEST_F(WindowSums, RefuseNegativeWindowsAndThoseTooHighForTheRowBuffer) {
    TestImage src(kUint16, 4, 4), dst(src), work(src), row(kInt32, 4, 1);
    src.set(255);
    for (int32_t line = 0; line < 4; ++line) {
        EXPECT_EQ(kInvalidArgument, sumLines(static_cast<Line>(line), dst, src, -1, pel_));
    }
    EXPECT_EQ(kInvalidArgument, sum_sqre(dst, src, work, -1, pel_));
    for (const auto blur : {box_blur_u8, box_blur_u88, box_blur_u16}) {
        EXPECT_EQ(kInvalidArgument, blur(dst, src, work, row, -1, 3, pel_));
        EXPECT_EQ(kInvalidArgument, blur(dst, src, work, row, 3, -1, pel_));
    }
    EXPECT_EQ(kInvalidArgument, box_blur_u8(dst, src, work, row, 3, 128, pel_));
    EXPECT_EQ(kInvalidArgument, box_blur_u88(dst, src, work, row, 3, 128, pel_));
    EXPECT_EQ(std::vector<uint8_t>(32, 0), dst.plane());

    // 127 is the largest height accepted, while the row length may go far beyond the image.
    ASSERT_EQ(kOk, box_blur_u88(dst, src, work, row, 331, 127, pel_));  // along rows there is no limit
    EXPECT_EQ(std::vector<uint8_t>(32, 252), dst.plane());
}

}  // namespace
}  // namespace KAV_ENGINE
