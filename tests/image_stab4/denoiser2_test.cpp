#include "image_stab4/denoiser2.h"

#include <cstdlib>

#include "image_stab4/sample_pattern.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

// `passes` for luma and chroma, and nothing else.
ImageStab4Denoiser2Param smoothing(int32_t passes) {
    ImageStab4Denoiser2Param param = {};
    param.lumaPasses = param.chromaPasses = passes;
    for (int32_t i = 0; i < kMostDenoisePasses; ++i) {
        param.lumaRadius[i] = 7;
        param.chromaRadius[i] = 10;
        param.lumaSamples[i] = param.chromaSamples[i] = 16;
        param.lumaCenterWeight[i] = param.chromaCenterWeight[i] = 16;
        param.lumaStrength[i] = param.chromaStrength[i] = 5;
        param.lumaSmoothBias[i] = 32;
    }
    param.chromaGain = 1024;
    return param;
}

class Denoiser2Test : public testing::Test {
  protected:
    Denoiser2Test() { construct_ImageStab4Denoiser2(&denoiser_, env_.heap()); }

    Status denoise(TestImage& dst, TestImage& src, const ImageStab4Denoiser2Param& param,
                   uint8_t strength = 16) {
        TestImage map(kUint8, src->width / 8 + 1, src->height / 8 + 1);
        map.set(strength);
        return ImageStab4Denoiser2_reduceNoise(&denoiser_, dst, src, map, &param);
    }

    TestEnv env_;
    ImageStab4Denoiser2 denoiser_;
};

TEST(SamplePattern, SpreadsSamplesOverTheRing) {
    const auto pattern = std::make_unique<SamplePattern>();
    constexpr int32_t kFirst[16][2] = {{7, 0},   {3, 7},   {-7, 4},  {-1, -10}, {9, 3},   {-3, 9},
                                       {-6, -5}, {6, -7},  {5, 1},   {-4, 6},   {-5, -9}, {5, -1},
                                       {3, 10},  {-10, 3}, {-2, -8}, {10, -3}};
    pattern->start(2);
    const SampleOffset* ring = pattern->next(7, 16);
    for (int32_t i = 0; i < 16; ++i) {
        EXPECT_EQ(ring[i].x, kFirst[i][0]) << i;
        EXPECT_EQ(ring[i].y, kFirst[i][1]) << i;
    }
    ring = pattern->next(SamplePattern::kLargestRadius, SamplePattern::kMostSamples);
    for (int32_t i = 0; i < SamplePattern::kMostSamples; ++i) {
        EXPECT_LE(std::max(std::abs(ring[i].x), std::abs(ring[i].y)), SamplePattern::kLargestRadius + 4);
    }
}

TEST_F(Denoiser2Test, TakesNoiseAndKeepsEdges) {
    TestImage image(kYuv420Semiplanar, 100, 90);
    uint32_t seed = 1;
    const auto noise = [&] { return static_cast<int32_t>((seed = seed * 1664525 + 1013904223) >> 29) - 4; };
    image.fill([&](int32_t x, int32_t) { return (x < 50 ? 60 : 180) + noise(); });
    image.fill([&](int32_t x, int32_t) { return (x < 50 ? 90 : 160) + noise(); }, 1);
    ASSERT_EQ(denoise(image, image, smoothing(2)), kOk);
    for (int32_t y = 0; y < 90; ++y) {
        for (int32_t x = 0; x < 100; ++x) {
            const int32_t tolerance = x >= 46 && x < 54 ? 25 : 2;  // the edge softens a little
            EXPECT_NEAR(image.at(x, y), x < 50 ? 60 : 180, tolerance) << x << ' ' << y;
            EXPECT_NEAR(image.at(x, y / 2, 1), x < 50 ? 90 : 160, tolerance) << x << ' ' << y;
        }
    }
}

TEST_F(Denoiser2Test, GivesTheSameBytesEverywhere) {
    const TestPel pel(env_, 3);
    TestExecutor executor(env_);

    ImageStab4Denoiser2Param param = smoothing(2);
    param.preFilter = 300;  // counts as 255
    param.sharpenAmount = 256;
    param.sharpenSigma1 = 0.6;
    param.sharpenSigma2 = 0.1;
    param.chromaGain = 1200;
    struct Case {
        int32_t width, height;
        uint32_t hash;
    };
    for (const Case& c : {Case{200, 100, 1460643032u}, Case{83, 71, 3952631814u}, Case{9, 3, 1250244407u}}) {
        TestImage src(kYvu420Semiplanar, c.width, c.height), apart = src;
        src.noise().fill([&](int32_t x, int32_t y) { return 60 + x / 2 + src.at(x, y) / 8; });
        src.fill([&](int32_t x, int32_t y) { return 100 + src.at(x, y, 1) / 8; }, 1);
        TestImage inPlace = src;
        const TestImage before = src;
        construct_ImageStab4Denoiser2(&denoiser_, env_.heap());
        EXPECT_EQ(denoise(apart, src, param), kOk);
        EXPECT_TRUE(src == before);
        EXPECT_EQ(apart.hash(), c.hash) << c.width;
        ImageStab4Denoiser2_setPel(&denoiser_, pel);
        denoiser_.executor = executor;
        EXPECT_EQ(denoise(inPlace, inPlace, param), kOk);
        EXPECT_TRUE(inPlace == apart) << c.width;
    }
}

