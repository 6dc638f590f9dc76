// The names and the number of an endpoint, as call logic and gatekeepers know it.
#pragma once

#include "common/lib/document/xml.h"
#include "common/voip/party.h"

namespace tarv_os {

class soap_writer;

struct endpoint_addr {
    party_number number; // E.164
    ucs2_text h323;      // alias
    text cn;             // common name
    text dn;             // display name
    text extra;
    const char* type = nullptr; // a constant

    void copy(const endpoint_addr& other); // all but the type
    // None for one without digits, unless its presentation is restricted.
    void set_number(const party_number& from);
    // At most 30 digits, '*', '#' and ','; other characters are passed over. '+' in front makes it
    // international.
    void set_e164(std::string_view text);
    void set_e164(const char* text) { // null removes the number
        text ? set_e164(std::string_view(text)) : set_number({});
    }

    bool is_set() const { return number.digit_count() || h323; }
    bool equal(const endpoint_addr& other) const; // in cn, digits and alias
    // Whether one of them names this endpoint; digits do when they begin with its own. An endpoint
    // without digits is found by no number.
    bool matches(std::string_view name, std::string_view digits, std::u16string_view alias) const;
    bool is_prefix_of(const party_number& called) const;
    prefix_match compare_number(const party_number& called, std::u16string_view alias) const;

    // Attributes "e164" and "h323". Reading also knows "ext", which makes a number without digits
    // when there is no other; "false" makes the number one of the private plan.
    void read_xml(const xml_io& from, xml_io::index element);
    void write_xml(xml_io& to, xml_io::index element) const;
    void write_soap(soap_writer& to) const; // one element each
};

} // namespace tarv_os
