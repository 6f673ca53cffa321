/*
 * Runs the constexpr rounds of the header at run time: construct notes the heap, init takes the
 * subkeys and tables from it and fills them from the key, and from then until memClear two words
 * at a time can be enciphered or deciphered in place.
 */
#include "wdr2/glsl/cipher.h"

namespace KAV_ENGINE {
namespace {

Status runInPlace(const Cipher* cipher, uint32_t* left, uint32_t* right, bool backwards) {
    const CipherBlock block = runRounds(*cipher, {*left, *right}, backwards);
    *left = block.left;
    *right = block.right;
    return kOk;
}

}  // namespace

Status construct_Cipher(Cipher* cipher, Heap2* heap) {
    *cipher = {kCipherRounds, nullptr, nullptr, heap};
    return kOk;
}

Status destruct_Cipher(Cipher* cipher) {
    return Cipher_memClear(cipher);
}

Status Cipher_init(Cipher* cipher, int32_t keyLength, const uint8_t* key) {
    Cipher_memClear(cipher);
    // For 16 rounds this makes 18 words: one subkey for each round, and two that runRounds mixes
    // in at the end.
    allocateArray(&cipher->subkeys, cipher->heap, cipher->rounds + 2);
    allocateArray(&cipher->tables, cipher->heap, kCipherTableWords);
    if (!cipher->subkeys || !cipher->tables) return kOutOfMemory;
    if (keyLength < kShortestKey || keyLength > kLongestKey) return kInvalidArgument;
    scheduleKey(*cipher, key, keyLength);
    return kOk;
}

Status Cipher_memClear(Cipher* cipher) {
    releaseArray(&cipher->subkeys, cipher->heap);
    releaseArray(&cipher->tables, cipher->heap);
    return kOk;
}

Status Cipher_encipher(const Cipher* cipher, uint32_t* left, uint32_t* right) {
    return runInPlace(cipher, left, right, false);
}

Status Cipher_decipher(const Cipher* cipher, uint32_t* left, uint32_t* right) {
    return runInPlace(cipher, left, right, true);
}

}  // namespace KAV_ENGINE
