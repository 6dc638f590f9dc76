// Converts texts for the displays of handsets: breaks them into lines and changes the character
// set.
//
// A display text begins with the code that clears the display, and its lines end with LF CR.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarv_os {

constexpr char clear_display[] = "\x0c"; // clears the display; sent alone, leaves it empty
constexpr size_t max_display_text = 255;

struct handset_display {
    uint8_t lines = 0;
    uint8_t columns = 0;
    uint8_t coding = 0; // 0 single bytes, 1 UTF-8; other displays get no texts
    bool kelto = false; // handset of the maker Kelto, which has its own single-byte code page

    bool is_utf8() const { return coding; }
    bool reads_texts() const { return coding < 2; }
    bool shows_texts() const { return reads_texts() && !(kelto && !columns); }
};

enum class display_characters : uint8_t { bytes, utf8 };

// Breaks long lines at a blank or hyphen, as long as the display has free lines.
std::string dect_display_wrap(std::string_view text, unsigned lines, unsigned columns,
                              display_characters characters);

// A text for an idle display, in UTF-8, at most max_display_text long.
std::string dect_display_format(std::string_view text, const handset_display& display);
// A text that belongs to a call, in single bytes for Kelto handsets. A text that begins with the
// four characters \x02 clears the dialled digits. For one that begins with \x03, the digits are
// shown.
std::string dect_display_format_call(std::string_view text, const handset_display& display,
                                     std::string& digits);

// A text for an idle handset; empty if the handset can't show texts.
std::string dect_display_text_adapt(std::string_view text, const handset_display& display);

} // namespace tarv_os
