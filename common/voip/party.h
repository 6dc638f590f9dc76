// Parties, and telephone numbers as Q.931 elements.
#pragma once

#include "common/voip/element.h"

namespace tarv_os {

// A party number: octet 3 with the type of number and the numbering plan, octet 3a with the
// presentation when bit 7 of octet 3 is clear, then the digits as characters. A number without any
// octets counts as missing.
class party_number {
public:
    // Values of octet 3 if there is no octet 3a
    static constexpr uint8_t unknown = 0x80;       // type and plan unknown
    static constexpr uint8_t international = 0x90; // international number, plan unknown
    static constexpr uint8_t international_e164 = 0x91;
    static constexpr uint8_t isdn_plan = 0x81;    // type unknown, ISDN numbering plan
    static constexpr uint8_t private_plan = 0x89; // type unknown, private numbering plan

    // The type of number in octet 3 (Q.931, section 4.5.10)
    enum number_type : uint8_t {
        unknown_type = 0,
        international_type = 0x10,
        national_type = 0x20,
        subscriber_type = 0x40
    };

    party_number() = default;
    party_number(uint8_t octet3, std::string_view digits);
    explicit party_number(std::span<const uint8_t> octets); // none when longer than 255
    // Reads 'R' for restricted, 'I' or '+' for international, then digits, '*' and '#' up to any
    // other character. The empty text gives a number without digits. `capacity` includes a length
    // octet.
    static party_number from_text(std::string_view text, size_t capacity = 32);
    static party_number from_text(const char* text, size_t capacity = 32) { // none for null
        return text ? from_text(std::string_view(text), capacity) : party_number();
    }
    // Of the leading letters and signs, reads only 'R'.
    static party_number from_ucs2(std::u16string_view text, size_t capacity = 32);

    explicit operator bool() const { return !octets_.empty(); }
    std::span<const uint8_t> view() const;
    int length() const { return static_cast<int>(view().size()); }
    uint8_t octet3() const { return *this ? octets_[1] : 0; }
    uint8_t type() const { return octet3() & type_bits; } // a number_type or another one of Q.931
    bool is_private() const { return (octet3() & plan_bits) == (private_plan & plan_bits); }
    std::string_view digits() const;
    int digit_count() const { return static_cast<int>(digits().size()); }
    bool is_restricted() const;
    party_number if_digits() const;       // itself, or none if it has no digits
    party_number of_unknown_type() const; // the same number without its type
    party_number in_private_plan() const;
    // Some phones send the "+" as a digit. Without further digits it stays one.
    party_number with_plus_as_type() const;

    // Changes that would exceed 255 octets are ignored.
    void append(std::string_view digits);
    // Appends the digits; an empty number becomes a copy of `other`.
    void append(const party_number& other);
    void prefix(std::string_view digits);
    void strip_digits(int n);
    void set_restricted(bool on);
    void drop_octet3a();

    friend bool operator==(const party_number&, const party_number&) = default;
    operator format_value() const { return octets_; } // printed by %n

private:
    static constexpr uint8_t type_bits = 0x70, plan_bits = 0x0f;

    bool has_octet3a() const { return length() > 1 && !(octet3() & 0x80); }
    void replace(size_t position, size_t count, std::string_view by);

    octets octets_; // starts with the length octet; none if the number is empty
};

// How the digits of two numbers compare.
struct party_number_order {
    // Difference of the first digits that differ; 0 if one number begins with the other.
    int difference = 0;
    int longer = 0; // digits in a minus digits in b
};
party_number_order party_number_compare(const party_number& a, const party_number& b);

enum class prefix_match : uint8_t { none, match, more_digits_wanted };
// match: a's digits start with b's; more_digits_wanted: b's digits start with a's and are longer.
prefix_match party_number_prefix_match(const party_number& a, const party_number& b);

// A number and a name.
struct sig_party {
    party_number number;
    ucs2_text name;

    // A text of only digits becomes the number, any other text the name.
    static sig_party from_text(std::string_view text);
    bool empty() const { return !number && !name; }
    friend bool operator==(const sig_party&, const sig_party&) = default;
};

} // namespace tarv_os
