// One way to address the samples of every YUV format, planar, semi-planar or interleaved.
#pragma once

#include <cstddef>
#include <cstdint>

#include "image/image.h"

namespace KAV_ENGINE {

constexpr int32_t evenUp(int32_t value) {
    return (value + 1) & ~1;
}

struct YuvPlanes {
    uint8_t* luma;
    ptrdiff_t lumaPitch;
    int32_t pairBytes;   // from one pair of luma columns to the next
    int32_t column[2];   // the bytes of both columns in a pair
    uint8_t* chroma[2];  // U and V
    ptrdiff_t chromaPitch[2];
    int32_t chromaBytes;     // from one chroma sample to the next
    int32_t shiftX, shiftY;  // 1 where two columns or rows share their chroma

    // For kYuv444Yuv and the formats with shared chroma.
    explicit YuvPlanes(const Image* image) {
        const ImageFormat format = image->format;
        luma = image->plane0;
        lumaPitch = image->pitch0;
        pairBytes = 2;
        column[0] = 0;
        column[1] = 1;
        shiftX = 1;
        shiftY = format == kYuv420Planar || format == kYuv420Semiplanar || format == kYvu420Semiplanar;
        if (format == kYuv444Yuv) {
            pairBytes = 6;
            column[1] = 3;
            shiftX = 0;
            setChroma(image->plane0 + 1, image->plane0 + 2, image->pitch0, image->pitch0, 3);
        } else if (format <= kYuv422Uvyy) {
            int32_t u = 0, v = 0;
            pairBytes = 4;
            ImageYuv422Interleaved_getYuvIndex(&column[0], &column[1], &u, &v, format);
            setChroma(image->plane0 + u, image->plane0 + v, image->pitch0, image->pitch0, 4);
        } else if (format == kYuv420Planar || format == kYuv422Planar) {
            setChroma(image->plane1, image->plane2, image->pitch1, image->pitch2, 1);
        } else {
            const int32_t u = format == kYvu420Semiplanar || format == kYvu422Semiplanar;
            setChroma(image->plane1 + u, image->plane1 + 1 - u, image->pitch1, image->pitch1, 2);
        }
    }

    int32_t lumaOffset(int32_t x) const { return (x >> 1) * pairBytes + column[x & 1]; }
    uint8_t* lumaRow(int32_t y) const { return luma + y * lumaPitch; }
    uint8_t& lumaAt(int32_t x, int32_t y) const { return lumaRow(y)[lumaOffset(x)]; }

    // In chroma samples and rows; `which` is 0 for U and 1 for V.
    uint8_t& chromaAt(int32_t which, int32_t x, int32_t y) const {
        return chroma[which][y * chromaPitch[which] + x * chromaBytes];
    }

  private:
    void setChroma(uint8_t* u, uint8_t* v, int32_t pitchU, int32_t pitchV, int32_t bytes) {
        chroma[0] = u;
        chroma[1] = v;
        chromaPitch[0] = pitchU;
        chromaPitch[1] = pitchV;
        chromaBytes = bytes;
    }
};

}  // namespace KAV_ENGINE
