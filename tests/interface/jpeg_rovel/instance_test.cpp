// The instance: its buffer, the order of its calls, its settings and the metadata.
#include <algorithm>
#include <type_traits>

#include "interface/jpeg_rovel/context.h"
#include "interface/jpeg_rovel/jpeg_codec.h"

namespace KAV_ENGINE {
namespace {

constexpr uint32_t kPathTooLong = 0x80000000, kWrong = 0x80000001, kOutOfOrder = 0x80000002,
                   kDamaged = 0x80000008;
constexpr uint32_t kNotSupported = 0x80000010, kNoTag = 0x80000020, kNoBuffer = 0xC0000000;

uint32_t code(int32_t status) {
    return static_cast<uint32_t>(status);
}

TEST(JpegRovel, SizesItsBuffer) {
    const auto size = kavori_JpegRovel_getBufferSize;
    EXPECT_EQ(44 * 640 * 3 + 262144 + 2097152, size("RGB565", 640, 480, 0, 0, 1));
    EXPECT_EQ(44 * 640 * 2 + 634880 + 2097152, size("YUV420_PLANAR", 640, 480, 0, 0, 1 | 64));
    EXPECT_EQ(634880 + 640 * 480 * 4 + 2097152, size("RGBA8888", 640, 480, 0, 0, 128));
    EXPECT_EQ(44 * 640 * 3 + 262144 + 640 * 480 * 3 + 2 * 2097152, size("RGB888", 640, 480, 0, 0, 1 | 2));
    for (const char* name : {"UINT8", "YUV444_YVU", "rgb888", ""})
        EXPECT_EQ(-1, size(name, 640, 480, 0, 0, 1)) << name;
    EXPECT_EQ(-1, size("RGBA8888", 40000, 40000, 0, 0, 2)) << "more than 31 bits";
}

TEST(JpegRovel, NeedsAWorkBuffer) {
    kavori_JpegRovel codec = nullptr;
    Bytes buffer(1 << 20);
    EXPECT_EQ(kNoBuffer, code(kavori_JpegRovel_initialize(&codec, nullptr, 1 << 20, nullptr)));
    for (int32_t size = 30559; size < 300000; size += 5000) {  // ends in the record, the tables, the workers
        const uint32_t result = code(kavori_JpegRovel_initialize(&codec, buffer.data(), size, nullptr));
        if (result == 0) {
            EXPECT_EQ(0, kavori_JpegRovel_finalize(&codec));
        } else {
            EXPECT_EQ(kNoBuffer, result);
        }
        EXPECT_EQ(nullptr, codec) << size;
    }
    EXPECT_EQ(0, kavori_JpegRovel_initialize(&codec, buffer.data() + 1, (1 << 20) - 1, nullptr))
        << "at an odd address";
    EXPECT_EQ(0, kavori_JpegRovel_finalize(&codec));
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_finalize(&codec)));
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_start(nullptr)));
}

// Nothing to complain about: 1, or the address of zeros.
template <class T>
T goodArgument() {
    alignas(16) static char zeros[256];
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<T>(zeros);
    } else {
        return 1;
    }
}

// finalize leaves the handle null.
template <class... Arguments>
void callAfterFinalize(int32_t (*function)(kavori_JpegRovel*, Arguments...)) {
    kavori_JpegRovel codec = nullptr;
    EXPECT_EQ(kWrong, code(function(&codec, goodArgument<Arguments>()...)));
}

