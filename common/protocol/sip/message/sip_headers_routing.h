// Headers that route requests and responses.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

using SIP_Max_Forwards = sip_number_header<sip_header::max_forwards>;

struct SIP_Request_URI : sip_text_header<sip_header::request_uri, str::no_limit> {
    using sip_text_header::sip_text_header;

    sip_scheme scheme() const; // taken from the first letters; "sip" if unknown
};

struct sip_via_values {
    str::view transport; // "UDP", "TCP" or "TLS"
    str::view host;
    uint16_t port = 0; // the port is always written
    str::view branch;
    bool alias = false;
};

// The fields describe the first entry of the n-th line.
struct SIP_Via : sip_header_in<sip_header::via> {
    explicit SIP_Via(const SIPMessage& message, size_t n = 0);
    explicit SIP_Via(const sip_via_values& values); // adds "rport" to the Via
    std::string encode() const override;

    uint16_t port_or(uint16_t otherwise) const;

    std::string text;     // the line as received; if present, written instead of the other fields
    std::string protocol; // "SIP/2.0/UDP"
    std::string transport;
    std::string host; // an IPv6 address is in brackets
    std::string port;
    std::string branch;
    ip_addr received;
    uint16_t rport = 0;
    bool alias = false;
};

// Values that aren't given are omitted: SIP_Contact(address, {.expires = 120, .instance = uuid}).
struct sip_contact_values {
    str::view tag;
    str::view transport;
    str::view methods;
    str::view q;
    uint32_t expires = 0;
    str::view instance; // instance, fax and model are written in quotes
    str::view fax;
    str::view model;
};

// One address with its first ten parameters.
struct SIP_Contact : sip_header_in<sip_header::contact>, sip_parameter_list {
    // Reads the k-th address of the n-th line.
    explicit SIP_Contact(const SIPMessage& message, size_t n = 0, size_t k = 0);
    explicit SIP_Contact(str::view contact_address, const sip_contact_values& values = {});
    // Returns the addresses of all lines, in order.
    static std::vector<SIP_Contact> all(const SIPMessage& message);
    std::string encode() const override;

    uint32_t get_expires(uint32_t otherwise) const;
    unsigned get_q() const; // q value in thousandths; 0 if missing

    std::string address; // includes display name and brackets, if present; may be "*"

private:
    SIP_Contact() = default;
};

struct SIP_Record_Route : sip_header_in<sip_header::record_route> {
    explicit SIP_Record_Route(const SIPMessage& message, size_t n = 0);
    std::string encode() const override;

    std::vector<std::string> routes; // the first ten routes of the line, however long they are
};

} // namespace tarv_os
