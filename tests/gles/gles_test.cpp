/*
 * Exercises the Gles context wrapper against an EGL platform from the test support, which can
 * refuse restores, hide entry points and record look-ups. Most tests borrow the context with
 * withContext, which makes it current, runs the work and puts back what the thread had before.
 * They then ask EGL itself what is current, on the same thread or another one. Further tests cover
 * repeated initialisation, building programs and calls through KAV_GL.
 */
#include "gles/gles.h"

#include <gtest/gtest.h>

#include <thread>
#include <utility>

#include "gles/utility.h"
#include "support/test_env.h"
#include "support/test_gpu.h"

namespace KAV_ENGINE {
namespace {

// Gives each test an initialised context with a surface of 8 by 8 pixels. TearDown expects the
// release to succeed even where a test has left gles without a context.
class GlesTest : public testing::Test {
  protected:
    void SetUp() override {
        construct_Gles(&gles, env.heap());
        ASSERT_EQ(kOk, Gles_initPbuffer(&gles, 8, 8, Gles_no_context)) << "there is no EGL";
    }
    void TearDown() override { EXPECT_EQ(kOk, destruct_Gles(&gles)); }

    // Adapts work without a result to withContext, which wants a status. The kOk expected here
    // also covers making the context current and restoring the former one.
    template <class Work>
    void inContext(const Work& work) {
        EXPECT_EQ(kOk, withContext(&gles, [&] {
                      work();
                      return kOk;
                  }));
    }

