#include "jpeg/decoder/decoder.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "jpeg/decoding.h"
#include "jpeg/yuv_planes.h"

namespace KAV_ENGINE {
namespace {

struct Difference {
    int32_t largest = 0;
    double mean = 0;
};

template <class Expected>
Difference compare(const Image* image, Expected expected) {
    Difference result;
    for (int32_t y = 0; y < image->height; ++y) {
        for (int32_t x = 0; x < image->width; ++x) {
            for (int32_t c = 0; c < 3; ++c) {
                const int32_t difference = std::abs(rowOf(image, y)[3 * x + c] - expected(x, y, c));
                result.largest = std::max(result.largest, difference);
                result.mean += difference;
            }
        }
    }
    result.mean /= 3.0 * image->width * image->height;
    return result;
}

constexpr const char* kFiles[] = {"444",          "422",
                                  "440",          "420_restart",
                                  "uneven",       "411_optimized",
                                  "progressive",  "progressive_restart",
                                  "two_scans",    "separate_scans",
                                  "luma_dc_first"};

TEST(JpegDecoder, DecodesWhatOthersEncode) {
    for (const char* name : kFiles) {
        Decoding decoding(testData(name));
        ScopedImage image(decoding.env);
        ASSERT_EQ(decoding.decode(image, kRgb888), kOk) << name;
        ASSERT_EQ(image->width, kTestWidth);
        ASSERT_EQ(image->height, kTestHeight);
        const Difference difference = compare(image, testSample);
        EXPECT_LE(difference.largest, 12) << name;
        EXPECT_LE(difference.mean, 3.0) << name;
        for (int32_t s = 0; s < decoding.dec.scanCount; ++s)
            EXPECT_EQ(decoding.dec.scans[s].failsToRead, 0) << name;
    }
}

// One component: grey, although its sampling factors say nothing of the kind.
TEST(JpegDecoder, GreyPicturesHaveNeutralChroma) {
    Decoding decoding(testData("grey_restart_blocks"));
    ScopedImage image(decoding.env);
    ASSERT_EQ(decoding.decode(image, kYuv420Planar), kOk);
    EXPECT_NEAR(*rowOf(image, 0), 0.299 * 40 + 0.587 * 230 + 0.114 * 60, 4);
    for (int32_t y = 0; y < (kTestHeight + 1) / 2; ++y) {
        for (int32_t x = 0; x < (kTestWidth + 1) / 2; ++x) {
            ASSERT_EQ(rowOf(image, y, 1)[x], 128);
            ASSERT_EQ(rowOf(image, y, 2)[x], 128);
        }
    }
}

struct Encoding {
    const char* options;
    const char* scans;  // a scan script, or null
};

// Every way to spread the same coefficients over a file, against another decoder.
TEST(JpegDecoder, AgreesWithAnotherDecoder) {
    if (std::system("which cjpeg djpeg > /dev/null 2>&1") != 0) GTEST_SKIP() << "needs cjpeg and djpeg";
    std::string folder = testing::TempDir() + "kavori_XXXXXX";
    ASSERT_TRUE(mkdtemp(folder.data()));
    const std::string source = folder + "/source.ppm", script = folder + "/scans.txt",
                      jpeg = folder + "/a.jpg", result = folder + "/result.ppm";
    constexpr int32_t kWidth = 83, kHeight = 61;
    {
        std::ofstream file(source, std::ios::binary);
        file << "P6\n" << kWidth << " " << kHeight << "\n255\n";
        uint32_t noise = 1;
        for (int32_t i = 0; i < kWidth * kHeight * 3; ++i) {
            noise = noise * 69069 + 1;
            file.put(static_cast<char>(90 + i % (3 * kWidth) / 3 + (noise >> 25) % 60));
        }
    }
    const Encoding encodings[] = {
        {"-sample 1x1", nullptr},
        {"-sample 2x1 -restart 3B", nullptr},
        {"-sample 1x2 -optimize", nullptr},
        {"-sample 2x2 -restart 1", nullptr},
        {"-sample 4x1", nullptr},
        {"-sample 1x4", nullptr},
        {"-sample 1x1,2x2,1x1", nullptr},
        {"-sample 4x1,2x1,1x1", nullptr},
        {"-progressive -sample 1x4", nullptr},
        {"-progressive -sample 2x2 -restart 2B", nullptr},
        {"-sample 2x2 -restart 5B", "0;1;2;"},
        {"-sample 1x4", "0;1;2;"},
        {"-sample 2x1", "0;1 2;"},
        {"-sample 2x2", "0:0-0,0,0;1:0-0,0,0;2:0-0,0,0;0:1-63,0,1;1:1-63,0,0;2:1-63,0,0;0:1-63,1,0;"},
        // Coefficients 1 to 5 are complete before the scan that adds the rest.
        {"-sample 2x2", "0 1 2:0-0,0,0;0:1-5,0,0;1:1-63,0,0;2:1-63,0,0;0:6-63,0,0;"},
    };
    for (const Encoding& encoding : encodings) {
        std::string options = encoding.options;
        if (encoding.scans) {
            std::ofstream(script) << encoding.scans;
            options += " -scans " + script;
        }
        const std::string command = "cjpeg -quality 80 " + options + " " + source + " > " + jpeg +
                                    " && djpeg -nosmooth -dct int " + jpeg + " > " + result;
        ASSERT_EQ(std::system(command.c_str()), 0) << command;
        const Bytes other = readFile(result);
        const uint8_t* pixels = other.data() + other.size() - kWidth * kHeight * 3;

        Decoding decoding(readFile(jpeg));
        ScopedImage image(decoding.env);
        ASSERT_EQ(decoding.decode(image, kRgb888), kOk) << options;
        const Difference difference =
            compare(image, [&](int32_t x, int32_t y, int32_t c) { return pixels[(y * kWidth + x) * 3 + c]; });
        EXPECT_LE(difference.largest, 6) << options << " " << (encoding.scans ? encoding.scans : "");
        EXPECT_LE(difference.mean, 2.0) << options;
    }
    std::filesystem::remove_all(folder);
}

// Each sample of a reduced picture is about the mean of those that it stands for.
TEST(JpegDecoder, ReducesPictures) {
    for (const char* name : kFiles) {
        // Chroma that covers more pixels than one is not the mean of any group.
        const int32_t channels =
            name == std::string("444") || name == std::string("progressive_restart") ? 3 : 1;
        Decoding decoding(testData(name));
        ScopedImage whole(decoding.env);
        ASSERT_EQ(decoding.decode(whole, kYuv444Yuv), kOk);
        for (int32_t scale = 1; scale <= 3; ++scale) {
            ScopedImage image(decoding.env);
            ASSERT_EQ(decoding.decode(image, kYuv444Yuv, scale), kOk);
            const int32_t size = 1 << scale;
            ASSERT_EQ(image->width, (kTestWidth + size / 2) / size);
            ASSERT_EQ(image->height, (kTestHeight + size / 2) / size);
            for (int32_t i = 0; i < kTestHeight / size * (kTestWidth / size) * channels; ++i) {
                const int32_t c = i % channels;
                const int32_t x = i / channels % (kTestWidth / size);
                const int32_t y = i / channels / (kTestWidth / size);
                double sum = 0;
                for (int32_t p = 0; p < size * size; ++p) {
                    sum += rowOf(whole, y * size + p / size)[3 * (x * size + p % size) + c];
                }
                ASSERT_NEAR(rowOf(image, y)[3 * x + c], sum / (size * size), 3)
                    << name << " at 1/" << size << ", " << x << "," << y << " channel " << c;
            }
        }
    }
}

// All RGB formats hold the same picture, and so do all YUV formats.
TEST(JpegDecoder, WritesEveryFormat) {
    Decoding decoding(testData("420_restart"));
    ScopedImage rgb(decoding.env);
    ScopedImage yuv(decoding.env);
    ASSERT_EQ(decoding.decode(rgb, kRgb888), kOk);
    ASSERT_EQ(decoding.decode(yuv, kYuv444Yuv), kOk);
    for (ImageFormat format = kRgb565; format <= kYuv444Yuv; ++format) {
        ScopedImage image(decoding.env);
        ASSERT_EQ(decoding.decode(image, format), kOk) << format;
        const ImageFormatLayout& layout = formatLayout(format);
        for (int32_t y = 0; y < kTestHeight; ++y) {
            for (int32_t x = 0; x < kTestWidth; ++x) {
                const uint8_t* colour = rowOf(rgb, y) + 3 * x;
                const uint8_t* light = rowOf(yuv, y) + 3 * x;
                SCOPED_TRACE(testing::Message()
                             << Image_getImageFormatStr(format) << " at " << x << "," << y);
                if (format == kRgb565) {
                    const uint8_t* pixel = rowOf(image, y) + 2 * x;
                    EXPECT_EQ(pixel[0] | pixel[1] << 8,
                              colour[0] >> 3 << 11 | colour[1] >> 2 << 5 | colour[2] >> 3);
                } else if (format <= kArgb8888) {
                    const uint8_t* pixel = rowOf(image, y) + layout.planes[0].bytes * x;
                    EXPECT_EQ(pixel[channel(format, 'R')], colour[0]);
                    EXPECT_EQ(pixel[channel(format, 'G')], colour[1]);
                    EXPECT_EQ(pixel[channel(format, 'B')], colour[2]);
                    if (format >= kBgra8888) {
                        EXPECT_EQ(pixel[channel(format, 'A')], 255);
                    }
                } else if (format <= kYuv422Uvyy) {
                    const uint8_t* group = rowOf(image, y) + x / 2 * 4;
                    EXPECT_EQ(group[channel(format, 'Y', x % 2)], light[0]);
                    EXPECT_EQ(group[channel(format, 'U')], light[1]);
                    EXPECT_EQ(group[channel(format, 'V')], light[2]);
                } else if (format < kYuv444Yuv) {
                    const int32_t row = y >> layout.planes[1].yShift;
                    const bool planar = format == kYuv420Planar || format == kYuv422Planar;
                    const bool vFirst = format == kYvu420Semiplanar || format == kYvu422Semiplanar;
                    const uint8_t* u =
                        planar ? rowOf(image, row, 1) + x / 2 : rowOf(image, row, 1) + x / 2 * 2 + vFirst;
                    const uint8_t* v =
                        planar ? rowOf(image, row, 2) + x / 2 : rowOf(image, row, 1) + x / 2 * 2 + !vFirst;
                    EXPECT_EQ(rowOf(image, y)[x], light[0]);
                    EXPECT_EQ(*u, light[1]);
                    EXPECT_EQ(*v, light[2]);
                }
                if (HasFailure()) return;
            }
        }
    }
}

// A file of one colour, with h x v luma blocks to each chroma block.
Bytes flatFile(uint8_t width, uint8_t height, int32_t h, int32_t v, const uint8_t (&colour)[3]) {
    Bytes file = {0xFF, 0xD8, 0xFF, 0xDB, 0, 67, 0};
    const auto add = [&](const Bytes& bytes) { file.insert(file.end(), bytes.begin(), bytes.end()); };
    add(Bytes(64, 8));  // a DC value is a distance from 128
    // DC: 0 is no difference, 10 one of six bits. AC: 0 ends the block.
    add({0xFF, 0xC4, 0, 21, 0x00, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 6});
    add({0xFF, 0xC4, 0, 20, 0x10, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    add({0xFF, 0xC0, 0, 17, 8, 0, height, 0, width, 3, 1, uint8_t(h << 4 | v), 0, 2, 0x11, 0, 3, 0x11, 0});
    add({0xFF, 0xDA, 0, 12, 3, 1, 0, 2, 0, 3, 0, 0, 63, 0});
    // The first block of each component takes 9 bits, every other one two zeros.
    const int32_t starts[3] = {0, 7 + 2 * h * v, 16 + 2 * h * v};
    uint64_t bits = 0;
    for (int32_t c = 0; c < 3; ++c) bits |= uint64_t{0x80u | (colour[c] - 128u)} << (56 - starts[c]);
    for (int32_t shift = 56; shift >= 0; shift -= 8) file.push_back(static_cast<uint8_t>(bits >> shift));
    add(Bytes(width * height / 16, 0));
    add({0xFF, 0xD9});
    return file;
}

// Neighbouring MCUs may share chroma, and the last ones blacken their place before they are written.
TEST(JpegDecoder, KeepsAFlatColourToTheEdges) {
    constexpr uint8_t kColour[3] = {170, 190, 161};  // 32 to 63 above the middle
    const std::pair<int32_t, int32_t> samplings[] = {{1, 1}, {2, 1}, {1, 2}, {2, 2}, {4, 1}, {1, 4}};
    for (const auto& [h, v] : samplings) {
        for (const auto& [width, height] : {std::pair<uint8_t, uint8_t>{48, 32}, {41, 56}, {35, 19}}) {
            Decoding decoding(flatFile(width, height, h, v, kColour));
            for (ImageFormat format = kYuv422Yuyv; format <= kYuv444Yuv; ++format) {
                for (int32_t scale = 0; scale <= 3; ++scale) {
                    ScopedImage image(decoding.env);
                    ASSERT_EQ(decoding.decode(image, format, scale), kOk);
                    const YuvPlanes planes(image);
                    int32_t wrong = 0;
                    for (int32_t i = 0; i < image->width * image->height; ++i) {
                        const int32_t x = i % image->width, y = i / image->width;
                        wrong += planes.lumaAt(x, y) != kColour[0];
                        for (int32_t c = 0; c < 2; ++c)
                            wrong +=
                                planes.chromaAt(c, x >> planes.shiftX, y >> planes.shiftY) != kColour[1 + c];
                    }
                    EXPECT_EQ(wrong, 0)
                        << image->width << 'x' << image->height << ", sampling " << h << 'x' << v << ", "
                        << Image_getImageFormatStr(format) << " at 1/" << (1 << scale);
                }
            }
        }
    }
}

TEST(JpegDecoder, PassesOverFillBytes) {
    for (const char* name : {"420_restart", "grey_restart_blocks", "progressive_restart"}) {
        Decoding plain(testData(name));
        ScopedImage expected(plain.env);
        ASSERT_EQ(plain.decode(expected, kRgb888), kOk);
        for (const int32_t count : {1, 2, kBitWindow + 5}) {
            Decoding filled(withFillBytes(testData(name), count));
            ScopedImage image(filled.env);
            ASSERT_EQ(filled.decode(image, kRgb888), kOk);
            EXPECT_TRUE(pixelsOf(image) == pixelsOf(expected)) << name << " with " << count;
        }
    }
}

// The picture may begin outside the image, and what it does not fill to the end of its last MCU is black.
TEST(JpegDecoder, PlacesThePicture) {
    Decoding decoding(testData("420_restart"));
    ScopedImage whole(decoding.env);
    ASSERT_EQ(decoding.decode(whole, kRgb888), kOk);
    constexpr int32_t kX = -7, kY = -20;
    ScopedImage part(decoding.env);
    ASSERT_EQ(part.init(kRgb888, 44, 30), kOk);
    std::fill_n(part->plane0, 44 * 30 * 3, 77);
    ASSERT_EQ(decoding.open(), kOk);
    ASSERT_EQ(JpegDec_begin(&decoding.dec, kRgb888, 0, 0), kOk);
    ASSERT_EQ(JpegDec_read(&decoding.dec, part, kX, kY), kOk);
    const auto expected = [&](int32_t x, int32_t y, int32_t c) -> int32_t {
        if (x - kX < kTestWidth && y - kY < kTestHeight) return rowOf(whole, y - kY)[3 * (x - kX) + c];
        return x - kX < 48 && y - kY < 48 ? 0 : 77;
    };
    // A pixel that is converted by itself may differ by one level from one in a whole block.
    EXPECT_LE(compare(part, expected).largest, 1);
}

// Decoding from a restart marker on a clone gives the same rows.
TEST(JpegDecoder, ClonesDecodeFromRestartPoints) {
    Decoding decoding(testData("420_restart"));
    ScopedImage whole(decoding.env);
    ASSERT_EQ(decoding.decode(whole, kRgb888), kOk);
    const Bytes expected = pixelsOf(whole);
    std::fill_n(whole->plane0, expected.size(), 0);

    ASSERT_EQ(decoding.open(), kOk);
    ASSERT_EQ(JpegDec_begin(&decoding.dec, kRgb888, 0, 0), kOk);
    uint32_t positions[3];
    int32_t count = 3;
    ASSERT_EQ(JpegDec_scanRestartPoint(&decoding.dec, positions, &count), kOk);
    ASSERT_EQ(count, 3);  // one for each MCU row
    for (int32_t row = 2; row >= 0; --row) {
        JpegDec clone;
        IStreamMemory stream = decoding.stream;
        stream.self = &stream;
        ASSERT_EQ(JpegDec_makeJpegDecClone(&clone, &decoding.dec, &stream), kOk);
        ASSERT_EQ(JpegDec_setStreamPosition(&clone, positions[row]), kOk);
        EXPECT_EQ(JpegDec_readMCUScanlineAtPosition(&clone, whole, 0, 0, 0, row), kOk);
        JpegDec_closeJpegDecClone(&clone);
    }
    EXPECT_EQ(pixelsOf(whole), expected);

    count = 2;
    EXPECT_EQ(JpegDec_scanRestartPoint(&decoding.dec, positions, &count), kOk);
    EXPECT_EQ(count, 0);  // no room for all
}

struct Damage {
    const char* what;
    const char* file;
    size_t position;  // counted from the frame header's marker
    uint8_t value;
};

TEST(JpegDecoder, RefusesBadHeaders) {
    const Damage damages[] = {
        {"12 bits", "444", 4, 12},
        {"no height", "grey_restart_blocks", 6, 0},
        {"two components", "444", 9, 2},
        {"identifier 4", "444", 10, 4},
        {"the same identifier", "444", 10, 2},
        {"sampling factor 3", "444", 11, 0x31},
        {"blocks too many", "444", 11, 0x42},
        {"quantisation table 4", "444", 12, 4},
    };
    for (const Damage& damage : damages) {
        Bytes file = testData(damage.file);
        const uint8_t marker[] = {0xFF, 0xC0};
        const auto frame = std::search(file.begin(), file.end(), marker, marker + 2);
        ASSERT_NE(frame, file.end());
        frame[damage.position] = damage.value;
        Decoding decoding(file);
        EXPECT_EQ(decoding.open(), kBadStream) << damage.what;
        EXPECT_EQ(decoding.dec.errorStatus,
                  damage.value == 2 && damage.position == 9 ? kBadComponentCount : 0);
        ScopedImage image(decoding.env);
        ASSERT_EQ(image.init(kRgb888, 8, 8), kOk);
        EXPECT_EQ(JpegDec_read(&decoding.dec, image, 0, 0), kInvalidState);
    }
}

// Cut anywhere, a file gives a status or the rows before the cut, and never touches what it must not.
TEST(JpegDecoder, SurvivesDamage) {
    for (const char* name : {"420_restart", "progressive", "separate_scans", "grey_restart_blocks"}) {
        const Bytes file = testData(name);
        for (size_t length = 0; length < file.size(); length += 7) {
            Decoding decoding(Bytes(file.begin(), file.begin() + length), 1 << 19);
            ScopedImage image(decoding.env);
            decoding.decode(image, kYuv420Semiplanar);
        }
        uint32_t random = 1;
        for (int32_t round = 0; round < 300; ++round) {
            Bytes damaged = file;
            for (int32_t i = 0; i < 3; ++i) {
                random = random * 69069 + 1;
                damaged[(random >> 8) % file.size()] = static_cast<uint8_t>(random >> 24);
            }
            Decoding decoding(damaged, 1 << 19);
            ScopedImage image(decoding.env);
            decoding.decode(image, kRgb565, round % 4);
        }
    }
}

TEST(JpegDecoder, KeepsTheWholePictureBeforeACut) {
    const Bytes file = testData("444");
    Decoding decoding({file.begin(), file.end() - 2});  // only the end marker is missing
    ScopedImage image(decoding.env);
    ASSERT_EQ(decoding.decode(image, kRgb888), kOk);
    EXPECT_LE(compare(image, testSample).largest, 12);
    EXPECT_EQ(decoding.dec.scans[0].failsToRead, 0);
}

// Quantised coefficients, turned in the frequency domain: the turned file decodes to the turned picture.
TEST(JpegDecoder, GivesTurnedCoefficients) {
    for (const char* name : {"444", "progressive_restart"}) {
        Decoding decoding(testData(name));
        const auto coefficients = [&](int32_t rotation) {
            constexpr int32_t kColumns = 6;  // and as many rows
            std::vector<int32_t> blocks(kColumns * kColumns * 64);
            std::vector<uint8_t> memory[3];
            EXPECT_EQ(decoding.open(), kOk);
            EXPECT_EQ(JpegDec_begin(&decoding.dec, kNoFormat, 0, rotation), kOk);
            Image planes[3];
            for (int32_t i = 0; i < 3; ++i) {
                memory[i].resize(1 + 4 * blocks.size());
                construct_Image(&planes[i], nullptr);
                EXPECT_EQ(Image_init(&planes[i], kColumns * 64, kColumns, &memory[i][1], kInt32), kOk);
            }
            EXPECT_EQ(JpegDec_readDCTCoeff(&decoding.dec, planes, 0, 0), kOk);
            std::memcpy(blocks.data(), &memory[0][1], 4 * blocks.size());
            return blocks;
        };
        const std::vector<int32_t> plain = coefficients(0);
        const std::vector<int32_t> half = coefficients(2);
        const std::vector<int32_t> left = coefficients(1);
        // 45 x 37 pixels have 5 x 4 whole blocks; those behind them have no place in a turned picture.
        for (int32_t row = 0; row < 4; ++row) {
            for (int32_t column = 0; column < 5; ++column) {
                const int32_t* block = &plain[(row * 6 + column) * 64];
                const int32_t* turned = &half[((3 - row) * 6 + 4 - column) * 64];
                const int32_t* quarter = &left[((4 - column) * 6 + row) * 64];
                for (int32_t i = 0; i < 64; ++i) {
                    const int32_t v = i / 8, u = i % 8;
                    ASSERT_EQ(turned[i], (u + v) % 2 ? -block[i] : block[i]);
                    ASSERT_EQ(quarter[i], v % 2 ? -block[8 * u + v] : block[8 * u + v]);
                }
            }
        }
        EXPECT_NE(plain[0], 0);

        // Pixels can be decoded afterwards.
        ScopedImage image(decoding.env);
        ASSERT_EQ(decoding.decode(image, kRgb888), kOk);
        EXPECT_LE(compare(image, testSample).largest, 12);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
