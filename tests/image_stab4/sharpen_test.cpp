#include "image_stab4/sharpen.h"

#include <functional>

#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

struct Sigmas {
    double wide, narrow;
};

struct Operation {
    const char* name;
    std::function<Status(ParallelExecutor*, Pel*, Heap2*, Image*, const Image*, const Image* map,
                         Sigmas sigmas, double amount, double threshold)>
        run;
    uint32_t hash;  // of the same sharpened noise, on every machine
};

constexpr Sigmas kFine = {0.6, 0.1};
constexpr Sigmas kBroad = {1.8, 1.1};  // none of the seven taps is 0

const Operation kOperations[] = {
    {"5x5",
     [](auto* executor, auto*, auto* heap, auto* dst, auto* src, auto*, Sigmas sigmas, double amount,
        double threshold) {
         return ImageStab4ImageFunc_adaSharp5x5_uint8(executor, heap, dst, src, sigmas.wide, sigmas.narrow,
                                                      amount, threshold);
     },
     2943369887u},
    {"5x5 with map",
     [](auto* executor, auto*, auto* heap, auto* dst, auto* src, auto* map, Sigmas sigmas, double amount,
        double threshold) {
         return ImageStab4ImageFunc_adaSharp5x5_uint8_withmap(executor, heap, dst, src, map, sigmas.wide,
                                                              sigmas.narrow, amount, threshold);
     },
     2649224916u},
    {"7x7",
     [](auto* executor, auto*, auto* heap, auto* dst, auto* src, auto*, Sigmas sigmas, double amount,
        double) {
         return ImageStab4ImageFunc_adaSharp7x7_uint8(executor, heap, dst, src, sigmas.wide, sigmas.narrow,
                                                      amount);
     },
     3553552717u},
    {"7x7 with map",
     [](auto* executor, auto*, auto* heap, auto* dst, auto* src, auto* map, Sigmas sigmas, double amount,
        double threshold) {
         return ImageStab4ImageFunc_adaSharp7x7_uint8_withmap(executor, heap, dst, src, map, sigmas.wide,
                                                              sigmas.narrow, amount, threshold);
     },
     1441037332u},
    {"deconvolution",
     [](auto*, auto* pel, auto* heap, auto* dst, auto* src, auto* map, Sigmas sigmas, double amount,
        double threshold) {
         return ImageStab4ImageFunc_deconv_withmap(pel, heap, dst, src, map, sigmas.wide, sigmas.narrow,
                                                   amount, threshold);
     },
     3545964302u},
};

// Whole groups of eight columns and the rest round differently, but both sharpen: also with the largest
// gains.
TEST(AdaptiveSharpening, RaisesEdges) {
    TestEnv env;
    TestImage map(kUint8, 13, 16);
    for (const Operation& operation : kOperations) {
        for (const auto& [amount, factor] : {std::pair(256.0, 128), {1e9, 255}, {0.0, 128}}) {
            TestImage edge(kUint8, 13, 16);
            edge.fill([](int32_t, int32_t y) { return y < 8 ? 100 : 140; });
            map.set(static_cast<uint8_t>(factor));
            ASSERT_EQ(operation.run(nullptr, nullptr, env.heap(), edge, edge, map, kFine, amount, 0), kOk);
            for (int32_t x = 0; x < 13; ++x) {
                EXPECT_NEAR(edge.at(x, 2), 100, 1) << operation.name;
                EXPECT_NEAR(edge.at(x, 13), 140, 1) << operation.name;
                const int32_t rise = edge.at(x, 8) - edge.at(x, 7);
                EXPECT_TRUE(amount == 0 ? rise == 40 : rise > 50) << operation.name << rise;
            }
        }
    }
}

TEST(AdaptiveSharpening, GivesTheSameBytesEverywhere) {
    TestEnv env;
    const TestPel pel(env, 3);
    TestExecutor executor(env);
    TestImage src(kUint8, 45, 100), map(kUint8, 45, 100), narrow(kUint8, 6, 9);
    src.noise();
    map.noise(2);
    for (const Operation& operation : kOperations) {
        TestImage apart(kUint8, 45, 100), inPlace = src;
        EXPECT_EQ(operation.run(nullptr, nullptr, env.heap(), apart, src, map, kBroad, 300, 2), kOk);
        EXPECT_EQ(operation.run(executor, pel, env.heap(), inPlace, inPlace, map, kBroad, 300, 2), kOk);
        EXPECT_TRUE(inPlace == apart) << operation.name;
        EXPECT_EQ(apart.hash(), operation.hash) << operation.name;

        EXPECT_EQ(operation.run(nullptr, nullptr, env.heap(), narrow, narrow, map, kFine, 1, 0),
                  kInvalidArgument);
        EXPECT_EQ(operation.run(nullptr, nullptr, env.heap(), narrow, src, map, kFine, 1, 0),
                  kInvalidArgument);
        TestEnv full(256);
        EXPECT_EQ(operation.run(nullptr, nullptr, full.heap(), apart, src, map, kFine, 1, 0), kOutOfMemory);
    }
}

TEST(BlurMeasure, SumsTheDetailBetweenTwoScales) {
    TestEnv env;
    TestImage dot(kUint8, 15, 15), narrow(kUint8, 6, 9);
    const auto measure = [&](const Image* image, double sigma1, double sigma2) {
        uint32_t result = 1;
        EXPECT_EQ(ImageStab4ImageFunc_evalBlur(nullptr, env.heap(), &result, image, 0, 0, sigma1, sigma2),
                  kOk);
        return result;
    };
    EXPECT_EQ(measure(dot, 0.1, 1), 0u);
    dot.at(7, 7) = 100;
    EXPECT_EQ(measure(dot, 1, 1), 0u);
    // What the blur takes from the dot goes to its neighbours: 2 * 32 * 100 * (1 - 0.399 squared).
    EXPECT_NEAR(measure(dot, 0.1, 1), 5381, 30);
    uint32_t result = 1;
    EXPECT_EQ(ImageStab4ImageFunc_evalBlur(nullptr, env.heap(), &result, narrow, 0, 0, 1, 2),
              kInvalidArgument);
    EXPECT_EQ(result, 0u);
    EXPECT_EQ(ImageStab4ImageFunc_blur_uint8(nullptr, env.heap(), narrow, narrow, 1), kInvalidArgument);
}

}  // namespace
}  // namespace KAV_ENGINE
