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

// What keeps a word together across blanks: nothing, quotation marks, or also a bracket or brace at
// its start up to the matching one. They stay in the word.
enum class word_rule : uint8_t { blanks, quotes, quotes_and_groups };

struct command_words {
    std::vector<const char*> words; // in the line
    size_t end = 0;                 // behind the line feed or the zero byte that ended the line
};

// Cuts the first line into words, in place. Those beyond the maximum are dropped.
command_words lib_tokenize(char* line, size_t max_words, word_rule rule = word_rule::blanks);

namespace str {

// The word after the option: "" when there is none or it begins with '/', null without the option.
const char* args_value(arguments args, const char* name);

// What of a text can stand in a line as an option's value: up to its first blank or control
// character, and nothing of one that begins as an option does.
std::string value_word(std::string_view text);

enum class args_form : uint8_t { plain, url_decoded, url_decoded_blanks_collapsed };

// An option with its values, or words that stand before any option.
struct args_group {
    const char* first = nullptr; // "/name"
    size_t index = 0;            // where that stands
    int keyword = -1;            // its place in the list; -1 for none of it
    std::optional<std::string> value;
};

// The group that starts at `index`, which moves behind it; none at the end. A keyword that ends in
// '.' takes all names that begin with it.
std::optional<args_group> args_next(arguments args, size_t& index, arguments keywords,
                                    args_form form = args_form::plain);

} // namespace str
} // namespace tarv_os
