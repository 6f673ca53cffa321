// What the tone mapping makes of pictures and movies.
#include <algorithm>
#include <cmath>
#include <thread>

#include "interface/wdr2/tone_mapper.h"

namespace KAV_ENGINE {
namespace {

// Maps small synthetic pictures and checks chosen pixels, extremes or whole pictures of the
// result. landscape() and ramp() supply most inputs, and a ToneMapper carries them through an
// instance. Levels set on a mapper stay for its later pictures, so the order of calls within a
// test matters. The Wdr2Pictures tests treat each picture by itself, whereas the Wdr2Movies tests
// call startMovie first, after which an analysis made for one frame is used for the next.
constexpr int32_t kWidth = 162, kHeight = 120;

// A bright sky over dark ground, both with a fine pattern of 6 levels to either side. A black and a white
// patch at the left keep the stretch out of it.
Picture landscape(int32_t horizon = kHeight / 2) {
    return Picture(kWidth, kHeight, [=](int32_t x, int32_t y) {
        // These are 16 of 162 columns, so with the horizon in the middle black and white each
        // cover about 5 percent of the pixels, more than the 4 percent the highest contrast level
        // cuts off.
        if (x < 16) return y < horizon ? 255 : 0;
        // Odd columns are the lighter ones: 36 beside 24 on the ground and 231 beside 219 in the
        // sky. The tests read columns 100 and 101 for this reason.
        return (y < horizon ? 225 : 30) + (x % 2 ? 6 : -6);
    });
}

// Luma from `low` at the left to `high` at the right.
Picture ramp(int32_t low, int32_t high) {
    // Dividing by kWidth - 1 makes the last column reach `high` exactly; the values between are
    // rounded down.
    return Picture(kWidth, kHeight,
                   [=](int32_t x, int32_t) { return low + (high - low) * x / (kWidth - 1); });
}

// Goes by the length of `a`, so both pictures need the same size.
int32_t largestDifference(const Picture& a, const Picture& b) {
    const std::vector<uint8_t> first = a.bytes(), second = b.bytes();
    int32_t largest = 0;
    for (size_t i = 0; i < first.size(); ++i) largest = std::max(largest, std::abs(first[i] - second[i]));
    return largest;
}

TEST(Wdr2Pictures, ShadowsOpenUpAndTheSkyKeepsItsDetailUpToTheHorizon) {
    Picture in = landscape();
    Picture out = ToneMapper(kWidth, kHeight).map(in);
    // The step between neighbouring columns is 12 in the input, so a result above 12 means that
    // the pattern has gained contrast.
    const auto detail = [&](int32_t y) { return out.at(101, y) - out.at(100, y); };
    // The ground's 36 has to more than double, while further down the sky's 231 has to drop by
    // more than 10.
    EXPECT_GT(out.at(101, 110), 36 * 2);
    EXPECT_GT(detail(110), 12);
    EXPECT_LT(out.at(101, 10), 231 - 10);
    EXPECT_GT(detail(10), 12);
    // A plain mean would be middle grey at the horizon, and leave a dark and a bright seam unchanged there.
    EXPECT_GT(out.at(101, 60), 36 + 20);
    EXPECT_LT(out.at(101, 59), 231 - 5);
}

TEST(Wdr2Pictures, ColoursKeepTheirHueAndDoNotClip) {
    const struct {
        double luma, u, v;
    } colours[] = {{40, -12, 20}, {30, 100, -18}, {50, -25, -30}, {215, -30, 15}};
    for (const bool isVFirst : {false, true}) {
        ToneMapper mapper(kWidth, kHeight, 5, isVFirst ? "YVU420_SEMIPLANAR" : kUFirst);
        for (const auto& c : colours) {
            Picture in(kWidth, kHeight, [&](int32_t, int32_t) { return c.luma; });
            // In the second plane x counts bytes, with U and V taking turns. With U first the even
            // bytes get u, with V first the odd ones.
            in.fill([&](int32_t x, int32_t) { return 128 + (x % 2 == isVFirst ? c.u : c.v); }, 1);
            Picture out = mapper.map(in);
            // Column 80 is even, so adding or subtracting the flag picks U and V in either order.
            // Chroma has half the rows, so its row 30 belongs to luma row 60.
            const double luma = out.at(80, 60), u = out.at(80 + isVFirst, 30, 1) - 128,
                         v = out.at(81 - isVFirst, 30, 1) - 128;
            // The angle of (u, v) is the hue. It may turn by 0.03 radians, which leaves room for
            // rounding to whole bytes.
            EXPECT_NEAR(std::atan2(c.v, c.u), std::atan2(v, u), 0.03) << c.luma;
            // The largest of red, blue and green after conversion from YUV. The colour {30, 100,
            // -18} already has a blue of 30 + 177 = 207, so lifting it by more than about 1.23 in
            // luma and chroma alike would pass 255.
            const double brightest = luma + std::max({1.402 * v, 1.772 * u, -0.344 * u - 0.714 * v});
            EXPECT_LT(brightest, 257) << c.luma;
            // Below the limit chroma has to grow by the same factor as luma. Close to it colours
            // may lose saturation, so the ratio is not checked there.
            if (brightest < 253) {
                EXPECT_NEAR(luma / c.luma, std::hypot(u, v) / std::hypot(c.u, c.v), 0.06) << c.luma;
            }
        }
    }
}

TEST(Wdr2Pictures, GammaLevel0LeavesAPictureOfFullRangeAsItIs) {
    Picture in(kWidth, kHeight);
    // Black and white bands of 16 columns make up about 10 percent of the picture each, so the
    // range is full already and there is nothing to stretch. The other columns keep their noise.
    in.noise().fill([&](int32_t x, int32_t y) { return x < 16 ? 0 : x < 32 ? 255 : in.at(x, y); });
    in.fill([&](int32_t x, int32_t y) { return 108 + in.at(x, y, 1) % 40; }, 1);
    EXPECT_LE(largestDifference(in, ToneMapper(kWidth, kHeight, 0).map(in)), 1);
}

TEST(Wdr2Pictures, FlatPicturesStayFlatAtEveryFilterSize) {
    ToneMapper large(1080, 1080);
    Picture flat(1080, 1080, [](int32_t, int32_t) { return 200; });
    ASSERT_EQ(kOk, kavori_Wdr2_setFilterSizeRate(large, 100));
    const std::vector<uint8_t> luma = large.map(flat).plane();
    // Comparing the smallest and the largest value with 174 checks at once that the result is flat
    // and that 200 is mapped to exactly this level.
    EXPECT_EQ((std::pair<uint8_t, uint8_t>(174, 174)),
              (std::pair<uint8_t, uint8_t>(std::ranges::min(luma), std::ranges::max(luma))));

    ToneMapper mapper(kWidth, kHeight);
    // Blocks of 8 by 8 pixels with the levels 149, 150 and 151, so nearly flat. The pattern must
    // not be blown up into visible steps at the lowest, the initial and the highest filter size.
    Picture wall(kWidth, kHeight, [](int32_t x, int32_t y) { return 149 + (x / 8 + y / 8) % 3; });
    for (const int32_t percent : {0, 8, 100}) {
        ASSERT_EQ(kOk, kavori_Wdr2_setFilterSizeRate(mapper, percent));
        EXPECT_LE(largestDifference(wall, mapper.map(wall)), 12) << percent;
    }
}

TEST(Wdr2Pictures, DayStaysBrightAndDuskStaysDark) {
    ToneMapper mapper(kWidth, kHeight);
    Picture day = ramp(130, 220), dusk = ramp(20, 90);
    // A stretch to the full range would take the day's 130 to 0 and the dusk's 90 to 255. The
    // bounds show that it is held back.
    EXPECT_GT(std::ranges::min(mapper.map(day).plane()), 90);
    EXPECT_LT(std::ranges::max(mapper.map(dusk).plane()), 160);
}

TEST(Wdr2Pictures, EachLevelActsOnTheNextPicture) {
    // At gamma level 0 a picture of full range stays as it is, so what changes here comes from the
    // stretch.
    ToneMapper stretcher(kWidth, kHeight, 0);
    Picture grey = ramp(20, 231);
    const auto count = [&](int32_t value) { return std::ranges::count(stretcher.map(grey).row(0), value); };
    kavori_Wdr2_setShadowContrastLevel(stretcher, 10);
    kavori_Wdr2_setHighlightContrastLevel(stretcher, 0);
    // Level 10 cuts off 4 percent, which is 6.5 of the 162 columns, so 5 to 8 black pixels pass.
    EXPECT_NEAR(0.04 * kWidth, count(0), 2);
    EXPECT_LE(count(255), 3);
    kavori_Wdr2_setHighlightContrastLevel(stretcher, 10);
    EXPECT_NEAR(0.04 * kWidth, count(255), 2);

    ToneMapper mapper(kWidth, kHeight);
    Picture in = landscape();
    // The level stays set after the call. The comparisons of sigma and filter size therefore run
    // at gain level 10, and the last two also at sigma level 10.
    const auto groundAt = [&](auto set, int32_t level, int32_t y) {
        EXPECT_EQ(kOk, set(mapper, level));
        return mapper.map(in).at(100, y);
    };
    // Column 100 of the ground is 24 in the input. Gain level 0 leaves it there and level 2 allows
    // twice as much, 48.
    EXPECT_EQ(24, groundAt(kavori_Wdr2_setGainLevel, 0, 110));
    EXPECT_EQ(48, groundAt(kavori_Wdr2_setGainLevel, 2, 110));
    EXPECT_GT(groundAt(kavori_Wdr2_setGainLevel, 10, 110), 60) << "no limit";
    // The more of the sky counts as the ground's surroundings, the less is the ground lifted.
    const int32_t atSharpEdges = groundAt(kavori_Wdr2_setSigmaLevel, 0, 60);
    EXPECT_LT(groundAt(kavori_Wdr2_setSigmaLevel, 10, 60), atSharpEdges - 5);
    // Row 80 lies 20 rows below the horizon, so a larger window takes in more of the sky than a
    // small one.
    const int32_t inSmallWindows = groundAt(kavori_Wdr2_setFilterSizeRate, 8, 80);
    EXPECT_LT(groundAt(kavori_Wdr2_setFilterSizeRate, 100, 80), inSmallWindows - 5);
}

TEST(Wdr2Pictures, APictureDependsOnNothingBeforeItAndMayBeMappedInPlace) {
    ToneMapper mapper(kWidth, kHeight);
    Picture in = landscape(), other = ramp(20, 120);
    // Outside a movie the announced picture must have no effect, which the next line checks by
    // leaving it out.
    const Picture expected = mapper.map(in, &other);
    EXPECT_TRUE(expected == mapper.map(in));
    for (int32_t i = 0; i < 4; ++i) mapper.map(other);
    ASSERT_EQ(kOk, mapper.exec(in, nullptr, in));
    EXPECT_TRUE(expected == in);
}

TEST(Wdr2Pictures, InstancesWorkSideBySideAndOutliveEachOther) {
    Picture in = landscape();
    ToneMapper first(kWidth, kHeight);
    const Picture expected = first.map(in);
    Picture out(kWidth, kHeight);
    {
        ToneMapper second(kWidth, kHeight);
        // The thread uses `second`, `in` and `out` by reference, so it has to be joined before
        // `second` is destroyed and before `out` is compared.
        std::thread thread([&] { EXPECT_EQ(kOk, second.exec(out, nullptr, in)); });
        EXPECT_TRUE(expected == first.map(in));
        thread.join();
    }
    EXPECT_TRUE(expected == out);
    // The second instance is finalized by now, and the first must still find everything it needs.
    EXPECT_TRUE(expected == first.map(in));
}

TEST(Wdr2Movies, EachFrameIsDrawnWithTheAnalysisMadeOfItAsTheNextOne) {
    ToneMapper mapper(kWidth, kHeight);
    Picture frames[] = {landscape(30), ramp(20, 120), landscape(90)};
    // Made before startMovie, so each still comes from the analysis of its own picture.
    const Picture stills[] = {mapper.map(frames[0]), mapper.map(frames[1]), mapper.map(frames[2])};
    // The second round shows that startMovie forgets the analysis left over from the first.
    // Otherwise frames[0] would be drawn with that of frames[2].
    for (int32_t movie = 0; movie < 2; ++movie) {
        ASSERT_EQ(kOk, kavori_Wdr2_startMovie(mapper));
        for (int32_t i = 0; i < 3; ++i) {
            EXPECT_TRUE(stills[i] == mapper.map(frames[i], i < 2 ? &frames[i + 1] : nullptr)) << i;
        }
        // Without an announcement the last analysis stays in use, here that of frames[2]. So
        // frames[1] differs from its still, and frames[2] matches again right after.
        EXPECT_FALSE(stills[1] == mapper.map(frames[1])) << "nobody announced it";
        EXPECT_TRUE(stills[2] == mapper.map(frames[2]));
    }
}

TEST(Wdr2Movies, TheContrastFollowsASuddenChangeSlowly) {
    ToneMapper mapper(kWidth, kHeight, 0);
    Picture bright = ramp(40, 250), dark = ramp(0, 210);
    ASSERT_EQ(kOk, kavori_Wdr2_startMovie(mapper));
    // The last of the four calls announces `dark`, so its analysis is the first to enter the
    // average.
    for (int32_t i = 0; i < 4; ++i) mapper.map(bright, i < 3 ? &bright : &dark);
    // The middle, 105, is stretched from 30 to 240 at first, and from 0 to 210 in the end.
    EXPECT_NEAR(91, mapper.map(dark, &dark).at(kWidth / 2, 0), 6);
    for (int32_t i = 0; i < 30; ++i) mapper.map(dark, &dark);
    // After 30 more dark frames the range is 0 to 210, and 105 * 255 / 210 is 127.5.
    EXPECT_NEAR(128, mapper.map(dark).at(kWidth / 2, 0), 6);
}

}  // namespace
}  // namespace KAV_ENGINE
