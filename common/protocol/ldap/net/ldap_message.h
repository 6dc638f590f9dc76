// The messages of LDAPv3 (RFC 4511) that binding and searching need, as values.
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/ldap/ldap_filter.h"

#include <variant>

namespace tarv_os {

struct ldap_bind_request {
    int32_t version = 3;
    std::string dn;
    std::optional<std::string> password; // none: SASL
};

struct ldap_unbind_request {};

struct ldap_abandon_request {
    int32_t id = 0;
};

// The numbers of the operations that have a result. That of each request is one less, but for the
// search.
enum class ldap_operation : uint8_t {
    bind = 1,
    search = 5,
    modify = 7,
    add = 9,
    remove = 11,
    modify_dn = 13,
    compare = 15,
    extended = 24,
};

struct ldap_other_request { // whose content nobody reads
    ldap_operation operation = ldap_operation::extended;
};

struct ldap_response {
    ldap_operation operation = ldap_operation::search;
    uint32_t result = 0;
    std::optional<ldap_paged_control> paged;
    bool sorted = false; // as was asked for; only written
};

struct ldap_ignored_message {}; // a reference to another server, or an intermediate response

struct ldap_message {
    static constexpr int max_length = 1 << 20;

    int32_t id = 0;
    // A query's `notify_search` is the control of the persistent search. Its context, its flags and
    // the text of its filter don't travel.
    std::variant<ldap_bind_request, ldap_unbind_request, ldap_query, ldap_abandon_request,
                 ldap_other_request, ldap_entry, ldap_response, ldap_ignored_message>
        content;
    // Only read: it demands what the device can't do, by a critical control or an extensible match.
    bool unsupported = false;

    void write(packet& out) const; // appends

    // Takes the first message off the bytes of a connection. A longer one is malformed.
    enum class outcome : uint8_t { complete, incomplete, malformed };
    outcome read(packet& stream, int longest = max_length);
};

} // namespace tarv_os
