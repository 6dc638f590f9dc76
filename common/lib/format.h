// The formatted-print engine: printf's directives and the system's own data types.
//
//     %i %u %x %X  integers of any width, also as %+i, %04u, %#x
//     %s %c        texts, "(NULL)" for null; a character
//     %a %#a       an ip_addr; IPv6 in brackets
//     %A %m        four bytes of an IPv4 address, six of a MAC address
//     %d %D        a std::tm: 02.01.2026-03:04:05, 20260102-030405
//     %H %#H       bytes in hexadecimal; up to 16 as a line of a dump
//     %o %n %I     an oid, a party_number, an id8
//     %t           as many blanks as the value says
//     %N %S        UTF-16
//     %E %e %U     a text URL-encoded, a text URL-decoded, UTF-16 URL-encoded
//
// The directives in the last two lines of this list read and write at most 1024 characters each,
// unless the precision (input) or the width (output) sets another limit.
#pragma once

#include "common/lib/format_value.h"

namespace tarv_os {

// Writes at most `max` bytes without a terminating zero. Output ends at the first piece that
// doesn't fit completely.
size_t lib_vformat(char* out, size_t max, const char* format, format_values values);
size_t lib_vsnprintf(char* out, size_t size, const char* format, format_values values);

template <class... Values>
size_t lib_format(char* out, size_t max, format_for<Values...> format, const Values&... values) {
    return lib_vformat(out, max, format.text, pack_values(values...));
}

// Writes at most `size` bytes, including a terminating zero byte. The returned length doesn't count
// that byte.
template <class... Values>
size_t lib_snprintf(char* out, size_t size, format_for<Values...> format, const Values&... values) {
    return lib_vsnprintf(out, size, format.text, pack_values(values...));
}

// Returns the formatted text, which may have any length.
std::string lib_vstring(const char* format, format_values values);

template <class... Values>
std::string lib_string(format_for<Values...> format, const Values&... values) {
    return lib_vstring(format.text, pack_values(values...));
}

// ---- URL encoding for %E, %e and %U. Each function returns the number of bytes written.

size_t lib_url_encode(const char* text, size_t count, char* out, size_t room);
size_t lib_url_decode(const char* text, size_t count, char* out, size_t room);
size_t lib_url_encode_utf16(const char16_t* units, size_t count, char* out, size_t room);

// Builds a trace text of limited length.
class trace_text {
public:
    explicit trace_text(size_t limit) : limit_(limit) {}

    template <class... Values>
    trace_text& print(format_for<Values...> format, const Values&... values) {
        return vprint(format.text, pack_values(values...));
    }
    trace_text& vprint(const char* format, format_values values);
    // Appends the last piece of a text, cut to the space left. Doesn't count as overflow.
    trace_text& print_fitting(std::string_view last) {
        text_ += last.substr(0, limit_ - text_.size());
        return *this;
    }

    const std::string& str() const { return text_; }
    bool overflowed() const { return overflowed_; } // true if a piece of the text didn't fit

private:
    size_t limit_;
    std::string text_;
    bool overflowed_ = false;
};

} // namespace tarv_os
