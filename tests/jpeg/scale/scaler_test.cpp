// The expander, the reducer, and the drawer on top of them.
#include <algorithm>

#include "jpeg/decoder/drawer.h"
#include "jpeg/decoding.h"
#include "jpeg/scale/reducer.h"

namespace KAV_ENGINE {
namespace {

// A source and a result image, with one call for each scaler. make() has to come before expand()
// or reduce(), which take the format and the valid size from the source. Scales are in units of
// 1/32768, so 32768 copies and 65536 doubles. The heap is declared first, so it outlives the
// images built on it.
struct Scaling {
    TestEnv heap;
    ScopedImage source{static_cast<Env*>(heap)}, result{static_cast<Env*>(heap)};

    void make(ImageFormat format, int32_t width, int32_t height, int32_t newWidth, int32_t newHeight,
              ImageFormat newFormat = kNoFormat) {
        ASSERT_EQ(source.init(format, width, height), kOk);
        ASSERT_EQ(result.init(newFormat ? newFormat : format, newWidth, newHeight), kOk);
        // Chroma planes too; spare columns and rows count.
        const int32_t bytes = Image_getSize(width, height, format, kTotalBytes);
        for (int32_t i = 0; i < bytes; ++i) source->plane0[i] = static_cast<uint8_t>(37 * i + i / 7);
        // Marks the bytes that a scaler leaves unwritten.
        std::fill_n(result->plane0, Image_getSize(newWidth, newHeight, result->format, kTotalBytes), 0xEE);
    }

    // Algorithm 0 repeats the pixel at the rounded down position, and 1 mixes neighbours. An error
    // of init, such as that for an unsupported format, is returned before anything is drawn.
    Status expand(int32_t algorithm, int32_t rotation, int32_t scale) {
        ImageSizeExpander expander;
        construct_ImageSizeExpander(&expander, heap);
        expander.ditherLevel = ditherLevel;
        expander.ditherState = &ditherState;
        const Status status = ImageSizeExpander_init(&expander, source->format, algorithm, 0);
        if (failed(status)) return status;
        expander.validWidth = source->width;
        expander.validHeight = source->height;
        expander.rotation = rotation;
        // Reaches far beyond the images made here, so it cuts nothing off.
        const int32_t rect[4] = {0, 0, 10000, 10000};
        return ImageSizeExpander_expand(&expander, result, source, rect, scale, 0, 0);
    }

    // After a failed init the reduction is skipped, but the reducer is still destructed and the
    // caller gets the error of init.
    Status reduce(int32_t rotation, int32_t scale) {
        ImageSizeReducer reducer;
        construct_ImageSizeReducer(&reducer, heap);
        reducer.ditherLevel = ditherLevel;
        reducer.ditherState = &ditherState;
        Status status = ImageSizeReducer_init(&reducer, source->format, 100, 0);
        reducer.validWidth = source->width;
        reducer.validHeight = source->height;
        reducer.rotation = rotation;
        const int32_t rect[4] = {0, 0, 10000, 10000};
        if (!failed(status)) {
            status = ImageSizeReducer_reduce2(&reducer, result, source, rect, scale, scale, 0, 0, 0);
        }
        destruct_ImageSizeReducer(&reducer);
        return status;
    }

