/*
 * Checks arithmetic on two images, on an image and a number, and by bit shifts, with tables of
 * short number lists. Each list is repeated over a whole image, so the same few values meet both
 * the grouped pixels and the ones left over. One helper then runs an operation into a separate
 * image and, where the formats allow, over its own sources. The tables pin down what happens at
 * the limits of each format, which is not uniform: some operations wrap and others clamp. Separate
 * tests cover colour images, whose absolute difference can take chroma into account, and the
 * arguments that are refused.
 */
#include "image_proc/arithmetic.h"

#include <algorithm>
#include <cmath>

#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Arithmetic = ImageProcTest;
using Numbers = std::vector<double>;

// A double holds each 32-bit integer exactly, so one list type can serve the integer and float
// formats.
constexpr double kLeast = INT32_MIN, kMost = INT32_MAX;
constexpr int32_t kWidth = 43, kHeight = 35;  // lanes and a rest, in two bands

// The numbers over and over, at odd addresses.
TestImage imageOf(ImageFormat format, const Numbers& numbers, int32_t gap = 3) {
    TestImage image(format, kWidth, kHeight, gap);
    // The empty vector passed in just carries the sample type. Formats not named below, such as
    // the semiplanar ones, are filled as bytes.
    const auto fill = [&]<class Sample>(std::vector<Sample> samples) {
        samples.resize(image.plane<Sample>().size());
        // The list runs on across rows: with two numbers, row 1 starts with the second, as 43 is
        // odd. Each number must fit the sample type, since converting a double beyond its range is
        // undefined.
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = static_cast<Sample>(numbers[i % numbers.size()]);
        image.set(samples);
    };
    if (format == kFloat) {
        fill(std::vector<float>());
    } else if (format == kInt32) {
        fill(std::vector<int32_t>());
    } else if (format == kUint16) {
        fill(std::vector<uint16_t>());
    } else {
        fill(std::vector<uint8_t>());
    }
    return image;
}

// Into an image of its own on workers, and over each source that has the destination's format.
template <class Operation>
void expectResults(ImageProc* parallel, TestImage a, TestImage b, const TestImage& expected,
                   Operation operation) {
    TestImage dst(expected);
    // The copy supplies the format and size. Setting it to 77 wipes the expected samples, so an
    // operation that writes nothing fails.
    ASSERT_EQ(kOk, operation(parallel, dst.set(77), a, b));
    EXPECT_TRUE(dst == expected);
    if (dst->format != a->format) return;
    ASSERT_EQ(kOk, operation(nullptr, dst = a, dst, b));
    EXPECT_TRUE(dst == expected);
    // Now the second source is overwritten. The first is still intact, because the run before
    // wrote to a copy of it.
    ASSERT_EQ(kOk, operation(nullptr, b, a, b));
    EXPECT_TRUE(b == expected);
}

