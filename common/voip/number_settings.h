// The dialling conventions of a site, and the conversion of telephone numbers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv_os {

// Forms into which a dialled number can be converted.
enum class number_form : uint8_t {
    international, // +49711555
    pattern,       // +49*7*1*1*5*5*5, to search directories whatever separators they use
    alternative,   // in our area: the national form of a local number, and vice versa
};

enum class own_extensions : uint8_t { as_others, recognised };

struct number_settings {
    std::string cc;  // country code, digits without "+"
    std::string ac;  // area code without the national prefix
    std::string ntp; // national prefix
    std::string itp; // international prefix
    std::string col; // access code for local and national numbers
    std::string cor; // access code for international numbers
    std::string pbx; // prefixes of our system's numbers, separated by commas
    std::string len; // three characters, interpreted by the caller

    void clear() { *this = {}; }
    // The keyword is a member's name, ignoring case and a leading '/'. Returns false for any other.
    // Long values are cut off. Setting `col` also sets an empty `cor`, so that one access code can
    // serve all calls.
    bool set(std::string_view keyword, std::string_view value);

    // None if the number doesn't follow these conventions, has no such form, or would exceed the
    // limit.
    std::optional<std::string> convert(std::string_view dialled, number_form form,
                                       size_t limit = max_number) const;

    // The digits to dial. None if the number is too short, or if the digits would exceed the limit.
    std::optional<std::string> make_dialable(std::string_view international, own_extensions own,
                                             size_t limit = max_number) const;
    std::optional<std::string> normalize_and_dial(std::string_view number, own_extensions own,
                                                  size_t limit = max_number) const;

    // Compares a dialled number with one of a directory, such as "+49 (0)89/777".
    bool is_same(std::string_view dialled, std::string_view written) const;

    // The extension of an international number that belongs to our system.
    std::optional<std::string> match_pbx(std::string_view number) const;
    // Removes the next entry of a list like `pbx` and returns it in international form; none at the
    // end.
    std::optional<std::string> next_pbx_prefix(std::string_view& list) const;

    static constexpr size_t max_number = 255; // limit of the length octet of a number

    friend bool operator==(const number_settings&, const number_settings&) = default;
};

// Keeps only digits, '*', '#' and the first '+'.
std::string number_normalize(std::string_view number);

// Length of the country code at the start of the digits, according to the ITU's list. 0 if the
// number has no country code, or nothing after it.
size_t e164_country_code_length(std::string_view digits);

} // namespace tarv_os
