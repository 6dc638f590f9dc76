#include "common/lib/command_line.h"

#include "common/lib/str.h"

#include <algorithm>
#include <cstring>

namespace tarv_os {

static bool is_blank(char c) {
    return c == ' ' || c == '\t';
}

// Returns the position after the bracket that closes the group, or null if the line has none.
static char* end_of_group(char* start) {
    const char open = *start;
    const char close = open == '[' ? ']' : '}';
    int depth = 0;
    for (char* at = start; *at && *at != '\n'; ++at) {
        depth += *at == open;
        depth -= *at == close;
        if (!depth)
            return at + 1;
    }
    return nullptr;
}

static char* end_of_word(char* at, word_rule rule) {
    if (rule == word_rule::quotes_and_groups && (*at == '[' || *at == '{'))
        if (char* after = end_of_group(at))
            at = after;
    bool quoted = false;
    for (; *at && *at != '\n' && *at != '\r' && (quoted || !is_blank(*at)); ++at)
        quoted ^= *at == '"' && rule != word_rule::blanks;
    return at;
}

command_words lib_tokenize(char* line, size_t max_words, word_rule rule) {
    command_words found;
    char* at = line;
    for (;;) {
        while (is_blank(*at) || *at == '\r')
            ++at;
        if (*at && *at != '\n') {
            if (found.words.size() < max_words)
                found.words.push_back(at);
            at = end_of_word(at, rule);
        }
        const char ending = *at;
        *at++ = 0;
        if (!ending || ending == '\n')
            break;
    }
    found.end = at - line;
    return found;
}

namespace str {

std::string value_word(std::string_view text) {
    if (text.starts_with('/'))
        return {};
    const auto ends_word = [](unsigned char c) { return c <= ' ' || c == 0x7f; };
    return {text.begin(), std::ranges::find_if(text, ends_word)};
}

static bool is_option(const char* word) {
    return *word == '/';
}

const char* args_value(arguments args, const char* name) {
    const auto option = std::ranges::find_if(args, [=](auto word) { return !strcmp(word, name); });
    if (option == args.end())
        return nullptr;
    const auto value = option + 1;
    return value == args.end() || is_option(*value) ? "" : *value;
}

std::optional<std::string> args_text(arguments args, const char* name) {
    const char* found = args_value(args, name);
    return found ? std::optional(as_utf8(url_decode(found))) : std::nullopt;
}

static int find_keyword(arguments keywords, view name) {
    for (size_t i = 0; i < keywords.size(); ++i) {
        const view keyword = keywords[i];
        if (keyword == name || (keyword.ends_with('.') && name.starts_with(keyword)))
            return static_cast<int>(i);
    }
    return -1;
}

std::optional<args_group> args_next(arguments args, size_t& index, arguments keywords,
                                    args_form form) {
    if (index >= args.size())
        return {};
    const arguments rest = args.subspan(index);
    args_group group{.first = rest[0], .index = index};
    index += std::find_if(rest.begin() + 1, rest.end(), is_option) - rest.begin();
    if (!is_option(group.first))
        return group;
    group.keyword = find_keyword(keywords, group.first + 1);
    if (index - group.index < 2)
        return group;
    group.value = form == args_form::plain ? rest[1] : as_utf8(url_decode(rest[1]));
    if (form == args_form::url_decoded_blanks_collapsed)
        group.value = collapse_blanks(*group.value);
    return group;
}

} // namespace str
} // namespace tarv_os
