#include "jpeg/encoder/encoder.h"

#include <algorithm>
#include <cstring>

#include "core/env.h"
#include "image/image.h"
#include "jpeg/dct_tables.h"
#include "jpeg/decoder/map.h"
#include "jpeg/encoder/forward_dct.h"

namespace KAV_ENGINE {

namespace {

// In natural order; entries from the 10th diagonal on are the same in both tables.
constexpr uint8_t kBaseQuantisation[2][64] = {{16, 12, 14,  16,  24,  40,  58,  72,   //
                                               12, 14, 16,  24,  40,  58,  72,  92,   //
                                               14, 16, 24,  40,  58,  72,  92,  109,  //
                                               16, 24, 40,  58,  72,  92,  109, 109,  //
                                               24, 40, 58,  72,  92,  109, 109, 112,  //
                                               40, 58, 72,  92,  109, 109, 121, 128,  //
                                               58, 72, 92,  109, 109, 121, 128, 160,  //
                                               72, 92, 109, 109, 121, 128, 160, 192},
                                              {17, 18, 24,  47,  99,  99,  99,  99,   //
                                               18, 21, 26,  66,  99,  99,  99,  99,   //
                                               24, 26, 56,  99,  99,  99,  99,  109,  //
                                               47, 66, 99,  99,  99,  99,  109, 109,  //
                                               99, 99, 99,  99,  99,  109, 109, 121,  //
                                               99, 99, 99,  99,  109, 109, 121, 128,  //
                                               99, 99, 99,  109, 109, 121, 128, 160,  //
                                               99, 99, 109, 109, 121, 128, 160, 192}};

// Q8 factor of the base tables: 128 leaves them as they are, 256 makes every entry 1.
constexpr int32_t quantisationScale(int32_t quality) {
    if (quality > 256) return 0;
    return quality > 128 ? (256 - quality) * 2 : 32768 / std::max(quality, 1);
}

void setQuality(JpegEnc* encoder, int32_t quality) {
    const int32_t scale = quantisationScale(quality);
    for (int32_t table = 0; table < 2; ++table) {
        for (int32_t i = 0; i < 64; ++i) {
            const int32_t natural = 8 * (i % 8) + i / 8;
            encoder->quantisation[table][i] =
                std::clamp(scale * kBaseQuantisation[table][natural] >> 8, 1, 255);
        }
        makeDivisors(encoder->divisors[table], encoder->quantisation[table]);
    }
}

// Repeats the last valid column, then the last valid row, over the rest of width x height samples, which lie
// in up to 2x2 blocks.
void replicateEdges(uint8_t (*blocks)[64], int32_t width, int32_t height, int32_t validWidth,
                    int32_t validHeight) {
    const auto sample = [=](int32_t x, int32_t y) -> uint8_t& {
        return blocks[2 * (y / 8) + x / 8][8 * (y % 8) + x % 8];
    };
    for (int32_t y = 0; y < validHeight; ++y) {
        for (int32_t x = validWidth; x < width; ++x) sample(x, y) = sample(validWidth - 1, y);
    }
    for (int32_t y = validHeight; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) sample(x, y) = sample(x, validHeight - 1);
    }
}

const JpegHuffmanEnc* dcTable(const JpegEnc* encoder, int32_t component) {
    return &encoder->huffman[encoder->dcSelectors[component]];
}
const JpegHuffmanEnc* acTable(const JpegEnc* encoder, int32_t component) {
    return &encoder->huffman[2 + encoder->acSelectors[component]];
}

void saveMapState(JpegEnc* encoder) {
    if (!encoder->map) return;
    constexpr uint32_t kNoEobRun = 0;
    JpegMap_saveState4Enc(encoder->map, JpegBitOStream_pos(&encoder->bits), encoder->predictors, &kNoEobRun);
}

void encodeBlock(JpegEnc* encoder, int32_t component, const uint8_t* samples) {
    JpegEncFunc_forwardDCT_SIMD(encoder->coefficients, samples,
                                encoder->divisors[encoder->component[component].table], nullptr);
    JpegEncFunc_huffmanEncBaseline(&encoder->bits, &encoder->predictors[component],
                                   dcTable(encoder, component), acTable(encoder, component),
                                   encoder->coefficients, encoder->zigzag);
}

}  // namespace

