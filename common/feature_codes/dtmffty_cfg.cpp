#include "common/feature_codes/dtmffty_cfg.h"

#include "common/lib/document/xml.h"
#include "common/lib/str.h"
#include "common/os/config.h"

namespace tarv_os {

namespace {

struct feature_row {
    const char* name;
    const char* code;
    const char* checkbox; // form field that disables the code
    char letter = 0;      // letter that enables the code; 0: always enabled
};

constexpr feature_row feature_rows[] = {
    {"cfu", "*21*$#", "-cfu"},
    {"cfu0", "#21#", "-cfu"},
    {"cfnr", "*61*$#", "-cfnr"},
    {"cfnr0", "#61#", "-cfnr"},
    {"cfb", "*67*$#", "-cfb"},
    {"cfb0", "#67#", "-cfb"},
    {"pin", "*99*$*$*$#", "-pin"},
    {"lock", "*33*$#", "-lock"},
    {"lock0", "#33*$#", "-lock"},
    {"dnd", "*42#", "-dnd"},
    {"dnd0", "#42#", "-dnd"},
    {"dnd-int", "*421#", "-dnd-int"},
    {"dnd-int0", "#421#", "-dnd-int"},
    {"dnd-ext", "*422#", "-dnd-ext"},
    {"dnd-ext0", "#422#", "-dnd-ext"},
    {"cw", "*43#", "-cw"},
    {"cw0", "#43#", "-cw"},
    {"clr", "*00#", "-clr"},
    {"pick-grp", "*0#", "-pick"},
    {"pick-dir", "*0*$#", "-pick"},
    {"park", "*16$(1)", "-park"},
    {"park0", "#16$(1)", "-park"},
    {"park-to", "*17$(1)$#", "-park-to"},
    {"park-to0", "#17$(1)$#", "-park-to"},
    {"grp", "*31#", "-grp"},
    {"grp0", "#31#", "-grp"},
    {"cc", "5", "-cc"},
    {"cc0", "#37#", "-cc"},
    {"mwi0", ".", "-mwi"},
    {"logout", "#11*$#", "-logout"},
    {"nclir", "*32#", "-nclir"},
    {"nclir0", "#32#", "-nclir"},
    {"clir", "*33#", "-clir"},
    {"clir0", "#33#", "-clir"},
    {"suri", "*5$(1)", "-suri", 'S'},
    {"suria", "*7$(1)$#", "-suria", 'S'},
    {"ic", "*23*$#", "-ic", 'I'},
    {"ic0", "#23#", "-ic", 'I'},
    {"softkey", "*80$(1)", "-softkey", 'S'},
};
static_assert(std::size(feature_rows) == feature_count);

constexpr auto feature_names = [] {
    std::array<const char*, feature_count> names{};
    std::ranges::transform(feature_rows, names.begin(), &feature_row::name);
    return names;
}();

constexpr size_t max_code_length = 15;
constexpr int max_code_parameters = 4;
constexpr const char* code_off = ".";

bool stays_off(std::string_view code) {
    return code.starts_with('!');
}

// Takes the next parameter from the digits. `code` is what follows the parameter's "$": either its
// length in parentheses, which is removed, or the digit that ends the parameter. Returns none if
// the digits end within the parameter.
std::optional<std::string_view> take_parameter(std::string_view& code, std::string_view& digits) {
    size_t length = digits.size(); // a parameter at the end of the code gets all remaining digits
    if (code.starts_with('(')) {
        length = str::to_decimal(code.substr(1)).value_or(0);
        code.remove_prefix(std::min(code.find(')'), code.size() - 1) + 1);
    } else if (!code.empty()) {
        length = digits.find(code[0]);
    }
    if (length > digits.size())
        return std::nullopt;
    return std::exchange(digits, digits.substr(length)).substr(0, length);
}

std::optional<feature_match> match_code(feature which, std::string_view code,
                                        std::string_view digits) {
    feature_match found{which, true};
    while (!code.empty()) {
        const char next = std::exchange(code, code.substr(1))[0];
        if (next == '$') {
            const auto parameter = take_parameter(code, digits);
            if (!parameter)
                return found;
            found.parameters.emplace_back(*parameter);
        } else if (digits.empty()) {
            return found;
        } else if (std::exchange(digits, digits.substr(1))[0] != next) {
            return std::nullopt;
        }
    }
    found.incomplete = false;
    return found;
}

} // namespace

dtmffty_cfg::dtmffty_cfg() {
    std::ranges::transform(feature_rows, codes_.begin(), &feature_row::code);
}

void dtmffty_cfg::configure(configured when, arguments args) {
    if (when == configured::first && args.size() > 2)
        letters_ += args[2];
    for (size_t i = 0; i < feature_count; ++i) {
        const feature_row& row = feature_rows[i];
        if (!stays_off(codes_[i]))
            codes_[i] = !row.letter || str::is_one_of(row.letter, letters_) ? row.code : code_off;
    }
    for (size_t at = 0; const auto option = str::args_next(args, at, feature_names);)
        if (option->keyword >= 0 && option->value)
            codes_[option->keyword] = option->value->substr(0, max_code_length);
}

void dtmffty_cfg::disable_all() {
    for (size_t i = 0; i < feature_count; ++i)
        if (static_cast<feature>(i) != feature::logout && !stays_off(codes_[i]))
            codes_[i] = code_off;
}

std::optional<feature_match> dtmffty_cfg::match(std::string_view digits) const {
    for (size_t i = 0; i < feature_count; ++i) {
        const auto which = static_cast<feature>(i);
        const std::string& code = codes_[i];
        if (which == feature::cc || code == code_off || stays_off(code) ||
            std::ranges::count(code, '$') > max_code_parameters)
            continue; // cc is a key pressed during a call, not a code
        if (auto found = match_code(which, code, digits))
            return found;
    }
    return std::nullopt;
}

void dtmffty_cfg::form_option(arguments field, config_lines& lines) const {
    if (field.empty() || !*field[0])
        return;
    const std::string_view name = field[0] + 1;
    const std::string code = field.size() > 1 ? str::value_word(str::url_decode(field[1])) : "";
    for (const feature_row& row : feature_rows) {
        if (name == row.checkbox)
            lines.add += lib_string(" /%s .", row.name);
        else if (name == row.name && (code.empty() || code == row.code || code == code_off))
            lines.rem += lib_string(" /%s", row.name);
        else if (name == row.name)
            lines.add += lib_string(" /%s %s", row.name, code);
    }
}

packet dtmffty_cfg::write_xml() const {
    xml_io xml;
    const auto element = xml.add_tag(xml_io::none, "fty");
    for (size_t i = 0; i < feature_count; ++i)
        xml.add_attrib(element, feature_names[i], codes_[i]);
    return xml.encode();
}

} // namespace tarv_os
