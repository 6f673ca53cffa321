#include "qpanorama4/canvas/lines.h"

#include "support/test_image.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kPixel = 32768;
using Bytes = std::vector<int32_t>;

using Render = Status (*)(uint8_t*, int32_t, const Image*, int32_t, int32_t, int32_t, int32_t);
using Blend = Status (*)(uint8_t*, int32_t, const Image*, int32_t, int32_t, int32_t, int32_t, uint16_t,
                         uint16_t);

Bytes render(Render function, Bytes line, const Image* src, int32_t x, int32_t y, int32_t dx,
             int32_t dy = 0) {
    std::vector<uint8_t> bytes(line.begin(), line.end());
    EXPECT_EQ(function(bytes.data(), static_cast<int32_t>(bytes.size()), src, x, y, dx, dy), kOk);
    return {bytes.begin(), bytes.end()};
}

Bytes blend(Blend function, Bytes line, const Image* src, int32_t x, int32_t dx, uint16_t w0, uint16_t w1) {
    std::vector<uint8_t> bytes(line.begin(), line.end());
    EXPECT_EQ(function(bytes.data(), static_cast<int32_t>(bytes.size()), src, x, 0, dx, 0, w0, w1), kOk);
    return {bytes.begin(), bytes.end()};
}

TEST(CanvasLines, LumaIsBilinearInsideAndKeptOutside) {
    TestImage src(kUint8, 3, 2);
    src.fill([](int32_t x, int32_t y) { return 10 + 20 * x + 100 * y; });
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7, 7, 7, 7, 7}, src, -kPixel / 2, kPixel / 4, kPixel / 2),
              (Bytes{7, 35, 45, 55, 65, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, -1, kPixel), (Bytes{7, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, kPixel, kPixel), (Bytes{7, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, INT32_MAX, 0, INT32_MAX), (Bytes{7, 7}));
}

TEST(CanvasLines, OnlyFourEmptyNeighboursGiveAnEmptyPixel) {
    TestImage src(kUint8, 3, 2);
    src.at(2, 1) = 1;
    EXPECT_EQ(render(QP4R_render_line_uint8, {7, 7}, src, 0, 0, kPixel), (Bytes{0, 1}));
    EXPECT_EQ(render(QP4R_render_line_uint8_nocare, {7, 7}, src, 0, 0, kPixel), (Bytes{1, 1}));
}

TEST(CanvasLines, NearestPairsReachTheLastColumn) {
    TestImage src(kUint88, 2, 1);
    src.fill([](int32_t x, int32_t) { return 10 * x; });
    EXPECT_EQ(render(QP4R_render_line_uint88nn, Bytes(8, 7), src, -kPixel, 0, kPixel),
              (Bytes{7, 7, 0, 10, 20, 30, 7, 7}));
    EXPECT_EQ(render(QP4R_render_line_uint88nn_nocare, {7, 7}, src, kPixel / 2, 0, kPixel), (Bytes{20, 30}));
}

TEST(CanvasLines, BlendsRampTheWeight) {
    TestImage luma(kUint8, 5, 2), pairs(kUint88, 5, 2);
    luma.set(200);
    pairs.fill([](int32_t x, int32_t) { return x % 2 ? 200 : 100; });
    for (Blend function : {QP4R_blend_line_uint8, QP4R_blend_line_uint8_nocare})
        EXPECT_EQ(blend(function, {100, 100, 0, 100}, luma, 0, kPixel, 0, 32768),
                  (Bytes{100, 125, 200, 175}));
    for (Blend function : {QP4R_blend_line_uint88, QP4R_blend_line_uint88_nocare, QP4R_blend_line_uint88nn,
                           QP4R_blend_line_uint88nn_nocare})
        EXPECT_EQ(blend(function, {0, 100, 0, 100, 0, 100, 0, 100}, pairs, 0, kPixel, 0, 32768),
                  (Bytes{0, 100, 25, 125, 50, 150, 75, 175}));
    // Pixels that are left out still count for the weight.
    EXPECT_EQ(blend(QP4R_blend_line_uint8, {100, 100, 100, 100}, luma, -2 * kPixel, kPixel, 0, 32768),
              (Bytes{100, 100, 150, 175}));
}

TEST(CanvasLines, GroupsStayWithinALevelOfSinglePixels) {
    TestImage luma(kUint8, 64, 16), pairs(kUint88, 64, 16);
    luma.fill([](int32_t x, int32_t y) { return 20 + 3 * x + 2 * y; });
    pairs.fill([](int32_t x, int32_t y) { return 20 + x + 2 * y; });
    for (int32_t dy : {-900, 0, 900, 9000}) {
        for (int32_t dx : {0, 20000, 33000, 48000}) {
            const int32_t y = 5 * kPixel + 123;
            const Bytes exact = render(QP4R_render_line_uint8, Bytes(37, 0), luma, 4321, y, dx, dy);
            const Bytes quick = render(QP4R_render_line_uint8_nocare, Bytes(37, 0), luma, 4321, y, dx, dy);
            const Bytes full = blend(QP4R_blend_line_uint8_nocare, Bytes(37, 0), luma, 4321, dx, 0, 0);
            for (size_t i = 0; i < exact.size(); ++i) {
                EXPECT_NEAR(exact[i], quick[i], 2) << i << " " << dx << " " << dy;
                EXPECT_NEAR(full[i], 20 + 3 * (4321.0 + dx * static_cast<double>(i)) / kPixel, 2) << i;
            }
            const Bytes chroma = render(QP4R_render_line_uint88_nocare, Bytes(38, 0), pairs, 4321, y, dx, dy);
            for (int32_t i = 0; i < 38; ++i) {
                const double x = (4321.0 + dx * (i / 2)) / kPixel,
                             at = (y + dy * static_cast<double>(i / 2)) / kPixel;
                EXPECT_NEAR(chroma[i], 20 + 2 * x + i % 2 + 2 * at, 2) << i << " " << dx << " " << dy;
            }
        }
    }
}

TEST(CanvasLines, EveryMachineGivesTheSameBytes) {
    TestImage luma(kUint8, 90, 20), pairs(kUint88, 90, 20), out(kUint8, 70, 11);
    out.set(99);
    luma.noise();
    pairs.noise();
    int32_t row = 0;
    const auto line = [&] { return &out.at(0, row++); };
    for (Render function : {QP4R_render_line_uint8, QP4R_render_line_uint8_nocare})
        function(line(), 70, luma, 5000, 9 * kPixel, 35000, 2222);
    for (Render function :
         {QP4R_render_line_uint88_nocare, QP4R_render_line_uint88nn, QP4R_render_line_uint88nn_nocare})
        function(line(), 70, pairs, 5000, 9 * kPixel, 35000, 2222);

    for (Blend function : {QP4R_blend_line_uint8, QP4R_blend_line_uint8_nocare})
        function(line(), 70, luma, 5000, 9 * kPixel, 35000, 2222, 30000, 700);
    for (Blend function : {QP4R_blend_line_uint88, QP4R_blend_line_uint88_nocare, QP4R_blend_line_uint88nn,
                           QP4R_blend_line_uint88nn_nocare})
        function(line(), 70, pairs, 5000, 9 * kPixel, 35000, 2222, 30000, 700);
    EXPECT_EQ(out.hash(), 2019301878u);
}

}  // namespace
}  // namespace KAV_ENGINE
