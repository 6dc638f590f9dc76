// The formatted-print engine: printf's directives and the system's own data types.
//
//     %i %u %x %X  integers of any width, also as %+i, %04u, %#x
//     %s %c        texts, "(NULL)" for null; a character
//     %a %#a       an ip_addr; IPv6 in brackets
//     %A %m        four bytes of an IPv4 address, six of a MAC address
//     %d %D        a std::tm: 02.01.2026-03:04:05, 20260102-030405
//     %H %#H       bytes in hexadecimal; up to 16 as a line of a dump
//     %o %n %I     an oid, a party_number, an id8
//     %t           so many blanks
//     %N %S        UTF-16
//     %E %e %U     a text put into the form of URLs or taken out of it, UTF-16 put into it
//
// The last two lines read up to 1024 characters and write as many, unless the precision and the
// width say otherwise.
#pragma once

#include "common/lib/format_value.h"

namespace tarv_os {

// Writes at most max bytes without a closing zero. A piece that doesn't fit whole ends the output.
size_t lib_vformat(char* out, size_t max, const char* format, format_values values);
size_t lib_vsnprintf(char* out, size_t size, const char* format, format_values values);

template <class... Values>
size_t lib_format(char* out, size_t max, format_for<Values...> format, const Values&... values) {
    return lib_vformat(out, max, format.text, pack_values(values...));
}

// Closed by a zero byte within the size; the length doesn't count it.
template <class... Values>
size_t lib_snprintf(char* out, size_t size, format_for<Values...> format, const Values&... values) {
    return lib_vsnprintf(out, size, format.text, pack_values(values...));
}

// The same as a text of any length.
std::string lib_vstring(const char* format, format_values values);

template <class... Values>
std::string lib_string(format_for<Values...> format, const Values&... values) {
    return lib_vstring(format.text, pack_values(values...));
}

// ---- The workers of %E, %e and %U: each returns the bytes written into the room.

size_t lib_url_encode(const char* text, size_t count, char* out, size_t room);
size_t lib_url_decode(const char* text, size_t count, char* out, size_t room);
size_t lib_url_encode_utf16(const char16_t* units, size_t count, char* out, size_t room);

// Collects a trace text in a bounded area.
class trace_text {
public:
    explicit trace_text(size_t limit) : limit_(limit) {}

    template <class... Values>
    trace_text& print(format_for<Values...> format, const Values&... values) {
        return vprint(format.text, pack_values(values...));
    }
    trace_text& vprint(const char* format, format_values values);
    // The last piece of a text, as much of it as fits: nothing counts as missing.
    trace_text& print_fitting(std::string_view last) {
        text_ += last.substr(0, limit_ - text_.size());
        return *this;
    }

    const std::string& str() const { return text_; }
    bool overflowed() const { return overflowed_; } // something didn't fit

private:
    size_t limit_;
    std::string text_;
    bool overflowed_ = false;
};

} // namespace tarv_os