TEST_F(Arithmetic, OfTwoImagesWrapsOrClampsByItsFormats) {
    // Ignores the second source so that a function of one image fits the table.
    const auto abs = [](ImageProc* proc, Image* dst, const Image* a, const Image*) {
        return ImageProc_abs(proc, dst, a);
    };
    // Byte sums and products wrap, 200 + 100 = 300 to 44, but unsigned differences stop at 0, even
    // when the destination is 32-bit. Products of 16-bit samples clamp, 300 * 300 to 65535. In 32
    // bits the results wrap, and the distance is the larger less the smaller, so the two extremes
    // give -1. Integer division cuts towards zero, gives 0 for a divisor of 0 and leaves the least
    // number as it is when divided by -1.
    const struct {
        Status (*operation)(ImageProc*, Image*, const Image*, const Image*);
        ImageFormat dst, src;
        // With a NaN on either side, float max and min give the second operand: {NAN, 1} yields 1
        // and {1, NAN} yields NAN.
        Numbers a, b, results;
    } cases[] = {
        {abs, kFloat, kFloat, {-0.0, -1.5, 2}, {0}, {0, 1.5, 2}},
        {abs, kInt32, kInt32, {kLeast, -7, 7}, {0}, {kLeast, 7, 7}},
        {abs, kInt32, kUint8, {200, 0}, {0}, {200, 0}},
        {abs, kUint8, kInt32, {-300, 255}, {0}, {44, 255}},
        {ImageProc_add, kUint8, kUint8, {200, 1}, {100, 2}, {44, 3}},
        {ImageProc_add, kInt32, kUint8, {200, 1}, {100, 2}, {300, 3}},
        {ImageProc_add, kInt32, kInt32, {kMost, -5}, {1, 2}, {kLeast, -3}},
        {ImageProc_add, kFloat, kFloat, {1.5, -5}, {0.25, 2}, {1.75, -3}},
        {ImageProc_sub, kUint8, kUint8, {10, 200}, {20, 1}, {0, 199}},
        {ImageProc_sub, kInt32, kUint8, {10, 200}, {20, 1}, {0, 199}},
        {ImageProc_sub, kUint16, kUint16, {1, 60000}, {1000, 1}, {0, 59999}},
        {ImageProc_sub, kInt32, kInt32, {kLeast, 10}, {1, 20}, {kMost, -10}},
        {ImageProc_sub, kFloat, kFloat, {1.5, 10}, {0.25, 20}, {1.25, -10}},
        {ImageProc_abssub, kUint8, kUint8, {10, 255}, {220, 1}, {210, 254}},
        {ImageProc_abssub, kInt32, kUint8, {10, 255}, {220, 1}, {210, 254}},
        {ImageProc_abssub, kUint16, kUint16, {1000, 0}, {1, 65535}, {999, 65535}},
        {ImageProc_abssub, kInt32, kInt32, {-3, kMost, kLeast}, {4, -2, kMost}, {7, kLeast + 1, -1}},
        {ImageProc_abssub, kFloat, kFloat, {-0.0, 1}, {0, 3.5}, {0, 2.5}},
        {ImageProc_mul, kUint8, kUint8, {16, 17}, {16, 3}, {0, 51}},
        {ImageProc_mul, kInt32, kUint8, {255, 17}, {255, 3}, {65025, 51}},
        {ImageProc_mul, kUint16, kUint16, {300, 65535, 200}, {300, 65535, 300}, {65535, 65535, 60000}},
        {ImageProc_mul, kInt32, kInt32, {65537, -4}, {65536, 3}, {65536, -12}},
        {ImageProc_mul, kFloat, kFloat, {1.5, -4}, {0.5, 3}, {0.75, -12}},
        {ImageProc_div, kInt32, kInt32, {-7, 7, 5, kLeast, 9}, {2, -2, 0, -1, -1}, {-3, -3, 0, kLeast, -9}},
        {ImageProc_div, kFloat, kFloat, {1, 7}, {0, 2}, {INFINITY, 3.5}},
        {ImageProc_max, kUint8, kUint8, {200, 1}, {100, 2}, {200, 2}},
        {ImageProc_max, kInt32, kUint8, {200, 1}, {100, 2}, {200, 2}},
        {ImageProc_max, kInt32, kInt32, {-200, 3}, {100, 2}, {100, 3}},
        {ImageProc_max, kFloat, kFloat, {NAN, 1, 3, -0.0}, {1, NAN, 2, 0}, {1, NAN, 3, -0.0}},
        {ImageProc_min, kUint8, kUint8, {200, 1}, {100, 2}, {100, 1}},
        {ImageProc_min, kInt32, kUint8, {200, 1}, {100, 2}, {100, 1}},
        {ImageProc_min, kUint16, kUint16, {60000, 1}, {100, 2}, {100, 1}},
        {ImageProc_min, kInt32, kInt32, {-200, 3}, {100, 2}, {-200, 2}},
        {ImageProc_min, kFloat, kFloat, {NAN, 1, 2}, {1, NAN, 3}, {1, NAN, 2}},
    };
    for (const auto& c : cases) {
        // Reports the index of the failing case in the table.
        SCOPED_TRACE(&c - cases);
        expectResults(&parallel_, imageOf(c.src, c.a), imageOf(c.src, c.b, 6), imageOf(c.dst, c.results, 1),
                      c.operation);
    }
}

