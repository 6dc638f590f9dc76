// Command lines: their words, and the options among them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

using arguments = std::span<const char* const>;

// Selects what can keep a word with blanks together: none, quotation marks, or also a bracket or
// brace at the word's start up to the matching one. All of these stay in the word.
enum class word_rule : uint8_t { blanks, quotes, quotes_and_groups };

struct command_words {
    std::vector<const char*> words; // pointers into the line
    size_t end = 0;                 // position after the line feed or zero byte that ended the line
};

// Splits the first line into words, in place. Drops words beyond the maximum.
command_words lib_tokenize(char* line, size_t max_words, word_rule rule = word_rule::blanks);

namespace str {

// Returns the word after the option, or "" if that word is missing or starts with '/'. Returns null
// if the option is missing.
const char* args_value(arguments args, const char* name);
// Returns the same word URL-decoded, and as UTF-8. Returns none if the option is missing.
std::optional<std::string> args_text(arguments args, const char* name);

// The part of a text that can be an option's value in a line: up to the first blank or control
// character, or nothing if the text starts like an option.
std::string value_word(std::string_view text);

enum class args_form : uint8_t { plain, url_decoded, url_decoded_blanks_collapsed };

// An option with its values, or words before the first option.
struct args_group {
    const char* first = nullptr; // the option, such as "/name"
    size_t index = 0;            // index of `first` among the arguments
    int keyword = -1;            // index of the matching keyword; -1 if there is none
    std::optional<std::string> value;
};

// Returns the group at `index` and moves `index` past it. Returns none at the end. A keyword that
// ends in '.' matches all names that start with it. URL-decoded values are always UTF-8.
std::optional<args_group> args_next(arguments args, size_t& index, arguments keywords,
                                    args_form form = args_form::plain);

} // namespace str
} // namespace tarv_os