// In one pass, a sample comes out as under an even map with the strength of its own cell.
TEST_F(Denoiser2Test, TakesEachStrengthFromItsCell) {
    constexpr int32_t kWidth = 150, kHeight = 70;
    constexpr uint8_t kStrengths[] = {2, 16, 60};
    TestImage src(kYuv420Semiplanar, kWidth, kHeight), map(kUint8, 19, 9), choices = map;
    src.noise(1, 40).fill([&](int32_t x, int32_t y) { return src.at(x, y) + (x * y % 23 == 1 ? 40 : 0); });
    choices.noise(2, 3);
    map.fill([&](int32_t x, int32_t y) { return kStrengths[choices.at(x, y)]; });

    using Param = ImageStab4Denoiser2Param;
    constexpr struct {
        int32_t Param::*step;
        int32_t value, plane;
        int32_t (*cellOf)(int32_t byte);
    } kCases[] = {
        {&Param::lumaPasses, 1, 0, [](int32_t x) { return x / 8; }},
        {&Param::chromaPasses, 1, 1, [](int32_t x) { return x / 16; }},  // eight pairs
        {&Param::preFilter, 40, 0, [](int32_t x) { return (x >= 4 && x < 140 ? x - 4 : x) / 8; }},
    };
    for (const auto& c : kCases) {
        Param param = smoothing(0);
        param.*c.step = c.value;
        TestImage uneven = src, even[] = {src, src, src};
        ASSERT_EQ(ImageStab4Denoiser2_reduceNoise(&denoiser_, uneven, src, map, &param), kOk);
        for (int32_t i = 0; i < 3; ++i) ASSERT_EQ(denoise(even[i], src, param, kStrengths[i]), kOk);
        EXPECT_FALSE(even[0] == even[1] || even[1] == even[2]);
        for (int32_t y = 0; y < kHeight >> c.plane; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                TestImage& expected = even[choices.at(c.cellOf(x), (y << c.plane) / 8)];
                ASSERT_EQ(uneven.at(x, y, c.plane), expected.at(x, y, c.plane))
                    << &c - kCases << ": " << x << ' ' << y;
            }
        }
    }
}

TEST_F(Denoiser2Test, ScalesChromaAround128) {
    constexpr int32_t kCases[][3] = {
        {1024, 10, 10}, {0, 77, 128},    {2048, 127, 126}, {2048, 200, 255},  {2048, 10, 0},
        {512, 1, 65},   {512, 127, 128}, {-1024, 200, 56}, {1 << 30, 127, 0}, {1 << 30, 128, 128}};
    for (const auto& [gain, value, expected] : kCases) {
        ImageStab4Denoiser2Param param = smoothing(0);
        param.chromaGain = gain;
        TestImage image(kYuv420Semiplanar, 4, 5), result(kYuv420Semiplanar, 4, 5);
        image.noise().set(static_cast<uint8_t>(value), 1);
        ASSERT_EQ(denoise(result, image, param), kOk);
        for (int32_t y = 0; y < 3; ++y)
            EXPECT_EQ(result.row(y, 1), std::vector<int32_t>(4, expected)) << gain;
        EXPECT_EQ(result.row(4), image.row(4));
    }
}

TEST_F(Denoiser2Test, RefusesWhatItCannotDo) {
    TestImage image(kYuv420Semiplanar, 40, 30), smaller(kYuv420Semiplanar, 38, 30), luma(kUint8, 40, 30);
    const TestImage before = image.noise();
    EXPECT_EQ(denoise(luma, luma, smoothing(1)), kUnsupported);
    EXPECT_EQ(denoise(smaller, image, smoothing(1)), kInvalidArgument);

    using Param = ImageStab4Denoiser2Param;
    constexpr void (*kFaults[])(Param&) = {
        [](Param& p) { p.lumaPasses = 11; },          [](Param& p) { p.chromaPasses = -1; },
        [](Param& p) { p.lumaRadius[0] = 22; },       [](Param& p) { p.chromaRadius[0] = -1; },
        [](Param& p) { p.lumaSamples[0] = 109; },     [](Param& p) { p.chromaSamples[0] = -4; },
        [](Param& p) { p.lumaCenterWeight[0] = -1; }, [](Param& p) { p.chromaCenterWeight[0] = 0x7FFFFFFF; },
    };
    for (const auto& spoil : kFaults) {
        Param param = smoothing(1);
        spoil(param);
        EXPECT_EQ(denoise(image, image, param), kInvalidArgument) << &spoil - kFaults;
    }
    const Param param = smoothing(1);
    TestImage map(kUint8, 5, 3);
    EXPECT_EQ(ImageStab4Denoiser2_reduceNoise(&denoiser_, image, image, map, &param), kInvalidArgument);
    TestEnv full(1000);
    construct_ImageStab4Denoiser2(&denoiser_, full.heap());
    EXPECT_EQ(denoise(image, image, param), kOutOfMemory);
    EXPECT_TRUE(image == before);
}

}  // namespace
}  // namespace KAV_ENGINE
