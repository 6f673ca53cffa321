// The JPEG codec as a program uses it, and an independent reader of what it writes.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "kavori/jpeg_rovel.h"

#ifdef KAVORI_HAS_LIBJPEG
#include <jpeglib.h>
#endif

namespace KAV_ENGINE {

using Bytes = std::vector<uint8_t>;

// Pixels of three bytes, or one for grey pictures.
struct Picture {
    int32_t width = 0, height = 0;
    Bytes pixels;
    int32_t warnings = 0;  // of the independent reader

    // The record points into `pixels` and owns nothing, so it holds good until the vector is
    // resized or the picture goes away. Callers keep the picture in a local variable until the
    // codec has stopped.
    kavori_ImageData data() { return {width, height, {pixels.data()}}; }
};

inline Picture emptyPicture(int32_t width, int32_t height) {
    // `size_t{3}` comes first so that the whole product is computed in size_t and not in int32_t.
    // 640 by 480 gives 921600 zero bytes.
    return {width, height, Bytes(size_t{3} * width * height), 0};
}

// Smooth colours, so that a picture with halved chroma differs little from it.
inline Picture slopes(int32_t width, int32_t height) {
    Picture picture = emptyPicture(width, height);
    for (int32_t i = 0; i < width * height; ++i) {
        const double x = i % width, y = i / width;
        // The amplitudes keep the three channels within 28 to 228, 38 to 218 and 40 to 140, so the
        // cast to a byte cannot overflow.
        const double colour[3] = {128 + 100 * std::sin(x / 40), 128 + 90 * std::cos(y / 35),
                                  90 + 50 * std::sin((x + y) / 60)};
        for (int32_t c = 0; c < 3; ++c) picture.pixels[3 * i + c] = static_cast<uint8_t>(colour[c]);
    }
    return picture;
}

inline Picture noise(int32_t width, int32_t height) {
    Picture picture = emptyPicture(width, height);
    uint32_t seed = 1;
    for (uint8_t& sample : picture.pixels) {
        // The seed is fixed and unsigned arithmetic wraps, so every call with the same size gives
        // the same picture. The top byte is taken because the low bits of such a generator repeat
        // after short periods; the first sample is 1015568748 >> 24 = 60.
        seed = seed * 1664525 + 1013904223;
        sample = static_cast<uint8_t>(seed >> 24);
    }
    return picture;
}

// Root of the mean squared difference; huge when the sizes differ.
inline double distance(const Picture& a, const Picture& b) {
    // Comparing the pixel counts as well tells a grey picture from a coloured one of equal width
    // and height, and keeps the loop below within both vectors.
    if (a.width != b.width || a.height != b.height || a.pixels.size() != b.pixels.size()) return 1e9;
    double sum = 0;
    for (size_t i = 0; i < a.pixels.size(); ++i) sum += std::pow(a.pixels[i] - b.pixels[i], 2);
    return std::sqrt(sum / static_cast<double>(a.pixels.size()));
}

// An instance in a buffer of its own; whatever it allocated must be given back at its end.
class Codec {
  public:
    explicit Codec(int32_t functions, int32_t width = 640, int32_t height = 480,
                   const char* format = "RGB888", const kavori_JpegRovel_Callback* callbacks = nullptr) {
        const int32_t size = kavori_JpegRovel_getBufferSize(format, width, height, 0, 0, functions);
        buffer_.reset(new uint8_t[size]);
        EXPECT_EQ(0, kavori_JpegRovel_initialize(&codec_, buffer_.get(), size, callbacks));
        EXPECT_EQ(0, kavori_JpegRovel_setImageFormat(&codec_, format));
    }
    // The body of the destructor runs before the members are destroyed, so `buffer_` still exists
    // while the instance in it is finalized.
    ~Codec() { EXPECT_EQ(0, kavori_JpegRovel_finalize(&codec_)); }
    Codec(const Codec&) = delete;
    Codec& operator=(const Codec&) = delete;
    // Lets a Codec stand wherever the C calls expect a pointer to the handle.
    operator kavori_JpegRovel*() { return &codec_; }

