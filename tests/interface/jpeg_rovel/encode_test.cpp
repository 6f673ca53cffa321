#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "interface/jpeg_rovel/jpeg_codec.h"

namespace KAV_ENGINE {
namespace {

constexpr kavori_JpegRovel_EncodeParam kFine = {16, 16, 3, 240};

int32_t status(uint32_t code) {
    return static_cast<int32_t>(code);
}

#ifdef KAVORI_HAS_LIBJPEG
TEST(JpegRovelEncode, OthersReadWhatItWrites) {
    const int32_t sizes[][2] = {{1, 1}, {17, 9}, {65, 64}, {100, 250}, {200, 8}};
    for (const auto& [width, height] : sizes) {
        const Picture picture = slopes(width, height);
        for (const int32_t mcuWidth : {8, 16}) {
            for (const int32_t mcuHeight : {8, 16}) {
                const Picture read = readWithLibjpeg(encode(picture, {mcuWidth, mcuHeight, 3, 240}));
                EXPECT_EQ(0, read.warnings);
                EXPECT_LT(distance(picture, read), 2.5)
                    << width << 'x' << height << ", MCU " << mcuWidth << 'x' << mcuHeight;
            }
        }
        const Picture grey = readWithLibjpeg(encode(picture, {16, 16, 1, 256}));
        EXPECT_EQ(0, grey.warnings);
        ASSERT_EQ(size_t{1} * width * height, grey.pixels.size());
        for (size_t i = 0; i < grey.pixels.size(); ++i) {
            const uint8_t* pixel = &picture.pixels[3 * i];
            ASSERT_NEAR(0.299 * pixel[0] + 0.587 * pixel[1] + 0.114 * pixel[2], grey.pixels[i], 4) << i;
        }
    }
}

TEST(JpegRovelEncode, QualityRunsFromCoarseToExact) {
    const Picture picture = slopes(120, 90);
    size_t size = 0;
    double last = 1e9;
    for (const int32_t quality : {1, 60, 128, 200, 256}) {
        const Bytes jpeg = encode(picture, {8, 8, 3, quality});
        const double difference = distance(picture, readWithLibjpeg(jpeg));
        EXPECT_GT(jpeg.size(), size) << quality;
        EXPECT_LT(difference, last) << quality;
        size = jpeg.size();
        last = difference;
    }
    EXPECT_LT(last, 2);
}
#endif

// A caller may look at the expected size first and then choose other parameters.
TEST(JpegRovelEncode, TakesParametersUntilItProcesses) {
    Picture picture = slopes(200, 150);
    const kavori_ImageData input = picture.data();
    const kavori_JpegRovel_EncodeParam last = {8, 8, 1, 128};
    const auto requestThumbnail = [](kavori_JpegRovel* codec) { kavori_JpegRovel_setDcfThumbnail(codec); };
    Codec codec(KAVORI_JPEG_ENCODE_WITH_EXIF, 200, 150);
    for (const Preparation& prepare :
         {Preparation([](kavori_JpegRovel*) {}), Preparation(requestThumbnail)}) {
        const Bytes expected = encode(codec, picture, last, KAVORI_JPEG_ENCODE_WITH_EXIF, prepare);
        Bytes jpeg(expected.size() + 1);
        kavori_JpegRovel_setEncodeParam(codec, &kFine);
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_WITH_EXIF);
        prepare(codec);
        kavori_JpegRovel_setInputImage(codec, &input);
        kavori_JpegRovel_setOutputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        EXPECT_EQ(0, kavori_JpegRovel_setEncodeParam(codec, &last));
        EXPECT_EQ(0, kavori_JpegRovel_process(codec));
        EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
        jpeg.pop_back();
        EXPECT_TRUE(expected == jpeg);
    }
}

// Marker and length of each segment up to the first coded data.
std::vector<std::pair<int32_t, int32_t>> segmentsOf(const Bytes& jpeg) {
    std::vector<std::pair<int32_t, int32_t>> segments;
    for (size_t i = 2; i + 4 <= jpeg.size();) {
        const int32_t marker = jpeg[i + 1], length = jpeg[i + 2] << 8 | jpeg[i + 3];
        segments.push_back({marker, length});
        if (marker == 0xDA) break;
        i += 2 + length;
    }
    return segments;
}

TEST(JpegRovelEncode, CutsStripsAtRestartMarkers) {
    struct Case {
        int32_t width, height, mcu;
        int32_t interval;
        std::string markers;
    };
    const Case cases[] = {{64, 64, 8, 64, ""},
                          {65, 64, 8, 18, "012"},
                          {64, 272, 16, 20, "012"},  // 17 rows of MCUs: 5, 5, 5 and 2
                          {100, 40, 16, 7, "01"}};   // 3 rows make 3 strips, not 4
    for (const Case& c : cases) {
        const Bytes jpeg = encode(slopes(c.width, c.height), {c.mcu, c.mcu, 3, 200});
        const auto segments = segmentsOf(jpeg);
        const std::vector<std::pair<int32_t, int32_t>> expected = {
            {0xDB, 132}, {0xC4, 418}, {0xDD, 4}, {0xC0, 17}, {0xDA, 12}};
        EXPECT_EQ(expected, segments);
        EXPECT_EQ(c.interval, jpeg[2 + 134 + 420 + 4] << 8 | jpeg[2 + 134 + 420 + 5]);
        std::string markers;
        for (size_t i = 2 + 134 + 420 + 6 + 19 + 14; i + 1 < jpeg.size(); ++i) {
            if (jpeg[i] == 0xFF && jpeg[i + 1] >= 0xD0 && jpeg[i + 1] <= 0xD7)
                markers += static_cast<char>('0' + jpeg[i + 1] - 0xD0);
        }
        EXPECT_EQ(c.markers, markers) << c.width << 'x' << c.height;
        EXPECT_EQ(0xD9, jpeg.back());
    }
}

TEST(JpegRovelEncode, GivesTheSameBytesEverywhere) {
    Picture picture = noise(200, 150);  // larger than the raw picture at this quality
    const kavori_JpegRovel_EncodeParam param = {8, 8, 3, 256};
    const Bytes jpeg = encode(picture, param);
    uint32_t hash = 0;
    for (const uint8_t byte : jpeg) hash = hash * 16777619 ^ byte;
    EXPECT_EQ(906146718u, hash) << "the same on every machine";
    std::string path = testing::TempDir() + "kavori_XXXXXX";
    ASSERT_EQ(0, close(mkstemp(path.data())));

    const auto run = [&](const Preparation& setOutput) {
        Codec codec(KAVORI_JPEG_ENCODE, 200, 150);
        const kavori_ImageData input = picture.data();
        kavori_JpegRovel_setEncodeParam(codec, &param);
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE);
        kavori_JpegRovel_setInputImage(codec, &input);
        setOutput(codec);
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        const int32_t result = kavori_JpegRovel_process(codec);
        return result | kavori_JpegRovel_stop(codec);
    };
    const auto size = static_cast<int32_t>(jpeg.size());
    Bytes memory(size + 1);
    EXPECT_EQ(0, run([&](kavori_JpegRovel* codec) {
                  kavori_JpegRovel_setOutputData(codec, memory.data(), size + 1);
              }));
    EXPECT_TRUE(std::equal(jpeg.begin(), jpeg.end(), memory.begin()));
    for (const int32_t room : {size, size / 2, 10, 0}) {
        EXPECT_EQ(status(0x80000008), run([&](kavori_JpegRovel* codec) {
                      kavori_JpegRovel_setOutputData(codec, memory.data(), room);
                  }))
            << room;
    }
    EXPECT_EQ(0, run([&](kavori_JpegRovel* codec) {
                  kavori_JpegRovel_setOutputFile(codec, path.c_str(), static_cast<int32_t>(path.size()));
              }));
    Bytes file(size + 1);
    FILE* stream = std::fopen(path.c_str(), "rb");
    ASSERT_TRUE(stream);
    file.resize(std::fread(file.data(), 1, file.size(), stream));
    std::fclose(stream);
    std::remove(path.c_str());
    EXPECT_EQ(jpeg, file);
}

