/*
 * Checks the correction of radial lens distortion, first for single points and radii, then for
 * whole images. The coefficients go in through setParam4, which prepares the tables; afterwards a
 * radius can be turned into a factor in both directions, a point mapped forward and back, or an
 * image corrected. The tests also cover coefficients for which the corrected radius stops growing,
 * a heap that is too small, and a destination that shares its pixels with the source.
 */
#include "qpanorama4/camera/lens_model.h"

#include <gtest/gtest.h>

#include <cmath>

#include "image/image.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

class Lens {
  public:
    Lens(TestEnv& env, const float (&k)[4]) {
        construct_QPanorama4DistortionCorrection(&lens_, env.heap());
        EXPECT_EQ(kOk, QPanorama4DistortionCorrection_setParam4(&lens_, k));
    }
    ~Lens() { destruct_QPanorama4DistortionCorrection(&lens_); }
    operator QPanorama4DistortionCorrection*() { return &lens_; }
    QPanorama4DistortionCorrection* operator->() { return &lens_; }

  private:
    QPanorama4DistortionCorrection lens_;
};

constexpr float kNone[4] = {0, 0, 0, 0};
constexpr float kBarrel[4] = {0.12f, -0.03f, 0.01f, 0.002f};
// With f(r) = 1 - 0.5 r * r, the corrected radius r f(r) has its peak where 1.5 r * r = 1. The
// factor there is 2 / 3.
constexpr float kFolding[4] = {-0.5f, 0, 0, 0};  // grows up to the radius 0.816, where it reaches 0.544

TEST(LensModel, MapsPointsBothWays) {
    TestEnv env;
    Lens lens(env, kBarrel);
    lens->translationCancel = 0.15f;
    constexpr double kWidth = 640, kHeight = 480, kScale = 1.0 / 400.0;
    for (const auto& [x, y] : {std::pair{319.5, 239.5}, {0.0, 0.0}, {639.0, 100.0}, {200.0, 470.0}}) {
        double u, v, xBack, yBack;
        QPanorama4DistortionCorrection_dcforward(lens, &u, &v, x, y, kWidth, kHeight, kScale);
        // The centre is (width - 1) / 2, so the first point maps onto itself. In the corner at (0,
        // 0), dx is -319.5 and the squeeze reduces the vertical distance to 0.85 of its value.
        const double dx = x - 319.5, dy = y - 239.5;
        const float factor =
            QPanorama4DistortionCorrection_get(lens, static_cast<float>(std::hypot(dx, dy) * kScale));
        EXPECT_NEAR(319.5 + dx * factor, u, 1e-3);
        EXPECT_NEAR(239.5 + dy * factor * (1.0 - 0.15 * std::fabs(dx) / 319.5), v, 1e-3);
        // The squeeze on the way back is taken at the corrected column, which lies further out.
        lens->translationCancel = 0.0f;
        QPanorama4DistortionCorrection_dcforward(lens, &u, &v, x, y, kWidth, kHeight, kScale);
        QPanorama4DistortionCorrection_dcbackward(lens, &xBack, &yBack, u, v, kWidth, kHeight, kScale);
        EXPECT_NEAR(x, xBack, 0.01);
        EXPECT_NEAR(y, yBack, 0.01);
        // The next point expects the squeeze again on its way forward.
        lens->translationCancel = 0.15f;
    }
}

TEST(LensModel, KeepsTheLastFactorWhereRadiiStopGrowing) {
    TestEnv env;
    Lens lens(env, kFolding);
    EXPECT_EQ(1.0f, QPanorama4DistortionCorrection_getf(lens, 0.0f));
    EXPECT_EQ(1.0f, QPanorama4DistortionCorrection_getinv(lens, 0.0f));
    // Both radii lie beyond 0.816, so they get the factor from the peak.
    EXPECT_NEAR(2.0 / 3.0, QPanorama4DistortionCorrection_getf(lens, 5.0f), 1e-3);
    EXPECT_NEAR(2.0 / 3.0, QPanorama4DistortionCorrection_getf(lens, 1.0f), 1e-3);
    // The radius 0.6 has the factor 0.82 and lands at 0.492. The way back from there must multiply
    // by 0.6 / 0.492, about 1.22.
    EXPECT_NEAR(0.6 / (0.6 * 0.82), QPanorama4DistortionCorrection_getinv(lens, 0.6f * 0.82f), 1e-3);
    // No radius is mapped as far out as 0.8, since the peak reaches only 0.544. The inverse keeps
    // its last factor, near 1 / (2 / 3).
    EXPECT_NEAR(1.5, QPanorama4DistortionCorrection_getinv(lens, 0.8f), 0.05);
    EXPECT_EQ(QPanorama4DistortionCorrection_getinv(lens, 0.8f),
              QPanorama4DistortionCorrection_getinv(lens, 9.0f));
}

