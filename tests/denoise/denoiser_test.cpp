/*
 * Tests the denoiser at three levels: the block scheduler NRBlockFilter, single kernels on a few
 * chosen pixels, and whole pictures through Denoiser_reduceNoise. The filters work in place, so
 * the order in which pixels are written is part of the result. The scheduler is therefore compared
 * with a plain loop in raster order, and whole pictures with fixed hashes. The fixture supplies
 * the heap and the workers, and a Denoiser must be given its executor before it can reduce noise.
 */
#include "denoise/denoiser.h"

#include <algorithm>
#include <optional>

#include "denoise/block_wavefront.h"
#include "denoise/noise_kernels.h"
#include "support/test_env.h"
#include "support/test_executor.h"
#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

// The order of the members matters: the executor and the denoiser are built on env_, and since
// members are destroyed in reverse, env_ outlives the executor.
class DenoiserTest : public testing::Test {
  protected:
    DenoiserTest() { init(64); }

    // Can be called again in the middle of a test. emplace destroys the former executor, so the
    // denoiser is constructed anew and handed the new one, or it would go on referring to the old.
    void init(int32_t queueCapacity) {
        executor_.emplace(env_, queueCapacity);
        construct_Denoiser(&denoiser_, env_.heap());
        Denoiser_setParallelExecutor(&denoiser_, *executor_);
    }

    TestEnv env_;
    std::optional<TestExecutor> executor_;
    Denoiser denoiser_;
};

// Mixes each pixel with pixels as far away as a filter may read, so that every change of order shows.
Status mix(const void* args, int32_t left, int32_t top, int32_t right, int32_t bottom) {
    const Image* image = static_cast<const Image*>(args);
    // Coordinates beyond the border are clamped to the nearest pixel, so blocks at the edge of the
    // picture need no special case.
    const auto at = [=](int32_t x, int32_t y) -> uint8_t& {
        return rowOf(image, std::clamp(y, 0, image->height - 1))[std::clamp(x, 0, image->width - 1)];
    };
    for (int32_t y = top; y < bottom; ++y) {
        for (int32_t x = left; x < right; ++x) {
            // The sum is cut to 8 bits. With odd factors, a change in a single one of these
            // samples always changes the result, because an odd number times a nonzero difference
            // is never 0 modulo 256.
            at(x, y) = static_cast<uint8_t>(3 * at(x, y) + at(x - 32, y) + 5 * at(x + 32, y) +
                                            7 * at(x, y - 32) + 9 * at(x, y + 32) + 11 * at(x + 32, y - 32) +
                                            13 * at(x - 32, y + 32) + 15 * at(x + 32, y + 32));
        }
    }
    return kFailure;  // does not count
}

TEST_F(DenoiserTest, BlocksGiveTheResultOfRasterOrder) {
    // Each rect is left, top, right, bottom, the last two excluded. NRBlockFilter_init is not told
    // a block size; the column holds the one the plain loop needs to give the same bytes, 64 for
    // the area of 300 by 200 and 32 for the others. The areas include one narrower than a block
    // and some with a single row or column of blocks.
    const struct {
        int32_t rect[4], blockSize, filters;
    } cases[] = {
        {{3, 5, 103, 105}, 32, 8}, {{0, 0, 300, 200}, 64, 3}, {{0, 0, 260, 20}, 32, 5},
        {{9, 0, 20, 260}, 32, 4},  {{4, 4, 10, 9}, 32, 8},    {{0, 0, 100, 100}, 32, 1},
    };
    for (const int32_t queueCapacity : {64, 1}) {  // 1: forks are refused
        init(queueCapacity);
        for (const auto& c : cases) {
            SCOPED_TRACE(testing::Message() << c.rect[2] << "x" << c.rect[3] << ", queue " << queueCapacity);
            TestImage expected(kUint8, 300, 270), image(kUint8, 300, 270);
            expected.noise(5);
            image.noise(5);
            // The reference finishes one filter on the whole area before the next starts. The
            // chain may overlap them as long as no block sees a neighbour in the wrong state.
            for (int32_t i = 0; i < c.filters; ++i) {
                for (int32_t y = c.rect[1]; y < c.rect[3]; y += c.blockSize) {
                    for (int32_t x = c.rect[0]; x < c.rect[2]; x += c.blockSize) {
                        mix(static_cast<Image*>(expected), x, y, std::min(x + c.blockSize, c.rect[2]),
                            std::min(y + c.blockSize, c.rect[3]));
                    }
                }
            }
            NRBlockFilter chain;
            construct_NRBlockFilter(&chain, env_.heap(), *executor_);
            EXPECT_EQ(kInvalidState, NRBlockFilter_run(&chain));
            ASSERT_EQ(kOk, NRBlockFilter_init(&chain, nullptr, c.rect));
            EXPECT_EQ(kOk, NRBlockFilter_run(&chain)) << "without filters";
            for (int32_t i = 0; i < c.filters; ++i) {
                ASSERT_EQ(kOk, NRBlockFilter_addFilter(&chain, mix, static_cast<Image*>(image)));
            }
            // Eight filters fill the chain, and a ninth is refused without spoiling the run that
            // follows.
            if (c.filters == 8) {
                EXPECT_EQ(kUnsupported, NRBlockFilter_addFilter(&chain, mix, nullptr));
            }
            EXPECT_EQ(kOk, NRBlockFilter_run(&chain));
            EXPECT_EQ(expected.plane(), image.plane());
            destruct_NRBlockFilter(&chain);
        }
    }
}

