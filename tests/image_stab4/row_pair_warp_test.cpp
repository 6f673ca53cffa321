// All warps that go by pairs of rows, against plain loops.
#include "image_stab4/resample.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/canvas/warp.h"
#include "support/plain_samples.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

enum class Warp { kCanvas, kPlain, kBlending, kBlendingFinely };

// `map` has the destination's width and one row.
class PlainWarp {
  public:
    PlainWarp(Warp kind, TestImage& dst, const Image* src, TestImage& map)
        : kind_(kind), dst_(dst), src_(src), map_(map) {}

    void drawPair(const double* m, int32_t y) {
        double sums[2][3];
        for (int32_t i = 0; i < 3; ++i) {
            sums[0][i] = m[3 * i + 2] + m[3 * i + 1] * y;
            sums[1][i] = sums[0][i] + m[3 * i + 1];
        }
        const auto project = [](const double* s) {
            return LinePath{toInt32(s[0] * 32768 / s[2]), toInt32(s[1] * 32768 / s[2]), 0, 0};
        };
        const PlainPlane luma = PlainPlane::first(src_);
        const int32_t chunk = kind_ == Warp::kCanvas ? 64 : 256;
        bool startsInside = false;
        for (int32_t x = 0; x < dst_->width; x += chunk) {
            const int32_t count = std::min(chunk, dst_->width - x);
            LinePath lines[2];
            bool endsInside = true;
            for (int32_t row = 0; row < 2; ++row) {
                const LinePath start = project(sums[row]);
                for (int32_t i = 0; i < 3; ++i) sums[row][i] += count * m[3 * i];
                const LinePath end = project(sums[row]);
                lines[row] = {start.x, start.y, (end.x - start.x) / count, (end.y - start.y) / count};
                endsInside = endsInside && luma.holds(end, 7, 1);
            }
            for (int32_t row = 0; row < 2; ++row) {
                const bool liesInside =
                    !blends() && luma.holds(lines[row], 15, 1) && luma.holds(lines[row].from(count), 15, 1);
                (startsInside && endsInside) || liesInside ? drawInner(x, y + row, count, lines[row])
                                                           : drawBorder(x, y + row, count, lines[row]);
            }
            const LinePath sum = lines[0] + lines[1];
            drawChroma(
                x, y / 2, count,
                {(sum.x + 2) >> 2, (sum.y + 2) >> 2, ((sum.dx + 2) >> 2) * 2, ((sum.dy + 2) >> 2) * 2});
            startsInside = endsInside;
        }
    }

  private:
    bool blends() const { return kind_ >= Warp::kBlending; }
    bool allowsGroups(const LinePath& line, int32_t limit) const {
        return kind_ != Warp::kCanvas || (line.dx >= 0 && line.dx < limit);
    }

    void put(int32_t x, int32_t y, int32_t plane, int32_t value, int32_t mapColumn) {
        uint8_t& byte = dst_.at(x, y, plane);
        byte = mixed(byte, value, blends() ? map_.at(mapColumn, 0) : 0);
    }

    void drawInner(int32_t x, int32_t y, int32_t count, const LinePath& line) {
        const PlainPlane luma = PlainPlane::first(src_);
        const int32_t grouped = kind_ != Warp::kBlendingFinely && allowsGroups(line, 57344) ? count : 0;
        for (int32_t n = 0; n < count; ++n) {
            const int32_t sample = luma.ifGrouped(line, n, grouped);
            put(x + n, y, 0, sample >= 0 ? sample : luma.coarse(line.from(n)), x + n);
        }
    }

