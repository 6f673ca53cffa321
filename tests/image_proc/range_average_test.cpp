#include <algorithm>
#include <cmath>

#include "image_proc/window_filter_test.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {
namespace {

enum Member { kNoiseReduction, kAveraging, kRefAveraging, kAverage, kAverage2 };
constexpr Member kMembers[] = {kNoiseReduction, kAveraging, kRefAveraging, kAverage, kAverage2};

constexpr int32_t kSigma = 20 << 15;

Status average(Member member, ImageProc* proc, Image* dst, const Image* src, const Image* ref,
               const Image* weight, int32_t sigma, int32_t strength) {
    switch (member) {
        case kNoiseReduction:
            return ImageProc_ImageUint8_noiseReduction(proc, dst, src, sigma, strength);
        case kAveraging:
            return ImageProc_ImageUint8_weightedAveraging(proc, dst, src, ref, sigma, strength);
        case kRefAveraging:
            return ImageProc_ImageUint8_weightedRefAveraging(proc, dst, src, ref, weight, sigma, strength);
        case kAverage:
            return ImageUint8_weightedAverage(dst, src, ref, proc->heap, sigma, strength);
        default:
            return ImageUint8_weightedAverage2(dst, src, ref, weight, proc->heap, sigma, strength);
    }
}

// The weights of kSigma, from a difference of -256 on.
std::vector<float> tableOf(Member member) {
    const auto gaussian = [=](int32_t d) {
        const double t = d / (kSigma * (member >= kAverage ? 3.0517578125e-5 : 4.315837280273438e-5));
        return RawDouble_exp(-t * t) * 256;
    };
    return planeFrom<float>(513, 1, [&](int32_t i, int32_t) {
        if (member == kAveraging || member == kRefAveraging) return gaussian(i - 256);
        double sum = 0;
        for (int32_t d = i - 272; d <= i - 240; ++d) sum += std::trunc(gaussian(std::clamp(d, -256, 256)));
        return sum;
    });
}

// Collects each window pixel by pixel.
class WindowModel {
  public:
    WindowModel(Member member, TestImage& src, TestImage& ref, TestImage& weight, int32_t radius)
        : member_(member),
          src_(src),
          ref_(member == kNoiseReduction ? src : ref),
          weight_(weight),
          radius_(radius),
          table_(tableOf(member)) {}

    std::vector<uint8_t> plane() const {
        return planeFrom<uint8_t>(src_.width, src_.height, [&](int32_t x, int32_t y) {
            Bins bins = {};
            collect(&bins, x, y, radius_);
            if (member_ < kAverage) return meanOf<float>(bins, x, y);
            collect(&bins, x, y, radius_ / 2);
            return meanOf<double>(bins, x, y);
        });
    }

  private:
    struct Bins {
        int64_t counts[17], values[17];
    };

    void collect(Bins* bins, int32_t x, int32_t y, int32_t radius) const {
        for (int32_t j = std::max(y - radius, 0); j <= std::min(y + radius, src_.height - 1); ++j) {
            const int64_t times = j == src_.height - 1 ? y + radius - j + 1 : 1;
            for (int32_t i = std::max(x - radius, 0); i <= std::min(x + radius, src_.width - 1); ++i) {
                const int32_t weight = member_ == kRefAveraging ? weight_(i, j)
                                       : member_ == kAverage2   ? weight_(i, j) >> 3
                                                                : 1;
                const int32_t level = ref_(i, j);
                for (const int32_t bin : {level >> 4, (level >> 4) + 1}) {
                    const int64_t share = (16 - std::abs(level - 16 * bin)) * weight * times;
                    bins->counts[bin] += share;
                    bins->values[bin] += share * src_(i, j);
                }
            }
        }
    }

    template <class Real>
    int32_t meanOf(const Bins& bins, int32_t x, int32_t y) const {
        const bool isNoise = member_ == kNoiseReduction;
        Real den = isNoise ? table_[256] : member_ < kAverage ? 1e-9 : 0.001, num = den * src_(x, y);
        for (int32_t k = 0; k <= 16; ++k) {
            const Real weight = table_[256 + (isNoise ? 16 * k : 255 * k / 16) - ref_(x, y)];
            if (member_ == kRefAveraging && weight <= 1e-9) continue;
            den += weight * bins.counts[k];
            num += isNoise ? 16 * k * (weight * bins.counts[k]) : weight * bins.values[k];
        }
        const double mean = member_ >= kAverage ? (num + 0.5 * den) / den : num / den;
        return std::min(static_cast<int32_t>(member_ == kAveraging ? mean + 0.5 : mean), 255);
    }