// The work buffer need not hold the whole file on its way to the output.
TEST(JpegRovelEncode, MakesDoWithLittleMemory) {
    Picture picture = noise(1000, 800);
    const kavori_ImageData input = picture.data();
    const kavori_JpegRovel_EncodeParam param = {8, 8, 3, 256};
    const Bytes expected = encode(picture, param);
    Codec small(KAVORI_JPEG_ENCODE, 16, 16);
    const int32_t size = kavori_JpegRovel_getBufferSize("RGB888", 16, 16, 0, 0, KAVORI_JPEG_ENCODE);
    ASSERT_GT(expected.size(), static_cast<size_t>(size));
    Bytes jpeg(expected.size() + 1);
    kavori_JpegRovel_setEncodeParam(small, &param);
    kavori_JpegRovel_setFunction(small, KAVORI_JPEG_ENCODE);
    kavori_JpegRovel_setInputImage(small, &input);
    kavori_JpegRovel_setOutputData(small, jpeg.data(), static_cast<int32_t>(jpeg.size()));
    EXPECT_EQ(0, kavori_JpegRovel_start(small));
    EXPECT_EQ(0, kavori_JpegRovel_process(small));
    EXPECT_EQ(0, kavori_JpegRovel_stop(small));
    jpeg.pop_back();
    EXPECT_TRUE(expected == jpeg);
}

