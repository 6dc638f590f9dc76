#include "common/protocol/sip/message/sip_headers_capability.h"

#include "common/protocol/sip/message/sip_header_fields.h"

#include <algorithm>

namespace tarv_os {

constexpr size_t most_type_parameters = 5;
constexpr size_t most_accepted_types = 8;
constexpr size_t most_listed_tags = 16;
constexpr size_t most_products = 10;

// Returns the members of a set in the order of their numbers.
template <class Id>
static std::vector<Id> members_of(sip_set<Id> set, size_t most) {
    std::vector<Id> members;
    for (uint8_t n = 0; Id{n} != Id::none && members.size() < most; ++n)
        if (set.has(Id{n}))
            members.push_back(Id{n});
    return members;
}

// ---- Types of bodies

SIP_Content_Type::SIP_Content_Type(str::view text) {
    type = sip_content_type_id(
        read_parameters(text.substr(0, sip_header_limit), most_type_parameters));
}

std::string SIP_Content_Type::encode() const {
    sip_header_writer out(sip_content_type_name(type));
    for (const auto& [name, value] : parameters)
        out.optional_quoted(";" + name + "=", value);
    return out.done();
}

SIP_Accept::SIP_Accept(const SIPMessage& message) {
    for (const std::string_view element : sip_tokens(sip_read_header(message, row), ",")) {
        const sip_content_type type = sip_content_type_id(element);
        if (type != sip_content_type::none && types.size() < most_accepted_types)
            types.push_back(type);
    }
}

SIP_Accept::SIP_Accept(sip_content_type_set accepted)
    : types(members_of(accepted, most_accepted_types)) {}

std::string SIP_Accept::encode() const {
    sip_header_writer out;
    for (const sip_content_type type : types)
        out.item(", ", sip_content_type_name(type));
    return out.done();
}

bool SIP_Accept::has_type(sip_content_type type) const {
    return std::ranges::find(types, type) != types.end();
}

// ---- Methods and extensions

SIP_Allow::SIP_Allow(const SIPMessage& message) : text(sip_join_lines(message, row)) {}

bool SIP_Allow::has_method(sip_method method) const {
    const str::view name = sip_method_name(method);
    return !name.empty() && str::contains(text, name);
}

SIP_Option_Tag_List::SIP_Option_Tag_List(const SIPMessage& message, sip_header list_row)
    : row(list_row) {
    for (const std::string_view line : message.headers(row))
        for (const std::string_view name : sip_tokens(line.substr(0, sip_header_limit), ","))
            add(sip_option_tag_id(name));
}

SIP_Option_Tag_List::SIP_Option_Tag_List(sip_header list_row, sip_option_tag_set option_tags)
    : row(list_row), tags(option_tags), list(members_of(option_tags, most_listed_tags)) {}

void SIP_Option_Tag_List::add(sip_option_tag tag) {
    if (tag == sip_option_tag::none)
        return;
    tags.add(tag);
    if (list.size() < most_listed_tags)
        list.push_back(tag);
}

std::string SIP_Option_Tag_List::encode() const {
    sip_header_writer out;
    for (const sip_option_tag tag : list)
        out.item(",", sip_option_tag_name(tag));
    return out.done();
}

// ---- User-Agent

SIP_User_Agent::SIP_User_Agent(const SIPMessage& message) : text(sip_read_header(message, row)) {
    if (text.starts_with('(')) {
        const size_t parentheses = text.ends_with(')') ? 2 : 1;
        comment = sip_remove_backslashes(text.substr(1, text.size() - parentheses));
        return;
    }
    for (const std::string& token : sip_token_list(text, " \t", most_products)) {
        const sip_pair pair = sip_split_pair(token, '/').value_or(sip_pair{.name = token});
        products.push_back({std::string(pair.name), std::string(pair.value)});
    }
}

std::string SIP_User_Agent::encode() const {
    sip_header_writer out;
    for (const auto& [name, version] : products)
        out.item(" ", name).optional("/", version);
    if (!comment.empty())
        out.add("(").add(comment).add(")");
    return out.done();
}

} // namespace tarv_os
