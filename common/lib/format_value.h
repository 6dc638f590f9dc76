// The arguments of the formatted-print engine, and the compile-time check of a format against them.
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

// Up to eight characters, padded with zeros, such as interface names. %I prints it.
using id8 = std::array<char, 8>;

// One argument of a format, with its type. A directive that can't use it prints it like a null
// pointer.
class format_value {
public:
    enum class kind : uint8_t { integer, text, utf16, bytes, address, time, identifier };

    template <class T>
    requires std::is_integral_v<T> || std::is_enum_v<T> format_value(T value)
        : kind_(kind::integer), size_(sizeof(T)), integer_(static_cast<uint64_t>(value)) {}

    format_value(const char* s) : kind_(kind::text), pointer_(s) {}
    // A view without data is an empty text, not null.
    format_value(std::string_view s)
        : kind_(kind::text), size_(s.size()), pointer_(s.data() ? s.data() : "") {}
    format_value(const std::string& s) : format_value(std::string_view(s)) {}
    format_value(const text& s) : kind_(kind::text), size_(s.size()), pointer_(s.or_null()) {}
    format_value(const char16_t* s) : kind_(kind::utf16), pointer_(s) {}
    format_value(std::u16string_view s)
        : kind_(kind::utf16), size_(s.size()), pointer_(s.data() ? s.data() : u"") {}

    // Bytes for %H, %A, %m and %n. A span limits how many are read, a pointer doesn't.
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

template <class... Values>
std::array<format_value, sizeof...(Values)> pack_values(const Values&... values) {
    return {format_value(values)...};
}

namespace detail {

template <class T>
consteval format_value::kind kind_of_value() {
    using kind = format_value::kind;
    if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
        return kind::integer;
    else if constexpr (std::is_convertible_v<const T&, std::string_view> || std::is_same_v<T, id8>)
        return kind::text;
    else if constexpr (std::is_convertible_v<const T&, std::u16string_view>)
        return kind::utf16;
    else if constexpr (std::is_same_v<T, ip_addr> || std::is_convertible_v<T, const ip_addr*>)
        return kind::address;
    else if constexpr (std::is_same_v<T, std::tm>)
        return kind::time;
    else if constexpr (std::is_same_v<T, oid>)
        return kind::identifier;
    else if constexpr (std::is_pointer_v<T> && !std::is_convertible_v<T, const uint8_t*>)
        return kind::integer;
    else
        return kind::bytes;
}

// This function isn't constexpr: check_format() calls it to make the compiler report a wrong
// format.
void a_directive_does_not_fit_its_value();
void there_are_more_values_than_directives();

// Checks a format at compile time, by the same rules as format_writer.
consteval void check_format(const char* at, const format_value::kind* value,
                            const format_value::kind* end) {
    using kind = format_value::kind;
    const auto expect = [&](kind wanted) {
        if (value == end || *value++ != wanted)
            a_directive_does_not_fit_its_value();
    };
    while (*at) {
        if (*at++ != '%')
            continue;
        for (;; ++at) {
            const char c = *at;
            if (c == '*')
                expect(kind::integer);
            else if ((c < '0' || c > '9') && c != '-' && c != '+' && c != ' ' && c != '#' &&
                     c != 'h' && c != 'l' && c != '.')
                break;
        }
        switch (*at) {
        case 0:
            return;
        case 'i':
        case 'u':
        case 'x':
        case 'X':
        case 'p':
        case 'c':
        case 't':
            expect(kind::integer);
            break;
        case 's':
        case 'I':
        case 'E':
        case 'e':
            expect(kind::text);
            break;
        case 'N':
        case 'S':
        case 'U':
            expect(kind::utf16);
            break;
        case 'A':
        case 'm':
        case 'n':
        case 'H':
            expect(kind::bytes);
            break;
        case 'a':
            expect(kind::address);
            break;
        case 'd':
        case 'D':
            expect(kind::time);
            break;
        case 'o':
            expect(kind::identifier);
            break;
        }
        ++at;
    }
    if (value != end)
        there_are_more_values_than_directives();
}

template <class... Values>
struct format_for {
    const char* text;

    consteval format_for(const char* text) : text(text) {
        constexpr format_value::kind kinds[] = {kind_of_value<Values>()..., {}};
        check_format(text, kinds, kinds + sizeof...(Values));
    }
};

} // namespace detail

// A format for values of these types. It must be a constant; the compiler rejects one that doesn't
// match. Store a format in a variable as `constexpr const char*`.
template <class... Values>
using format_for = std::type_identity_t<detail::format_for<Values...>>;

} // namespace tarv_os