TEST(JpegRovel, RefusesAllCallsAfterFinalize) {
    const auto callAll = [](auto... functions) { (callAfterFinalize(functions), ...); };
    callAll(kavori_JpegRovel_setFunction, kavori_JpegRovel_setImageFormat, kavori_JpegRovel_getImageFormat,
            kavori_JpegRovel_start, kavori_JpegRovel_process, kavori_JpegRovel_stop,
            kavori_JpegRovel_getErrorStatus, kavori_JpegRovel_setInputFile, kavori_JpegRovel_setInputData,
            kavori_JpegRovel_setOutputImage, kavori_JpegRovel_setOutputImageEx,
            kavori_JpegRovel_setDecodeParam, kavori_JpegRovel_getDecodeParam, kavori_JpegRovel_setTargetRect,
            kavori_JpegRovel_getImageSize, kavori_JpegRovel_getFitSize, kavori_JpegRovel_setInputImage,
            kavori_JpegRovel_setInputImageEx, kavori_JpegRovel_setOutputFile, kavori_JpegRovel_setOutputData,
            kavori_JpegRovel_setEncodeParam, kavori_JpegRovel_getEncodeParam,
            kavori_JpegRovel_getExpectedOutputSize, kavori_JpegRovel_getOutputSize,
            kavori_JpegRovel_getOutputData, kavori_JpegRovel_setExifThumbnail,
            kavori_JpegRovel_setDcfThumbnail, kavori_JpegRovel_setExifMakernote,
            kavori_JpegRovel_setTiffEndian, kavori_JpegRovel_setAppSegment, kavori_JpegRovel_getTiffEndian,
            kavori_JpegRovel_getExifTagCount, kavori_JpegRovel_getExifTagsInfo,
            kavori_JpegRovel_getAppSegmentInfo, kavori_JpegRovel_getAppSegmentPartial,
            kavori_JpegRovel_setExifTagUint8, kavori_JpegRovel_getExifTagUint8);
}

TEST(JpegRovel, SharesItsWork) {
    Codec codec(KAVORI_JPEG_ENCODE);
    const Call call(codec, true, kAnyState);
    EXPECT_EQ(std::min(Syscall_getNumberOfProcessors(&call->env), kPelThreads),
              Pel_getNumberOfWorkers(&call->pel));
}

TEST(JpegRovel, KeepsItsCallsInOrder) {
    Codec codec(1 | 2 | 64 | 128);
    Picture picture = slopes(64, 64);
    const kavori_ImageData image = picture.data();
    Bytes out(50000);

    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_start(codec)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_stop(codec)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_process(codec)));
    EXPECT_EQ(kNotSupported, code(kavori_JpegRovel_setFunction(codec, 0)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_setInputImage(codec, &image))) << "no function yet";

    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_start(codec))) << "no input yet";
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_setInputData(codec, out.data(), 10)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_setDcfThumbnail(codec))) << "only with EXIF data";
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &image));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_start(codec)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE)));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_process(codec))) << "no output yet";
    EXPECT_EQ(0, kavori_JpegRovel_setOutputData(codec, out.data(), 50000)) << "none is open";
    EXPECT_EQ(0, kavori_JpegRovel_process(codec));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_process(codec)));
    int32_t size = 0;
    EXPECT_EQ(0, kavori_JpegRovel_getOutputSize(codec, &size));
    EXPECT_EQ(0, kavori_JpegRovel_stop(codec));

    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_HEADER_ONLY));
    EXPECT_EQ(0, kavori_JpegRovel_setInputData(codec, out.data(), size));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputImage(codec, &image));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ(0, kavori_JpegRovel_getImageSize(codec, &size, &size));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_process(codec)));
}  // finalize stops the run

