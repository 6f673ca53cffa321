#include "image_proc/filters.h"

#include <algorithm>

#include "image_proc/image_proc_test.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {
namespace {

using BoxFilters = ImageProcTest;
using Filter = Status (*)(ImageProc*, Image*, const Image*, int32_t);

// A pass of a model: the radius, and the bits of the reciprocal of `divisor`.
struct Pass {
    int32_t radius, divisor = 1, bits = 0;
    bool rounds = true;

    int64_t finish(int64_t sum) const {
        return (sum * ((1 << bits) / divisor) + (rounds ? (1 << bits) / 2 : 0)) >> bits;
    }
};

// Every window summed by itself.
template <class Out, class In = Out>
std::vector<Out> slowBoxes(const Image& src, int32_t channels, Pass rows, Pass columns) {
    std::vector<Out> result;
    for (int32_t y = 0; y < src.height; ++y) {
        for (int32_t i = 0; i < src.width * channels; ++i) {
            int64_t sum = 0;
            for (int32_t dy = -columns.radius; dy <= columns.radius; ++dy) {
                const Stored<In>* row =
                    samplesOf<In>(&src, std::clamp(y + dy, 0, src.height - 1)) + i % channels;
                int64_t rowSum = 0;
                for (int32_t dx = -rows.radius; dx <= rows.radius; ++dx) {
                    rowSum += row[std::clamp(i / channels + dx, 0, src.width - 1) * channels];
                }
                sum += rows.finish(rowSum);
            }
            result.push_back(static_cast<Out>(columns.finish(sum)));
        }
    }
    return result;
}

constexpr struct {
    int32_t width, height, size;
} kShapes[] = {{134, 36, 5}, {1, 1, 3}, {9, 4, 1}, {21, 13, 4}, {6, 5, 15}, {3, 2, 259}};

// On workers into an image of its own, and in place on the calling thread.
template <class Sample>
void expectFiltered(Filter filter, ImageProc* parallel, TestImage src, int32_t size, int32_t channels,
                    Pass rows, Pass columns) {
    SCOPED_TRACE(testing::Message() << "format " << src->format << " size " << size);
    const std::vector<Sample> expected =
        slowBoxes<Sample>(*static_cast<Image*>(src), channels, rows, columns);
    TestImage dst(src->format, src->width, src->height, 7);
    ASSERT_EQ(kOk, filter(parallel, dst, src, size));
    EXPECT_EQ(expected, dst.plane<Sample>());
    ImageProc alone = {parallel->heap, nullptr};
    ASSERT_EQ(kOk, filter(&alone, src, src, size));
    EXPECT_EQ(expected, src.plane<Sample>());
}

TEST_F(BoxFilters, RoundAsEachOfThemDoes) {
    for (const auto& shape : kShapes) {
        const int32_t size = shape.size, radius = (size - 1) / 2;
        const auto noise = [&](ImageFormat format) {
            return TestImage(format, shape.width, shape.height, 1).noise();
        };
        TestImage ints = noise(kInt32);  // of either sign, and 23 bits
        std::vector<int32_t> samples = ints.plane<int32_t>();
        for (int32_t& sample : samples) sample >>= 9;
        ints.set(samples);

        const Pass truncated = {radius, size, 15, false}, rounded = {radius, size, 15}, sum = {size / 2};
        const Pass q10 = {radius, size, 10}, q20 = {radius, size, 20};
        expectFiltered<uint8_t>(ImageProc_boxBlur, &parallel_, noise(kUint8), size, 1, truncated, truncated);
        expectFiltered<uint16_t>(ImageProc_boxBlur, &parallel_, noise(kUint16), size, 1, truncated,
                                 truncated);
        expectFiltered<int32_t>(ImageProc_boxBlur, &parallel_, ints, size, 1, truncated, truncated);
        expectFiltered<uint8_t>(ImageProc_boxBlur2, &parallel_, noise(kUint8), size, 1, q10, q20);
        expectFiltered<uint8_t>(ImageProc_boxBlur2, &parallel_, noise(kUint8).set(255), size, 1, q10, q20);
        expectFiltered<uint8_t>(ImageProc_boxBlur2, &parallel_, noise(kUint88), size, 2, q10, q20);
        expectFiltered<uint8_t>(ImageProc_boxBlur2, &parallel_, noise(kRgb888), size, 3, q10, q20);
        expectFiltered<uint16_t>(ImageProc_boxBlur2, &parallel_, noise(kUint16), size, 1, rounded, rounded);
        expectFiltered<int32_t>(ImageProc_boxBlur2, &parallel_, ints, size, 1, rounded, rounded);
        expectFiltered<uint16_t>(ImageProc_boxSum, &parallel_, noise(kUint16), size, 1, sum, sum);
        expectFiltered<int32_t>(ImageProc_boxSum, &parallel_, noise(kInt32), size, 1, sum, sum);
    }
}

TEST_F(BoxFilters, DarkenFlatAreasByTheirReciprocals) {
    const struct {
        Filter filter;
        int32_t size;
        uint8_t result;
    } cases[] = {{ImageProc_boxBlur, 3, 253},  {ImageProc_boxBlur2, 3, 255}, {ImageProc_boxBlur2, 5, 254},
                 {ImageProc_boxBlur2, 9, 253}, {ImageProc_boxBlur2, 2, 64},  {ImageProc_boxBlur2, 4, 143}};
    for (const auto& c : cases) {
        TestImage image(kUint8, 10, 10);
        ASSERT_EQ(kOk, c.filter(&proc_, image, image.set(255), c.size));
        EXPECT_EQ(std::vector<uint8_t>(100, c.result), image.plane()) << c.size;
    }
}

TEST_F(BoxFilters, SumsTakeASizeForEachDirection) {
    TestImage ints(kInt32, 20, 9), intSums(ints), colours(kRgb888, 20, 9), colourSums(kRgb161616, 20, 9, 1);
    const Image *intSource = ints.noise(), *colourSource = colours.noise();
    ASSERT_EQ(kOk, ImageProc_boxSum2(&parallel_, intSums, ints, 6, 1));
    EXPECT_EQ(slowBoxes<int32_t>(*intSource, 1, {3}, {0}), intSums.plane<int32_t>());
    ASSERT_EQ(kOk, ImageProc_boxSum2(&parallel_, colourSums, colours, 24, 25));  // wraps
    EXPECT_EQ((slowBoxes<uint16_t, uint8_t>(*colourSource, 3, {11}, {12})), colourSums.plane<uint16_t>());
    ASSERT_EQ(kOk, ImageProc_boxSum(&parallel_, colourSums, colours, 15));
    EXPECT_EQ((slowBoxes<uint16_t, uint8_t>(*colourSource, 3, {7}, {7})), colourSums.plane<uint16_t>());
}

TEST_F(BoxFilters, OfFloatsDoNotDependOnTheCut) {
    TestImage src(kFloat, 600, 40, 1), alone(src), shared(src);
    std::vector<float> samples(600 * 40);
    for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<float>(i * i % 1009) / 7;
    src.set(samples);
    const auto at = [&](int32_t x, int32_t y) { return samples[y * 600 + x]; };
    const float corner = 4 * at(599, 39) + 2 * at(598, 39) + 2 * at(599, 38) + at(598, 38);
    for (const auto& [filter, divisor] :
         {std::pair{&ImageProc_boxSum, 1}, {ImageProc_boxBlur, 9}, {ImageProc_boxBlur2, 9}}) {
        ASSERT_EQ(kOk, filter(&proc_, alone, src, 3));
        ASSERT_EQ(kOk, filter(&parallel_, shared, src, 3));
        EXPECT_TRUE(alone == shared);
        EXPECT_NEAR(corner, alone.plane<float>().back() * divisor, 0.05);
        ASSERT_EQ(kOk, filter(&parallel_, shared, src, 1));
        EXPECT_TRUE(shared == src);
    }
}

TEST_F(BoxFilters, OnlyTheSecondBlurTakesChromaAlong) {
    for (const auto& [width, height] : {std::pair{24, 18}, {23, 17}, {1, 1}}) {
        TestImage src(kYvu420Semiplanar, width, height), dst(src), luma(kUint8, width, height);
        ASSERT_EQ(kOk, ImageProc_boxBlur(&proc_, dst, src.noise(), 7));
        EXPECT_EQ(TestImage(src).set(128, 1).plane(1), dst.plane(1));

        ASSERT_EQ(kOk, ImageProc_boxBlur2(&parallel_, dst, src, 7));
        ASSERT_EQ(kOk, ImageProc_boxBlur2(&parallel_, luma, src, 7));
        EXPECT_EQ(slowBoxes<uint8_t>(planeView(src, 0), 1, {3, 7, 10}, {3, 7, 20}), luma.plane());
        EXPECT_EQ(luma.plane(), dst.plane());
        const Image pairs = planeView(src, 1);
        const std::vector<uint8_t> means = slowBoxes<uint8_t>(pairs, 2, {2, 5, 15}, {2, 5, 15});
        TestImage expected(dst);
        expected.fill(
            [&](int32_t i, int32_t y) {
                return means[(std::min(y, pairs.height - 1) * pairs.width +
                              std::min(i / 2, pairs.width - 1)) *
                                 2 +
                             i % 2];
            },
            1);
        EXPECT_EQ(expected.plane(1), dst.plane(1));
    }
}

TEST_F(BoxFilters, RefuseWithoutWriting) {
    TestImage words(kUint16, 80, 80), low(kUint16, 80, 79), bytes(kUint8, 80, 80), src(words),
        empty(kUint16, 0, 3);
    TestImage colours(kRgb888, 80, 80), colourSums(kRgb161616, 80, 80);
    src.set(9);
    TestEnv tiny(4096);
    ImageProc starved = {tiny.heap(), nullptr};
    for (const Filter filter : {ImageProc_boxBlur, ImageProc_boxBlur2, ImageProc_boxSum}) {
        EXPECT_EQ(kInvalidArgument, filter(&proc_, words, src, 0));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, words, bytes, 3));
        EXPECT_EQ(kInvalidArgument, filter(&proc_, low, src, 3));
        EXPECT_EQ(kOutOfMemory, filter(&starved, words, src, 3));
        EXPECT_EQ(kOk, filter(&proc_, words, empty, 3));
    }
    EXPECT_EQ(kInvalidArgument, ImageProc_boxSum2(&proc_, words, src, 3, 3));
    EXPECT_EQ(kInvalidArgument, ImageProc_boxSum(&proc_, colourSums, colours, 16));
    EXPECT_EQ(kInvalidArgument, ImageProc_boxSum2(&proc_, colourSums, colours, 3, 26));
    EXPECT_EQ(kInvalidArgument, ImageProc_boxSum2(&proc_, colourSums, colours, 3, -1));
    EXPECT_TRUE(words == TestImage(kUint16, 80, 80));
}

}  // namespace
}  // namespace KAV_ENGINE
