#include "common/media/fax/header_line.h"

#include "common/lib/str.h"
#include "common/media/fax/fax_font.h"
#include "common/os/kernel.h"

namespace tarv_os {

namespace {

constexpr size_t last_field_at = 252, longest_header = 254;

struct header_field {
    bool left = false;
    size_t width = 0;
    char letter = 0;

    explicit header_field(std::string_view& after_dollar);
    std::string aligned(const std::string& value) const {
        const std::string blanks(width - std::min(width, value.size()), ' ');
        return left ? value + blanks : blanks + value;
    }
    std::string number(uint32_t value) const { return aligned(std::to_string(value)); }
    std::optional<std::string> of_date(std::optional<std::tm>& now) const;
};

header_field::header_field(std::string_view& rest) {
    while (!rest.empty() && !letter) {
        const char c = rest.front();
        rest.remove_prefix(1);
        if (c == '-')
            left = true;
        else if (str::is_digit(c))
            width = std::min(width * 10 + (c - '0'), longest_header);
        else
            letter = c;
    }
}

std::optional<std::string> header_field::of_date(std::optional<std::tm>& now) const {
    constexpr std::string_view two_digits = "dmyHis", plain = "jnG";
    if (letter != 'Y' && two_digits.find(letter) == two_digits.npos &&
        plain.find(letter) == plain.npos)
        return {};
    if (!now)
        now = kernel::get_local_date();
    if (std::pair(now->tm_year, now->tm_yday) <= std::pair(100, 0)) // the clock was never set
        return letter == 'Y' ? "****" : "**";
    if (letter == 'Y')
        return std::to_string(1900 + now->tm_year);
    const int day = now->tm_mday, month = now->tm_mon + 1, hour = now->tm_hour;
    if (const size_t i = plain.find(letter); i != plain.npos)
        return number(std::array{day, month, hour}[i]);
    const int values[] = {day, month, now->tm_year % 100, hour, now->tm_min, now->tm_sec};
    return lib_string("%02u", values[two_digits.find(letter)]);
}

} // namespace

std::string header_line_text(std::string_view pattern, const header_line_values& values) {
    constexpr size_t tab = 15;
    const std::string latin1 =
        str::is_utf8(pattern) ? str::to_latin1(pattern) : std::string(pattern);
    std::string text;
    std::optional<std::tm> now;
    bool centred = false;
    for (std::string_view rest = latin1; !rest.empty() && text.size() < last_field_at;) {
        const char c = rest.front();
        rest.remove_prefix(1);
        if (c != '$') {
            text += c;
            continue;
        }
        switch (const header_field field(rest); field.letter) {
        case '$':
            text += '$';
            break;
        case 'I':
            text += field.aligned(values.identities.local);
            break;
        case 'R':
            text += field.aligned(values.identities.remote);
            break;
        case 'p':
            text += field.number(values.page);
            break;
        case 'P':
            text += values.pages ? "/" + field.number(values.pages) : "";
            break;
        case 'c':
            centred = true;
            break;
        case 't':
            text.resize(field.width ? std::max(field.width, text.size())
                                    : rounded_up(text.size() + 1, tab),
                        ' ');
            break;
        default:
            text += field.of_date(now).value_or("");
        }
    }
    if (const size_t columns = values.width / fax_glyph_size; centred && text.size() < columns)
        text.insert(0, (columns - text.size()) / 2, ' ');
    return text.substr(0, longest_header);
}

t4_code header_line_row(std::string_view text, int row, uint32_t width) {
    t4_code code;
    bool black = false;
    uint32_t run = 0;
    for (uint32_t x = 0; x < width; ++x, ++run) {
        const size_t column = x / fax_glyph_size;
        const bool pixel =
            column < text.size() &&
            fax_font[static_cast<uint8_t>(text[column])][row] >> x % fax_glyph_size & 1;
        if (std::exchange(black, pixel) != pixel)
            code.put_run(std::exchange(run, 0));
    }
    code.put_run(run);
    return code;
}

} // namespace tarv_os
