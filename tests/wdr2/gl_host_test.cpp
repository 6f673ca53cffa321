// The two passes, on the GPU.
#include "wdr2/gl_host.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "gles/gles.h"
#include "support/test_env.h"
#include "support/test_gpu.h"
#include "support/test_image.h"
#include "wdr2/histogram.h"
#include "wdr2/shaders.h"

namespace KAV_ENGINE {
namespace {

// Gives each test a current GL context, a host and a gamma table. draw() runs both passes over a
// picture; tests that expect a step to fail call prepare() and the host directly.
class Wdr2Passes : public testing::Test {
  protected:
    void SetUp() override {
        // The context has to be current before the host is constructed and used, since GL calls
        // act on the current context; TearDown goes the opposite way.
        construct_Gles(&gles, env.heap());
        ASSERT_EQ(kOk, Gles_initPbuffer(&gles, 1, 1, Gles_no_context)) << "there is no EGL";
        ASSERT_EQ(kOk, Gles_makeCurrent(&gles));
        ASSERT_EQ(kOk, construct_Wdr2OpenGLHost(&host, env.heap()));
        Wdr2Histogram_createGammaCoeffTable(gamma, 2.2f);
    }
    void TearDown() override {
        destruct_Wdr2OpenGLHost(&host, env.heap());
        Gles_restoreCurrent(&gles);
        destruct_Gles(&gles);
    }

    // Returns the status of preProcess instead of checking it, because one test expects it to
    // fail. Input and output have the same size here.
    Status prepare(const Image* picture, const Image* guided) {
        const Wdr2Size size = {picture->width, picture->height};
        EXPECT_EQ(kOk, Wdr2OpenGLHost_initializeCoeffTable(&host, gamma));
        Wdr2OpenGLHost_setImageSize(&host, size, size, guided->width, guided->height);
        return Wdr2OpenGLHost_preProcess(&host);
    }

    // Compiles the shaders for the given options, draws once and returns what was read back. The
    // options must be in parameters before Wdr2Shader_initialize runs.
    TestImage draw(TestImage& in, TestImage& guided, Wdr2ShaderArgs args, int32_t stretches) {
        Wdr2Parameters parameters = {};
        parameters.init.expandHistogram = stretches;
        parameters.init.format = in->format;
        Wdr2Shader shader = {&parameters, &host, env.heap()};
        EXPECT_EQ(kOk, Wdr2Shader_initialize(&shader));
        EXPECT_EQ(kOk, prepare(in, guided));

        // Two more rows behind each plane show a read-back that goes too far.
        TestImage room(in->format, in->width, in->height + 2, 0), out = in;
        Wdr2OpenGLHost_setImageData(&host, in, room.set(0xA5).set(0xA5, 1), guided);
        Wdr2OpenGLHost_setShaderArg(&host, args.minIndex, args.ratio, args.valueLimit);
        EXPECT_EQ(kOk, Wdr2OpenGLHost_rendering(&host));
        for (const int32_t plane : {0, 1}) {
            // The first row behind each plane must still hold the fill value. With height 34 that
            // is row 34 of the luma and row 17 of the chroma.
            EXPECT_EQ(std::vector(in->width, 0xA5), room.row(in->height >> plane, plane));
            out.set(room.plane(plane), plane);
        }

        EXPECT_EQ(kOk, Wdr2OpenGLHost_postProcess(&host));
        EXPECT_EQ(kOk, Wdr2OpenGLHost_finalizeCoeffTable(&host));
        EXPECT_EQ(kOk, Wdr2Shader_finalize(&shader));
        return out;
    }

    TestEnv env;
    Gles gles;
    Wdr2OpenGLHost* host = nullptr;
    TestImage gamma{kUint8, 32, 32, 0};
};

// A channel between the centres of an image's pixels, from 0 to 1.
double between(TestImage& image, double x, double y, int32_t channels = 1, int32_t channel = 0) {
    // Coordinates outside the image take the nearest border pixel: at x = -0.375 both columns
    // clamp to 0, so the blend gives pixel 0 itself.
    const auto at = [&](double i, double j) {
        const auto column = std::clamp(static_cast<int32_t>(i), 0, image->width - 1);
        return image.at(column * channels + channel,
                        std::clamp(static_cast<int32_t>(j), 0, image->height - 1)) /
               255.0;
    };
    const double i = std::floor(x), j = std::floor(y);
    return std::lerp(std::lerp(at(i, j), at(i + 1, j), x - i),
                     std::lerp(at(i, j + 1), at(i + 1, j + 1), x - i), y - j);
}

// What the shaders are to compute.
struct Model {
    TestImage &in, &guided, &gamma;
    Wdr2ShaderArgs args;

