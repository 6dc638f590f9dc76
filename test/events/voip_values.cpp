#include "test/events/voip_values.h"

#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/voip/signaling.h"

namespace tarv_os {

constexpr size_t longest_name = 128;

void test_read_attr(char& out, const script_element& element, const char* name) {
    if (const char* value = element.attribute(name))
        out = *value;
}

void test_read_attr(call_identifier& out, const script_element& element, const char* name) {
    if (const char* digits = element.attribute(name))
        str::hex_to_bytes(digits, out);
}

bool test_same_bytes(const packet& a, const packet& b) {
    return bool(a) == bool(b) && a.equal(b);
}

octets test_read_user_user(const script_element& element) {
    uint8_t discriminator = 0;
    test_read_attr_u8(discriminator, element, "pd");
    const char* data = element.attribute("uui");
    return data && *data ? ie_from_text(data, discriminator, 255) : octets();
}

// ---- Parties

bool test_equal(const party_number& a, const party_number& b) {
    return bool(a) == bool(b) && lib_string("%n", a) == lib_string("%n", b);
}

void test_read_attr(party_number& out, const script_element& element, const char* name) {
    if (const char* value = element.attribute(name))
        out = party_number::from_text(value);
}

void test_read_attr(ucs2_text& out, const script_element& element, const char* name) {
    if (const char* value = element.attribute(name))
        out = ucs2_text::from_utf8(value, longest_name);
}

void test_read_attr(sig_party& out, const script_element& element, const char* name) {
    const script_element party = element.child(name);
    test_read_attr(out.number, party, "number");
    test_read_attr(out.name, party, "email");
}

void test_read_attr(fty_party& out, const script_element& element, const char* name) {
    const script_element party = element.child(name);
    test_read_attr(out.number, party, "number");
    test_read_attr(out.name, party, "email");
    test_read_attr_text(out.id, party, "url");
    out = fty_party(out.number, out.name, out.id);
}

std::string script_value(const party_number& value) {
    const uint8_t kind = value.octet3() | 0x80; // also if the presentation is given
    const char* type = value.is_restricted()                      ? "R"
                       : kind == party_number::international      ? "I"
                       : kind == party_number::international_e164 ? "+"
                                                                  : "";
    const std::string written = type + std::string(value.digits());
    return value && test_equal(party_number::from_text(written), value) ? written : "";
}

std::string script_value(const ucs2_text& value) {
    return value.size() <= longest_name ? value.utf8() : "";
}

bool test_equal(const sig_party& a, const sig_party& b) {
    return test_equal(a.number, b.number) && a.name == b.name;
}

static std::string source_of_party(const char* name, const party_number& number,
                                   const ucs2_text& email, const text& url) {
    script_source party(name);
    party.attribute("number", number);
    party.attribute("email", email);
    party.attribute("url", url);
    return party.empty() ? "" : party.str();
}

std::string script_child(const char* name, const sig_party& value) {
    return source_of_party(name, value.number, value.name, {});
}

std::string script_child(const char* name, const fty_party& value) {
    return source_of_party(name, value.number, value.name, value.id);
}

// ---- Facility lists

static std::string source_of(const std::vector<event>& facilities) {
    std::string list;
    for (const event& facility : facilities) {
        const std::string element = source_of(facility);
        const char* trace_name = facility.type()->name;
        if (element.empty())
            return lib_string("<!-- leave out <fty>: no script can name %s -->",
                              trace_name ? trace_name : "one of the events");
        list += element;
    }
    return "<fty>" + list + "</fty>";
}

void read_facilities(script_fields& f, packet_list& field, as how) {
    if (!field.empty() && !(how & as::not_compared))
        f.write_child(source_of(fty_packets_to_events(field)));
    const script_element list = f.element().child("fty");
    if (!list)
        return;
    const std::vector<event> sent = fty_packets_to_events(field);
    std::vector<event> stated; // copies of the sent events, changed to the values in the script
    size_t next = 0;
    size_t alike = 0; // number of events before the first difference
    for (script_element at = list.first_child(); at; at = at.next_sibling()) {
        checked_event found;
        while (!found.expected && next < sent.size())
            found = check_event(sent[next++], at);
        if (found.expected && !found.difference && alike == stated.size() && next == alike + 1)
            ++alike;
        stated.push_back(found.expected ? std::move(found.expected) : read_event(at));
    }
    const bool equal = alike == sent.size() && alike == stated.size();
    if (f.checking() && !f.difference() && !equal && !(how & as::not_compared)) {
        debug::print("facility mismatch");
        if (alike < sent.size())
            debug::print_event(sent[alike]);
        if (alike < stated.size())
            debug::print_event(stated[alike]);
    }
    field = event_to_packet(std::move(stated));
    if (!(how & as::not_compared))
        f.compare("fty", equal);
}

} // namespace tarv_os
