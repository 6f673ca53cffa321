// Text in a caller's buffer, with a formatter for integers and strings that never writes past its end.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "core/engine.h"
#include "core/status.h"

namespace KAV_ENGINE {

struct Msg {
    char* begin;
    char* end;    // the terminating 0
    char* limit;  // behind the buffer
};

// `capacity` is at least 1 and counts the terminating 0.
void construct_Msg(Msg* msg, char* buffer, int32_t capacity) KAV_SYMBOL(construct_Msg);
void destruct_Msg(Msg* msg) KAV_SYMBOL(destruct_Msg);
void Msg_clear(Msg* msg) KAV_SYMBOL(Msg_clear);

// Append the whole text or nothing: kInvalidArgument for a conversion that is not known, kUnsupported without
// room. As printf with d i u o x X p s c and the lengths hh h l ll, but a precision has no effect, l is 32
// bits, and o, x, X and p are filled with zeros to their width.
Status Msg_sprintf(Msg* msg, const char* format, ...) KAV_SYMBOL(Msg_sprintf);
Status Msg_vsprintf(Msg* msg, const char* format, va_list args) KAV_SYMBOL(Msg_vsprintf);

int32_t Msg_len(Msg* msg) KAV_SYMBOL(Msg_len);
// Removes the bytes from `start` to before `stop`, as far as the text has them.
void Msg_remove(Msg* msg, int32_t start, int32_t stop) KAV_SYMBOL(Msg_remove);
int32_t Msg_lineNum(Msg* msg) KAV_SYMBOL(Msg_lineNum);
// Where a line begins, counted from 0; -1 for a line that the text does not have.
int32_t Msg_indexAtLine(Msg* msg, int32_t line) KAV_SYMBOL(Msg_indexAtLine);

}  // namespace KAV_ENGINE