    TestEnv env;
    Gles gles;
};

TEST_F(GlesTest, AnyThreadBorrowsTheContextAndIsLeftWithoutOne) {
    const auto borrow = [&] {
        // kTimedOut is just a status that withContext would hardly produce by itself, so getting
        // it back shows that the result of the work is passed on.
        EXPECT_EQ(kTimedOut, withContext(&gles, [&] {
                      EXPECT_EQ(Gles_getContext(&gles), Gles_getCurrentContext());
                      return kTimedOut;
                  }));
        EXPECT_EQ(EGL_NO_CONTEXT, Gles_getCurrentContext());
    };
    borrow();
    // A context can be current on one thread at a time, so this would fail if the first borrow had
    // left it bound.
    std::thread(borrow).join();
    borrow();
}

TEST_F(GlesTest, AnApplicationKeepsItsContextAndSurfaces) {
    Gles drawing, reading;
    for (Gles* other : {&drawing, &reading}) {
        construct_Gles(other, env.heap());
        ASSERT_EQ(kOk, Gles_initPbuffer(other, 4, 4, Gles_no_context));
    }
    const GlesEglRecord own = *drawing.egl;
    // Bound through EGL directly, as an application would do it, with different surfaces for
    // drawing and reading, so that restoring one of them for both would be noticed.
    ASSERT_TRUE(eglMakeCurrent(own.display, own.surface, reading.egl->surface, own.context));

    inContext([&] { EXPECT_NE(own.context, Gles_getCurrentContext()); });
    EXPECT_EQ(kOk, Gles_recycle(&gles));
    EXPECT_EQ(own.context, eglGetCurrentContext());
    EXPECT_EQ(own.surface, eglGetCurrentSurface(EGL_DRAW));
    EXPECT_EQ(reading.egl->surface, eglGetCurrentSurface(EGL_READ));

    EXPECT_EQ(kOk, Gles_restoreCurrent(&drawing));
    EXPECT_EQ(kOk, Gles_makeCurrent(&drawing)) << "the display was taken from it";
    EXPECT_EQ(kOk, Gles_restoreCurrent(&drawing));
    for (Gles* other : {&drawing, &reading}) EXPECT_EQ(kOk, destruct_Gles(other));
}

TEST_F(GlesTest, ARestoreIsTriedThreeTimes) {
    const auto nothing = [] { return kOk; };
    platform.refusedRestores = 2;
    // The call reports a failure after two refusals, although in the end no context is left on the
    // thread.
    EXPECT_EQ(kFailure, withContext(&gles, nothing));
    EXPECT_EQ(EGL_NO_CONTEXT, Gles_getCurrentContext());

    platform.refusedRestores = 10;
    EXPECT_EQ(kFailure, withContext(&gles, nothing));
    // Four of the ten refusals are used up, which leaves 6. The exchange also resets the counter,
    // so that the restore on the next line gets through.
    EXPECT_EQ(6, platform.refusedRestores.exchange(0)) << "three tries, and one to let go";
    EXPECT_EQ(kOk, Gles_restoreCurrent(&gles));
}

TEST_F(GlesTest, TheContextIsLetGoWhenTheApplicationsSurfaceIsGone) {
    Gles application;
    construct_Gles(&application, env.heap());
    ASSERT_EQ(kOk, Gles_initPbuffer(&application, 4, 4, Gles_no_context));
    ASSERT_EQ(kOk, Gles_makeCurrent(&application));
    // EGL keeps a current surface alive until it is no longer current, so it vanishes when gles
    // takes over, and there is nothing to go back to. Clearing the field keeps destruct_Gles from
    // destroying the surface a second time.
    ASSERT_TRUE(eglDestroySurface(application.egl->display, std::exchange(application.egl->surface, {})));

    EXPECT_EQ(kFailure, withContext(&gles, [] { return kOk; }));
    EXPECT_EQ(EGL_NO_CONTEXT, Gles_getCurrentContext());
    // Another thread can take the context only if this one has really let go of it.
    std::thread([&] { inContext([] {}); }).join();
    EXPECT_EQ(kOk, destruct_Gles(&application));
}

TEST_F(GlesTest, ASecondOrFailedInitLeavesNothingOfTheFirst) {
    const uint32_t used = env.used();
    ASSERT_EQ(kOk, Gles_initPbuffer(&gles, 16, 16, Gles_no_context));
    EXPECT_EQ(used, env.used());

    // A copy, because the failing call below releases the record. The handles are needed
    // afterwards to ask whether the objects still exist.
    const GlesEglRecord before = *gles.egl;
    // The old context is gone even though the new size is refused: a failed call leaves gles empty
    // and does not fall back to the former state.
    EXPECT_EQ(kInvalidArgument, Gles_initPbuffer(&gles, 0, 16, Gles_no_context));
    EXPECT_FALSE(exists(before.context, before.surface));
    EXPECT_EQ(kFailure, Gles_initPbuffer(&gles, 16, 16, before.context)) << "there is nothing to share with";
    EXPECT_EQ(0u, env.used());
    EXPECT_EQ(EGL_NO_CONTEXT, Gles_getContext(&gles));
    for (const auto call : {Gles_saveCurrent, Gles_makeCurrent, Gles_restoreCurrent}) {
        EXPECT_EQ(kInvalidState, call(&gles));
        EXPECT_EQ(kInvalidArgument, call(nullptr));
    }
}

TEST_F(GlesTest, BuildsProgramsFromPiecesOfText) {
    const char* const version = "#version 300 es\nprecision highp float;\n";
    const char* const vertex[] = {version, "void main() { gl_Position = vec4(0.0); }", nullptr};
    const auto build = [&](const char* body) {
        // The pieces are joined in order and end with a null pointer. The version has to come
        // first, since GLSL accepts nothing but blanks and comments before it.
        const char* const fragment[] = {version, "out vec4 colour;\n", body, nullptr};
        return Gles_buildProgram(&gles, vertex, fragment);
    };
    inContext([&] {
        const char* const good = "void main() { colour = vec4(1.0); }";
        EXPECT_TRUE(glIsProgram(build(good)));
        EXPECT_EQ(0u, build("void main() { no shader }"));
        // Both shaders compile, but the fragment shader reads an input that the vertex shader
        // never writes, which only linking can find.
        EXPECT_EQ(0u, build("in vec4 unwritten; void main() { colour = unwritten; }")) << "cannot be linked";
        // Zero is no valid capability, so this leaves an error pending. The build then refuses
        // even good text, and the check after it finds the error already consumed.
        glEnable(0);
        EXPECT_EQ(0u, build(good)) << "an error was pending";
        EXPECT_EQ(kOk, Gles_checkErrors());
    });
}

TEST_F(GlesTest, AnEntryPointIsLookedUpOnceWhenItIsFirstCalled) {
    // Has to exist before the first call, so that look-ups made by earlier tests do not hide the
    // one expected here.
    const FreshEntryPoints fresh;
    inContext([] {
        const GLuint first = glCreateProgram(), second = glCreateProgram();
        EXPECT_TRUE(first != 0 && second != 0 && first != second);
    });
    EXPECT_EQ(std::vector<std::string>{"glCreateProgram"}, platform.lookUps);
}

TEST_F(GlesTest, AMissingEntryPointIsAnError) {
    inContext([] {
        {
            // Hides glFlush while the object lives. The missing function fails on the first call
            // and on the repeated one, while glFinish in between still works.
            const FreshEntryPoints without("glFlush");
            EXPECT_FALSE(KAV_GL(glFlush()));
            EXPECT_TRUE(KAV_GL(glFinish()));
            EXPECT_FALSE(KAV_GL(glFlush()));
        }
        const FreshEntryPoints without("glGetError");
        // glFinish itself is present, but without glGetError its outcome cannot be checked, and
        // that counts as a failure.
        EXPECT_FALSE(KAV_GL(glFinish()));
        EXPECT_EQ(kFailure, Gles_checkErrors());
    });
}

TEST(GlNames, OfFormatsAndErrors) {
    EXPECT_STREQ("GL_RG8", Wdr2OpenGLUtility_getFormatName(0x822B));
    EXPECT_EQ(nullptr, Wdr2OpenGLUtility_getFormatName(GL_RGBA16F));
    EXPECT_STREQ("GL_OUT_OF_MEMORY", Wdr2OpenGLUtility_getErrorCodeGL(0x505));
    EXPECT_STREQ("???", Wdr2OpenGLUtility_getErrorCodeGL(GL_INVALID_FRAMEBUFFER_OPERATION));
}

}  // namespace
}  // namespace KAV_ENGINE
