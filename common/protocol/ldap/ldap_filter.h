// Search filters: their text form (RFC 4515), and which entries they select.
#pragma once

#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct ldap_filter {
    static constexpr int max_depth = 32; // limit for nested filters

    // The kinds of filters, in the order of their tags in RFC 4511, section 4.5.1.
    enum class kind : uint8_t {
        all_of,
        any_of,
        negation,
        equal,
        substrings,
        at_least,
        at_most,
        present,
        approximate,
    };
    kind type = kind::all_of;
    std::vector<ldap_filter> terms; // for all_of, any_of and negation
    std::string attribute;
    // The value to compare with. For `substrings`, the parts around the asterisks: at least two, of
    // which only the first and the last may be empty.
    std::vector<std::string> values;

    static std::optional<ldap_filter> parse(std::string_view text);

    bool matches(const ldap_entry& entry) const;
    // The cn that an entry needs to match. Null if the filter doesn't require a certain one.
    const std::string* required_cn() const;

    bool operator==(const ldap_filter&) const = default;
};

// A search request with its parsed filter, which is used instead of the text.
struct ldap_query {
    ldap_event_search request;
    ldap_filter filter;
    bool hides_settings = false; // neither finds nor shows the attribute `pbx`
};

// Compares values of an attribute: `guid` by its bytes, `usn` as a number, all others as
// case-insensitive texts.
int ldap_compare_values(std::string_view attribute, std::string_view a, std::string_view b);

} // namespace tarv_os
