// The messages of LDAPv3 (RFC 4511) for binding and searching.
#pragma once

#include "common/lib/packet.h"
#include "common/protocol/ldap/ldap_filter.h"

#include <variant>

namespace tarv_os {

struct ldap_bind_request {
    int32_t version = 3;
    std::string dn;
    std::optional<std::string> password; // none: the client wants SASL
};

struct ldap_unbind_request {};

struct ldap_abandon_request {
    int32_t id = 0;
};

// Application tags of the responses. The tag of a request is one less, except for a search.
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

struct ldap_other_request { // its content is ignored
    ldap_operation operation = ldap_operation::extended;
};

struct ldap_response {
    ldap_operation operation = ldap_operation::search;
    uint32_t result = 0;
    std::optional<ldap_paged_control> paged;
    bool sorted = false; // the entries are sorted as the client has asked; read() doesn't set it
};

struct ldap_ignored_message {}; // such as a reference to another server

struct ldap_message {
    static constexpr int max_length = 1 << 20;

    int32_t id = 0;
    // In a query, `notify_search` is sent as the persistent search control. `context`, `flags` and
    // the text of the filter aren't sent.
    std::variant<ldap_bind_request, ldap_unbind_request, ldap_query, ldap_abandon_request,
                 ldap_other_request, ldap_entry, ldap_response, ldap_ignored_message>
        content;
    // Set by read() if the device doesn't support a critical control or an extensible match in the
    // message.
    bool unsupported = false;

    void write(packet& out) const; // appends the message to `out`

    enum class outcome : uint8_t { complete, incomplete, malformed };
    // Removes the first message from the bytes of a connection. One that exceeds `longest` is
    // malformed.
    outcome read(packet& stream, int longest = max_length);
};

} // namespace tarv_os
