// The block cipher under which the shader texts are stored: a Feistel network of 16 rounds on 64 bits. It
// keeps the texts from the idle eye and guards no secret, since its key stands beside them in the library.
//
// The compiler enciphers and the library deciphers, so the arithmetic is all constexpr.
#pragma once

#include <cstdint>
#include <utility>

#include "core/heap.h"
#include "core/status.h"

namespace KAV_ENGINE {

constexpr int32_t kCipherRounds = 16;
constexpr int32_t kCipherSubkeys = kCipherRounds + 2;
constexpr int32_t kCipherTableWords = 4 * 256;
constexpr int32_t kShortestKey = 4, kLongestKey = 16;

struct Cipher {
    int32_t rounds;
    uint32_t* subkeys;
    uint32_t* tables;
    Heap2* heap;
};

Status construct_Cipher(Cipher* cipher, Heap2* heap) KAV_SYMBOL(construct_Cipher);
Status destruct_Cipher(Cipher* cipher) KAV_SYMBOL(destruct_Cipher);
// What it took from the heap stays until memClear, also when it fails.
Status Cipher_init(Cipher* cipher, int32_t keyLength, const uint8_t* key) KAV_SYMBOL(Cipher_init);
Status Cipher_memClear(Cipher* cipher) KAV_SYMBOL(Cipher_memClear);
Status Cipher_encipher(const Cipher* cipher, uint32_t* left, uint32_t* right) KAV_SYMBOL(Cipher_encipher);
Status Cipher_decipher(const Cipher* cipher, uint32_t* left, uint32_t* right) KAV_SYMBOL(Cipher_decipher);

struct CipherBlock {
    uint32_t left, right;
};

// Deciphering is enciphering with the subkeys taken backwards.
constexpr CipherBlock runRounds(const Cipher& cipher, CipherBlock block, bool backwards = false) {
    const auto subkey = [&](int32_t i) { return cipher.subkeys[backwards ? cipher.rounds + 1 - i : i]; };
    const uint32_t* s = cipher.tables;
    for (int32_t i = 0; i < cipher.rounds; ++i) {
        const uint32_t x = block.left ^ subkey(i);
        const uint32_t mixed =
            ((s[x >> 24] + s[256 + (x >> 16 & 255)]) ^ s[512 + (x >> 8 & 255)]) + s[768 + (x & 255)];
        block = {block.right ^ mixed, x};
    }
    return {block.right ^ subkey(cipher.rounds + 1), block.left ^ subkey(cipher.rounds)};
}

// The words that the subkeys and tables begin as: those of a quadratic generator, under the repeated key.
class KeyWords {
  public:
    constexpr KeyWords(const uint8_t* key, int32_t length)
        : key_(key), length_(length), state_(stepped(stepped(kSeedFactor * length) ^ kSeedMask)) {}

    constexpr uint32_t next() {
        uint32_t keyWord = 0;
        for (int32_t i = 0; i < 4; ++i) {
            generated_ = generated_ << 8 | state_ >> 24;
            state_ = stepped(state_);
            keyWord = keyWord << 8 | key_[index_];
            index_ = (index_ + 1) % length_;
        }
        return generated_ ^ keyWord;
    }
    constexpr CipherBlock remainder() const { return {state_, generated_}; }

  private:
    static constexpr uint32_t kSeedFactor = 0x6B41C7D3, kSeedMask = 0x2F9A5E18;
    static constexpr uint32_t stepped(uint32_t x) { return x * (x + 1) + 1; }

    const uint8_t* key_;
    int32_t length_;
    uint32_t state_;
    int32_t index_ = 0;
    uint32_t generated_ = 0;
};

// Fills the subkeys and tables, and then lets the cipher write over them as it runs.
constexpr void scheduleKey(const Cipher& cipher, const uint8_t* key, int32_t length) {
    const std::pair<uint32_t*, int32_t> parts[] = {{cipher.subkeys, cipher.rounds + 2},
                                                   {cipher.tables, kCipherTableWords}};
    KeyWords keyWords(key, length);
    for (const auto& [words, count] : parts) {
        for (int32_t i = 0; i < count; ++i) words[i] = keyWords.next();
    }
    CipherBlock block = keyWords.remainder();
    for (const auto& [words, count] : parts) {
        for (int32_t i = 0; i < count; i += 2) {
            block = runRounds(cipher, block);
            words[i] = block.left;
            words[i + 1] = block.right;
        }
    }
}

}  // namespace KAV_ENGINE
