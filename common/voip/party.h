// Telephone numbers, parties and causes as the elements of Q.931 that carry them.
#pragma once

#include "common/lib/format.h"
#include "common/os/memory.h"

#include <algorithm>
#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace tarv_os {

// An information element of at most N octets, held in place. What doesn't fit leaves it empty.
template <size_t N>
struct element {
    uint8_t length = 0;
    std::array<uint8_t, N> octets{};

    element() = default;
    element(std::span<const uint8_t> from) {
        if (from.size() > N)
            return;
        length = static_cast<uint8_t>(from.size());
        std::copy(from.begin(), from.end(), octets.begin());
    }
    element(std::initializer_list<uint8_t> from)
        : element(std::span<const uint8_t>(from.begin(), from.size())) {}

    std::span<const uint8_t> view() const { return {octets.data(), length}; }
    bool empty() const { return length == 0; }
    friend bool operator==(const element&, const element&) = default;
};

// Up to N octets of data, held in place; more are cut.
template <size_t N>
struct bounded_octets : element<N> {
    bounded_octets() = default;
    bounded_octets(std::span<const uint8_t> from)
        : element<N>(from.first(std::min(from.size(), N))) {}
};

// A text of fewer than N characters, held in place; a longer one is cut.
template <size_t N>
class bounded_text {
public:
    bounded_text() = default;
    bounded_text(const char* source) : bounded_text(std::string_view(source ? source : "")) {}
    bounded_text(const std::string& source) : bounded_text(std::string_view(source)) {}
    bounded_text(const text& source) : bounded_text(source.view()) {}
    bounded_text(std::string_view source) { source.copy(characters_.data(), N - 1); }

    const char* c_str() const { return characters_.data(); }
    std::string_view view() const { return c_str(); }
    operator std::string_view() const { return view(); }
    operator format_value() const { return view(); }
    bool empty() const { return !characters_[0]; }
    friend bool operator==(const bounded_text& a,
                           const std::convertible_to<std::string_view> auto& b) {
        return a.view() == std::string_view(b);
    }

private:
    std::array<char, N> characters_{}; // all zeros behind the text
};

// A text in UCS-2 that its copies share. An empty one is none.
class ucs2_text {
public:
    ucs2_text() = default;
    ucs2_text(std::u16string_view source);
    static ucs2_text from_utf8(std::string_view source, size_t max_units = 256);

    explicit operator bool() const { return static_cast<bool>(units_); }
    std::u16string_view view() const {
        return {reinterpret_cast<const char16_t*>(units_.data()), units_.size() / 2};
    }
    operator std::u16string_view() const { return view(); }
    size_t size() const { return units_.size() / 2; }
    bool empty() const { return units_.empty(); }
    std::string utf8() const;
    friend bool operator==(const ucs2_text&, const ucs2_text&) = default;

private:
    octets units_;
};

// A party number: octet 3 with the type of number and the numbering plan, octet 3a with the
// presentation when bit 7 of octet 3 is clear, then the digits as characters. A number without any
// octet is none.
class party_number {
public:
    static constexpr uint8_t unknown = 0x80;       // type and plan unknown, no octet 3a
    static constexpr uint8_t international = 0x90; // plan unknown
    static constexpr uint8_t international_e164 = 0x91;

    party_number() = default;
    party_number(uint8_t octet3, std::string_view digits);
    explicit party_number(std::span<const uint8_t> octets); // none when longer than 255
    // 'R' restricted, 'I' or '+' international, then digits, '*' and '#' up to anything else. The
    // empty text gives a number without digits. The capacity counts a length octet too.
    static party_number from_text(std::string_view text, size_t capacity = 32);
    static party_number from_text(const char* text, size_t capacity = 32) { // none for null
        return text ? from_text(std::string_view(text), capacity) : party_number();
    }
    static party_number from_ucs2(std::u16string_view text, size_t capacity = 32); // only 'R'

    explicit operator bool() const { return !octets_.empty(); }
    std::span<const uint8_t> view() const;
    int length() const { return static_cast<int>(view().size()); }
    uint8_t octet3() const { return *this ? octets_[1] : 0; }
    std::string_view digits() const;
    int digit_count() const { return static_cast<int>(digits().size()); }
    bool is_restricted() const;
    party_number if_digits() const; // none when it has no digits

    // A change that would pass 255 octets is not made.
    void append(std::string_view digits);
    void append(const party_number& other); // its digits, or all of it to none
    void prefix(std::string_view digits);
    void strip_digits(int n);
    void set_restricted(bool on);
    void drop_octet3a();

    friend bool operator==(const party_number&, const party_number&) = default;
    operator format_value() const { return octets_; } // for %n

private:
    bool has_octet3a() const { return length() > 1 && !(octet3() & 0x80); }
    void replace(size_t position, size_t count, std::string_view by);

    octets octets_; // with the length octet in front; none rather than that alone
};

// How the digits of two numbers compare.
struct party_number_order {
    int difference = 0; // of the first digits that differ; 0 when one begins with the other
    int longer = 0;     // digits that a has more than b
};
party_number_order party_number_compare(const party_number& a, const party_number& b);

enum class prefix_match : uint8_t { none, match, more_digits_wanted };
// match: a's digits begin with b's; more_digits_wanted: a is a true beginning of b.
prefix_match party_number_prefix_match(const party_number& a, const party_number& b);

// A number and a name.
struct sig_party {
    party_number number;
    ucs2_text name;

    // Digits alone become the number, every other text the name.
    static sig_party from_text(std::string_view text);
    bool empty() const { return !number && !name; }
    friend bool operator==(const sig_party&, const sig_party&) = default;
};

// ---- Other elements made of a text: at most capacity - 1 octets; none for null

octets pstring_from_text(const char* text, size_t capacity);           // none for an empty text too
octets ie_from_text(const char* text, uint8_t first, size_t capacity); // behind that octet

// ---- Causes (Q.850)

// Octet 3 with coding standard and location, octet 3a when bit 7 of octet 3 is clear, the value
// with bit 7 set, and what is left of the diagnostics.
struct cause_ie : element<3> {
    using element::element;
    constexpr cause_ie() = default;
    static cause_ie of(uint8_t value) { return {0x80, static_cast<uint8_t>(value | 0x80)}; }

    uint8_t value() const;        // 0 without one
    bool is(uint8_t value) const; // no cause counts as normal clearing, 16
    std::string text() const;     // "No cause" without one
};

constexpr uint8_t cause_unallocated_number = 1;
constexpr uint8_t cause_no_route_to_destination = 3;
constexpr uint8_t cause_normal = 16;
constexpr uint8_t cause_user_busy = 17;
constexpr uint8_t cause_no_user_responding = 18;
constexpr uint8_t cause_no_answer = 19;
constexpr uint8_t cause_call_rejected = 21;
constexpr uint8_t cause_destination_out_of_order = 27;
constexpr uint8_t cause_invalid_number = 28;
constexpr uint8_t cause_normal_unspecified = 31;
constexpr uint8_t cause_no_circuit = 34;
constexpr uint8_t cause_temporary_failure = 41;
constexpr uint8_t cause_resource_unavailable = 47;
constexpr uint8_t cause_interworking = 127;

std::string cause_text(uint8_t value);

enum class failure_causes : uint8_t { all, not_the_number };
// Whether another way to the destination may do better: the causes 1, 2, 3, 18, 34, 38, 41, 42, 44,
// 47 and 49, or only those from 34 on.
bool cause_in_failure_set(const cause_ie& cause, failure_causes which);

} // namespace tarv_os