TEST(JpegRovel, RefusesWhatItCannotDo) {
    Codec codec(1 | 2);
    Picture picture = slopes(64, 64);
    kavori_ImageData image = picture.data();
    const std::string path(600, 'a');
    for (const int32_t length : {513, 600}) {
        EXPECT_EQ(kPathTooLong, code(kavori_JpegRovel_setInputFile(codec, path.c_str(), length)))
            << "in every state";
    }
    EXPECT_EQ(kNotSupported, code(kavori_JpegRovel_setImageFormat(codec, "UINT8")));
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE));
    EXPECT_EQ(kPathTooLong, code(kavori_JpegRovel_setOutputFile(codec, path.c_str(), 512)));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputFile(codec, "short", 512)) << "the length may be the field's";

    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &image));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputData(codec, nullptr, 0));
    EXPECT_EQ(0, kavori_JpegRovel_setImageFormat(codec, "RGBA8888"));
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_start(codec))) << "the image was set in another format";
    EXPECT_EQ(0, kavori_JpegRovel_setImageFormat(codec, "INT32"));
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &image));
    EXPECT_EQ(kNotSupported, code(kavori_JpegRovel_start(codec)));
    EXPECT_EQ(0, kavori_JpegRovel_setImageFormat(codec, "RGB888"));
    image.width = 65536;
    image.height = 1;
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &image));
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_start(codec)));
    image.planes[0] = nullptr;
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_setInputImage(codec, &image)));
    for (const int32_t pitch : {3 * 64 - 1, -3 * 64}) {
        const kavori_ImageDataEx overlapping = {64, 64, {picture.data().planes[0]}, {pitch}};
        EXPECT_EQ(kWrong, code(kavori_JpegRovel_setInputImageEx(codec, &overlapping))) << pitch;
    }
}

// What the other function was given does not stand for a picture, nor does that of an earlier run.
TEST(JpegRovel, UsesNoPictureOfAnEarlierRun) {
    Codec codec(1 | 2, 64, 64);
    Bytes jpeg = encode(codec, slopes(64, 64), kavori_JpegRovel_EncodeParam{16, 16, 3, 200});
    const auto size = static_cast<int32_t>(jpeg.size());
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE));
    EXPECT_EQ(0, kavori_JpegRovel_setInputData(codec, jpeg.data(), size));
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputData(codec, nullptr, 0));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_start(codec)));

    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE));
    EXPECT_EQ(0, kavori_JpegRovel_setInputData(codec, jpeg.data(), size));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_process(codec)));
}

TEST(JpegRovel, TellsNothingOfAnEarlierFile) {
    Codec codec(64 | 128, 64, 64);
    const Bytes earlier = encode(codec, slopes(64, 64), {8, 8, 3, 200}, KAVORI_JPEG_ENCODE_WITH_EXIF);
    const auto answers = [&] {
        int32_t width = -1, height = -1, bigEndian = -1, segments[16] = {};
        kavori_JpegRovel_getImageSize(codec, &width, &height);
        kavori_JpegRovel_getTiffEndian(codec, &bigEndian);
        kavori_JpegRovel_getAppSegmentInfo(codec, segments);
        return std::vector{width, height, bigEndian, segments[1]};
    };
    kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF);
    kavori_JpegRovel_setInputData(codec, earlier.data(), static_cast<int32_t>(earlier.size()));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ((std::vector{64, 64, 1, 1}), answers());
    EXPECT_EQ(0, kavori_JpegRovel_stop(codec));

    kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF);
    kavori_JpegRovel_setInputFile(codec, "/no/such.jpg", 12);
    EXPECT_EQ(kDamaged, code(kavori_JpegRovel_start(codec)));
    EXPECT_EQ((std::vector{0, 0, 0, 0}), answers());
}

TEST(JpegRovel, ForgetsMetadataWithItsFunction) {
    Codec codec(64 | 128, 64, 64);
    const uint16_t turned = 6;
    const auto describe = [&] {
        EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_WITH_EXIF));
        EXPECT_EQ(0, kavori_JpegRovel_setExifTagUint16(codec, 0, 274, &turned, 1));
        EXPECT_EQ(0, kavori_JpegRovel_setDcfThumbnail(codec));
    };
    describe();
    const Bytes jpeg = encode(codec, slopes(64, 64), {8, 8, 3, 200});
    EXPECT_EQ((Bytes{0xFF, 0xD8, 0xFF, 0xDB}), Bytes(jpeg.begin(), jpeg.begin() + 4));

    describe();
    kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF);
    kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    int32_t tags = -1;
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagCount(codec, 0, &tags));
    EXPECT_EQ(0, tags);
}

