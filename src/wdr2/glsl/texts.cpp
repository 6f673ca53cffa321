/*
 * Keeps three shader texts as constants that are enciphered while compiling, and deciphers one on
 * request. enciphered() and reveal() both go through applyCounter(), which XORs a text with a
 * stream made from key and counter, so a second pass with the same two restores it. Key material,
 * mask and counter therefore have to agree on both sides. A caller can ask with a null buffer for
 * the size first, then again with a buffer to fill.
 */
#include "wdr2/glsl/texts.h"

#include <shader_sources.h>  // written by cmake/shaders.cmake; only the compiler reads the plain texts

#include <array>
#include <bit>

#include "core/numbers.h"
#include "wdr2/glsl/cipher.h"

namespace KAV_ENGINE {
namespace {

using Key = std::array<uint8_t, kLongestKey>;
constexpr int32_t kBlockBytes = sizeof(CipherBlock);

// Block i of a text is XORed with the enciphered block (start + 2i, start + 2i + rightOffset).
struct Counter {
    uint32_t start, rightOffset;
};
constexpr Counter kVertexCounter = {0x1D4C9B72, 0x83E6A0F5};
constexpr Counter kLumaCounter = {0xC7305E89, 0x4AB1D26F};
constexpr Counter kChromaCounter = {0x59F8E314, 0xB60D7C4B};

template <int32_t kBytes>
struct StoredText {
    // Stored as given, still masked; both directions pass it through unmasked() before the key
    // schedule.
    Key keyMaterial;
    uint8_t reserved[8];
    char bytes[kBytes];
};

constexpr Key unmasked(Key material) {
    constexpr Key kMask = KAV_SHADER_MASK;
    for (int32_t i = 0; i < kLongestKey; ++i) material[i] ^= kMask[i];
    return material;
}

// Enciphers and deciphers.
constexpr void applyCounter(const Cipher& cipher, Counter counter, char* dst, const char* src,
                            int32_t bytes) {
    // `bytes` must be a multiple of the block size, as whole blocks are written. dst may be src,
    // since each byte is read before its place is overwritten.
    for (int32_t at = 0; at < bytes; at += kBlockBytes) {
        // Unsigned, so the count wraps around. The bytes from 16 on, with blocks of 8, are block 2
        // and get start + 4.
        const uint32_t left = counter.start + 2 * static_cast<uint32_t>(at / kBlockBytes);
        const CipherBlock block = runRounds(cipher, {left, left + counter.rightOffset});
        const auto pad = std::bit_cast<std::array<char, kBlockBytes>>(block);
        for (int32_t i = 0; i < kBlockBytes; ++i) dst[at + i] = static_cast<char>(src[at + i] ^ pad[i]);
    }
}

template <int32_t kLength>
consteval auto enciphered(const char (&text)[kLength], const Key& material, Counter counter) {
    // The tail that alignUp adds starts as zeros and is enciphered too: 13 bytes take 16, with
    // three zeros behind them.
    StoredText<alignUp(kLength, kBlockBytes)> stored = {material, {}, {}};
    for (int32_t i = 0; i < kLength; ++i) stored.bytes[i] = text[i];
    uint32_t subkeys[kCipherSubkeys] = {}, tables[kCipherTableWords] = {};
    // A constant expression can't keep heap memory, so the cipher works on local arrays here.
    const Cipher cipher = {kCipherRounds, subkeys, tables, nullptr};
    scheduleKey(cipher, unmasked(material).data(), kLongestKey);
    applyCounter(cipher, counter, stored.bytes, stored.bytes, sizeof stored.bytes);
    return stored;
}

constexpr auto kVertex = enciphered(plainVertex(), KAV_VERTEX_KEY, kVertexCounter);
constexpr auto kLuma = enciphered(plainLuma(), KAV_LUMA_KEY, kLumaCounter);
constexpr auto kChroma = enciphered(plainChroma(), KAV_CHROMA_KEY, kChromaCounter);

template <int32_t kBytes>
Status reveal(const StoredText<kBytes>& stored, Counter counter, Heap2* heap, int32_t size, char* buffer,
              int32_t* needed) {
    Status status = kOk;
    if (buffer && size >= kBytes) {
        Cipher cipher;
        construct_Cipher(&cipher, heap);
        status = Cipher_init(&cipher, kLongestKey, unmasked(stored.keyMaterial).data());
        if (status == kOk) applyCounter(cipher, counter, buffer, stored.bytes, kBytes);
        destruct_Cipher(&cipher);
    }
    // After a failure `needed` is not written.
    if (status == kOk && needed) *needed = kBytes;
    return status;
}

}  // namespace

Status Wdr2Gles30Vertex_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed) {
    return reveal(kVertex, kVertexCounter, heap, size, buffer, needed);
}

Status Wdr2Gles30FragmentRgbY_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed) {
    return reveal(kLuma, kLumaCounter, heap, size, buffer, needed);
}

Status Wdr2Gles30FragmentRgbUv_glsl(Heap2* heap, int32_t size, char* buffer, int32_t* needed) {
    return reveal(kChroma, kChromaCounter, heap, size, buffer, needed);
}

}  // namespace KAV_ENGINE