// Wherever the work buffer runs out, a caller's buffer gets the whole file. One that the codec keeps is whole
// too, or the run says that it is not.
TEST(JpegRovelEncode, NeverPassesABrokenFileForAGoodOne) {
    Picture picture = noise(400, 256);
    const kavori_ImageData input = picture.data();
    const kavori_JpegRovel_EncodeParam param = {8, 8, 3, 256};
    const Bytes expected = encode(picture, param);
    int32_t runs = 0, good = 0;
    for (int32_t size = 120'000; size < 760'000; size += 16'000, ++runs) {
        for (const bool isKept : {false, true}) {
            Bytes work(size), jpeg(2 * expected.size());
            kavori_JpegRovel codec = nullptr;
            ASSERT_EQ(0, kavori_JpegRovel_initialize(&codec, work.data(), size, nullptr));
            kavori_JpegRovel_setEncodeParam(&codec, &param);
            kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_ENCODE);
            kavori_JpegRovel_setInputImage(&codec, &input);
            kavori_JpegRovel_setOutputData(&codec, isKept ? nullptr : jpeg.data(),
                                           static_cast<int32_t>(jpeg.size()));
            EXPECT_EQ(0, kavori_JpegRovel_start(&codec));
            const int32_t result = kavori_JpegRovel_process(&codec);
            int32_t bytes = 0;
            kavori_JpegRovel_getOutputSize(&codec, &bytes);
            jpeg.resize(bytes);
            if (isKept && result == 0) kavori_JpegRovel_getOutputData(&codec, jpeg.data());
            EXPECT_TRUE(result == 0 ? jpeg == expected : isKept && result == status(0x80000004))
                << size << " bytes of work buffer, status " << std::hex << result;
            good += isKept && result == 0;
            EXPECT_EQ(0, kavori_JpegRovel_finalize(&codec));
        }
    }
    EXPECT_TRUE(good > 0 && good < runs) << "the sizes lie on both sides of what is needed: " << good;
}

// A disk with room for `room` bytes.
struct SmallDisk {
    int32_t room;
    int32_t written;
};

TEST(JpegRovelEncode, ReportsAFullDisk) {
    SmallDisk disk = {};
    kavori_JpegRovel_Callback callbacks = {};
    callbacks.userContext = &disk;
    callbacks.createHandle = [](void* context, void*) { return context; };
    callbacks.destroyHandle = [](void*, void*) {};
    callbacks.open = [](void*, const char*, const char*, void*, int32_t) { return 0; };
    callbacks.close = [](void*, void*) { return 0; };
    callbacks.seek = [](void*, void*, int32_t) { return 0; };
    callbacks.write = [](void* context, const void*, int32_t count, void*) {
        auto* disk = static_cast<SmallDisk*>(context);
        const int32_t accepted = std::min(count, disk->room - disk->written);
        disk->written += accepted;
        return accepted;
    };
    Picture picture = noise(200, 150);
    const kavori_ImageData input = picture.data();
    Codec codec(KAVORI_JPEG_ENCODE_WITH_EXIF, 200, 150, "RGB888", &callbacks);
    const auto run = [&](int32_t room) {
        disk = {room, 0};
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_WITH_EXIF);
        kavori_JpegRovel_setDcfThumbnail(codec);
        kavori_JpegRovel_setInputImage(codec, &input);
        kavori_JpegRovel_setOutputFile(codec, "a", 1);
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        const int32_t result = kavori_JpegRovel_process(codec);
        return result | kavori_JpegRovel_stop(codec);
    };
    EXPECT_EQ(0, run(1 << 30));
    const int32_t size = disk.written;
    for (const int32_t room : {0, 1000, 20000, size / 2, size - 1})
        EXPECT_EQ(status(0x80000008), run(room)) << room;
    EXPECT_EQ(0, run(size));
}

