#include "common/dect/display/display_text.h"

#include "common/dect/display/handset_code_page.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr std::string_view line_end = "\n\r";

// ---- Wrapping

// Splits a text into characters. Skips a malformed character, and all bytes from 0x80 up that
// follow it.
static std::vector<std::string_view> characters_of(std::string_view text, display_characters set) {
    std::vector<std::string_view> characters;
    char32_t character;
    while (!text.empty()) {
        size_t size = set == display_characters::bytes ? 1 : str::get_utf8(text, character);
        if (size)
            characters.push_back(text.substr(0, size));
        else
            for (size = 1; size < text.size() && text[size] & 0x80;)
                ++size;
        text.remove_prefix(size);
    }
    return characters;
}

using character_span = std::span<const std::string_view>;

static size_t length_before(character_span line, std::string_view character) {
    return std::ranges::find(line, character) - line.begin();
}

// Where to break a line that is too long: length before the break, and characters skipped at it.
struct line_break {
    size_t piece;
    size_t skipped = 0;
};

static line_break break_line(character_span line, size_t columns, bool lines_to_spare) {
    const size_t blank = length_before(line, " ");
    if (lines_to_spare && blank >= 1 && blank <= columns && line.size() - blank > 1 &&
        line.size() - blank - 1 <= columns)
        return {blank, 1};
    const size_t hyphen = length_before(line, "-") + 1;
    if (lines_to_spare && hyphen <= columns && hyphen < line.size() &&
        line.size() - hyphen <= columns)
        return {hyphen};
    return {columns};
}

std::string dect_display_wrap(std::string_view text, unsigned lines, unsigned columns,
                              display_characters characters) {
    text = up_to_zero(text);
    const std::vector<std::string_view> all = characters_of(text, characters);
    if (!lines || !columns || all.empty())
        return {};

    const unsigned own_lines = 1 + std::ranges::count(text.substr(0, text.size() - 1), '\n');
    unsigned spare = lines > own_lines ? lines - own_lines : 0;

    std::string shown = clear_display;
    const auto add_line = [&](character_span piece) {
        for (const std::string_view character : piece)
            shown += character;
        shown += line_end;
    };
    for (character_span rest = all; !rest.empty();) {
        character_span line = rest.first(length_before(rest, "\n"));
        rest = rest.subspan(std::min(line.size() + 1, rest.size()));
        while (line.size() > columns) {
            const line_break at = break_line(line, columns, spare);
            add_line(line.first(at.piece));
            line = spare ? line.subspan(at.piece + at.skipped) : character_span();
            spare -= spare ? 1 : 0;
        }
        if (!line.empty())
            add_line(line);
    }
    return shown;
}

// ---- Formatting

static std::string cut_display_text(std::string text, bool is_utf8) {
    return is_utf8 ? str::copy_utf8(text, max_display_text) : text.substr(0, max_display_text);
}

std::string dect_display_format(std::string_view text, const handset_display& display) {
    std::string lines(text);
    constexpr std::string_view new_line = "<nl>";
    if (display.kelto)
        for (size_t at = 0; (at = lines.find(new_line, at)) != lines.npos;)
            lines.replace(at, new_line.size(), "\n");

    std::string shown =
        dect_display_wrap(lines, display.lines, display.columns, display_characters::utf8);
    if (!display.is_utf8()) {
        shown = str::to_latin1(shown);
        if (display.kelto)
            shown = latin1_to_handset_page(shown);
    }
    return cut_display_text(std::move(shown), display.is_utf8());
}

static std::string wrap_bytes(std::string_view text, const handset_display& display) {
    if (str::contains(text, "\n"))
        return dect_display_wrap(text, display.lines, display.columns, display_characters::bytes);
    std::string shown = clear_display;
    shown += text.substr(0, display.columns);
    if (text.size() > display.columns)
        shown.append(line_end).append(text.substr(display.columns, display.columns));
    return shown;
}

std::string dect_display_format_call(std::string_view text, const handset_display& display,
                                     std::string& digits) {
    if (!display.kelto)
        return dect_display_format(text, display);
    if (text.empty())
        return {};

    std::string shown;
    if (text.starts_with("\\x02")) {
        digits.clear();
        shown = std::string(clear_display) + ' ';
    } else if (text.starts_with("\\x03")) {
        shown = clear_display + digits;
    } else {
        shown = wrap_bytes(text, display);
    }
    if (display.is_utf8())
        shown = str::latin1_to_utf8(handset_page_to_latin1(shown));
    return cut_display_text(std::move(shown), display.is_utf8());
}

std::string dect_display_text_adapt(std::string_view text, const handset_display& display) {
    if (!display.shows_texts())
        return {};
    const std::string shown = dect_display_format(text, display);
    return shown.empty() ? clear_display : shown;
}

} // namespace tarv_os
