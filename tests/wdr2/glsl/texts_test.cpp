/*
 * Checks that each shader getter returns the text of its source file, although the start of that
 * text cannot be found in the running executable. A getter is called twice, first without a buffer
 * to learn the size and then with one to receive the text. The cipher is tested by itself, against
 * fixed results and by a round trip.
 */
#include "wdr2/glsl/texts.h"

#include <gtest/gtest.h>

#include <fstream>
#include <sstream>
#include <string>

#include "support/test_env.h"
#include "wdr2/glsl/cipher.h"

namespace KAV_ENGINE {
namespace {

// A file that cannot be opened gives an empty string, hence the check on program below.
std::string contentsOf(const std::string& path) {
    std::ostringstream contents;
    contents << std::ifstream(path, std::ios::binary).rdbuf();
    return contents.str();
}

TEST(ShaderTexts, AreTheFilesThoughNotStoredAsSuch) {
    TestEnv env;
    const std::string program = contentsOf("/proc/self/exe");
    ASSERT_FALSE(program.empty());
    for (const auto& [get, name] : {std::make_pair(Wdr2Gles30Vertex_glsl, "vertex.glsl"),
                                    {Wdr2Gles30FragmentRgbY_glsl, "luma.glsl"},
                                    {Wdr2Gles30FragmentRgbUv_glsl, "chroma.glsl"}}) {
        std::string expected = contentsOf(std::string(KAV_SHADER_FOLDER "/") + name);
        EXPECT_EQ(std::string::npos, program.find(expected.substr(0, 64))) << name;
        // Appends one to eight zero bytes, so the text is always terminated: 13 bytes become 16,
        // and 16 become 24.
        expected.append(8 - expected.size() % 8, '\0');

        int32_t size = 0;
        ASSERT_EQ(kOk, get(env.heap(), 0, nullptr, &size));
        std::string text(size + 1, '#');
        // The buffer has one byte more than needed, and its '#' must survive.
        ASSERT_EQ(kOk, get(env.heap(), size + 1, text.data(), nullptr));
        EXPECT_EQ(expected + '#', text) << name;
    }
}

TEST(ShaderTexts, NeedRoomInTheBufferAndOnTheHeap) {
    TestEnv env, small(4000);
    int32_t size = 0, told = 0;
    ASSERT_EQ(kOk, Wdr2Gles30Vertex_glsl(env.heap(), 0, nullptr, &size));
    std::string text(size, '#');
    // A buffer one byte too small is no error: the size is reported and the text left untouched.
    EXPECT_EQ(kOk, Wdr2Gles30Vertex_glsl(env.heap(), size - 1, text.data(), &told));
    EXPECT_EQ(size, told);
    EXPECT_EQ(kOutOfMemory, Wdr2Gles30Vertex_glsl(small.heap(), size, text.data(), nullptr));
    EXPECT_EQ(std::string(size, '#'), text);
}

TEST(Cipher, DeciphersWhatItEnciphersUnderKeysOf4To16Bytes) {
    TestEnv env;
    const uint8_t key[] = "seventeen letters";
    Cipher cipher;
    construct_Cipher(&cipher, env.heap());
    for (const auto& [length, expected] :
         {std::pair{4, uint64_t{0x051DC8D30DF5C4F3}}, {7, 0xB4FC61B61B75C02D}, {16, 0x14C679C3C37B7670}}) {
        // The same object takes one key after another, so each init has to replace the previous
        // key's state.
        ASSERT_EQ(kOk, Cipher_init(&cipher, length, key));
        uint32_t left = 1, right = 2;
        Cipher_encipher(&cipher, &left, &right);
        EXPECT_EQ(expected, uint64_t{left} << 32 | right) << length;
        Cipher_decipher(&cipher, &left, &right);
        EXPECT_TRUE(left == 1 && right == 2) << length;
    }
    for (const int32_t length : {3, 17}) EXPECT_EQ(kInvalidArgument, Cipher_init(&cipher, length, key));
    destruct_Cipher(&cipher);
}

}  // namespace
}  // namespace KAV_ENGINE