TEST_F(DenoiserTest, WholeBlocksOnly) {
    NRBlockFilter chain;
    construct_NRBlockFilter(&chain, env_.heap(), *executor_);
    const int32_t rect[4] = {4, 8, 104, 50};
    int32_t covered[4];
    // Asking for the covered area limits the chain to whole blocks of 32: the width of 100 holds
    // three, so the right edge is 4 + 96 = 100, and the height of 42 holds one, so the bottom is 8
    // + 32 = 40.
    ASSERT_EQ(kOk, NRBlockFilter_init(&chain, covered, rect));
    EXPECT_EQ(std::vector<int32_t>({4, 8, 100, 40}), std::vector<int32_t>(covered, covered + 4));
    destruct_NRBlockFilter(&chain);
}

TEST_F(DenoiserTest, RemovesSpikes) {
    TestImage image(kYuv420Planar, 44, 10);
    std::vector<uint8_t> flat(440, 40), spiky = flat;
    spiky[3 * 44 + 5] = 255;
    // Column 42 is the last that still has a neighbour on its right, as the picture is 44 wide.
    spiky[7 * 44 + 42] = 0;
    image.set(spiky);
    denoiser_.removeSpikeNoise = 1;
    // With both levels at 0, the removal of spikes is the only step left to change the picture.
    denoiser_.lumaLevel = denoiser_.chromaLevel = 0;
    ASSERT_EQ(kOk, Denoiser_reduceNoise(&denoiser_, image, image));
    EXPECT_EQ(flat, image.plane());
}

// Of 13 pixels, the first eight do not see each other's results, and the last five do.
TEST_F(DenoiserTest, FiltersEightPixelsAtATime) {
    TestImage image(kUint8, 15, 3);
    std::vector<uint8_t> rows(45, 0);
    for (int32_t x = 0; x < 15; ++x) rows[15 + x] = x % 2 ? 90 : 30;
    image.set(rows);
    const DenoiserLumaArgs args = {nullptr, image, {}, 0, 0};
    // Columns 1 to 8 form the group, in which 30 between two 90 gives (0 + 30 + 90) / 3 = 40. From
    // column 9 on, each pixel reads the result on its left: at column 10 that is 23, and (0 + 23 +
    // 30) / 3 rounds to 18.
    DenoiserYPacked_processRemoveSpikeNoise(&args, 1, 1, 14, 2);
    // With the 0 above: 90 between two 30 gives (0 + 30 + 30) / 3, and between 40 and 30 (0 + 40 + 30) / 3.
    EXPECT_EQ(std::vector<uint8_t>({30, 20, 40, 20, 40, 20, 40, 20, 40, 23, 18, 16, 15, 15, 30}),
              std::vector<uint8_t>(rowOf(image, 1), rowOf(image, 1) + 15));
}

