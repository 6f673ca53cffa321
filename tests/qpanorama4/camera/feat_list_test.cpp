/*
 * Checks how two lists of features are paired, both by comparing the whole lists and by searching
 * in cells around a predicted place. Each test describes its features as spots with a position, a
 * look and an orientation, builds two lists from them and compares the resulting index pairs. The
 * indices follow the order in which the spots are written down.
 */
#include "qpanorama4/camera/feat_list.h"

#include <algorithm>
#include <vector>

#include "motion/motion_matrix.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

using Pairs = std::vector<std::pair<int32_t, int32_t>>;

struct Spot {
    int32_t x, y, look;  // spots of the same look have the same descriptor
    int32_t orientation = 0;
};

class Feats {
  public:
    Feats(TestEnv& env, std::initializer_list<Spot> spots) {
        construct_FeatList(&list_, env);
        EXPECT_EQ(FeatList_init(&list_, static_cast<int32_t>(spots.size())), kOk);
        Feat* feat = list_.feats;
        for (const Spot& spot : spots) {
            *feat = {spot.x, spot.y, {}, 0, spot.orientation, 10};
            // Every byte of the descriptor gets the same value, so the difference between two
            // looks tells how unlike the features are.
            std::fill_n(feat->descriptor, kDescriptorBytes, static_cast<uint8_t>(spot.look));
            ++feat;
        }
    }
    ~Feats() { destruct_FeatList(&list_); }
    Feat& operator[](int32_t i) { return list_.feats[i]; }
    operator const FeatList*() const { return &list_; }

  private:
    FeatList list_;
};

Pairs match(const Feats& a, const Feats& b, int32_t percent = 100, const Mvec8Real* motion = nullptr) {
    // The count starts at -1, so a call that never writes it cannot pass for one that found
    // nothing. Ten pairs are enough, since no list here has more than four features.
    int32_t pairs[10][2], count = -1;
    EXPECT_EQ(FeatList_matching(nullptr, nullptr, pairs, &count, a, b, percent, motion), kOk);
    Pairs result;
    for (int32_t i = 0; i < count; ++i) result.push_back({pairs[i][0], pairs[i][1]});
    return result;
}

Pairs matchInCells(TestEnv& env, const Feats& a, const Feats& b, const Mvec8Real* motion) {
    int32_t pairs[10][2], count = -1;
    EXPECT_EQ(FeatList_matching2(env, nullptr, pairs, &count, a, 100, 100, b, 100, 100, motion, 20), kOk);
    Pairs result;
    for (int32_t i = 0; i < count; ++i) result.push_back({pairs[i][0], pairs[i][1]});
    return result;
}

constexpr Mvec8Real kRight10 = {{1, 0, 10, 0, 1, 0, 0, 0, 1}, {}};

TEST(FeatList, PairsWhatLooksAlikeBothWays) {
    TestEnv env;
    // The look 201 is 1 away from 200 but 2 away from 203. A pair needs both sides to prefer each
    // other, so the last feature of the first list stays alone.
    const Feats a(env, {{10, 10, 20}, {50, 50, 90}, {80, 20, 200}, {80, 80, 203}});
    const Feats b(env, {{90, 20, 201}, {20, 10, 20}, {60, 50, 91}});
    // 200 and 203 both want 201, which likes 200 better.
    EXPECT_EQ(match(a, b), (Pairs{{0, 1}, {1, 2}, {2, 0}}));
    EXPECT_EQ(match(a, b, 50), Pairs{});  // the first two and the first one: nothing to compare with
}

TEST(FeatList, LooksWhereTheMotionLeads) {
    TestEnv env;
    const Feats a(env, {{10, 10, 20}, {12, 14, 90}});
    // The motion takes (10, 10) to (20, 10), exactly where the near list has its match. The far
    // list has the same looks, but about 70 pixels further right and 80 further down, so neither
    // search may accept them.
    const Feats near(env, {{20, 10, 20}, {22, 14, 90}}), far(env, {{90, 90, 20}, {92, 94, 90}});
    EXPECT_EQ(match(a, near, 100, &kRight10), (Pairs{{0, 0}, {1, 1}}));
    EXPECT_EQ(match(a, far, 100, &kRight10), Pairs{});
    EXPECT_EQ(matchInCells(env, a, near, &kRight10), (Pairs{{0, 0}, {1, 1}}));
    EXPECT_EQ(matchInCells(env, a, far, &kRight10), Pairs{});
}

TEST(FeatList, ALoneCandidateMustBeExact) {
    TestEnv env;
    const Feats a(env, {{10, 10, 20}}), same(env, {{20, 10, 20}}), close(env, {{20, 10, 21}});
    // The plain search refuses even an identical feature when there is no second candidate to
    // compare it with. The search in cells accepts it, but only with equal descriptors: 21 instead
    // of 20 is too much.
    EXPECT_EQ(match(a, same), Pairs{});
    EXPECT_EQ(matchInCells(env, a, same, &kRight10), (Pairs{{0, 0}}));
    EXPECT_EQ(matchInCells(env, a, close, &kRight10), Pairs{});
}

TEST(FeatList, TurnedFeaturesAreOthers) {
    TestEnv env;
    const Feats a(env, {{10, 10, 20}, {50, 50, 90}});
    // A difference in orientation of 32 is still accepted, 33 is not. The first feature therefore
    // passes over the spot with its own look and position and takes the third one.
    const Feats b(env, {{10, 10, 20, 33}, {50, 50, 90, 32}, {50, 50, 20, 32}});
    EXPECT_EQ(match(a, b), (Pairs{{0, 2}, {1, 1}}));
}

}  // namespace
}  // namespace KAV_ENGINE
