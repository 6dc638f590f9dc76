// The dialling conventions of a site, and telephone numbers in and out of them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace tarv_os {

// What a dialled number can be turned into.
enum class number_form : uint8_t {
    international, // +49711555
    pattern,       // +49*7*1*1*5*5*5, to search in directories, whatever separators stand there
    alternative,   // in the own area: the national form of a local number, and the other way round
};

enum class own_extensions : uint8_t { as_others, recognised };

struct number_settings {
    std::string cc;  // country code, digits without "+"
    std::string ac;  // area code without the national prefix
    std::string ntp; // national prefix
    std::string itp; // international prefix
    std::string col; // access code in front of local and national numbers
    std::string cor; // access code in front of international numbers
    std::string pbx; // prefixes of the own system's numbers, with commas between them
    std::string len; // three characters for whoever uses these settings

    void clear() { *this = {}; }
    // The keyword is the member's name in any case, a '/' before it allowed; false for another one.
    // Long values are cut. An outside line for all: `col` also sets a `cor` that is empty.
    bool set(std::string_view keyword, std::string_view value);

    // None when the number doesn't follow these conventions or has no such form, or when the result
    // is longer than the limit.
    std::optional<std::string> convert(std::string_view dialled, number_form form,
                                       size_t limit = max_number) const;

    // The digits to dial; none for a number that is too short, or when they exceed the limit.
    std::optional<std::string> make_dialable(std::string_view international, own_extensions own,
                                             size_t limit = max_number) const;
    std::optional<std::string> normalize_and_dial(std::string_view number, own_extensions own,
                                                  size_t limit = max_number) const;

    // The extension of an international number that belongs to the own system.
    std::optional<std::string> match_pbx(std::string_view number) const;
    // Takes the next entry off a list like `pbx`, in international form; none at the end.
    std::optional<std::string> next_pbx_prefix(std::string_view& list) const;

    static constexpr size_t max_number = 255; // what the length byte of a number can tell

    friend bool operator==(const number_settings&, const number_settings&) = default;
};

std::string number_normalize(std::string_view number); // digits, '*', '#' and the first '+'

// By the list of the ITU; 0 when the number has no country code or ends with it.
size_t e164_country_code_length(std::string_view digits);

} // namespace tarv_os