TEST(JpegRovelEncode, TellsAtTheLatestInFinalizeThatAFileIsLost) {
    Bytes buffer(kavori_JpegRovel_getBufferSize("RGB888", 64, 64, 0, 0, KAVORI_JPEG_ENCODE));
    kavori_JpegRovel codec = nullptr;
    Picture picture = slopes(64, 64);
    const kavori_ImageData input = picture.data();
    EXPECT_EQ(
        0, kavori_JpegRovel_initialize(&codec, buffer.data(), static_cast<int32_t>(buffer.size()), nullptr));
    EXPECT_EQ(0, kavori_JpegRovel_setImageFormat(&codec, "RGB888"));
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(&codec, KAVORI_JPEG_ENCODE));
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(&codec, &input));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputFile(&codec, "/dev/full", 9));
    EXPECT_EQ(0, kavori_JpegRovel_start(&codec));
    EXPECT_EQ(0, kavori_JpegRovel_process(&codec)) << "all of it fits into the C library's buffer";
    EXPECT_EQ(status(0x80000008), kavori_JpegRovel_finalize(&codec));
    EXPECT_EQ(nullptr, codec);
}

TEST(JpegRovelEncode, EstimatesTheSize) {
    constexpr kavori_JpegRovel_EncodeParam kCoarse = {16, 16, 3, 100};  // the thumbnail is much of the file
    for (const bool withThumbnail : {false, true}) {
        Codec codec(KAVORI_JPEG_ENCODE_WITH_EXIF, 400, 300);
        Picture picture = slopes(400, 300);
        int32_t expected = 0;
        const Bytes jpeg =
            encode(codec, picture, kCoarse, KAVORI_JPEG_ENCODE_WITH_EXIF, [&](kavori_JpegRovel* codec) {
                if (withThumbnail) kavori_JpegRovel_setExifThumbnail(codec, 160, 120);
            });
        const kavori_ImageData input = picture.data();
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_WITH_EXIF);
        if (withThumbnail) kavori_JpegRovel_setExifThumbnail(codec, 160, 120);
        kavori_JpegRovel_setInputImage(codec, &input);
        kavori_JpegRovel_setOutputData(codec, nullptr, 0);
        EXPECT_EQ(status(0x80000002), kavori_JpegRovel_getExpectedOutputSize(codec, &expected));
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        EXPECT_EQ(0, kavori_JpegRovel_getExpectedOutputSize(codec, &expected));
        EXPECT_NEAR(static_cast<double>(jpeg.size()), expected, 0.1 * static_cast<double>(jpeg.size()));
        EXPECT_EQ(0, kavori_JpegRovel_process(codec));
        int32_t size = 0;
        EXPECT_EQ(0, kavori_JpegRovel_getOutputSize(codec, &size));
        EXPECT_EQ(jpeg.size(), static_cast<size_t>(size)) << "the estimate leaves no trace";
    }
}

#ifdef KAVORI_HAS_LIBJPEG
// The JPEG inside the file's first segment.
Bytes thumbnailOf(const Bytes& jpeg) {
    const uint8_t startOfImage[] = {0xFF, 0xD8, 0xFF, 0xDB};
    const auto start = std::search(jpeg.begin() + 2, jpeg.end(), startOfImage, startOfImage + 4);
    const auto end = jpeg.begin() + 4 + (jpeg[4] << 8 | jpeg[5]);
    return start < end ? Bytes(start, end) : Bytes();
}

