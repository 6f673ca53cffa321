#include "interface/zelvan3/msg.h"

#include <algorithm>
#include <cstring>

namespace KAV_ENGINE {

namespace {

struct Conversion {
    bool leftJustify, zeroPad, plus, space, alternate;
    int32_t width;
    int32_t bytes;  // of the argument: 4 unless a length says otherwise
    bool hasLength;
    char letter;
};

struct Field {
    char sign = 0;  // 0: none
    const char* prefix = "";
    int32_t fillZeros = 0;
    const char* text = "";
    int32_t length = 0;
};

constexpr int32_t kMostWidth = 1 << 24;  // no buffer of ours is larger

// Reads what follows a '%', up to behind its letter.
Conversion readConversion(const char** format) {
    Conversion conversion = {};
    const char* p = *format;
    for (;; ++p) {
        if (*p == '-')
            conversion.leftJustify = true;
        else if (*p == '0')
            conversion.zeroPad = true;
        else if (*p == '+')
            conversion.plus = true;
        else if (*p == ' ')
            conversion.space = true;
        else if (*p == '#')
            conversion.alternate = true;
        else
            break;
    }
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    for (; isDigit(*p); ++p) conversion.width = std::min(conversion.width * 10 + *p - '0', kMostWidth);
    if (*p == '.') {
        do ++p;
        while (isDigit(*p));
    }
    conversion.bytes = 4;
    if (*p == 'h' || *p == 'l') {
        const bool isDouble = p[1] == *p;
        conversion.hasLength = true;
        conversion.bytes = *p == 'h' ? (isDouble ? 1 : 2) : isDouble ? 8 : 4;
        p += isDouble ? 2 : 1;
    }
    conversion.letter = *p;
    *format = *p ? p + 1 : p;
    return conversion;
}

// The field of an integer that was widened to 64 bits.
class Digits {
  public:
    Digits(uint64_t value, uint32_t base, bool upperCase) {
        const char* symbols = upperCase ? "0123456789ABCDEF" : "0123456789abcdef";
        do *--first_ = symbols[value % base];
        while ((value /= base) != 0);
    }
    const char* text() const { return first_; }
    int32_t length() const { return static_cast<int32_t>(buffer_ + sizeof buffer_ - first_); }

