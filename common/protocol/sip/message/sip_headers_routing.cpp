#include "common/protocol/sip/message/sip_headers_routing.h"

#include "common/protocol/sip/message/sip_header_fields.h"

namespace tarv_os {

sip_scheme SIP_Request_URI::scheme() const {
    constexpr std::pair<std::string_view, sip_scheme> beginnings[] = {
        {"sips", sip_scheme::sips},
        {"tel", sip_scheme::tel},
        {"fax", sip_scheme::fax},
        {"mod", sip_scheme::modem},
    };
    for (const auto& [letters, id] : beginnings)
        if (str::after_prefix(text, letters))
            return id;
    return sip_scheme::sip;
}

// ---- Via

static uint16_t via_port_number(str::view digits, uint16_t otherwise) {
    const std::optional<uint32_t> number = sip_parse_number(digits);
    return number && *number <= UINT16_MAX ? static_cast<uint16_t>(*number) : otherwise;
}

static std::string_view via_transport_of(std::string_view protocol) {
    const auto name = sip_split_pair(protocol, '/');
    const auto version = name ? sip_split_pair(name->value, '/') : std::nullopt;
    return version ? version->value : "";
}

SIP_Via::SIP_Via(const SIPMessage& message, size_t n) : text(sip_read_header(message, row, n)) {
    const std::string_view hop = sip_first_token(text, ",");
    std::string source_address, source_port;
    std::string_view sent_by = sip_read_fields(
        hop, {{"branch=", branch}, {"received=", source_address}, {"rport=", source_port}});
    protocol = sip_next_token(sent_by, " \t").value_or("");
    transport = via_transport_of(protocol);
    const auto [sender, sender_port] = sip_leading_tokens<2>(sent_by, ":");
    host = sender;
    port = sender_port;
    received = str::to_ip(source_address).address;
    rport = via_port_number(source_port, 0);
    alias = sip_has_flag(hop, "alias");
}

SIP_Via::SIP_Via(const sip_via_values& values) : alias(values.alias) {
    sip_text_budget budget;
    transport = budget.fit(values.transport);
    host = budget.fit(values.host);
    port = budget.fit(std::to_string(values.port));
    branch = budget.fit(values.branch);
    protocol = "SIP/2.0/" + transport;
}

std::string SIP_Via::encode() const {
    if (!text.empty())
        return text;
    sip_header_writer out("SIP/2.0/");
    out.add(transport).add(" ").add(host).optional(":", port).optional(";branch=", branch);
    return out.add(";rport").add(alias ? ";alias" : "").done();
}

uint16_t SIP_Via::port_or(uint16_t otherwise) const {
    return via_port_number(port, otherwise);
}

// ---- Contact

constexpr size_t most_contact_parameters = 10;

SIP_Contact::SIP_Contact(const SIPMessage& message, size_t n, size_t k) {
    std::string_view line = sip_read_header(message, row, n);
    for (; k > 0 && !line.empty(); --k)
        sip_next_token(line, ",");
    address = read_parameters(sip_first_token(line, ","), most_contact_parameters);
}

SIP_Contact::SIP_Contact(str::view contact_address, const sip_contact_values& values) {
    sip_text_budget budget;
    const auto add = [&](const char* name, str::view value) {
        if (!value.empty())
            parameters.push_back({name, budget.fit(value)});
    };
    const auto add_quoted = [&](const char* name, str::view value) {
        add(name, sip_header_writer().optional_quoted("", value).done());
    };
    address = budget.fit(contact_address);
    add("tag", values.tag);
    add("transport", values.transport);
    add("methods", values.methods);
    add("q", values.q);
    if (values.expires)
        add("expires", std::to_string(values.expires));
    add_quoted("+sip.instance", values.instance);
    add_quoted("+sip.fax", values.fax);
    add_quoted("+u.sip!model.ccm.cisco.com", values.model);
}

std::vector<SIP_Contact> SIP_Contact::all(const SIPMessage& message) {
    std::vector<SIP_Contact> contacts;
    for (const std::string_view line : message.headers(row)) {
        for (const std::string_view element : sip_tokens(line, ",")) {
            SIP_Contact contact;
            contact.address = contact.read_parameters(element.substr(0, sip_header_limit),
                                                      most_contact_parameters);
            contacts.push_back(std::move(contact));
        }
    }
    return contacts;
}

std::string SIP_Contact::encode() const {
    sip_header_writer out(sip_in_brackets(address));
    for (const auto& [name, value] : parameters)
        out.optional(";" + name + "=", value);
    return out.done();
}

uint32_t SIP_Contact::get_expires(uint32_t otherwise) const {
    const std::string seconds = get_param("expires");
    return seconds.empty() ? otherwise : sip_number_or_zero(seconds);
}

unsigned SIP_Contact::get_q() const {
    const std::string q = get_param("q");
    if (q == "1")
        return 1000;
    if (q.size() < 2 || !str::is_digit(q[0]) || q[1] != '.')
        return 0;
    unsigned thousandths = (q[0] - '0') * 1000;
    for (size_t i = 2, weight = 100; weight > 0 && i < q.size() && str::is_digit(q[i]);
         ++i, weight /= 10)
        thousandths += (q[i] - '0') * weight;
    return thousandths;
}

// ---- Record-Route

constexpr size_t most_routes_of_a_line = 10;

SIP_Record_Route::SIP_Record_Route(const SIPMessage& message, size_t n)
    : routes(sip_token_list(message.header(row, n), ",", most_routes_of_a_line)) {}

std::string SIP_Record_Route::encode() const {
    return sip_join_list(routes, ",");
}

} // namespace tarv_os