TEST(JpegRovel, KeepsParametersInRange) {
    Codec codec(1);
    const kavori_JpegRovel_EncodeParam odd = {12, 16, 2, 300};
    kavori_JpegRovel_EncodeParam encode;
    EXPECT_EQ(0, kavori_JpegRovel_setEncodeParam(codec, &odd));
    EXPECT_EQ(0, kavori_JpegRovel_getEncodeParam(codec, &encode));
    EXPECT_EQ(8, encode.mcuWidth);
    EXPECT_EQ(16, encode.mcuHeight);
    EXPECT_EQ(3, encode.components);
    EXPECT_EQ(256, encode.quality);

    const kavori_JpegRovel_DecodeParam most = {2, 3, 1, 255, 255, 255}, over = {1, 4, 2, 256, 5, 256};
    kavori_JpegRovel_DecodeParam decode;
    EXPECT_EQ(0, kavori_JpegRovel_setDecodeParam(codec, &most));
    EXPECT_EQ(0, kavori_JpegRovel_setDecodeParam(codec, &over));
    EXPECT_EQ(0, kavori_JpegRovel_getDecodeParam(codec, &decode));
    const kavori_JpegRovel_DecodeParam expected = {1, 3, 1, 255, 5, 255};
    EXPECT_EQ(0, std::memcmp(&expected, &decode, sizeof expected));

    char name[8] = "-------";
    EXPECT_EQ(0, kavori_JpegRovel_getImageFormat(codec, name, 4));
    EXPECT_STREQ("RGB8---", name);
    EXPECT_EQ(0, kavori_JpegRovel_getImageFormat(codec, name, 8));
    EXPECT_STREQ("RGB888", name);
}

// What the callbacks hand to the codec.
struct Extras {
    Bytes note;
    std::vector<Bytes> segments;
    int32_t noteOffset = 0;
    int32_t result = 0;
    int32_t size = -1;  // told in place of the real one

    kavori_JpegRovel_Callback callbacks() {
        kavori_JpegRovel_Callback table = {};
        table.userContext = this;
        table.getMakerNote = [](void* context, int32_t offset, void* buffer, int32_t* size) {
            auto* extras = static_cast<Extras*>(context);
            extras->noteOffset = offset;
            return extras->give(extras->note, buffer, size);
        };
        table.getAppSegmentData = [](void* context, void* buffer, int32_t* size, int32_t index) {
            auto* extras = static_cast<Extras*>(context);
            return extras->give(extras->segments[index], buffer, size);
        };
        return table;
    }
    int32_t give(const Bytes& bytes, void* buffer, int32_t* room) const {
        EXPECT_GE(*room, static_cast<int32_t>(bytes.size()));
        std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t*>(buffer));
        *room = size >= 0 ? size : static_cast<int32_t>(bytes.size());
        return result;
    }
};