    Member member_;
    Samples<uint8_t> src_, ref_, weight_;
    int32_t radius_;
    std::vector<float> table_;
};

class RangeAverage : public WindowFilterTest {};

TEST_F(RangeAverage, EqualsTheMeanOfEachWindow) {
    ASSERT_EQ(6850, tableOf(kAverage)[256]);
    ASSERT_EQ(1220, tableOf(kAverage)[256 + 32]);
    const struct {
        int32_t width, height, strength, radius;
    } kCases[] = {
        {1, 1, 1024, 1},   {9, 4, 0, 0},     {1, 12, 256, 3},         {80, 18, 63, 5},
        {60, 11, 240, 14}, {8, 6, 2048, 20}, {4, 3, 1 << 27, 655360},  // sums beyond 32 bits
    };
    for (const Member member : kMembers) {
        for (const auto& [width, height, strength, radius] : kCases) {
            SCOPED_TRACE(testing::Message() << member << ": " << width << "x" << height);
            TestImage src(kUint8, width, height, 3), ref(kUint8, width, height, 7),
                weight(kUint8, width, height);
            fillWithDetail(src);
            const auto expected = WindowModel(member, src, ref.noise(2), weight.noise(3), radius).plane();
            for (int32_t target = 0; target < 4; ++target) {
                TestImage images[] = {TestImage(kUint8, width, height, 1), src, ref, weight};
                ASSERT_EQ(kOk, average(member, target % 2 ? &proc_ : &parallel_, images[target], images[1],
                                       images[2], images[3], kSigma, strength));
                ASSERT_EQ(expected, images[target].plane()) << "into image " << target;
            }
        }
    }
}

TEST_F(RangeAverage, SmoothsNoiseAndKeepsEdges) {
    for (const Member member : kMembers) {
        TestImage image(kUint8, 40, 30), white(kUint8, 40, 30);
        const auto level = [](int32_t x) { return x < 20 ? 50 : 200; };
        image.fill([&](int32_t x, int32_t y) { return level(x) + ((x + y) % 2 ? 6 : -6); });
        ASSERT_EQ(kOk, average(member, &parallel_, image, image, image, white.set(255), kSigma, 100));
        for (int32_t x = 0; x < 40; ++x) EXPECT_NEAR(level(x), image.at(x, 15), 2) << member << " at " << x;
    }
}

TEST_F(RangeAverage, RectanglesAreCutOutOfTheWholeResult) {
    TestImage src(kUint8, 30, 20), ref(kUint8, 30, 20), weight(kUint8, 30, 20);
    for (const Member member : {kNoiseReduction, kAveraging, kRefAveraging}) {
        const auto whole = WindowModel(member, src.noise(1), ref.noise(2), weight.noise(3), 4).plane();
        const std::vector<float> weights = tableOf(member);
        const float* table = &weights[256];
        const struct {
            int32_t rect[4], radius;
            Status status;
        } kCases[] = {
            {{7, 9, 21, 13}, 4, kOk},
            {{2, 17, 30, 20}, 4, kOk},
            {{50, 5, 50, 9}, 4, kOk},
            {{-1, 0, 5, 5}, 4, kInvalidArgument},
            {{0, 0, 5, 21}, 4, kInvalidArgument},
            {{0, 0, 5, 5}, -1, kInvalidArgument},
        };
        for (const auto& c : kCases) {
            const int32_t* rect = c.rect;
            TestImage dst(kUint8, 30, 20);
            EXPECT_EQ(c.status, member == kNoiseReduction ? ImageProc_ImageUint8_noiseReduction_withRect(
                                                                &proc_, dst, rect, src, c.radius, table)
                                : member == kAveraging
                                    ? ImageProc_ImageUint8_weightedAveraging_withRect(&proc_, dst, rect, src,
                                                                                      ref, c.radius, table)
                                    : ImageProc_ImageUint8_weightedRefAveraging_withRect(
                                          &proc_, dst, rect, src, ref, weight, c.radius, table));
            const auto expected = planeFrom<uint8_t>(30, 20, [&](int32_t x, int32_t y) {
                const bool isInside =
                    x >= rect[kLeft] && x < rect[kRight] && y >= rect[kTop] && y < rect[kBottom];
                return isInside && c.status == kOk ? whole[30 * y + x] : 0;
            });
            EXPECT_EQ(expected, dst.plane()) << member << " from " << rect[kLeft];
        }
    }
}

TEST_F(RangeAverage, RefusesWhatItCannotFilter) {
    TestImage image(kUint8, 40, 40), low(kUint8, 40, 39);
    for (const Member member : {kRefAveraging, kAverage2}) {
        EXPECT_EQ(kInvalidArgument, average(member, &proc_, image, image, image, image, 0, 10));
        EXPECT_EQ(kInvalidArgument, average(member, &proc_, image, image, image, image, kSigma, -1));
        EXPECT_EQ(kInvalidArgument, average(member, &proc_, image, image, image, image, kSigma, INT32_MAX));
        EXPECT_EQ(kInvalidArgument, average(member, &proc_, image, image, low, image, kSigma, 10));
        EXPECT_EQ(kInvalidArgument, average(member, &proc_, image, image, image, low, kSigma, 10));
        const auto filter = [=](ImageProc* proc, Image* dst, const Image* src) {
            return average(member, proc, dst, src, src, src, kSigma, 50);
        };
        expectSoundAtLimits(kUint8, filter, true);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