Status construct_JpegEnc(JpegEnc* encoder, Env* env) {
    *encoder = {};
    encoder->bigEndian = 1;
    encoder->writesAppSegments = 1;
    encoder->env = env;
    std::copy_n(kZigzag, 64, encoder->zigzag);
    for (JpegHuffmanEnc& table : encoder->huffman) construct_JpegHuffmanEnc(&table, env);
    return construct_JpegBitOStream(&encoder->bits, env);
}

Status destruct_JpegEnc(JpegEnc* encoder) {
    for (JpegHuffmanEnc& table : encoder->huffman) destruct_JpegHuffmanEnc(&table);
    return destruct_JpegBitOStream(&encoder->bits);
}

Status JpegEnc_init(JpegEnc* encoder) {
    Status status = kOk;
    for (JpegHuffmanEnc& table : encoder->huffman) status |= JpegHuffmanEnc_init(&table);
    return status;
}

Status JpegEnc_begin(JpegEnc* encoder, int32_t format, int32_t width, int32_t height, int32_t mcuWidth,
                     int32_t mcuHeight, int32_t components, int32_t quality, int32_t restartInterval,
                     int32_t appSegments) {
    const bool grey = components == 1;  // an MCU of one component is always one block
    encoder->format = format;
    encoder->width = width;
    encoder->height = height;
    encoder->mcuWidth = grey ? 8 : mcuWidth;
    encoder->mcuHeight = grey ? 8 : mcuHeight;
    encoder->components = components;
    encoder->quality = quality;
    encoder->restartInterval = restartInterval;
    encoder->appSegments = appSegments;
    encoder->appSegmentBytes = 0;
    encoder->stream = nullptr;
    encoder->startPosition = encoder->endPosition = 0;
    encoder->map = nullptr;
    encoder->headerWritten = 0;
    encoder->mcuColumns = (width - 1) / encoder->mcuWidth + 1;
    encoder->mcuRows = (height - 1) / encoder->mcuHeight + 1;
    for (int32_t i = 0; i < 3; ++i) {
        encoder->component[i] = i == 0 ? JpegEncComponent{encoder->mcuWidth / 8, encoder->mcuHeight / 8, 0}
                                       : JpegEncComponent{1, 1, 1};
        encoder->componentIds[i] = i + 1;
        encoder->dcSelectors[i] = encoder->acSelectors[i] = i == 0 ? 0 : 1;
        encoder->predictors[i] = 0;
    }
    for (JpegHuffmanEnc& table : encoder->huffman) {
        if (table.codes && table.sorted) JpegHuffmanEnc_begin(&table);
    }
    setQuality(encoder, quality);
    encoder->input = encoderInput(format);
    return encoder->input ? kOk : kUnsupported;
}

Status JpegEnc_writeMCU(JpegEnc* encoder, const Image* image, int32_t x, int32_t y) {
    const int32_t xEnd = std::min(encoder->width, image->width),
                  yEnd = std::min(encoder->height, image->height);
    if (!encoder->input || x < 0 || y < 0 || x >= xEnd || y >= yEnd) return kInvalidArgument;
    saveMapState(encoder);

    const int32_t width = encoder->mcuWidth, height = encoder->mcuHeight;
    const int32_t h = encoder->component[0].h, v = encoder->component[0].v;
    uint8_t* const luma[4] = {encoder->luma[0], encoder->luma[1], encoder->luma[2], encoder->luma[3]};
    encoder->input(luma, encoder->cb, encoder->cr, image, xEnd, yEnd, x, y, h, v);

    const int32_t validWidth = std::min(width, xEnd - x), validHeight = std::min(height, yEnd - y);
    if (validWidth < width || validHeight < height) {
        const int32_t chromaWidth = (validWidth + h - 1) / h, chromaHeight = (validHeight + v - 1) / v;
        replicateEdges(encoder->luma, width, height, validWidth, validHeight);
        replicateEdges(&encoder->cb, 8, 8, chromaWidth, chromaHeight);
        replicateEdges(&encoder->cr, 8, 8, chromaWidth, chromaHeight);
    }

    for (int32_t row = 0; row < v; ++row) {
        for (int32_t column = 0; column < h; ++column)
            encodeBlock(encoder, 0, encoder->luma[2 * row + column]);
    }
    if (encoder->components > 1) {
        encodeBlock(encoder, 1, encoder->cb);
        encodeBlock(encoder, 2, encoder->cr);
    }
    return kOk;
}