    int32_t ditherLevel = 0;
    // The scalers advance it through a pointer, so a test can tell afterwards how many random
    // numbers were drawn.
    uint32_t ditherState = 0xDEADBEEF;
};

constexpr ImageFormat kPacked[] = {kUint8, kRgb565, kRgb888, kBgr888, kRgba8888, kArgb8888, kYuv444Vuy};
constexpr ImageFormat kShared[] = {kYuv422Yuyv,   kYuv422Uvyy,       kYuv422Planar,    kYuv422Semiplanar,
                                   kYuv420Planar, kYuv420Semiplanar, kYvu420Semiplanar};

// The bytes of one pixel and of the chroma beside it.
Bytes pixelOf(const Image* image, int32_t x, int32_t y) {
    const ImageFormat format = image->format;
    if (format >= kYuv422Yuyv && format <= kYuv422Uvyy) {
        const uint8_t* group = rowOf(image, y) + x / 2 * 4;
        return {group[channel(format, 'Y', x % 2)], group[channel(format, 'U')], group[channel(format, 'V')]};
    }
    const ImageFormatLayout& layout = formatLayout(format);
    Bytes bytes;
    for (int32_t p = 0; p < planeCount(layout); ++p) {
        const PlaneLayout& plane = layout.planes[p];
        const uint8_t* pixel = rowOf(image, y >> plane.yShift, p) + (x >> plane.xShift) * plane.bytes;
        bytes.insert(bytes.end(), pixel, pixel + plane.bytes);
    }
    return bytes;
}

// Where rotation puts a pixel of the picture.
void turned(const Image* image, int32_t rotation, int32_t* x, int32_t* y) {
    const int32_t left = *x, top = *y;
    if (rotation == 1) *x = top, *y = image->height - 1 - left;
    if (rotation == 2) *x = image->width - 1 - left, *y = image->height - 1 - top;
    if (rotation == 3) *x = image->width - 1 - top, *y = left;
}

// At scale 1 every member of both families copies, whatever the rotation. Turning exchanges the chroma of
// pixels that share it, so those formats are compared by luma there.
TEST(ImageScaling, CopiesAndTurns) {
    constexpr int32_t kWidth = 12, kHeight = 8;
    // Methods 0 and 1 are the algorithms of the expander, and 2 is the reducer.
    const auto check = [](ImageFormat format, int32_t rotation, int32_t method) {
        SCOPED_TRACE(testing::Message() << Image_getImageFormatStr(format) << " turned by " << rotation
                                        << ", method " << method);
        Scaling scaling;
        const bool quarter = rotation % 2 != 0;
        scaling.make(format, kWidth, kHeight, quarter ? kHeight : kWidth, quarter ? kWidth : kHeight);
        ASSERT_EQ(method < 2 ? scaling.expand(method, rotation, 32768) : scaling.reduce(rotation, 32768),
                  kOk);
        // Relies on the order of the enum, in which the formats of kShared have to lie between
        // these two.
        const bool shared = format >= kYuv422Yuyv && format <= kYvu420Semiplanar;
        for (int32_t y = 0; y < kHeight; ++y) {
            for (int32_t x = 0; x < kWidth; ++x) {
                int32_t newX = x, newY = y;
                turned(scaling.result, rotation, &newX, &newY);
                Bytes expected = pixelOf(scaling.source, x, y);
                Bytes actual = pixelOf(scaling.result, newX, newY);
                if (shared && rotation != 0) expected.resize(1), actual.resize(1);
                ASSERT_EQ(actual, expected) << x << "," << y;
            }
        }
    };
    for (int32_t rotation = 0; rotation < 4; ++rotation) {
        for (int32_t method = 0; method < 3; ++method) {
            for (const ImageFormat format : kPacked) check(format, rotation, method);
            for (const ImageFormat format : kShared) check(format, rotation, method);
        }
    }
}

// Shared chroma follows its pixels: a picture whose quarters have colours of their own keeps them when it is
// turned.
TEST(ImageScaling, TurnsSharedChroma) {
    for (const ImageFormat format : kShared) {
        for (int32_t rotation = 0; rotation < 4; ++rotation) {
            for (int32_t method = 0; method < 3; ++method) {
                SCOPED_TRACE(testing::Message() << Image_getImageFormatStr(format) << " turned by "
                                                << rotation << ", method " << method);
                Scaling scaling;
                scaling.make(format, 16, 16, 16, 16);
                const auto fill = [&](int32_t plane, int32_t bytes, int32_t columns, int32_t rows) {
                    for (int32_t i = 0; i < columns * rows; ++i) {
                        // Numbers the quarters 0 to 3 for a plane of any size. With 16 columns and
                        // rows, i = 200 is column 8 of row 12: 16 / 16 + 24 / 16 * 2 = 3, which is
                        // filled with 50 * 3 + 10 = 160.
                        const int32_t quarter = i % columns * 2 / columns + i / columns * 2 / rows * 2;
                        uint8_t* out = rowOf(scaling.source, i / columns, plane) + i % columns * bytes;
                        std::fill_n(out, bytes, static_cast<uint8_t>(50 * quarter + 10));
                    }
                };
                const ImageFormatLayout& layout = formatLayout(format);
                for (int32_t p = 0; p < planeCount(layout); ++p) {
                    const PlaneLayout& plane = layout.planes[p];
                    fill(p, plane.bytes, 16 >> plane.xShift, 16 >> plane.yShift);
                }
                ASSERT_EQ(
                    method < 2 ? scaling.expand(method, rotation, 32768) : scaling.reduce(rotation, 32768),
                    kOk);
                for (const int32_t quarter : {0, 1, 2, 3}) {
                    // Well away from the borders between quarters, so that neither shared chroma
                    // nor interpolation brings in another colour.
                    int32_t x = quarter % 2 * 8 + 4, y = quarter / 2 * 8 + 4;
                    const Bytes expected = pixelOf(scaling.source, x, y);
                    turned(scaling.result, rotation, &x, &y);
                    ASSERT_EQ(pixelOf(scaling.result, x, y), expected) << quarter;
                }
            }
        }
    }
}

TEST(ImageSizeExpander, Doubles) {
    Scaling scaling;
    scaling.make(kUint8, 2, 2, 4, 4);
    const uint8_t pixels[4] = {10, 20, 30, 50};
    std::copy_n(pixels, 4, scaling.source->plane0);
    ASSERT_EQ(scaling.expand(0, 0, 65536), kOk);
    EXPECT_EQ(pixelsOf(scaling.result),
              (Bytes{10, 10, 20, 20, 10, 10, 20, 20, 30, 30, 50, 50, 30, 30, 50, 50}));
    // Result column x reads the source at x / 2. Column 1 is at 0.5, which gave 10 above and gives
    // (10 + 20) / 2 = 15 here; column 3 is at 1.5, past the last pixel, and repeats 20. Halfway in
    // both directions the value is 27.5, rounded to 28.
    ASSERT_EQ(scaling.expand(1, 0, 65536), kOk);
    EXPECT_EQ(pixelsOf(scaling.result),
              (Bytes{10, 15, 20, 20, 20, 28, 35, 35, 30, 40, 50, 50, 30, 40, 50, 50}));
}

// At 1.5 the second chroma row comes from drawing row 2 or, where the lower row wins, from row 3.
TEST(ImageSizeExpander, TakesSharedChromaFromOneRow) {
    for (const ImageFormat format : {kYuv420Semiplanar, kYuv420Planar}) {
        Scaling scaling;
        scaling.make(format, 4, 4, 6, 6);
        ASSERT_EQ(scaling.expand(0, 0, 49152), kOk);
        // Result row 2 lies at 2 / 1.5 = 1.33, in source row 1 and so chroma row 0; result row 3
        // lies at 2, in chroma row 1. The comparison serves as the row number: 1 for the planar
        // format, 0 for the other.
        EXPECT_EQ(*rowOf(scaling.result, 1, 1), *rowOf(scaling.source, format == kYuv420Planar, 1));
    }
}

// An odd image has a spare column and row, which are filled as well; nothing is written behind them.
TEST(ImageScaling, FillsWholeChromaBlocks) {
    for (const ImageFormat format : {kYuv420Semiplanar, kYuv420Planar}) {
        for (int32_t method = 0; method < 3; ++method) {
            for (int32_t rotation = 0; rotation < 4; ++rotation) {
                Scaling scaling;
                scaling.make(format, 5, 5, 5, 5);
                ASSERT_EQ(
                    method < 2 ? scaling.expand(method, rotation, 32768) : scaling.reduce(rotation, 32768),
                    kOk);
                // The chroma of a 5x5 image has 3x3 samples and so covers 6x6 pixels. A copied
                // source byte of 0xEE would be counted as well, so the pattern of make() must not
                // bring one in.
                const Bytes pixels = pixelsOf(scaling.result);
                EXPECT_EQ(std::count(pixels.begin(), pixels.end(), 0xEE), 0)
                    << method << " turned by " << rotation;
            }
        }
    }
}

TEST(ImageSizeReducer, AveragesAreas) {
    Scaling scaling;
    scaling.make(kUint8, 3, 2, 2, 1);
    const uint8_t pixels[6] = {0, 90, 240, 0, 90, 240};
    std::copy_n(pixels, 6, scaling.source->plane0);
    // At 2/3 each result covers one pixel and half of the middle one.
    ASSERT_EQ(scaling.reduce(0, 21845), kOk);
    // The values are (0 + 45) / 1.5 = 30 and (45 + 240) / 1.5 = 190. As 21845 is slightly less
    // than two thirds of 32768, they may be off by a little.
    EXPECT_NEAR(scaling.result->plane0[0], 30, 1);
    EXPECT_NEAR(scaling.result->plane0[1], 190, 1);

    scaling.make(kUint8, 2, 2, 1, 1);
    const uint8_t square[4] = {1, 2, 2, 2};
    std::copy_n(square, 4, scaling.source->plane0);
    ASSERT_EQ(scaling.reduce(0, 16384), kOk);
    EXPECT_EQ(scaling.result->plane0[0], 1);  // rounded down
}

// The noise lifts a grey between two steps to the upper one as often as it is near it.
TEST(ImageScaling, DithersToRgb565) {
    for (int32_t method = 0; method < 3; ++method) {
        Scaling scaling;
        scaling.ditherLevel = 255;
        scaling.make(kRgb888, 64, 32, 64, 32, kRgb565);
        std::fill_n(scaling.source->plane0, 64 * 32 * 3, 102);  // 12.75 steps of red, 25.5 of green
        ASSERT_EQ(method < 2 ? scaling.expand(method, 0, 32768) : scaling.reduce(0, 32768), kOk);
        double red = 0, green = 0;
        for (int32_t i = 0; i < 64 * 32; ++i) {
            const int32_t pixel = scaling.result->plane0[2 * i] | scaling.result->plane0[2 * i + 1] << 8;
            red += (pixel >> 11) / (64.0 * 32);
            green += (pixel >> 5 & 63) / (64.0 * 32);
        }
        // Without noise all pixels would get the same step and the means would be whole numbers.
        // Over 2048 pixels the noise has to average out to the fraction that the format cannot
        // hold.
        EXPECT_NEAR(red, 12.75, 0.15) << method;
        EXPECT_NEAR(green, 25.5, 0.3) << method;
        // One step of the generator for each pixel, not for each channel, whichever the method. A
        // draw more or less would leave another state.
        uint32_t state = 0xDEADBEEF;
        for (int32_t i = 0; i < 64 * 32; ++i) state = state * 69069 + 1;
        EXPECT_EQ(scaling.ditherState, state) << method;
    }
}

TEST(ImageScaling, RefusesWhatItCannotDo) {
    Scaling scaling;
    scaling.make(kInt32, 4, 4, 4, 4);
    EXPECT_EQ(scaling.expand(0, 0, 32768), kUnsupported);
    EXPECT_EQ(scaling.reduce(0, 32768), kUnsupported);
    // The result may have another format than the source, as in the dithering test, but not for
    // this pair.
    scaling.make(kRgba8888, 4, 4, 4, 4, kBgra8888);
    EXPECT_EQ(scaling.expand(0, 0, 32768), kInvalidArgument);
    EXPECT_EQ(scaling.reduce(0, 32768), kInvalidArgument);
    scaling.make(kUint8, 4, 4, 4, 4);
    // Rotation counts quarter turns, from 0 to 3.
    EXPECT_EQ(scaling.expand(0, 4, 32768), kInvalidArgument);
    EXPECT_EQ(scaling.expand(0, 0, 0), kInvalidArgument);
    EXPECT_EQ(scaling.reduce(0, 32769), kInvalidArgument);  // it never enlarges
    EXPECT_EQ(scaling.reduce(0, 3), kInvalidArgument);
}

// One case for the drawer: the name of a test file without its extension, the format to draw in,
// the scale in units of 1/32768, the quarter turns and the strength of the dithering.
struct Drawing {
    const char* file;
    ImageFormat format;
    int32_t scale;
    int32_t rotation;
    int32_t ditherLevel;
};

// The test picture is a slope in each channel, so any pixel of the drawing is known.
TEST(JpegDrawer, DrawsAtAnyScaleAndRotation) {
    const Drawing drawings[] = {
        {"444", kRgb888, 32768, 0, 0},
        {"444", kRgb888, 49152, 1, 0},
        {"progressive_restart", kRgb888, 80000, 2, 0},
        {"444", kRgb888, 20000, 3, 0},
        {"420_restart", kRgb888, 100000, 0, 0},
        {"444", kRgb888, 13000, 0, 0},
        {"444", kRgb565, 50000, 0, 40},
    };
    for (const Drawing& drawing : drawings) {
        SCOPED_TRACE(testing::Message()
                     << drawing.file << " at " << drawing.scale << " turned by " << drawing.rotation);
        Decoding decoding(testData(drawing.file));
        ASSERT_EQ(decoding.open(), kOk);
        const double scale = drawing.scale / 32768.0;
        // Rounded down: at 49152, which is 1.5, the 45x37 picture becomes 67x55. A quarter turn
        // swaps the sides of the image and the size passed to begin, while rect and the comparison
        // keep to the unturned drawing.
        int32_t width = static_cast<int32_t>(kTestWidth * scale),
                height = static_cast<int32_t>(kTestHeight * scale);
        const int32_t rect[4] = {0, 0, width, height};
        const int32_t drawnWidth = width, drawnHeight = height;
        if (drawing.rotation % 2) std::swap(width, height);
        ScopedImage image(decoding.env);
        ASSERT_EQ(image.init(drawing.format, width, height), kOk);

        uint32_t ditherState = 1;
        JpegDrawer drawer;
        construct_JpegDrawer(&drawer, decoding.env);
        drawer.rotation = drawing.rotation;
        drawer.ditherLevel = drawing.ditherLevel;
        drawer.ditherState = &ditherState;
        ASSERT_EQ(JpegDrawer_init(&drawer, drawing.format, kTestWidth, 0), kOk);
        ASSERT_EQ(JpegDrawer_setExpAlgo(&drawer, 1), kOk);
        ASSERT_EQ(
            JpegDrawer_begin(&drawer, width, height, &decoding.dec, drawing.scale, drawing.scale, 0, 0, rect),
            kOk);
        // A run may draw just a strip, and progress reaches 32768 when the drawing is complete.
        // The limit on strips turns a drawer that stops advancing into a failure instead of an
        // endless loop.
        for (int32_t strips = 0; drawer.progress < 32768; ++strips) {
            ASSERT_EQ(JpegDrawer_run(&drawer, image), kOk);
            ASSERT_LT(strips, 10);
        }
        destruct_JpegDrawer(&drawer);

        int32_t largest = 0;
        for (int32_t y = 0; y < drawnHeight; ++y) {
            for (int32_t x = 0; x < drawnWidth; ++x) {
                int32_t newX = x, newY = y;
                turned(image, drawing.rotation, &newX, &newY);
                const Bytes pixel = pixelOf(image, newX, newY);
                for (int32_t c = 0; c < 3; ++c) {
                    const int32_t word = drawing.format == kRgb565 ? pixel[0] | pixel[1] << 8 : 0;
                    // Moves each field to the top of a byte with zeros below, so the lost bits
                    // alone can make a difference of 7, or 3 for green.
                    const int32_t fields[3] = {word >> 8 & 0xF8, word >> 3 & 0xFC, word << 3 & 0xF8};
                    const int32_t value = drawing.format == kRgb565 ? fields[c] : pixel[c];
                    // Goes back to the source pixel under the drawn one: at scale 1.5, x = 10 is
                    // at 6.67 and so in column 6.
                    const int32_t expected = testSample(std::min<int32_t>(x / scale, kTestWidth - 1),
                                                        std::min<int32_t>(y / scale, kTestHeight - 1), c);
                    largest = std::max(largest, std::abs(value - expected));
                }
            }
        }
        // Leaves room for the loss of JPEG, for interpolation and for the coarse steps and noise
        // of RGB565. A step to a neighbouring pixel changes a channel by at most 4, but a drawing
        // shifted by five columns is off by 20 in red.
        EXPECT_LE(largest, 17);
    }
}

TEST(JpegDrawer, HasNothingToDrawOutsideThePicture) {
    Decoding decoding(testData("444"));
    ASSERT_EQ(decoding.open(), kOk);
    ScopedImage image(decoding.env);
    ASSERT_EQ(image.init(kRgb888, 20, 20), kOk);
    JpegDrawer drawer;
    construct_JpegDrawer(&drawer, decoding.env);
    ASSERT_EQ(JpegDrawer_init(&drawer, kRgb888, kTestWidth, 0), kOk);
    const int32_t rect[4] = {0, 0, 20, 20};
    // The offset has the unit of the scales, so it is 100 pixels, and the picture is 45 wide. That
    // is no error: run reports the drawing as complete, so a loop that waits for progress ends.
    ASSERT_EQ(JpegDrawer_begin(&drawer, 20, 20, &decoding.dec, 32768, 32768, -100 * 32768, 0, rect), kOk);
    EXPECT_EQ(JpegDrawer_run(&drawer, image), kOk);
    EXPECT_EQ(drawer.progress, 32768);
    EXPECT_EQ(JpegDrawer_begin(&drawer, 20, 20, &decoding.dec, 0, 32768, 0, 0, rect), kInvalidArgument);
    EXPECT_EQ(JpegDrawer_init(&drawer, kInt32, kTestWidth, 0), kUnsupported);
    destruct_JpegDrawer(&drawer);
}

}  // namespace
}  // namespace KAV_ENGINE