    void drawBorder(int32_t x, int32_t y, int32_t count, const LinePath& line) {
        const PlainPlane luma = PlainPlane::first(src_);
        for (int32_t n = 0; n < count; ++n) {
            const LinePath at = line.from(n);
            if (!luma.holds(at)) {
                if (!blends()) dst_.at(x + n, y) = 0;
            } else if (!luma.holds(at, 1, 1)) {
                put(x + n, y, 0, luma.under(at), x + n);
            } else if (luma.holds(at, kind_ == Warp::kCanvas ? 16 : 8) && count - n > 8 &&
                       allowsGroups(line, 57344) && luma.keepsRows(at) && luma.holds(at.from(7), 1)) {
                for (int32_t i = 0; i < 8; ++i) put(x + n + i, y, 0, luma.inGroup(at, i), x + n + i);
                n += 7;
            } else {
                put(x + n, y, 0, blends() ? luma.coarse(at) : luma.fine(at), x + n);
            }
        }
    }

    void drawChroma(int32_t x, int32_t y, int32_t count, const LinePath& line) {
        for (int32_t i = 0; i < alignUp(count, 2); ++i) {
            const PlainPlane chroma = PlainPlane::chroma(src_, i % 2);
            const bool isInner = chroma.holds(line, 7, 1) && chroma.holds(line.from(count), 7, 1);
            const int32_t sample =
                chroma.ifGrouped(line, i / 2, isInner && allowsGroups(line, 65536) ? count / 16 * 8 : 0);
            const LinePath at = line.from(i / 2);
            if (sample >= 0) {
                put(x + i, y, 1, sample, x + i);
            } else if (chroma.holds(at)) {
                put(x + i, y, 1, chroma.holds(at, 1, 1) ? chroma.fine(at) : chroma.under(at), x + i / 2 * 2);
            } else if (!blends()) {
                dst_.at(x + i, y, 1) = 128;
            }
        }
    }

    const Warp kind_;
    TestImage& dst_;
    const Image* src_;
    TestImage& map_;
};

Status warp(Warp kind, Heap2* heap, Image* dst, const Image* src, const Mvec8Real* m, const Image* map) {
    if (kind == Warp::kCanvas) return QPanorama4ImageFunc_render(nullptr, heap, dst, src, m);
    if (kind == Warp::kPlain) return ImageStab4ImageFunc_render(nullptr, heap, dst, src, m);
    return (kind == Warp::kBlending ? ImageStab4ImageFunc_renderAccum : ImageStab4ImageFunc_renderAccum2)(
        nullptr, heap, dst, src, m, map);
}

TEST(RowPairWarp, GivesTheBytesOfPlainLoops) {
    TestEnv env;
    for (int32_t round = 0; round < kRounds; ++round) {
        Dice dice(round);
        const auto kind = static_cast<Warp>(round % 4);
        const int32_t width = dice.roll(1, dice.oneIn(2) ? 80 : 600);
        const double zoom = dice.zoom(), slope = dice.slope();
        const bool isMirrored = dice.oneIn(10);

        // The source ends a little before the destination does, or behind it; or far behind it.
        const auto reach = [&](double pixels) {
            const int32_t spare = dice.oneIn(2) ? dice.roll(-6, 30) : toInt32(pixels) + 30;
            return std::max(toInt32(pixels) + spare, 2);
        };
        const double across = width * zoom, down = width * std::abs(slope);
        const int32_t size[] = {reach(across + 4), reach(down + 8)};
        const Mvec8Real matrix = {
            {isMirrored ? -zoom : zoom, -slope, dice.between(-2, 8) + (isMirrored ? across : 0), slope, 1,
             dice.between(-1, 4) + (slope < 0 ? down : 0), dice.between(-2e-5, 2e-5), 1e-4, 1},
            {}};
        const FencedImage src(TestImage(kYuv420Semiplanar, size[0], size[1]).noise(round));
        TestImage dst(kYuv420Semiplanar, width, 6, kWideGap), map(kUint8, width, 1);
        TestImage expected = dst.noise(2);
        map.noise(3, 129);

        ASSERT_EQ(warp(kind, env.heap(), dst, src, &matrix, map), kOk);
        for (int32_t y = 0; y < 6; y += 2) PlainWarp(kind, expected, src, map).drawPair(matrix.m, y);
        ASSERT_TRUE(haveSameBytes(dst, expected)) << "round " << round;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