  private:
    std::unique_ptr<uint8_t[]> buffer_;
    kavori_JpegRovel codec_ = nullptr;
};

using Preparation = std::function<void(kavori_JpegRovel*)>;

// Encodes into the codec's own memory. `prepare` runs before start.
inline Bytes encode(Codec& codec, Picture picture, const kavori_JpegRovel_EncodeParam& param,
                    int32_t function = KAVORI_JPEG_ENCODE, const Preparation& prepare = nullptr) {
    // `picture` is a copy by value because data() is not const. It lives until the function
    // returns, so the pointer in `input` outlasts process and stop.
    const kavori_ImageData input = picture.data();
    EXPECT_EQ(0, kavori_JpegRovel_setEncodeParam(codec, &param));
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, function));
    EXPECT_EQ(0, kavori_JpegRovel_setInputImage(codec, &input));
    EXPECT_EQ(0, kavori_JpegRovel_setOutputData(codec, nullptr, 0));
    // It runs after the setters above, so it can replace any of their settings for this one run.
    if (prepare) prepare(codec);
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    EXPECT_EQ(0, kavori_JpegRovel_process(codec));
    // No output buffer was given, so the size is asked for after process, and the bytes are copied
    // out before stop.
    int32_t size = 0;
    EXPECT_EQ(0, kavori_JpegRovel_getOutputSize(codec, &size));
    Bytes jpeg(size);
    EXPECT_EQ(0, kavori_JpegRovel_getOutputData(codec, jpeg.data()));
    EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
    return jpeg;
}

inline Bytes encode(const Picture& picture, const kavori_JpegRovel_EncodeParam& param) {
    Codec codec(KAVORI_JPEG_ENCODE, picture.width, picture.height);
    return encode(codec, picture, param);
}

// Decodes into a picture of the given size; 0 and 0 take the file's.
inline Picture decode(Codec& codec, const Bytes& jpeg, const kavori_JpegRovel_DecodeParam& param = {},
                      int32_t width = 0, int32_t height = 0) {
    EXPECT_EQ(0, kavori_JpegRovel_setFunction(codec, KAVORI_JPEG_DECODE));
    EXPECT_EQ(0, kavori_JpegRovel_setDecodeParam(codec, &param));
    EXPECT_EQ(0, kavori_JpegRovel_setInputData(codec, jpeg.data(), static_cast<int32_t>(jpeg.size())));
    EXPECT_EQ(0, kavori_JpegRovel_start(codec));
    // The file's size is asked for after start, when the input has been given. A width of 0 alone
    // decides this, and the height is then overwritten too.
    if (width == 0) kavori_JpegRovel_getImageSize(codec, &width, &height);
    // The picture has three bytes a pixel, which suits the RGB888 a Codec has by default. It is
    // made this late because its size may come from the file, so the output image is set between
    // start and process.
    Picture picture = emptyPicture(width, height);
    const kavori_ImageData output = picture.data();
    EXPECT_EQ(0, kavori_JpegRovel_setOutputImage(codec, &output));
    EXPECT_EQ(0, kavori_JpegRovel_process(codec));
    EXPECT_EQ(0, kavori_JpegRovel_stop(codec));
    return picture;
}

#ifdef KAVORI_HAS_LIBJPEG
// Ends the program on damaged files.
inline Picture readWithLibjpeg(const Bytes& jpeg) {
    jpeg_decompress_struct info;
    jpeg_error_mgr errors;
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    // libjpeg reads straight from this memory, so `jpeg` has to stay unchanged until the
    // decompressor is done.
    jpeg_mem_src(&info, jpeg.data(), jpeg.size());
    jpeg_read_header(&info, TRUE);
    jpeg_start_decompress(&info);
    Picture picture;
    picture.width = static_cast<int32_t>(info.output_width);
    picture.height = static_cast<int32_t>(info.output_height);
    // The output fields are filled in by jpeg_start_decompress. By default there are 3 components
    // for colour and 1 for grey, hence the two kinds of Picture.
    const size_t rowBytes = size_t{info.output_width} * info.output_components;
    picture.pixels.resize(rowBytes * info.output_height);
    // jpeg_read_scanlines advances `output_scanline` by the rows it delivered, which both ends the
    // loop and selects the next row's address.
    while (info.output_scanline < info.output_height) {
        JSAMPROW row = &picture.pixels[rowBytes * info.output_scanline];
        jpeg_read_scanlines(&info, &row, 1);
    }
    jpeg_finish_decompress(&info);
    // Read after jpeg_finish_decompress, so that warnings about the end of the file count as well.
    picture.warnings = static_cast<int32_t>(errors.num_warnings);
    jpeg_destroy_decompress(&info);
    return picture;
}
#endif

}  // namespace KAV_ENGINE