TEST_F(Arithmetic, RoundsAProductBeforeItIsAdded) {
    // 4097 * 4097 = 16785409 lies halfway between two floats and rounds to the even one, 16785408,
    // so the sum is 0. A fused multiply-add would skip that rounding and leave 1.
    TestImage sums = imageOf(kFloat, {-16785408, 1});
    ASSERT_EQ(kOk, ImageProc_mla(&parallel_, sums, imageOf(kFloat, {4097, 2}), imageOf(kFloat, {4097, 3})));
    EXPECT_TRUE(sums == imageOf(kFloat, {0, 7}));
}

TEST_F(Arithmetic, WithANumberWrapsOrClampsByItsFormats) {
    const float nearlyThree = std::nextafter(3.0f, 0.0f);
    // Results depend on how x becomes an integer. 1e20f acts as INT32_MAX, so adding 1 wraps to a
    // negative sum that clamps to 0, and NaN adds nothing. Just under 3, x multiplies as 2, 7
    // giving 14, yet subtracting it from 7 gives 4. For max and min the comparison comes before
    // the cut to a byte: the larger of 200 and 300 is 300, stored as 44, and -1.5 ends up as -1,
    // stored as 255.
    const struct {
        Status (*operation)(ImageProc*, Image*, const Image*, float);
        ImageFormat dst, src;
        float x;
        Numbers samples, results;
    } cases[] = {
        {ImageProc_n_add, kUint8, kUint8, 100, {200, 1}, {255, 101}},
        {ImageProc_n_add, kUint8, kUint8, 1e20f, {0, 1}, {255, 0}},  // clamped after it has wrapped
        {ImageProc_n_add, kUint16, kUint16, 1, {65535, 1}, {0, 2}},
        {ImageProc_n_add, kInt32, kInt32, 1, {kMost, -5}, {kLeast, -4}},
        {ImageProc_n_add, kInt32, kUint8, NAN, {200}, {200}},
        {ImageProc_n_add, kFloat, kFloat, 0.5, {2}, {2.5}},
        {ImageProc_n_sub, kUint8, kUint8, -2, {255, 7}, {255, 8}},
        {ImageProc_n_sub, kUint8, kUint8, nearlyThree, {2, 7}, {0, 4}},
        {ImageProc_n_sub, kUint16, kUint16, 7, {5, 60000}, {0, 59993}},
        {ImageProc_n_sub, kInt32, kUint8, 7, {5}, {-2}},
        {ImageProc_n_subr, kUint8, kUint8, 10, {3, 20}, {7, 0}},
        {ImageProc_n_subr, kInt32, kUint8, 10, {3, 20}, {7, -10}},
        {ImageProc_n_subr, kInt32, kInt32, 10, {-300}, {310}},
        {ImageProc_n_subr, kFloat, kFloat, 0.5, {2}, {-1.5}},
        {ImageProc_n_mul, kUint8, kUint8, nearlyThree, {200, 7}, {255, 14}},
        {ImageProc_n_mul, kUint16, kUint16, 2, {40000, 7}, {65535, 14}},
        {ImageProc_n_mul, kInt32, kUint8, 2, {200}, {400}},
        {ImageProc_n_max, kUint8, kUint8, 300, {200, 7}, {44}},
        {ImageProc_n_max, kFloat, kFloat, 1.5, {NAN, 1, 2}, {1.5, 1.5, 2}},
        {ImageProc_n_min, kUint8, kUint8, -1.5, {200, 7}, {255}},
        {ImageProc_n_min, kUint16, kUint16, 300, {60000, 7}, {300, 7}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const TestImage src = imageOf(c.src, c.samples);
        // The source is passed twice because the helper expects two. The second serves as a
        // destination in its last run, and its samples are not used as an operand.
        expectResults(&parallel_, src, src, imageOf(c.dst, c.results, 1),
                      [&](ImageProc* proc, Image* dst, const Image* a, const Image*) {
                          return c.operation(proc, dst, a, c.x);
                      });
    }
}

TEST_F(Arithmetic, ShiftsKeepTheSignAndTheLowBits) {
    // Positive counts shift right and negative ones left, and the destination keeps the low bits:
    // 4000 >> 2 = 1000 is stored as 232. Right shifts round down, -3 to -2. Counts of 32 or more
    // leave just the sign, -1 or 0, and 32 or more to the left give 0. INT32_MIN is a case of its
    // own because its negation does not fit 32 bits.
    const struct {
        ImageFormat dst, src;
        int32_t bits;
        Numbers samples, results;
    } cases[] = {
        {kUint8, kUint8, 0, {200, 1}, {200, 1}},
        {kUint8, kInt32, 2, {1000, 4000, -4}, {250, 232, 255}},
        {kUint8, kUint16, 8, {65535}, {255}},
        {kUint8, kUint16, -1, {200}, {144}},
        {kUint16, kUint8, -9, {255}, {65024}},
        {kUint16, kUint16, 17, {65535}, {0}},
        {kUint16, kInt32, 1, {-2, 200000}, {65535, 34464}},
        {kInt32, kUint8, -31, {1, 2}, {kLeast, 0}},
        {kInt32, kInt32, 1, {-3}, {-2}},
        {kInt32, kInt32, 32, {kLeast, kMost}, {-1, 0}},
        {kInt32, kInt32, -32, {-1}, {0}},
        {kInt32, kInt32, INT32_MIN, {-1}, {0}},
        {kUint16, kYvu420Semiplanar, -8, {255, 1}, {65280, 256}},
        {kInt32, kYuv420Semiplanar, 1, {255, 2}, {127, 1}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const TestImage src = imageOf(c.src, c.samples);
        expectResults(&parallel_, src, src, imageOf(c.dst, c.results, 1),
                      [&](ImageProc* proc, Image* dst, const Image* a, const Image*) {
                          return ImageProc_n_shift(proc, dst, a, c.bits);
                      });
    }
}

TEST_F(Arithmetic, OfColourImagesIsThatOfTheirLumaButForTheirDistance) {
    for (const ImageFormat format : {kYuv420Semiplanar, kYvu420Semiplanar}) {
        TestImage a = imageOf(format, {30}), b = imageOf(format, {20}), grey = imageOf(kUint8, {0});
        // V is the odd chroma byte in one format and the even one in the other, so both get V =
        // 228 and U = 128.
        a.fill([&](int32_t x, int32_t) { return (x % 2 == 1) == (format == kYuv420Semiplanar) ? 228 : 128; },
               1);
        TestImage dst(b);
        ASSERT_EQ(kOk, ImageProc_abssub(&parallel_, dst, a, b));
        EXPECT_TRUE(dst == imageOf(format, {10}));
        ASSERT_EQ(kOk, ImageProc_add(&parallel_, dst, a, b));
        EXPECT_TRUE(dst == imageOf(format, {50}));
        // A grey destination does not bring chroma into a plain subtraction; it does so for the
        // absolute difference below.
        ASSERT_EQ(kOk, ImageProc_sub(&parallel_, grey, a, b));
        EXPECT_TRUE(grey == imageOf(kUint8, {10}));

        EXPECT_EQ(kInvalidArgument, ImageProc_abssub(nullptr, grey, a, grey));  // no chroma to read
        // The second source is accepted without a format, and its chroma is still used.
        b->format = kNoFormat;
        ASSERT_EQ(kOk, ImageProc_abssub(nullptr, grey, a, b));
        // The formula of the next test gives 149 for a luma difference of 10 and a V difference of
        // 100: (640 + 8900 + 32) >> 6. The last pixel falls in the rest of the width and comes to
        // 150.
        EXPECT_EQ(149, grey.at(39, 0));
        EXPECT_EQ(150, grey.at(42, kHeight - 1));
    }
}

TEST_F(Arithmetic, TheColourDistanceOfGroupsIsRoundedInQ6) {
    TestImage a(kYuv420Semiplanar, 104, 40), b(a), distances(kUint8, 104, 40), expected(distances);
    ASSERT_EQ(kOk, ImageProc_abssub(&parallel_, distances, a.noise(1), b.noise(2)));
    expected.fill([&](int32_t x, int32_t row) {
        // One chroma row serves two luma rows, and a byte pair serves two pixels: x & ~1 picks U
        // and x | 1 picks V.
        const auto chroma = [&](int32_t i) { return a.at(i, row / 2, 1) - b.at(i, row / 2, 1); };
        const int32_t y = 64 * (a.at(x, row) - b.at(x, row)), u = chroma(x & ~1), v = chroma(x | 1);
        // Takes the largest of three weighted sums, close to the changes in red, green and blue,
        // in units of 1/64. A luma difference of 10 alone gives (640 + 32) >> 6 = 10.
        return std::min(
            (std::max({std::abs(y + 89 * v), std::abs(y - 22 * u - 45 * v), std::abs(y + 113 * u)}) + 32) >>
                6,
            255);
    });
    EXPECT_TRUE(distances == expected);
}

TEST_F(Arithmetic, RefusesOtherFormatsAndSmallerSources) {
    TestImage bytes(kUint8, 4, 4), words(kUint16, 4, 4), ints(kInt32, 4, 4), floats(kFloat, 4, 4);
    TestImage yuv(kYuv420Semiplanar, 4, 4), yvu(kYvu420Semiplanar, 4, 4), low(kUint8, 4, 3),
        empty(kUint8, 4, 0);
    bytes.set(9);
    // The calls run before the loop checks their results. A refused call must leave the images
    // alone, as the sums at the end rely on the 9s. Division is refused even for an empty
    // destination, so having no pixels does not excuse a wrong format.
    for (const Status status : {
             ImageProc_abs(&proc_, bytes, bytes),
             ImageProc_add(&proc_, words, words, words),
             ImageProc_add(&proc_, yuv, yvu, yvu),
             ImageProc_add(&proc_, ints, yuv, yuv),
             ImageProc_mul(&proc_, bytes, yuv, yuv),
             ImageProc_div(&proc_, empty, bytes, bytes),
             ImageProc_max(&proc_, words, words, words),
             ImageProc_mla(&proc_, ints, ints, ints),
             ImageProc_n_subr(&proc_, words, words, 1),
             ImageProc_n_shift(&proc_, bytes, yuv, 1),
             ImageProc_n_shift(&proc_, ints, words, 1),
             ImageProc_n_shift(&proc_, floats, floats, 1),
             ImageProc_min(&proc_, bytes, low, bytes),
             ImageProc_min(&proc_, bytes, bytes, low),
             ImageProc_min(&proc_, bytes, bytes, nullptr),
             ImageProc_n_add(&proc_, bytes, low, 1),
         }) {
        EXPECT_EQ(kInvalidArgument, status);
    }
    EXPECT_EQ(kOk, ImageProc_add(&proc_, empty, low, low));
    // Sources may be larger than the destination: a 4 x 3 result takes 12 samples from 4 x 4
    // images.
    EXPECT_EQ(kOk, ImageProc_add(&proc_, low, bytes, bytes));
    EXPECT_EQ(std::vector<uint8_t>(12, 18), low.plane());
}

}  // namespace
}  // namespace KAV_ENGINE
