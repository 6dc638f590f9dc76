// Headers that describe a peer, its capabilities, and a message body.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

using SIP_Content_Length = sip_number_header<sip_header::content_length>;

// A body's type with its first five parameters.
struct SIP_Content_Type : sip_header_in<sip_header::content_type>, sip_parameter_list {
    explicit SIP_Content_Type(const SIPMessage& message) : SIP_Content_Type(message.header(row)) {}
    explicit SIP_Content_Type(str::view text);
    explicit SIP_Content_Type(sip_content_type id) : type(id) {}
    std::string encode() const override;

    sip_content_type type = sip_content_type::none;
};

struct SIP_Accept : sip_header_in<sip_header::accept> {
    explicit SIP_Accept(const SIPMessage& message);
    explicit SIP_Accept(sip_content_type_set accepted);
    std::string encode() const override;

    bool has_type(sip_content_type type) const;

    std::vector<sip_content_type> types; // the first eight known types
};

struct SIP_Allow : sip_header_in<sip_header::allow> {
    explicit SIP_Allow(const SIPMessage& message);
    std::string encode() const override { return text; }

    bool has_method(sip_method method) const; // searches the text for the method's name in capitals

    std::string text; // all lines of the header, joined with ","
};

// A list of option tags. Unknown tags are skipped.
struct SIP_Option_Tag_List : SIP_Generic_Parameter {
    SIP_Option_Tag_List(const SIPMessage& message, sip_header list_row);
    SIP_Option_Tag_List(sip_header list_row, sip_option_tag_set option_tags);
    sip_header get_header_index() const final { return row; }
    std::string encode() const override;

    bool has_tag(sip_option_tag tag) const { return tags.has(tag); }

    sip_header row = sip_header::supported;
    sip_option_tag_set tags;          // option tags of all lines
    std::vector<sip_option_tag> list; // the first 16 tags in their order; only these are written

private:
    void add(sip_option_tag tag);
};

template <sip_header Row>
struct sip_option_tags_in : SIP_Option_Tag_List {
    explicit sip_option_tags_in(const SIPMessage& message) : SIP_Option_Tag_List(message, Row) {}
    explicit sip_option_tags_in(sip_option_tag_set option_tags)
        : SIP_Option_Tag_List(Row, option_tags) {}
    explicit sip_option_tags_in(sip_option_tag tag) : SIP_Option_Tag_List(Row, {tag}) {}
};
using SIP_Supported = sip_option_tags_in<sip_header::supported>;
using SIP_Require = sip_option_tags_in<sip_header::require>;

// Contains products, or a comment if the value begins with '('.
struct SIP_User_Agent : sip_header_in<sip_header::user_agent> {
    struct product {
        std::string name;
        std::string version;
    };

    explicit SIP_User_Agent(const SIPMessage& message);
    std::string encode() const override;

    bool contains(std::string_view word) const { return str::contains(text, word); }

    std::string text;              // value as received
    std::vector<product> products; // the first ten products
    std::string comment;
};

} // namespace tarv_os