TEST_F(DenoiserTest, AveragesSimilarLuma) {
    TestImage image(kUint8, 20, 20);
    // The background differs from the centre by 100, far beyond the threshold of 8, so the samples
    // not set below get weight 0.
    std::vector<uint8_t> pixels(400, 200);
    pixels[10 * 20 + 10] = 100;
    pixels[7 * 20 + 7] = 107;   // 3, 3 before: counts (8 - 7) >> 0 = 1
    pixels[12 * 20 + 13] = 96;  // 3, 2 behind: counts 3
    pixels[10 * 20 + 7] = 108;  // differs by the threshold
    image.set(pixels);
    const DenoiserLumaArgs args = {nullptr, image, {}, 8, 0};
    DenoiserYPacked_processK3(&args, 10, 10, 11, 11);
    // The centre has weight 3. The sample 107 gets 1, and 96 gets 8 - 4 = 4, capped at 3, which
    // makes 7 in total. 108 gets 8 - 8 = 0. The added 3 rounds the division: 698 / 7 gives 99.
    EXPECT_EQ((300 + 107 + 3 * 96 + 3) / 7, rowOf(image, 10)[10]);
}

TEST_F(DenoiserTest, AveragesSimilarChroma) {
    // The neighbour counts when U, V and luma each differ from the centre (100, 100, 50) by less
    // than the strength. A difference of 4 passes at strength 5 and one of 5 does not; luma 60
    // needs more than 10. At strength 0 even an equal neighbour is left out.
    const struct {
        int32_t strength, u, v, luma;
        bool counts;
    } cases[] = {{5, 104, 96, 54, true},  {5, 105, 100, 50, false}, {5, 100, 95, 50, false},
                 {5, 104, 96, 60, false}, {12, 104, 96, 60, true},  {0, 100, 100, 50, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.strength << ": " << c.u << " " << c.v << " " << c.luma);
        TestImage image(kYuv420Semiplanar, 48, 48);
        image.set(std::vector<uint8_t>(48 * 48, 50));
        image.set(std::vector<uint8_t>(48 * 24, 200), 1);
        const auto put = [&](int32_t x, int32_t y, int32_t u, int32_t v) {
            rowOf(image, y / 2, 1)[x] = static_cast<uint8_t>(u);
            rowOf(image, y / 2, 1)[x + 1] = static_cast<uint8_t>(v);
        };
        // The centre and its four nearest chroma neighbours count without a comparison, which
        // gives the 500 in the sums below. The remaining chroma is 200, too far from 100 to take
        // part.
        for (const auto& [x, y] : {std::pair{24, 24}, {22, 24}, {26, 24}, {24, 22}, {24, 26}})
            put(x, y, 100, 100);
        put(24 + 12, 24 + 4, c.u, c.v);  // in the pattern of the first pass
        rowOf(image, 28)[36] = static_cast<uint8_t>(c.luma);
        const DenoiserChromaArgs args = {nullptr, image,   {},      c.strength, &kPassPatterns[0],
                                         nullptr, nullptr, nullptr, nullptr};
        DenoiserYcc420Sp_process(&args, 24, 24, 26, 26);
        // With the neighbour there are six samples: U is (500 + 104 + 3) / 6 = 101 and V is (500 +
        // 96 + 3) / 6 = 99. The 3 is there for rounding.
        EXPECT_EQ(c.counts ? (500 + c.u + 3) / 6 : 100, rowOf(image, 12, 1)[24]);
        EXPECT_EQ(c.counts ? (500 + c.v + 3) / 6 : 100, rowOf(image, 12, 1)[25]);
    }
}

