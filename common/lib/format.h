// The formatted-print engine: printf's directives and the system's own data types. Integers are
// printed with %i and %u; %d is a date.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/os/memory.h"

#include <array>
#include <cstdint>
#include <ctime>
#include <span>
#include <string>
#include <string_view>

namespace tarv_os {

struct oid;

// Up to eight characters, filled up with zeros: names of interfaces and the like. %I prints it.
using id8 = std::array<char, 8>;

// One argument of a format, packed by type. What a directive cannot use prints like a null pointer.
class format_value {
public:
    enum class kind : uint8_t { integer, text, utf16, bytes, address, time, identifier };

    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T> format_value(T value)
        : kind_(kind::integer), size_(sizeof(T)), integer_(static_cast<uint64_t>(value)) {}

    format_value(const char* s) : kind_(kind::text), pointer_(s) {}
    // A view is a text even where it has no data.
    format_value(std::string_view s)
        : kind_(kind::text), size_(s.size()), pointer_(s.data() ? s.data() : "") {}
    format_value(const std::string& s) : format_value(std::string_view(s)) {}
    format_value(const text& s) : kind_(kind::text), size_(s.size()), pointer_(s.or_null()) {}
    format_value(const char16_t* s) : kind_(kind::utf16), pointer_(s) {}
    format_value(std::u16string_view s)
        : kind_(kind::utf16), size_(s.size()), pointer_(s.data() ? s.data() : u"") {}

    // Bytes for %H, %A, %m and %n. Only a span bounds what is read.
    format_value(const uint8_t* bytes) : kind_(kind::bytes), pointer_(bytes) {}
    format_value(std::span<const uint8_t> bytes)
        : kind_(kind::bytes), size_(bytes.size()), pointer_(bytes.data()) {}
    format_value(const octets& bytes)
        : kind_(kind::bytes), size_(bytes.size()), pointer_(bytes.data()) {}

    format_value(const ip_addr& address) : format_value(&address) {}
    format_value(const ip_addr* address) : kind_(kind::address), pointer_(address) {}
    format_value(const std::tm& time) : kind_(kind::time), pointer_(&time) {}
    format_value(const oid& identifier) : kind_(kind::identifier), pointer_(&identifier) {}
    format_value(const id8& id) : kind_(kind::text), size_(id.size()), pointer_(id.data()) {}
    format_value(const void* address)
        : kind_(kind::integer), size_(sizeof(address)),
          integer_(reinterpret_cast<uintptr_t>(address)) {}

private:
    friend class format_writer;
    static constexpr size_t unbounded = ~size_t{0};

    kind kind_;
    size_t size_ = unbounded;
    uint64_t integer_ = 0;
    const void* pointer_ = nullptr;
};

using format_values = std::span<const format_value>;

// Writes at most max bytes without a closing zero. A piece that doesn't fit whole ends the output.
size_t lib_vformat(char* out, size_t max, const char* format, format_values values);
size_t lib_vsnprintf(char* out, size_t size, const char* format, format_values values);

template <class... Values>
size_t lib_format(char* out, size_t max, const char* format, const Values&... values) {
    const std::array<format_value, sizeof...(values)> packed{format_value(values)...};
    return lib_vformat(out, max, format, packed);
}

// Closed by a zero byte within the size; the length doesn't count it.
template <class... Values>
size_t lib_snprintf(char* out, size_t size, const char* format, const Values&... values) {
    const std::array<format_value, sizeof...(values)> packed{format_value(values)...};
    return lib_vsnprintf(out, size, format, packed);
}

// The same as a text of any length.
std::string lib_vstring(const char* format, format_values values);

template <class... Values>
std::string lib_string(const char* format, const Values&... values) {
    const std::array<format_value, sizeof...(values)> packed{format_value(values)...};
    return lib_vstring(format, packed);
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
    trace_text& print(const char* format, const Values&... values) {
        const std::array<format_value, sizeof...(values)> packed{format_value(values)...};
        return vprint(format, packed);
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
