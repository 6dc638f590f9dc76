#include "common/voip/endpoint_addr.h"

#include "common/lib/document/soap.h"
#include "common/lib/str.h"

#include <cstring>

namespace tarv_os {

void endpoint_addr::copy(const endpoint_addr& other) {
    set_number(other.number);
    h323 = other.h323;
    cn = other.cn;
    dn = other.dn;
    extra = other.extra;
}

void endpoint_addr::set_number(const party_number& from) {
    number = from.is_restricted() ? from : from.if_digits();
}

void endpoint_addr::set_e164(std::string_view text) {
    constexpr size_t max_digits = 30;
    std::string digits;
    for (const char c : text)
        if ((c >= '0' && c <= '9') || c == '#' || c == '*' || c == ',')
            digits += c;
    const bool international = text.starts_with('+');
    number = party_number(international ? party_number::international : party_number::unknown,
                          digits.substr(0, max_digits));
}

bool endpoint_addr::equal(const endpoint_addr& other) const {
    return cn == other.cn && number.digits() == other.number.digits() && h323 == other.h323;
}

bool endpoint_addr::matches(std::string_view name, std::string_view digits,
                            std::u16string_view alias) const {
    return (!name.empty() && cn == name) ||
           is_prefix_of(party_number(party_number::unknown, digits)) ||
           (!alias.empty() && h323.view() == alias);
}

bool endpoint_addr::is_prefix_of(const party_number& called) const {
    return compare_number(called, {}) == prefix_match::match;
}

prefix_match endpoint_addr::compare_number(const party_number& called,
                                           std::u16string_view alias) const {
    if (!alias.empty() && h323.view() == alias)
        return prefix_match::match;
    return number.digit_count() ? party_number_prefix_match(called, number) : prefix_match::none;
}

void endpoint_addr::read_xml(const xml_io& from, xml_io::index element) {
    set_e164(from.get_attrib(element, "e164"));
    h323 = ucs2_text::from_utf8(str::view(from.get_attrib(element, "h323")), 128);
    const char* ext = from.get_attrib(element, "ext");
    if (!ext)
        return;
    const bool external = strcmp(ext, "false");
    if (!external || !number)
        number = party_number(external ? party_number::unknown : party_number::private_plan,
                              number.digits());
}

void endpoint_addr::write_xml(xml_io& to, xml_io::index element) const {
    if (number.digit_count())
        to.add_attrib(element, "e164", number.digits());
    if (h323)
        to.add_attrib_utf16(element, "h323", h323);
}

void endpoint_addr::write_soap(soap_writer& to) const {
    const text alias = h323.utf8();
    to.put_string("cn", cn);
    to.put_string("dn", dn ? dn : cn ? cn : alias);
    if (type)
        to.put_string("type", type);
    to.put_string("e164", number.digits());
    to.put_string("h323", alias);
}

} // namespace tarv_os
