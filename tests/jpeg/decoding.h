// Decodes JPEG files from tests/data, or from memory, in one call.
#pragma once

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "jpeg/decoder/decoder.h"
#include "jpeg/streams/streams.h"
#include "support/test_env.h"

namespace KAV_ENGINE {

using Bytes = std::vector<uint8_t>;

inline Bytes readFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
}

inline Bytes testData(const std::string& name) {
    const Bytes bytes = readFile(KAV_TEST_DATA "/" + name + ".jpg");
    EXPECT_FALSE(bytes.empty()) << name;
    return bytes;
}

// The picture that the files of tests/data were made from: by cjpeg -quality 92, with the options that their
// names tell; exif.jpg by the codec itself. In luma_dc_first.jpg, luma has a first DC scan of its own, and
// the scans that refine it are interleaved.
constexpr int32_t kTestWidth = 45;
constexpr int32_t kTestHeight = 37;

inline uint8_t testSample(int32_t x, int32_t y, int32_t channel) {
    const int32_t samples[3] = {40 + 4 * x, 230 - 3 * y - x, 60 + 2 * x + 2 * y};
    return static_cast<uint8_t>(samples[channel]);
}

// With `count` fill bytes before each restart marker.
inline Bytes withFillBytes(const Bytes& file, int32_t count) {
    Bytes filled;
    for (size_t i = 0; i < file.size(); ++i) {
        const bool restarts = i + 1 < file.size() && file[i] == 0xFF && (file[i + 1] & 0xF8) == 0xD0;
        filled.insert(filled.end(), restarts ? 1 + count : 1, file[i]);
    }
    return filled;
}

// A decoder over a file in memory.
class Decoding {
  public:
    explicit Decoding(const Bytes& file, uint32_t heapSize = 1 << 22) : env(heapSize), file_(file) {
        construct_JpegDec(&dec, env);
        construct_IStreamMemory(&stream, env);
        IStreamMemory_setMemory(&stream, file_.data(), file_.data() + file_.size());
    }
    ~Decoding() {
        JpegDec_end(&dec);
        destruct_JpegDec(&dec);
    }

    // Everything before begin; may be repeated.
    Status open(uint32_t mode = kDecodePixels, JpegMap* map = nullptr, int32_t groupFactor = 0) {
        stream.seek(&stream, 0);
        Status status = JpegDec_init(&dec, 16, 16);
        if (!failed(status)) status = JpegDec_setMode(&dec, mode, map, groupFactor);
        if (!failed(status)) status = JpegDec_header(&dec, &stream);
        return failed(status) ? status : JpegDec_moveToScanHead(&dec);
    }

    Status decode(Image* image, ImageFormat format, int32_t scale = 0) {
        Status status = open();
        if (!failed(status)) status = JpegDec_begin(&dec, format, scale, 0);
        if (!failed(status)) {
            status = Image_init(image, dec.output.scaledWidth, dec.output.scaledHeight, nullptr, format);
        }
        return failed(status) ? status : JpegDec_read(&dec, image, 0, 0);
    }

    TestEnv env;
    JpegDec dec;
    IStreamMemory stream;

  private:
    Bytes file_;
};

inline Bytes pixelsOf(const Image* image) {
    const uint8_t* begin = image->plane0;
    return Bytes(begin, begin + Image_getSize(image->width, image->height, image->format, kTotalBytes));
}

}  // namespace KAV_ENGINE
