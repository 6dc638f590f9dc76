// Helpers for header classes: they read fields from a header value, or create the value.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

// ---- Reading

struct sip_field {
    std::string_view prefix; // start of the parameter, such as "tag="; letter case is ignored
    std::string& value;
    sip_quotes quotes = sip_quotes::keep;
};

// Copies the value of the parameter to the field with the same name, if there is one.
void sip_read_field(std::string_view parameter, std::initializer_list<sip_field> fields);

// Copies the parameters of "head;name=value;..." to their fields, and returns the head. If a name
// occurs twice, the last value counts.
std::string_view sip_read_fields(std::string_view text, std::initializer_list<sip_field> fields,
                                 std::string_view separators = ";");
// True if the text has this parameter without a value.
bool sip_has_flag(std::string_view text, std::string_view name);

// Returns the first `Count` tokens, for a structured binding. Missing tokens are empty.
template <size_t Count>
std::array<std::string_view, Count> sip_leading_tokens(std::string_view text,
                                                       std::string_view separators) {
    std::array<std::string_view, Count> tokens;
    for (std::string_view& token : tokens)
        token = sip_next_token(text, separators).value_or("");
    return tokens;
}

std::vector<std::string> sip_token_list(std::string_view text, std::string_view separators,
                                        size_t most);

// Joins the first lines of a header to one list.
std::string sip_join_lines(const SIPMessage& message, sip_header row,
                           size_t limit = sip_header_limit,
                           size_t lines = sip_header_values::capacity);

// ---- Building

// Limits the total length of all texts in a header. Each text counts one extra character.
class sip_text_budget {
public:
    std::string fit(str::view text); // cuts the text to the remaining length

private:
    size_t left_ = sip_header_limit;
};

class sip_header_writer {
public:
    explicit sip_header_writer(str::view head = {}, size_t limit = sip_header_limit)
        : limit_(limit) {
        add(head);
    }

    sip_header_writer& add(str::view text);
    sip_header_writer& quoted(str::view prefix, str::view value);
    // Omits the separator before the first item.
    sip_header_writer& item(str::view separator, str::view text);

    // These functions write nothing for an empty value.
    sip_header_writer& optional(str::view prefix, str::view value);
    sip_header_writer& optional_quoted(str::view prefix, str::view value);

    std::string done() { return std::move(text_); }

private:
    size_t limit_;
    std::string text_;
};

std::string sip_join_list(const std::vector<std::string>& list, std::string_view separator);

// Puts the address into angle brackets, if it has none.
std::string sip_in_brackets(str::view address);

} // namespace tarv_os