TEST(LensModel, SurvivesCoefficientsThatTurnThePictureOver) {
    TestEnv env;
    // The factor 1 - 1000 r * r is negative from a radius of about 0.032 on, so nearly the whole
    // picture would be turned over. Processing still has to succeed, and a negative radius gets
    // the factor 1.
    constexpr float kAbsurd[] = {-1000.0f, 0.0f, 0.0f, 0.0f};
    Lens lens(env, kAbsurd);
    ScopedImage src(env), dst(env);
    ASSERT_EQ(kOk, src.init(kUint8, 70, 50));
    ASSERT_EQ(kOk, dst.init(kUint8, 70, 50));
    EXPECT_EQ(kOk, QPanorama4DistortionCorrection_process(lens, dst, src));
    EXPECT_EQ(1.0f, QPanorama4DistortionCorrection_getinv(lens, -1e6f));
}

TEST(LensModel, StaysOffWithoutMemory) {
    TestEnv env(1024);
    QPanorama4DistortionCorrection lens;
    construct_QPanorama4DistortionCorrection(&lens, env.heap());
    EXPECT_EQ(kOutOfMemory, QPanorama4DistortionCorrection_setParam4(&lens, kBarrel));
    // A table size of 0 shows that the failed call left no table in use.
    EXPECT_EQ(0, lens.tableSize);
}

// Luma holds the column, so that a pixel tells where it came from.
void fillColumns(Image* image) {
    for (int32_t y = 0; y < image->height; ++y) {
        // Column 0 becomes 1, and the widest image here, with 200 columns, ends at 200, so no
        // value wraps.
        for (int32_t x = 0; x < image->width; ++x) rowOf(image, y)[x] = static_cast<uint8_t>(x + 1);
    }
    // Images without a second plane skip this. Otherwise that plane has half as many rows, each as
    // many bytes long as a luma row.
    for (int32_t y = 0; image->plane1 && y < image->height / 2; ++y) {
        for (int32_t x = 0; x < image->width; ++x) rowOf(image, y, 1)[x] = static_cast<uint8_t>(x * 3 + y);
    }
}

TEST(LensModel, WithoutDistortionTheImageStays) {
    TestEnv env;
    Lens lens(env, kNone);
    for (const ImageFormat format : {kUint8, kYvu420Semiplanar}) {
        ScopedImage src(env), dst(env);
        ASSERT_EQ(kOk, src.init(format, 70, 50));
        ASSERT_EQ(kOk, dst.init(format, 70, 50));
        fillColumns(src);
        ASSERT_EQ(kOk, QPanorama4DistortionCorrection_process(lens, dst, src));
        // Compares bytes without tolerance: a factor of 1 must not blur or shift anything.
        for (int32_t y = 0; y < 50; ++y)
            ASSERT_EQ(0, memcmp(rowOf(src, y), rowOf(dst, y), 70)) << "row " << y;
        for (int32_t y = 0; src->plane1 && y < 25; ++y) {
            ASSERT_EQ(0, memcmp(rowOf(src, y, 1), rowOf(dst, y, 1), 70)) << "chroma row " << y;
        }
    }
}

TEST(LensModel, CorrectsAnImageInPlaceToo) {
    TestEnv env;
    Lens lens(env, kBarrel);
    constexpr int32_t kWidth = 200, kHeight = 151;
    ScopedImage src(env), dst(env);
    ASSERT_EQ(kOk, src.init(kUint8, kWidth, kHeight));
    ASSERT_EQ(kOk, dst.init(kUint8, kWidth, kHeight));
    fillColumns(src);
    ASSERT_EQ(kOk, QPanorama4DistortionCorrection_process(lens, dst, src));
    // Along the middle row, the frame's radius r appears at r f(r), zoomed to fill the picture.
    const double half = std::hypot(100, 75);
    // The zoom is the factor at the middle of the upper and lower edges, at radius 75 / 125 = 0.6.
    const double zoom = QPanorama4DistortionCorrection_get(lens, static_cast<float>(75 / half));
    for (int32_t x = 2; x < kWidth - 2; x += 7) {
        // The pixel holds its source column plus 1. Taking off the 1 and the centre gives the
        // signed radius in the source.
        const double r = (rowOf(dst, 75)[x] - 1 - 100) / half;
        const double corrected =
            r * QPanorama4DistortionCorrection_get(lens, static_cast<float>(std::fabs(r)));
        EXPECT_NEAR((x - 100) * zoom, corrected * half, 1.5) << "column " << x;
    }
    // A second Image over the pixels of src: the two pointers differ although the memory is the
    // same, so comparing pointers to the images would not reveal it. After the call src holds the
    // result, which must equal the one written to dst before.
    Image samePixels = {};
    ASSERT_EQ(kOk, Image_initSubImage(&samePixels, src, 0, 0, kWidth, kHeight));
    ASSERT_EQ(kOk, QPanorama4DistortionCorrection_process(lens, &samePixels, src));
    for (int32_t y = 0; y < kHeight; ++y)
        ASSERT_EQ(0, memcmp(rowOf(src, y), rowOf(dst, y), kWidth)) << "row " << y;
}

}  // namespace
}  // namespace KAV_ENGINE
