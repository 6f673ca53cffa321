/*
 * Follows an ImageProcGF from construction to destruction. It starts with a pel already set, so
 * the null after construction shows that the constructor clears it; destruction drops the pel but
 * keeps the heap pointer.
 */
#include "wdr2/image_proc_gf.h"

#include "support/test_env.h"
#include "support/test_pel.h"

namespace KAV_ENGINE {
namespace {

TEST(ImageProcGF, HoldsItsPelUntilItIsDestroyed) {
    TestEnv env;
    TestPel pel(env, 1);
    ImageProcGF gf = {nullptr, pel};
    ASSERT_EQ(kOk, construct_ImageProcGF(&gf, env.heap()));
    EXPECT_EQ(nullptr, gf.pel);
    ASSERT_EQ(kOk, ImageProcGF_setPel(&gf, pel));
    ASSERT_EQ(kOk, ImageProcGF_init(&gf));
    EXPECT_EQ(pel.get(), gf.pel);
    ASSERT_EQ(kOk, destruct_ImageProcGF(&gf));
    EXPECT_EQ(nullptr, gf.pel);
    EXPECT_EQ(env.heap(), gf.heap);
    // 32 bytes for each of the 307200 pixels.
    EXPECT_EQ(9830400, ImageProcGF_getBufferSize(640, 480));
}

}  // namespace
}  // namespace KAV_ENGINE