  private:
    char buffer_[22];  // 64 bits in octal
    char* first_ = buffer_ + sizeof buffer_;
};

int64_t signedArgument(int32_t bytes, va_list* args) {
    if (bytes == 8) return va_arg(*args, long long);
    const int value = va_arg(*args, int);
    return bytes == 1 ? static_cast<int8_t>(value) : bytes == 2 ? static_cast<int16_t>(value) : value;
}

uint64_t unsignedArgument(int32_t bytes, va_list* args) {
    if (bytes == 8) return va_arg(*args, unsigned long long);
    const unsigned value = va_arg(*args, unsigned);
    return bytes == 1 ? static_cast<uint8_t>(value) : bytes == 2 ? static_cast<uint16_t>(value) : value;
}

void put(char** out, char c, int32_t count) {
    std::memset(*out, c, count);
    *out += count;
}

// [spaces] [sign] [zeros] [prefix] [zeros] text [spaces]
Status append(Msg* msg, const Conversion& conversion, const Field& field) {
    const auto prefixLength = static_cast<int32_t>(std::strlen(field.prefix));
    const int64_t length = int64_t{field.sign != 0} + prefixLength + field.fillZeros + field.length;
    const auto padding = static_cast<int32_t>(std::max<int64_t>(conversion.width - length, 0));
    if (length + padding >= msg->limit - msg->end) return kUnsupported;

    char* out = msg->end;
    if (!conversion.zeroPad && !conversion.leftJustify) put(&out, ' ', padding);
    if (field.sign) *out++ = field.sign;
    if (conversion.zeroPad) put(&out, '0', padding);
    std::memcpy(out, field.prefix, prefixLength);
    out += prefixLength;
    put(&out, '0', field.fillZeros);
    std::memcpy(out, field.text, field.length);
    out += field.length;
    if (!conversion.zeroPad && conversion.leftJustify) put(&out, ' ', padding);
    msg->end = out;
    return kOk;
}

Status appendNumber(Msg* msg, const Conversion& conversion, char sign, const char* prefix,
                    const Digits& digits, bool fillsWidth) {
    Field field = {.sign = sign, .prefix = prefix, .text = digits.text(), .length = digits.length()};
    const auto used = static_cast<int32_t>(std::strlen(prefix)) + field.length;
    if (fillsWidth) field.fillZeros = std::max(conversion.width - used, 0);
    return append(msg, conversion, field);
}

Status appendConversion(Msg* msg, Conversion conversion, va_list* args) {
    if (conversion.leftJustify) conversion.zeroPad = false;
    const char letter = conversion.letter;
    switch (letter) {
        case 'd':
        case 'i': {
            const int64_t value = signedArgument(conversion.bytes, args);
            const char sign = value < 0 ? '-' : conversion.plus ? '+' : conversion.space ? ' ' : 0;
            const uint64_t magnitude = value < 0 ? 0 - static_cast<uint64_t>(value) : value;
            return appendNumber(msg, conversion, sign, "", Digits(magnitude, 10, false), false);
        }
        case 'u':
            return appendNumber(msg, conversion, 0, "",
                                Digits(unsignedArgument(conversion.bytes, args), 10, false), false);
        case 'o': {
            const uint64_t value = unsignedArgument(conversion.bytes, args);
            const char* prefix = conversion.alternate && value != 0 ? "0" : "";
            return appendNumber(msg, conversion, 0, prefix, Digits(value, 8, false), true);
        }
        case 'x':
        case 'X': {
            const char* prefix = !conversion.alternate ? "" : letter == 'x' ? "0x" : "0X";
            const Digits digits(unsignedArgument(conversion.bytes, args), 16, letter == 'X');
            return appendNumber(msg, conversion, 0, prefix, digits, true);
        }
        case 'p': {
            if (conversion.hasLength && conversion.bytes != 4) return kInvalidArgument;
            const Digits digits(reinterpret_cast<uintptr_t>(va_arg(*args, void*)), 16, false);
            return appendNumber(msg, conversion, 0, "0x", digits, true);
        }
        case 's':
        case 'c': {
            if (conversion.hasLength) return kInvalidArgument;
            conversion.zeroPad = false;
            if (letter == 'c') {
                const char character = static_cast<char>(va_arg(*args, int));
                return append(msg, conversion, {.text = &character, .length = 1});
            }
            const char* text = va_arg(*args, const char*);
            if (!text) return kInvalidArgument;
            const auto room = static_cast<size_t>(msg->limit - msg->end);  // more need not be counted
            return append(msg, conversion,
                          {.text = text, .length = static_cast<int32_t>(strnlen(text, room))});
        }
        default:
            return kInvalidArgument;
    }
}

Status appendAll(Msg* msg, const char* format, va_list* args) {
    Status status = kOk;
    while (*format && status == kOk) {
        if (*format != '%' || format[1] == '%') {
            status = append(msg, {}, {.text = format, .length = 1});
            format += *format == '%' ? 2 : 1;
        } else {
            ++format;
            status = appendConversion(msg, readConversion(&format), args);
        }
    }
    return status;
}

}  // namespace

void construct_Msg(Msg* msg, char* buffer, int32_t capacity) {
    *msg = {buffer, buffer, buffer + capacity};
    *buffer = 0;
}

void destruct_Msg(Msg*) {}

void Msg_clear(Msg* msg) {
    msg->end = msg->begin;
    *msg->begin = 0;
}

Status Msg_sprintf(Msg* msg, const char* format, ...) {
    va_list args;
    va_start(args, format);
    const Status status = Msg_vsprintf(msg, format, args);
    va_end(args);
    return status;
}

Status Msg_vsprintf(Msg* msg, const char* format, va_list args) {
    char* const before = msg->end;
    va_list rest;
    va_copy(rest, args);
    const Status status = appendAll(msg, format, &rest);
    va_end(rest);
    if (status != kOk) msg->end = before;
    *msg->end = 0;
    return status;
}

int32_t Msg_len(Msg* msg) {
    return static_cast<int32_t>(std::strlen(msg->begin));
}

void Msg_remove(Msg* msg, int32_t start, int32_t stop) {
    const int32_t length = Msg_len(msg);
    start = std::max(start, 0);
    stop = std::min(stop, length);
    if (stop <= start) return;
    std::memmove(msg->begin + start, msg->begin + stop, length + 1 - stop);
    msg->end -= stop - start;
}

int32_t Msg_lineNum(Msg* msg) {
    return 1 + static_cast<int32_t>(std::count(msg->begin, msg->end, '\n'));
}

int32_t Msg_indexAtLine(Msg* msg, int32_t line) {
    if (line < 0) return -1;
    const char* start = msg->begin;
    for (; line > 0; --line) {
        start = std::find(start, static_cast<const char*>(msg->end), '\n');
        if (start == msg->end) return -1;
        ++start;
    }
    return static_cast<int32_t>(start - msg->begin);
}

}  // namespace KAV_ENGINE
