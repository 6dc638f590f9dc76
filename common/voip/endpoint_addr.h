// The names and number of an endpoint, as used by the call layer and gatekeepers.
#pragma once

#include "common/lib/document/xml.h"
#include "common/voip/party.h"

namespace tarv_os {

class soap_writer;

struct endpoint_addr {
    party_number number; // E.164
    ucs2_text h323;      // H.323 alias
    text cn;             // common name
    text dn;             // display name
    text extra;
    const char* type = nullptr; // a string constant

    void copy(const endpoint_addr& other); // keeps its own type
    // A number without digits is stored as none, unless its presentation is restricted.
    void set_number(const party_number& from);
    // Takes at most 30 digits, '*', '#' and ',', and skips other characters. A leading '+' makes
    // the number international.
    void set_e164(std::string_view text);
    void set_e164(const char* text) { // null removes the number
        text ? set_e164(std::string_view(text)) : set_number({});
    }

    bool is_set() const { return number.digit_count() || h323; }
    bool equal(const endpoint_addr& other) const; // compares cn, digits and alias
    // True if the name, the digits or the alias identifies this endpoint. The digits do if they
    // start with the endpoint's number. An endpoint without a number matches no digits.
    bool matches(std::string_view name, std::string_view digits, std::u16string_view alias) const;
    bool is_prefix_of(const party_number& called) const;
    prefix_match compare_number(const party_number& called, std::u16string_view alias) const;

    // The attributes are "e164" and "h323". Reading also accepts "ext": without a number it adds
    // one that has no digits, and "false" puts the number into the private plan.
    void read_xml(const xml_io& from, xml_io::index element);
    void write_xml(xml_io& to, xml_io::index element) const;
    void write_soap(soap_writer& to) const; // writes one element for each value
};

} // namespace tarv_os
