#include "common/voip/number_settings.h"

#include "common/lib/str.h"

#include <algorithm>

namespace tarv_os {

static constexpr std::string_view italy = "39"; // where national numbers keep their leading 0

static std::optional<std::string> within(size_t limit, std::string number) {
    if (number.empty() || number.size() > limit)
        return {};
    return number;
}

// Removes the prefix, unless it is empty or nothing follows it.
static bool strip_prefix(std::string_view& number, std::string_view prefix) {
    if (prefix.empty() || number.size() <= prefix.size() || !number.starts_with(prefix))
        return false;
    number.remove_prefix(prefix.size());
    return true;
}

bool number_settings::set(std::string_view keyword, std::string_view value) {
    static constexpr struct {
        const char* keyword;
        std::string number_settings::*field;
        size_t size;
    } fields[] = {
        {"cc", &number_settings::cc, 5},     {"ac", &number_settings::ac, 5},
        {"ntp", &number_settings::ntp, 5},   {"itp", &number_settings::itp, 5},
        {"col", &number_settings::col, 5},   {"cor", &number_settings::cor, 5},
        {"pbx", &number_settings::pbx, 126}, {"len", &number_settings::len, 3},
    };
    if (keyword.starts_with('/'))
        keyword.remove_prefix(1);
    const auto* field = std::ranges::find_if(
        fields, [&](const auto& f) { return str::equal_nocase(f.keyword, keyword); });
    if (field == std::end(fields))
        return false;
    this->*field->field = value.substr(0, field->size);
    if (field->field == &number_settings::col && cor.empty())
        cor = col;
    return true;
}

// ---- From dialled numbers

std::optional<std::string> number_settings::convert(std::string_view dialled, number_form form,
                                                    size_t limit) const {
    const std::string& access = col.empty() ? cor : col;
    std::string_view digits = dialled;
    if (dialled.empty() || dialled[0] == '*' || (!access.empty() && !strip_prefix(digits, access)))
        return {};

    std::string start; // start of the pattern form, before the digits
    std::string alternative;
    std::string_view foreign = digits;
    std::string_view national = digits;
    if (const size_t n = strip_prefix(foreign, itp) ? e164_country_code_length(foreign) : 0) {
        start = foreign.substr(0, n);
        digits = foreign.substr(n);
    } else if (cc == italy) {
        start = cc;
    } else if (strip_prefix(national, ntp)) {
        start = cc;
        digits = national;
        if (strip_prefix(national, ac))
            alternative = access + std::string(national);
    } else if (!cc.empty()) {
        start = ac.empty() ? cc : cc + '*' + ac;
        alternative = access + ntp + ac + std::string(digits);
    }

    if (form == number_form::alternative)
        return within(limit, std::move(alternative));
    if (start.empty())
        return {};
    std::string converted = "+";
    if (form == number_form::pattern) {
        converted += start;
        for (const char digit : digits)
            converted.append({'*', digit});
    } else {
        std::ranges::remove_copy(start, std::back_inserter(converted), '*');
        converted += digits;
    }
    return within(limit, std::move(converted));
}

// ---- To numbers to dial

std::optional<std::string> number_settings::make_dialable(std::string_view international,
                                                          own_extensions own, size_t limit) const {
    if (!international.starts_with('+'))
        return within(limit, std::string(international));
    if (own == own_extensions::recognised)
        if (auto extension = match_pbx(international))
            return within(limit, std::move(*extension));

    std::string_view digits = international.substr(1);
    if (digits.size() < cc.size())
        return {};
    if (cc.empty() || !digits.starts_with(cc)) {
        std::string_view country = digits.substr(0, e164_country_code_length(digits));
        digits.remove_prefix(country.size());
        if (!country.empty() && country != italy)
            strip_prefix(digits, "0"); // as in "+49 (0)5550"
        return within(limit, cor + itp + std::string(country) + std::string(digits));
    }

    digits.remove_prefix(cc.size());
    if (cc == italy)
        return within(limit, col + std::string(digits));
    strip_prefix(digits, "0");
    if (digits.size() < ac.size())
        return {};
    if (strip_prefix(digits, ac))
        return within(limit, col + std::string(digits));
    strip_prefix(digits, "0");
    return within(limit, col + ntp + std::string(digits));
}

std::optional<std::string> number_settings::normalize_and_dial(std::string_view number,
                                                               own_extensions own,
                                                               size_t limit) const {
    return make_dialable(number_normalize(number), own, limit);
}

bool number_settings::is_same(std::string_view dialled, std::string_view written) const {
    const std::string plain = number_normalize(written);
    if (plain == number_normalize(dialled) || plain == convert(dialled, number_form::alternative))
        return true;
    const auto in_full = convert(dialled, number_form::international);
    const auto to_dial =
        in_full ? make_dialable(*in_full, own_extensions::as_others) : std::nullopt;
    return to_dial && to_dial == make_dialable(plain, own_extensions::as_others);
}

// ---- Our system's numbers

std::optional<std::string> number_settings::match_pbx(std::string_view number) const {
    std::string_view list = pbx;
    while (const auto prefix = next_pbx_prefix(list)) {
        std::string_view extension = number;
        if (strip_prefix(extension, *prefix))
            return std::string(extension);
    }
    return {};
}

std::optional<std::string> number_settings::next_pbx_prefix(std::string_view& list) const {
    std::string entry;
    while (entry.empty()) { // an empty prefix would match all numbers of the area
        if (list.empty())
            return {};
        entry = number_normalize(str::take_until(list, ","));
    }
    const bool relative = entry[0] != '+' && !cc.empty() && !ac.empty();
    return relative ? '+' + cc + ac + entry : entry;
}

// ---- Numbers of any site

std::string number_normalize(std::string_view number) {
    std::string kept;
    for (const char c : number)
        if (str::is_digit(c) || c == '*' || c == '#' || (c == '+' && kept.find('+') == kept.npos))
            kept += c;
    return kept;
}

size_t e164_country_code_length(std::string_view digits) {
    static constexpr const char* lengths[10] = {
        nullptr,      nullptr,      "2333333233", "2222232332", "2232222222",
        "3222222223", "2222222333", nullptr,      "3223232333", "2222223323",
    }; // rows by the first digit, columns by the second
    size_t length = 0;
    if (digits.starts_with('1') || digits.starts_with('7'))
        length = 1;
    else if (digits.size() > 1 && str::is_digit(digits[0]) && str::is_digit(digits[1]) &&
             digits[0] != '0')
        length = lengths[digits[0] - '0'][digits[1] - '0'] - '0';
    return digits.size() > length ? length : 0;
}

} // namespace tarv_os