    double luma(int32_t x, int32_t y) const {
        const double before = in.at(x, y) / 255.0;
        // Maps pixel centre to pixel centre. From 64 columns to 16, x = 0 lands at 0.5 / 4 - 0.5 =
        // -0.375 and x = 2 at 0.125.
        const double gx = (x + 0.5) * guided->width / in->width - 0.5;
        const double gy = (y + 0.5) * guided->height / in->height - 0.5;
        const double mean =
            std::min(between(guided, gx, gy, 2, 0) * before + between(guided, gx, gy, 2, 1), 1.0);
        // The table has 32 entries a side, hence the 31. With minIndex 0.1 and ratio 1.5, a table
        // value of 0.5 becomes 0.6.
        const double after =
            std::clamp((between(gamma, before * 31, mean * 31) - args.minIndex) * args.ratio, 0.0, 1.0);
        // Caps the brightening at a multiple of the input: with a limit of 4, an input of 0.1
        // gives at most 0.4. A limit of 0 turns the cap off.
        return args.valueLimit > 0 ? std::min(after, before * args.valueLimit) : after;
    }

    // Of a byte of the chroma plane.
    double chroma(int32_t byte, int32_t row) const {
        // left is the first byte of the pair and also the left of the two luma columns the pair
        // covers. For byte 5 it is 4; in kYvu420Semiplanar U is then at 5 and V at 4.
        const int32_t left = byte & ~1, uPlace = in->format == kYvu420Semiplanar;
        const double u = (in.at(left + uPlace, row, 1) - 128) / 255.0,
                     v = (in.at(left + 1 - uPlace, row, 1) - 128) / 255.0;
        // How far the highest of red, blue and green lies above the luma. The 1e-9 keeps the
        // division in gain from dividing by zero when the pixel is grey.
        const double aboveLuma = std::max({1.402 * v, 1.772 * u, -0.344 * u - 0.714 * v, 1e-9});
        const auto gain = [&](int32_t x, int32_t y) {
            // Chroma grows with the luma, but only until the highest colour channel reaches 1.
            // With after = 0.8 and aboveLuma = 0.1 the cap is 2. The cap itself is never below 1,
            // and adding 1 to both lumas avoids dividing by zero on black.
            const double after = luma(x, y), wanted = (after * 255 + 1) / (in.at(x, y) + 1);
            return std::min(wanted, std::max((1 - after) / aboveLuma, 1.0));
        };
        const auto ofLumaRow = [&](int32_t y) {
            const double mean = (gain(left, y) + gain(left + 1, y)) / 2;
            return std::clamp(128 + mean * (in.at(byte, row, 1) - 128), 0.0, 255.0);
        };
        // Each row is clamped before the two are averaged, and the order matters: a chroma of 88
        // with gains 4 and 1 gives (0 + 88) / 2 = 44, while averaging the gains first would give
        // 28.
        return (ofLumaRow(2 * row) + ofLumaRow(2 * row + 1)) / 2;
    }
};

TEST_F(Wdr2Passes, DrawWhatTheFormulasSay) {
    const struct {
        ImageFormat format;
        int32_t width, height;
        Wdr2ShaderArgs args;
        int32_t stretches = 1;
    } cases[] = {
        {kYuv420Semiplanar, 64, 34, {0.1f, 1.5f, 4}}, {kYvu420Semiplanar, 64, 16, {0.1f, 1.5f, 0}},
        {kYuv420Semiplanar, 50, 16, {0, 1, 1.5f}},    {kYvu420Semiplanar, 18, 22, {0.2f, 2, 4}},
        {kYuv420Semiplanar, 8, 2, {0.5f, 9, 0}, 0},   {kYuv420Semiplanar, 8190, 2, {0, 1, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.width) + "x" + std::to_string(c.height));
        // Noise in everything, so that a neighbour's value is never good enough.
        TestImage in(c.format, c.width, c.height, 0),
            guided(kUint88, (c.width + 3) / 4, (c.height + 3) / 4, 0);
        // Squeezes the chroma noise into 88 to 167, around the neutral 128.
        in.noise(c.width).fill([&](int32_t x, int32_t y) { return 88 + in.at(x, y, 1) * 80 / 256; }, 1);
        guided.noise(7, 160);
        TestImage out = draw(in, guided, c.args, c.stretches);

        // Without the stretch the shaders are to ignore the arguments, so the model gets neutral
        // ones: nothing subtracted, a factor of 1 and no limit.
        const Model model = {in, guided, gamma, c.stretches ? c.args : Wdr2ShaderArgs{0, 1, 0}};
        for (int32_t y = 0; y < c.height; ++y) {
            for (int32_t x = 0; x < c.width; ++x) {
                ASSERT_NEAR(255 * model.luma(x, y), out.at(x, y), 0.75) << x << "," << y;
                ASSERT_NEAR(model.chroma(x, y / 2), out.at(x, y / 2, 1), 1.25) << "chroma " << x << "," << y;
            }
        }
    }
}

TEST_F(Wdr2Passes, NeedTheAttributesButNoUniformAndNoPendingError) {
    const char* const names[] = {"", "", ""};
    const char* const fragment = "varying lowp vec2 place; void main() { gl_FragColor = place.xyxy; }";
    const auto build = [&](const std::string& place) {
        const std::string vertex =
            "attribute vec2 attrPosition, attrTexCoord; varying vec2 place;"
            "void main() { gl_Position = attrPosition.xyxy; place = " +
            place + "; }";
        const char* const texts[] = {vertex.c_str(), fragment, fragment};
        return Wdr2OpenGLHost_initializeShader(&host, names, texts);
    };
    TestImage picture(kYuv420Semiplanar, 8, 2, 0), guided(kUint88, 2, 2, 0);

    // The undeclared name keeps the vertex shader from compiling. Finalizing must still succeed
    // after such a failure.
    EXPECT_EQ(kFailure, build("unknown"));
    EXPECT_EQ(kOk, Wdr2OpenGLHost_finalizeShader(&host));
    // This one builds, but attrTexCoord is never read and so is not an active attribute;
    // preProcess then fails to find it.
    ASSERT_EQ(kOk, build("attrPosition"));
    EXPECT_EQ(kFailure, prepare(picture, guided));
    EXPECT_EQ(kOk, Wdr2OpenGLHost_postProcess(&host));
    ASSERT_EQ(kOk, build("attrTexCoord"));
    ASSERT_EQ(kOk, prepare(picture, guided));

    Wdr2OpenGLHost_setImageData(&host, picture, picture, guided);
    // An invalid capability leaves a GL error pending. The first write reports it as a failure and
    // uses it up, so the second succeeds.
    glEnable(0);
    EXPECT_EQ(kFailure, Wdr2OpenGLHost_rendering_Write(&host));
    EXPECT_EQ(kOk, Wdr2OpenGLHost_rendering_Write(&host));
}

TEST_F(Wdr2Passes, NumberTheirAttributesAlikeWhateverTheLinkerWouldChoose) {
    const Wdr2Parameters parameters = {};
    Wdr2Shader shader = {&parameters, &host, env.heap()};
    ASSERT_EQ(kOk, Wdr2Shader_initialize(&shader));
    const GLuint luma = host->passes[kPassY].program, chroma = host->passes[kPassUv].program;
    // A binding takes effect only at the next link. The locations 3 and 2 would show up after
    // Gles_linkProgram if it did not set its own.
    glBindAttribLocation(chroma, 3, "attrPosition");
    glBindAttribLocation(chroma, 2, "attrTexCoord");
    ASSERT_EQ(kOk, Gles_linkProgram(env.heap(), chroma));
    for (const char* name : {"attrPosition", "attrTexCoord"}) {
        EXPECT_EQ(glGetAttribLocation(luma, name), glGetAttribLocation(chroma, name)) << name;
    }
}

// Values are written over the token in place, so the text keeps its length: a short value is
// padded with spaces, and 12345 is cut to the three characters of <X>. A second occurrence of a
// token stays as it is.
TEST(Wdr2Shader, OptionsTakeThePlaceOfTheirFirstTokens) {
    const int32_t expand = -12, format = kYvu420Semiplanar;
    char text[] = "a=<FORMAT_YUV_YVU>;b=<EXPAND_HISTOGRAM>;c=<FORMAT_YUV_YVU>;<X>";
    Wdr2Shader_applyOptions(text, &expand, &format);
    Wdr2Shader_replaceToken(text, "<X>", 12345);
    EXPECT_STREQ("a=1               ;b=-12               ;c=<FORMAT_YUV_YVU>;123", text);
}

}  // namespace
}  // namespace KAV_ENGINE
