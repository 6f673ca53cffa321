// Gives out quantised coefficients, turned by quarter turns in the frequency domain: a block moves to its new
// place, and its coefficients are transposed and change their signs.
#include <algorithm>
#include <cstring>

#include "jpeg/decoder/scan.h"
#include "jpeg/scale/common.h"

namespace KAV_ENGINE {

namespace {

// One pixel of a plane holds one coefficient.
void writeBlock(uint8_t* out, const int16_t* block, int32_t rotation) {
    for (int32_t v = 0; v < 8; ++v) {
        for (int32_t u = 0; u < 8; ++u) {
            // The decoder's blocks are transposed already.
            const int32_t value = isQuarterTurn(rotation) ? block[8 * v + u] : block[8 * u + v];
            const int32_t flipped = rotation == 1 ? v : rotation == 2 ? u + v : rotation == 3 ? u : 0;
            const int32_t turned = flipped % 2 != 0 ? -value : value;
            std::memcpy(out + (8 * v + u) * sizeof turned, &turned, sizeof turned);
        }
    }
}

const JpegDecComponent& componentOf(const JpegDec* dec, int32_t i) {
    return dec->picture.components[dec->picture.firstComponentId + i];
}

// Places the blocks of a component as if they were the pixels of a picture of whole MCUs.
Turn blockTurn(const JpegDecOutput& output, const JpegDecComponent& component) {
    int32_t columns = component.h * (output.scaledWidth / output.scaledMcuWidth);
    int32_t rows = component.v * (output.scaledHeight / output.scaledMcuHeight);
    if (isQuarterTurn(output.rotation)) std::swap(columns, rows);
    return Turn(output.rotation, columns, rows);
}

// An MCU is written only when the first block of each component has a place.
bool hasPlace(const JpegDec* dec, const Image planes[], int32_t mcuX, int32_t mcuY) {
    for (int32_t i = 0; i < dec->picture.componentCount; ++i) {
        const JpegDecComponent& component = componentOf(dec, i);
        const Turn turn = blockTurn(dec->output, component);
        for (int32_t corner = 0; corner < 2; ++corner) {
            const int32_t column = component.h * mcuX + corner * (component.h - 1);
            const int32_t row = component.v * mcuY + corner * (component.v - 1);
            const int32_t x = turn.x(column, row);
            const int32_t y = turn.y(column, row);
            if (x < 0 || y < 0 || y >= planes[i].height || x >= planes[i].width / 64) return false;
        }
    }
    return true;
}

bool areCoefficientPlanes(const Image planes[], int32_t count) {
    for (int32_t i = 0; i < count; ++i) {
        if (planes[i].format != kInt32 || planes[i].width % 64 != 0) return false;
    }
    return true;
}

}  // namespace

Status JpegDec_decodeMCUDCTCoeff(JpegDec* dec, Image planes[], const JpegDecRect* mcuRect) {
    const bool wanted = planes && mcuRect && mcuRect->x1 > 0 && mcuRect->y1 > 0 &&
                        (dec->mode & kDecodePixels) && hasPlace(dec, planes, mcuRect->x0, mcuRect->y0);
    int16_t(*blocks)[64] = decodeCoefficients(dec, wanted);
    for (int32_t i = 0; wanted && i < dec->picture.componentCount; ++i) {
        const JpegDecComponent& component = componentOf(dec, i);
        const Turn turn = blockTurn(dec->output, component);
        for (int32_t b = 0; b < component.h * component.v; ++b) {
            const int32_t column = component.h * mcuRect->x0 + b % component.h;
            const int32_t row = component.v * mcuRect->y0 + b / component.h;
            uint8_t* out = turn.pixel(&planes[i], 64 * sizeof(int32_t), column, row);
            writeBlock(out, *blocks++, dec->output.rotation);
        }
    }
    advanceMcu(dec);
    return kOk;
}

Status JpegDec_readDCTCoeffMCUScanline(JpegDec* dec, Image planes[], int32_t x0, int32_t y0) {
    if (!canDecode(dec) || dec->output.rotation < 0 || dec->output.rotation > 3) return kInvalidState;
    if (!areCoefficientPlanes(planes, dec->picture.componentCount)) return kInvalidArgument;
    const int32_t row = dec->mcuY;
    if (row >= dec->picture.mcuRows) return kOk;
    while (dec->mcuY == row) {
        const JpegDecRect place = {x0 + dec->mcuX, y0 + row, x0 + dec->mcuX + 1, y0 + row + 1};
        JpegDec_decodeMCUDCTCoeff(dec, planes, &place);
    }
    return kOk;
}

Status JpegDec_readDCTCoeff(JpegDec* dec, Image planes[], int32_t x0, int32_t y0) {
    Status status = kOk;
    for (int32_t row = 0; row < std::max(dec->picture.mcuRows, 1) && !failed(status); ++row) {
        status = JpegDec_readDCTCoeffMCUScanline(dec, planes, x0, y0);
    }
    return status;
}

}  // namespace KAV_ENGINE
