#include "common/protocol/sip/message/sip_header_fields.h"

#include <algorithm>

namespace tarv_os {

// ---- Reading

static std::string_view without_double_quotes(std::string_view text) {
    const bool quoted = text.size() >= 2 && text.starts_with('"') && text.ends_with('"');
    return quoted ? text.substr(1, text.size() - 2) : text;
}

void sip_read_field(std::string_view parameter, std::initializer_list<sip_field> fields) {
    for (const sip_field& field : fields)
        if (const auto value = str::after_prefix(parameter, field.prefix))
            field.value =
                field.quotes == sip_quotes::remove ? without_double_quotes(*value) : *value;
}

std::string_view sip_read_fields(std::string_view text, std::initializer_list<sip_field> fields,
                                 std::string_view separators) {
    const std::string_view head = sip_next_token(text, separators).value_or("");
    for (const std::string_view parameter : sip_tokens(text, separators))
        sip_read_field(parameter, fields);
    return head;
}

bool sip_has_flag(std::string_view text, std::string_view name) {
    sip_next_token(text, ";");
    for (const std::string_view parameter : sip_tokens(text, ";"))
        if (str::equal_nocase(parameter, name))
            return true;
    return false;
}

std::vector<std::string> sip_token_list(std::string_view text, std::string_view separators,
                                        size_t most) {
    std::vector<std::string> list;
    for (const std::string_view token : sip_tokens(text, separators))
        if (list.size() < most)
            list.emplace_back(token);
    return list;
}

std::string sip_join_lines(const SIPMessage& message, sip_header row, size_t limit, size_t lines) {
    const sip_header_values values = message.headers(row);
    sip_header_writer joined({}, limit);
    for (size_t n = 0; n < std::min(lines, values.size()); ++n)
        joined.item(",", values[n]);
    return joined.done();
}

// ---- Parameter lists

static const sip_parameter_list::parameter* parameter_named(const sip_parameter_list& list,
                                                            str::view name) {
    for (const auto& parameter : list.parameters)
        if (str::utf8_casecmp(parameter.name, name) == 0)
            return &parameter;
    return nullptr;
}

bool sip_parameter_list::has_param(str::view name) const {
    return parameter_named(*this, name) != nullptr;
}

std::string sip_parameter_list::get_param(str::view name) const {
    const parameter* found = parameter_named(*this, name);
    return found ? found->value : "";
}

std::string_view sip_parameter_list::read_parameters(std::string_view text, size_t most) {
    const std::string_view head = sip_next_token(text, ";").value_or("");
    for (const std::string_view token : sip_tokens(text, ";")) {
        if (parameters.size() == most)
            break;
        const sip_pair pair = sip_split_pair(token, '=').value_or(sip_pair{.name = token});
        parameters.push_back(
            {std::string(pair.name), std::string(without_double_quotes(pair.value))});
    }
    return head;
}

// ---- Building

std::string sip_text_budget::fit(str::view text) {
    if (text.empty())
        return {};
    std::string kept(text.substr(0, left_));
    left_ -= std::min(left_, kept.size() + 1);
    return kept;
}

sip_header_writer& sip_header_writer::add(str::view text) {
    text_ += text.substr(0, limit_ - text_.size());
    return *this;
}

sip_header_writer& sip_header_writer::quoted(str::view prefix, str::view value) {
    return add(prefix).add("\"").add(value).add("\"");
}

sip_header_writer& sip_header_writer::item(str::view separator, str::view text) {
    return text_.empty() ? add(text) : add(separator).add(text);
}

sip_header_writer& sip_header_writer::optional(str::view prefix, str::view value) {
    return value.empty() ? *this : add(prefix).add(value);
}

sip_header_writer& sip_header_writer::optional_quoted(str::view prefix, str::view value) {
    return value.empty() ? *this : quoted(prefix, value);
}

std::string sip_join_list(const std::vector<std::string>& list, std::string_view separator) {
    sip_header_writer out;
    for (const std::string& element : list)
        out.item(separator, element);
    return out.done();
}

std::string sip_in_brackets(str::view address) {
    if (address.starts_with('<') || sip_split_name_addr(address))
        return std::string(address);
    return "<" + std::string(address) + ">";
}

} // namespace tarv_os
