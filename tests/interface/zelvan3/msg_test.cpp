#include "interface/zelvan3/msg.h"

#include <gtest/gtest.h>

#include <climits>

namespace KAV_ENGINE {
namespace {

class MsgTest : public testing::Test {
  protected:
    MsgTest() { construct_Msg(&msg_, buffer_, sizeof buffer_); }

    template <class... Args>
    const char* print(const char* format, Args... args) {
        Msg_clear(&msg_);
        EXPECT_EQ(kOk, Msg_sprintf(&msg_, format, args...)) << format;
        return msg_.begin;
    }

    char buffer_[64];
    Msg msg_;
};

TEST_F(MsgTest, FormatsNumbers) {
    EXPECT_STREQ("  -42", print("%5d", -42));
    EXPECT_STREQ("-42  |", print("%-5d|", -42));
    EXPECT_STREQ("-0042", print("%05d", -42));
    EXPECT_STREQ("-42  ", print("%-05d", -42));
    EXPECT_STREQ("+7 7+7", print("%+d% d%+ d", 7, 7, 7));
    EXPECT_STREQ("-2147483648", print("%d", INT_MIN));
    EXPECT_STREQ("-9223372036854775808", print("%lld", LLONG_MIN));
    EXPECT_STREQ("18446744073709551615", print("%llu", ULLONG_MAX));
    EXPECT_STREQ("-1 1 5", print("%hd %hhu %.3d", 65535, 257, 5));
    EXPECT_STREQ("010 0 0x0 0X00FF", print("%#o %#o %#x %#6X", 8, 0, 0, 255));
    EXPECT_STREQ("000000ff 000000ff", print("%8x %-8x", 255, 255));
    EXPECT_STREQ("0x0 100%", print("%p 100%%", nullptr));
}

TEST_F(MsgTest, FormatsText) {
    EXPECT_STREQ("   ab|ab   |   ab", print("%5s|%-5s|%05s", "ab", "ab", "ab"));
    EXPECT_STREQ("x  y", print("%c%3c", 'x', 'y'));
}

TEST_F(MsgTest, AppendsAllOrNothing) {
    construct_Msg(&msg_, buffer_, 10);
    EXPECT_EQ(kOk, Msg_sprintf(&msg_, "abcdefgh"));
    EXPECT_EQ(kUnsupported, Msg_sprintf(&msg_, "ij"));
    EXPECT_EQ(kUnsupported, Msg_sprintf(&msg_, "%s", "ij"));
    EXPECT_EQ(kUnsupported, Msg_sprintf(&msg_, "%99999999999d", 1));
    for (const char* bad : {"i%f", "%*d", "%ls", "%hhp", "%5%", "%"}) {
        EXPECT_EQ(kInvalidArgument, Msg_sprintf(&msg_, bad, nullptr)) << bad;
        EXPECT_STREQ("abcdefgh", msg_.begin);
    }
    EXPECT_EQ(kInvalidArgument, Msg_sprintf(&msg_, "%s", static_cast<const char*>(nullptr)));
    EXPECT_EQ(kOk, Msg_sprintf(&msg_, "i"));
    EXPECT_STREQ("abcdefghi", msg_.begin);

    construct_Msg(&msg_, buffer_, 1);
    EXPECT_EQ(kUnsupported, Msg_sprintf(&msg_, "a"));
    EXPECT_EQ(kOk, Msg_sprintf(&msg_, ""));
    EXPECT_EQ(0, Msg_len(&msg_));
}

TEST_F(MsgTest, RemovesText) {
    print("abcdef");
    Msg_remove(&msg_, 3, 3);
    Msg_remove(&msg_, 2, 100);
    EXPECT_STREQ("ab", msg_.begin);
    Msg_remove(&msg_, -5, 1);
    Msg_sprintf(&msg_, "c");
    EXPECT_STREQ("bc", msg_.begin);
}

TEST_F(MsgTest, FindsLines) {
    EXPECT_EQ(1, Msg_lineNum(&msg_));
    EXPECT_EQ(0, Msg_indexAtLine(&msg_, 0));
    print("a\nb\n");
    EXPECT_EQ(3, Msg_lineNum(&msg_));
    const int32_t starts[] = {-1, 0, 2, 4, -1};
    for (int32_t line = -1; line < 4; ++line) EXPECT_EQ(starts[line + 1], Msg_indexAtLine(&msg_, line));
}

}  // namespace
}  // namespace KAV_ENGINE
