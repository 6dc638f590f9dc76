// Parsing of received addresses.
#pragma once

#include "common/protocol/sip/message/sip_number.h"
#include "common/protocol/sip/message/sip_tables.h"

#include <vector>

namespace tarv_os {

struct sip_number_options {
    size_t size = sip_number_size;
    size_t name_limit = 64;
    bool anonymous = false; // returns a restricted number without digits, whatever the URI contains
};

// A URI, or a display name and a URI in angle brackets. Only the first 511 characters count. Owns
// its texts. Missing parts are empty.
class SIP_URI {
public:
    SIP_URI() = default;
    explicit SIP_URI(str::view text) { read(text); }
    bool parse(str::view text); // returns false if the text contains no address

    bool is_sip() const { return scheme == sip_scheme::sip || scheme == sip_scheme::sips; }
    bool is_phone() const; // true if the URI has "user=phone"
    // Returns the display name without backslashes.
    std::string get_display_name(size_t limit = str::no_limit) const;

    // Returns the user as a number if it is one, otherwise as a name.
    sig_party get_number(sip_number_options options = {}) const;
    // Returns the same as get_number(), but no number if it has no digits.
    sig_party get_party() const;

    ip_addr get_host_addr() const; // unspecified if the host is a name
    uint16_t get_port(uint16_t default_port) const;

    sip_scheme scheme = sip_scheme::other;
    bool anonymous = false; // true if the user or the display name was "anonymous"; it is empty now
    std::string display_name; // without quotes
    std::string user;         // with its escapes decoded
    std::string password;
    std::string host; // includes the brackets of an IPv6 address
    std::string port;

    // Parameters of the URI
    std::string user_param = "ip";
    std::string ttl, maddr, method, transport, phone_context, orbit, target;
    uint32_t cause = 0;
    bool loose_routing = false;

    // Headers in the URI, with their escapes decoded
    std::vector<std::string> headers; // the first four headers, each as name=value
    std::string reason, replaces;

private:
    bool read(std::string_view text);
    // Returns the text before the parameters.
    std::string_view read_parameters(std::string_view part);
    void read_parameter(std::string_view parameter);
    void read_header(std::string_view header);
    void read_address(std::string_view address);
    void read_user(std::string_view part);
    void read_host(std::string_view part);
};

// A tel URI (RFC 3966) without angle brackets. It owns its texts.
class SIP_Tel_URI {
public:
    SIP_Tel_URI() = default;
    explicit SIP_Tel_URI(str::view text) { parse(text); }
    void parse(str::view text);

    party_number get_number(size_t size = sip_number_size) const; // keeps all characters unchanged
    // Returns no length octet, although `size` includes one.
    octets get_subaddress(size_t size) const;

    std::string number, ext, isub, phone_context, postd, tsp, tgrp, trunk_context;
};

// True for a sip or sips URI with a host.
bool sip_is_sip_uri(std::u16string_view text);
bool sip_is_sip_uri_utf8(str::view text);

bool sip_has_domain_part(str::view text); // true for a text such as user@example.com

// Returns a URI that the call layer passed as a name, with its user part escaped.
std::string sip_uri_from_ucs2(std::u16string_view text, size_t limit = str::no_limit);

} // namespace tarv_os