TEST(JpegRovel, CarriesMetadataThroughAFile) {
    Extras extras;
    extras.note = Bytes(1000, 'n');
    extras.segments = {{0xFF, 0xE2, 0, 5, 'a', 'b', 'c'}, {0xFF, 0xE2, 0, 4, 'd', 'e'}};
    const kavori_JpegRovel_Callback callbacks = extras.callbacks();
    Codec codec(64 | 128, 64, 64, "RGB888", &callbacks);
    const uint16_t upright = 6, sizes[] = {1, 2, 3};
    const char date[] = "2015:07:30 00:00:00";
    const double altitude = 12.5;
    const int32_t biases[] = {-1, 3, 7, 8};
    const Bytes jpeg = encode(
        codec, slopes(64, 64), {8, 8, 3, 200}, KAVORI_JPEG_ENCODE_WITH_EXIF, [&](kavori_JpegRovel* codec) {
            EXPECT_EQ(0, kavori_JpegRovel_setTiffEndian(codec, 0));
            EXPECT_EQ(kWrong, code(kavori_JpegRovel_setTiffEndian(codec, 2)));
            EXPECT_EQ(0, kavori_JpegRovel_setExifTagUint16(codec, 0, 274, &upright, 1));
            EXPECT_EQ(0, kavori_JpegRovel_setExifTagUint16(codec, 2, 9, sizes, 3));
            EXPECT_EQ(0, kavori_JpegRovel_setExifTagAscii(codec, 1, 36867, date, sizeof date));
            EXPECT_EQ(0, kavori_JpegRovel_setExifTagDouble(codec, 3, 6, &altitude, 1));
            EXPECT_EQ(0, kavori_JpegRovel_setExifMakernote(codec));
            EXPECT_EQ(0, kavori_JpegRovel_setExifTagRational(codec, 1, 37380, biases, 2));
            EXPECT_EQ(kWrong, code(kavori_JpegRovel_setExifTagUint32(codec, 0, 34665, biases, 1)))
                << "managed";
            EXPECT_EQ(kWrong, code(kavori_JpegRovel_setExifTagUint16(codec, 4, 513, sizes, 1)));
            EXPECT_EQ(kWrong, code(kavori_JpegRovel_setExifTagUint16(codec, 5, 9, sizes, 1)));
            EXPECT_EQ(0, kavori_JpegRovel_setAppSegment(codec, 2));
        });
    EXPECT_TRUE(std::equal(extras.note.begin(), extras.note.end(), jpeg.begin() + extras.noteOffset));

    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF));
    EXPECT_EQ(0, kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size())));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    void* value = nullptr;
    int32_t count = 0, order = -1;
    EXPECT_EQ(0, kavori_JpegRovel_getTiffEndian(codec, &order));
    EXPECT_EQ(0, order);
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagUint16(codec, 2, 9, &value, &count));
    EXPECT_EQ(3, count);
    EXPECT_EQ(0, std::memcmp(sizes, value, sizeof sizes));
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagAscii(codec, 1, 36867, &value, &count));
    EXPECT_STREQ(date, static_cast<char*>(value));
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagDouble(codec, 3, 6, &value, &count));
    EXPECT_EQ(0, std::memcmp(&altitude, value, sizeof altitude));
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagRational(codec, 1, 37380, &value, &count));
    EXPECT_EQ(0, std::memcmp(biases, value, sizeof biases));
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagUndefined(codec, 1, 37500, &value, &count));
    EXPECT_EQ(1000, count);
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_getExifTagUint32(codec, 0, 274, &value, &count)))
        << "another type";
    EXPECT_EQ(kNoTag, code(kavori_JpegRovel_getExifTagUint32(codec, 0, 34665, &value, &count)));

    kavori_JpegRovel_ExifTagInfo tags[2] = {};
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagCount(codec, 1, &count));
    EXPECT_EQ(3, count);
    EXPECT_EQ(0, kavori_JpegRovel_getExifTagsInfo(codec, 1, tags, 2));
    EXPECT_EQ(36867, tags[0].tag);
    EXPECT_EQ(1000u, tags[1].size);

    int32_t counts[16];
    EXPECT_EQ(0, kavori_JpegRovel_getAppSegmentInfo(codec, counts));
    EXPECT_EQ(1, counts[1]);
    EXPECT_EQ(2, counts[2]);
    char text[8] = {};
    int32_t size = 8;
    EXPECT_EQ(0, kavori_JpegRovel_getAppSegmentPartial(codec, 2, 1, text, &size, 4));
    EXPECT_EQ(2, size);
    EXPECT_STREQ("de", text);
    EXPECT_EQ(kOutOfOrder, code(kavori_JpegRovel_getAppSegmentPartial(codec, 2, 2, text, &size, 4)));
    EXPECT_EQ(kWrong, code(kavori_JpegRovel_getAppSegmentPartial(codec, 2, 0, text, &size, 7)));

    Picture picture = emptyPicture(64, 64);
    const kavori_ImageData output = picture.data();
    EXPECT_EQ(0, kavori_JpegRovel_setOutputImage(codec, &output));
    EXPECT_EQ(0, kavori_JpegRovel_process(codec)) << "looking at segments leaves the picture alone";
    EXPECT_LT(distance(slopes(64, 64), picture), 4);
    EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
}