// Flat images stay as they are, noisy ones come closer to flat, by the same bytes for any number of workers.
TEST_F(DenoiserTest, AllLevelsAndFormats) {
    // The hashes pin the exact output, so a change in arithmetic or order of filtering needs new
    // values here. The row with levels 9 and 9 asks for more than there is.
    const struct {
        ImageFormat format;
        int32_t width, height, lumaLevel, chromaLevel;
        uint32_t hash;
    } cases[] = {
        {kYuv420Semiplanar, 163, 91, 0, 1, 1391703189}, {kYvu420Semiplanar, 164, 90, 1, 2, 818526843},
        {kYuv420Planar, 164, 90, 2, 3, 3248798984},     {kYuv420Planar, 70, 64, 3, 0, 4041483265},
        {kYuv420Planar, 41, 40, 9, 9, 155830570},       {kYuv422Yuyv, 90, 61, 1, 1, 2231763957},
        {kYuv422Uyvy, 90, 61, 4, 3, 2896321238},        {kYuv420Planar, 10, 11, 4, 0, 3664509688},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "format " << c.format << ", level " << c.lumaLevel);
        denoiser_.removeSpikeNoise = 1;
        TestImage flat(c.format, c.width, c.height, 3), noisy(c.format, c.width, c.height, 3);
        // Sets the levels before each call because Denoiser_reduceNoise writes back the ones it
        // used: 9 and 9 come back as 4 and 3.
        const auto reduce = [&](TestImage& picture) {
            denoiser_.lumaLevel = c.lumaLevel;
            denoiser_.chromaLevel = c.chromaLevel;
            EXPECT_EQ(kOk, Denoiser_reduceNoise(&denoiser_, picture, picture));
        };
        flat.noise(1, 1);
        const std::vector<uint8_t> before = flat.bytes();
        reduce(flat);
        EXPECT_EQ(before, flat.bytes());

        noisy.noise(1, 12);
        const auto spread = [&] {
            int32_t sum = 0;
            // Twice the distance from 5.5, which keeps the sum in whole numbers: 0 and 11 both add
            // 11, while 5 and 6 both add 1.
            for (const uint8_t byte : noisy.bytes()) sum += std::abs(2 * byte - 11);
            return sum;
        };
        const int32_t spreadBefore = spread();
        reduce(noisy);
        EXPECT_LT(spread(), spreadBefore * 3 / 4);
        EXPECT_EQ(c.hash, noisy.hash());
        EXPECT_EQ(std::min(c.lumaLevel, 4), denoiser_.lumaLevel);
        EXPECT_EQ(std::min(c.chromaLevel, 3), denoiser_.chromaLevel);
    }
}

TEST_F(DenoiserTest, Refusals) {
    // The sizes lie just below what the steps need: AllLevelsAndFormats passes chroma at 41 by 40
    // and luma at 10 by 11, while a height of 39 and a width of 9 are refused here. A picture of 1
    // by 1 is fine when no step is switched on.
    const struct {
        ImageFormat format;
        int32_t width, height, spikes, lumaLevel, chromaLevel;
        Status status;
    } cases[] = {
        {kYuv420Planar, 40, 39, 0, 0, 1, kUnsupported}, {kYuv420Planar, 9, 40, 0, 1, 0, kUnsupported},
        {kYuv420Planar, 1, 40, 1, 0, 0, kUnsupported},  {kYuv420Planar, 1, 1, 0, 0, 0, kOk},
        {kYuv422Yyuv, 64, 64, 1, 1, 1, kUnsupported},   {kYuv422Planar, 64, 64, 1, 1, 1, kUnsupported},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "format " << c.format << ", " << c.width << "x" << c.height);
        TestImage image(c.format, c.width, c.height);
        const std::vector<uint8_t> before = image.noise(1).bytes();
        denoiser_.removeSpikeNoise = c.spikes;
        denoiser_.lumaLevel = c.lumaLevel;
        denoiser_.chromaLevel = c.chromaLevel;
        EXPECT_EQ(c.status, Denoiser_reduceNoise(&denoiser_, image, image));
        EXPECT_EQ(before, image.bytes());
    }

    TestImage image(kYuv420Planar, 64, 64), other(kYuv420Planar, 64, 64);
    const std::vector<uint8_t> before = image.noise(1).bytes();
    // A newly constructed Denoiser has no executor yet, which the second call below runs into.
    construct_Denoiser(&denoiser_, env_.heap());
    EXPECT_EQ(kUnsupported, Denoiser_reduceNoise(&denoiser_, other, image)) << "not in place";
    EXPECT_EQ(kFatal, Denoiser_reduceNoise(&denoiser_, image, image)) << "no workers";
    Denoiser_setParallelExecutor(&denoiser_, *executor_);
    // Takes the whole free heap until the end of the test, so the next call finds no memory for
    // its work. The executor had to be set first, as without one the call ends in kFatal.
    HeapBlock<uint8_t> rest(env_.heap(), Heap2_getFreeSize(env_.heap()));
    EXPECT_EQ(kOutOfMemory, Denoiser_reduceNoise(&denoiser_, image, image));
    EXPECT_EQ(before, image.bytes());
}

}  // namespace
}  // namespace KAV_ENGINE