Status JpegEnc_writeMCUDCTCoeff(JpegEnc* encoder, const Image* coefficients, int32_t mcuColumn,
                                int32_t mcuRow) {
    if (mcuColumn < 0 || mcuRow < 0) return kInvalidArgument;
    constexpr int32_t kMostBlocks = 6;
    int16_t blocks[kMostBlocks][64];
    int32_t componentOf[kMostBlocks];
    int32_t count = 0;
    for (int32_t i = 0; i < encoder->components; ++i) {
        const Image& image = coefficients[i];
        const auto [h, v, table] = encoder->component[i];
        if (image.format != kInt32 || image.width % 64 != 0) return kInvalidArgument;
        if (int64_t{mcuColumn} * h + h > image.width / 64) return kInvalidArgument;
        if (int64_t{mcuRow} * v + v > image.height) return kInvalidArgument;
        for (int32_t row = 0; row < v; ++row) {
            for (int32_t column = 0; column < h; ++column, ++count) {
                const uint8_t* source = rowOf(&image, mcuRow * v + row) + 256 * (mcuColumn * h + column);
                for (int32_t k = 0; k < 64; ++k) {
                    int32_t value;
                    std::memcpy(&value, source + 4 * k, sizeof value);
                    blocks[count][8 * (k % 8) + k / 8] = static_cast<int16_t>(value);
                }
                componentOf[count] = i;
            }
        }
    }

    // Nothing is written unless everything can be coded.
    int16_t predictors[3];
    std::copy_n(encoder->predictors, 3, predictors);
    for (int32_t i = 0; i < count; ++i) {
        int16_t& predictor = predictors[componentOf[i]];
        const bool codable = hasHuffmanCodes(dcTable(encoder, componentOf[i]),
                                             acTable(encoder, componentOf[i]), blocks[i], predictor);
        if (!codable) return kInvalidArgument;
        predictor = blocks[i][0];
    }

    saveMapState(encoder);
    for (int32_t i = 0; i < count; ++i) {
        const int32_t component = componentOf[i];
        JpegEncFunc_huffmanEncBaseline(&encoder->bits, &encoder->predictors[component],
                                       dcTable(encoder, component), acTable(encoder, component), blocks[i],
                                       encoder->zigzag);
    }
    return kOk;
}

Status JpegEnc_writeRST(JpegEnc* encoder, int32_t n) {
    JpegBitOStream_fill_code(&encoder->bits);
    const auto marker = static_cast<uint16_t>(0xFFD0 + (n & 7));
    return OStream_write16BE(encoder->stream, &marker);
}

Status JpegEnc_end(JpegEnc* encoder) {
    OStream* stream = encoder->stream;
    if (!stream) return kOk;
    JpegBitOStream_close(&encoder->bits);
    const uint16_t endOfImage = 0xFFD9;
    OStream_write16BE(stream, &endOfImage);
    encoder->endPosition = stream->tell(stream->self);
    encoder->stream = nullptr;
    return stream->failure;
}

int32_t JpegEnc_getWriteSize(const JpegEnc* encoder) {
    if (!encoder->stream) return encoder->endPosition - encoder->startPosition;
    const auto buffered = static_cast<int32_t>(encoder->bits.write - encoder->bits.buffer);
    return encoder->stream->tell(encoder->stream->self) + buffered - encoder->startPosition;
}

Status JpegEnc_makeJpegEncClone(JpegEnc* clone, const JpegEnc* encoder, OStream* stream) {
    *clone = *encoder;
    clone->map = nullptr;  // the index follows one encoder
    clone->stream = stream;
    clone->startPosition = stream->tell(stream->self);
    const Status status = construct_JpegBitOStream(&clone->bits, encoder->env);
    if (status == kOk) JpegBitOStream_open(&clone->bits, stream);
    return status;
}

Status JpegEnc_closeJpegEncClone(JpegEnc* clone) {
    if (clone->bits.stream) JpegBitOStream_close(&clone->bits);
    destruct_JpegBitOStream(&clone->bits);
    return clone->stream->failure;
}

}  // namespace KAV_ENGINE