// To the store an empty value of tag 0 looks like a free slot, and tag 514 like the thumbnail's length.
TEST(JpegRovel, KeepsTheExifBlockWholeUnderOddTags) {
    Codec codec(64 | 128, 64, 64);
    const char make[] = {'K', 'a', 'v', 'o', 'r', 'i'};
    for (const int32_t doubles : {1, 0}) {
        const double number = 2.5;
        const Bytes jpeg =
            encode(codec, slopes(64, 64), {8, 8, 3, 200}, KAVORI_JPEG_ENCODE_WITH_EXIF,
                   [&](kavori_JpegRovel* codec) {
                       EXPECT_EQ(kWrong, code(kavori_JpegRovel_setExifTagUndefined(codec, 0, 0, make, 0)));
                       EXPECT_EQ(0, kavori_JpegRovel_setExifTagAscii(codec, 0, 271, make, sizeof make));
                       EXPECT_EQ(0, kavori_JpegRovel_setExifTagDouble(codec, 4, 514, &number, doubles));
                       EXPECT_EQ(0, kavori_JpegRovel_setDcfThumbnail(codec));
                   });
        const uint8_t lengthEntry[] = {2, 2, 0, 4, 0, 0, 0, 1}, startOfImage[] = {0xFF, 0xD8};
        const auto length = std::search(jpeg.begin(), jpeg.end(), lengthEntry, lengthEntry + 8) + 8;
        const auto thumbnail = std::search(jpeg.begin() + 2, jpeg.end(), startOfImage, startOfImage + 2);
        EXPECT_EQ(jpeg.begin() + 4 + (jpeg[4] << 8 | jpeg[5]) - thumbnail, length[2] << 8 | length[3])
            << doubles;

        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE_WITH_EXIF);
        kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size()));
        EXPECT_EQ(0, kavori_JpegRovel_start(codec));
        void* value = nullptr;
        int32_t count = 0;
        ASSERT_EQ(0, kavori_JpegRovel_getExifTagAscii(codec, 0, 271, &value, &count));
        EXPECT_STREQ("Kavori", static_cast<char*>(value)) << "written without a terminator, as cameras do";
        EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
    }
}

TEST(JpegRovel, ChecksWhatCallbacksSay) {
    Extras extras;
    extras.segments = {{0xFF, 0xE2, 0, 2}};
    const kavori_JpegRovel_Callback callbacks = extras.callbacks();
    Picture picture = slopes(16, 16);
    const kavori_ImageData input = picture.data();
    const auto run = [&](bool note) {
        Codec codec(128, 64, 64, "RGB888", &callbacks);
        kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_ENCODE_WITH_EXIF);
        kavori_JpegRovel_setInputImage(codec, &input);
        kavori_JpegRovel_setOutputFile(codec, "/dev/null", 9);  // the callbacks have nothing to do with files
        EXPECT_EQ(0,
                  note ? kavori_JpegRovel_setExifMakernote(codec) : kavori_JpegRovel_setAppSegment(codec, 1));
        const int32_t status = kavori_JpegRovel_start(codec);
        return code(status ? status : kavori_JpegRovel_process(codec));
    };
    for (const bool note : {false, true}) {
        EXPECT_EQ(0u, run(note));
        extras.result = static_cast<int32_t>(kDamaged);
        EXPECT_EQ(kDamaged, run(note));
        extras.result = 0;
        extras.size = 65538;
        EXPECT_EQ(kWrong, run(note));
        extras.size = -1;
    }
}

}  // namespace
}  // namespace KAV_ENGINE