TEST(JpegRovelEncode, PutsAThumbnailIntoTheExifSegment) {
    struct Case {
        int32_t width, height;            // of the picture
        int32_t thumbWidth, thumbHeight;  // asked for; 0 for the one of fixed size
        int32_t gotWidth, gotHeight;
    };
    const Case cases[] = {{400, 300, 320, 240, 320, 240}, {400, 300, 320, 200, 267, 200},
                          {320, 180, 0, 0, 160, 120},     {160, 120, 0, 0, 160, 120},
                          {60, 45, 100, 90, 100, 75},     {1000, 8, 160, 120, 160, 1}};
    for (const Case& c : cases) {
        Codec codec(KAVORI_JPEG_ENCODE_WITH_EXIF, c.width, c.height);
        const Picture picture = slopes(c.width, c.height);
        const Bytes jpeg =
            encode(codec, picture, kFine, KAVORI_JPEG_ENCODE_WITH_EXIF, [&](kavori_JpegRovel* codec) {
                EXPECT_EQ(0, c.thumbWidth
                                 ? kavori_JpegRovel_setExifThumbnail(codec, c.thumbWidth, c.thumbHeight)
                                 : kavori_JpegRovel_setDcfThumbnail(codec));
            });
        EXPECT_LT(distance(picture, readWithLibjpeg(jpeg)), 3);
        const Picture thumbnail = readWithLibjpeg(thumbnailOf(jpeg));
        EXPECT_EQ(0, thumbnail.warnings);
        EXPECT_EQ(c.gotWidth, thumbnail.width) << c.width << 'x' << c.height;
        EXPECT_EQ(c.gotHeight, thumbnail.height) << c.width << 'x' << c.height;
        const auto at = [&](int32_t x, int32_t y) {
            return &thumbnail.pixels[3 * (y * thumbnail.width + x)];
        };
        const uint8_t* middle = &picture.pixels[3 * (c.height / 2 * c.width + c.width / 2)];
        for (int32_t i = 0; i < 3; ++i) EXPECT_NEAR(middle[i], at(c.gotWidth / 2, c.gotHeight / 2)[i], 12);
        if (c.width != 320) continue;
        for (const int32_t y : {2, 117})
            EXPECT_LT(at(80, y)[0] + at(80, y)[1] + at(80, y)[2], 20) << "a black margin";
        EXPECT_GT(at(80, 17)[1], 50);
    }
}

TEST(JpegRovelEncode, LowersTheQualityOfALargeThumbnail) {
    Codec codec(KAVORI_JPEG_ENCODE_WITH_EXIF, 320, 240);
    Picture picture = noise(320, 240);
    for (uint8_t& sample : picture.pixels) sample = sample < 128 ? 0 : 255;
    const Bytes jpeg =
        encode(codec, picture, {8, 8, 3, 20}, KAVORI_JPEG_ENCODE_WITH_EXIF,
               [](kavori_JpegRovel* codec) { kavori_JpegRovel_setExifThumbnail(codec, 320, 240); });
    const Bytes thumbnail = thumbnailOf(jpeg);
    EXPECT_LT(thumbnail.size(), 65536u);
    EXPECT_GT(thumbnail.size(), 30000u);
    EXPECT_EQ(320, readWithLibjpeg(thumbnail).width);
    EXPECT_EQ(320, readWithLibjpeg(jpeg).width);
}

TEST(JpegRovelEncode, WritesAThumbnailAlone) {
    Bytes memory(100000);
    Picture picture = slopes(320, 180);
    const kavori_ImageData input = picture.data();
    Codec codec(KAVORI_JPEG_ENCODE, 320, 180);
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_DCF_THUMBNAIL));
    EXPECT_EQ(status(0x80000001), kavori_JpegRovel_setOutputData(codec, nullptr, 0));
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &input));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputData(codec, memory.data(), 100000));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ(0, kavori_JpegRovel_process(codec));
    int32_t size = 0;
    EXPECT_EQ(0, kavori_JpegRovel_getOutputSize(codec, &size));
    memory.resize(size);
    const Picture thumbnail = readWithLibjpeg(memory);
    EXPECT_EQ(0, thumbnail.warnings);
    EXPECT_EQ(160, thumbnail.width);
    EXPECT_EQ(120, thumbnail.height);
}
#endif

}  // namespace
}  // namespace KAV_ENGINE
