// The requests to a directory connection and their results. A result has the context of its
// request. Traces show no password and no value.
#pragma once

#include "common/os/event.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tarv_os {

// ---- Values

// The result codes of RFC 4511, appendix A, that the device itself returns. Servers may return
// others.
namespace ldap_result {
enum : uint32_t {
    success = 0,
    protocol_error = 2,
    size_limit_exceeded = 4,
    auth_method_not_supported = 7,
    unavailable_critical_extension = 12,
    no_such_attribute = 16,
    attribute_or_value_exists = 20,
    no_such_object = 32,
    invalid_dn_syntax = 34,
    invalid_credentials = 49,
    unavailable = 52,
    unwilling_to_perform = 53,
    entry_already_exists = 68,
    other = 80,
};
}
// Returns a name such as "noSuchObject", or "unknown".
const char* ldap_result_name(uint32_t result);

struct ldap_attribute {
    std::string name;
    std::string value; // any bytes
    friend bool operator==(const ldap_attribute&, const ldap_attribute&) = default;
};

enum class ldap_mod_op : uint32_t { add, remove, replace };

struct ldap_mod {
    ldap_mod_op op = ldap_mod_op::add;
    std::string name;
    std::string value; // empty: none
    friend bool operator==(const ldap_mod&, const ldap_mod&) = default;
};
using ldap_mods = std::vector<ldap_mod>;

// Attribute names are case-insensitive.
struct ldap_entry {
    std::string dn;
    std::vector<ldap_attribute> attributes; // a name is repeated for each of its values

    std::string_view value(std::string_view name) const; // the first value; empty if there is none
    std::vector<std::string> values(std::string_view name) const;
    bool is_deleted() const; // a deleted entry has only `guid` and `usn`

    // Change the entry like LDAP_MODIFY and LDAP_TARV_ADD_REPLACE. modify() stops at the first
    // modification that can't be made, and returns its result code.
    uint32_t modify(const ldap_mods& mods);
    void replace(const ldap_mods& mods);

    friend bool operator==(const ldap_entry&, const ldap_entry&) = default;
};

// Requests results page by page (RFC 2696): each time the page after the cookie. The last page
// returns an empty cookie.
struct ldap_paged_control {
    uint32_t size = 0;
    std::string cookie;
};

// Sorts results by one attribute (RFC 2891).
struct ldap_sort_control {
    std::string attribute;
};

// ---- Names and filters

std::string ldap_dn_of(std::string_view cn); // cn="name", with '"' and '\' escaped
bool is_reserved_cn(std::string_view cn);    // "_ADMIN_", "_MOH_" and others that no user may have

// Escapes '(', ')', '*' and '\' in the value of a filter.
std::string ldap_filter_escape(std::string_view value);
// Escapes the same characters except '*'.
std::string ldap_filter_escape_keep_wildcards(std::string_view value);

// ---- Binding

// In the device "cn=NAME" needs no password and selects the naming context of that name.
struct ldap_event_bind {
    static constexpr event_type type{0x2000, "LDAP_BIND"};
    text dn;
    text password;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_bind_complete {
    static constexpr event_type type{0x2001, "LDAP_BIND_COMPLETE"};
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_unbind {
    static constexpr event_type type{0x2002, "LDAP_UNBIND"};
};

// The last event of a connection: requests that are still open get no result.
struct ldap_event_disconnected {
    static constexpr event_type type{0x2003, "LDAP_DISCONNECTED"};
    uint32_t reason = 0; // a result code; 0 after LDAP_UNBIND
    void trace(trace_text& out) const;
};

// ---- Searching

// Options for searches for people, only in the directory of the device.
namespace ldap_search_flag {
enum : uint32_t {
    visible_only = 1, // leaves out hidden and reserved entries
    // Adds "otherTelephoneNumber": the number of a user as dialled from the root.
    number_from_root = 2,
};
}

// The entries to search: `base` alone, its children, or the whole subtree.
namespace ldap_scope {
enum : uint32_t { base, children, subtree };
}

struct ldap_event_search {
    static constexpr event_type type{0x2004, "LDAP_SEARCH"};
    // In this device's directory, null or the name of the context selects all entries, and any
    // other name selects a single entry.
    text base;
    uint32_t scope = ldap_scope::base;   // only servers use it
    text filter;                         // RFC 4515
    std::vector<std::string> attributes; // none: returns all attributes
    bool attrsonly = false;
    context_t context = 0;
    std::optional<ldap_paged_control> paged;
    std::optional<ldap_sort_control> sort;
    uint32_t size_limit = 0;
    uint32_t flags = 0;
    // Returns nothing at first, then each changed entry, complete, in a separate result.
    bool notify_search = false;

    static ldap_event_search notification(context_t context); // reports changes of all entries
    void trace(trace_text& out) const;
};

// All entries of a search or of a page. With size_limit_exceeded, only the first entries.
struct ldap_event_search_result {
    static constexpr event_type type{0x2005, "LDAP_SEARCH_RESULT"};
    std::vector<ldap_entry> entries;
    std::optional<ldap_paged_control> paged;
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

// ---- Writing, only in the device

// Adds or deletes single values of an entry: all of them or none.
struct ldap_event_modify {
    static constexpr event_type type{0x2008, "LDAP_MODIFY"};
    text dn;
    ldap_mods mods;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_add {
    static constexpr event_type type{0x200c, "LDAP_ADD"};
    text dn;
    ldap_mods mods;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_delete {
    static constexpr event_type type{0x200e, "LDAP_DELETE"};
    text dn;
    context_t context = 0;
    std::string guid; // if set, selects the entry, even if it has been renamed
    void trace(trace_text& out) const;
};

// Lets a writer change an entry without undoing what others have written since it read the entry.
struct ldap_renewal {
    // Identify the entry that the writer has read. The guid finds it even if it has been renamed. A
    // new entry has no guid.
    std::string cn;
    std::string guid;
    // The directory in the device calls this when it applies the change, with the current entry or
    // null. Adapts the modifications if the entry has changed, or returns a result code to refuse
    // the change. The writer may have been deleted, so the function must own what it uses.
    std::function<uint32_t(const ldap_entry* now, ldap_mods& mods)> renew;
};

// Creates an entry, or replaces the attributes in `mods`, whose operations are ignored. An
// attribute without a value is removed. If `mods` has the guid of an entry with another name, that
// entry is renamed.
struct ldap_event_tarv_add_replace {
    static constexpr event_type type{0x2010, "LDAP_TARV_ADD_REPLACE"};
    text dn;
    ldap_mods mods;
    context_t context = 0;
    ldap_renewal renewal; // if not set, the named attributes are overwritten
    void trace(trace_text& out) const;
};

struct ldap_event_modify_result {
    static constexpr event_type type{0x2009, "LDAP_MODIFY_RESULT"};
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_add_result {
    static constexpr event_type type{0x200d, "LDAP_ADD_RESULT"};
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_delete_result {
    static constexpr event_type type{0x200f, "LDAP_DELETE_RESULT"};
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

struct ldap_event_tarv_add_replace_result {
    static constexpr event_type type{0x2011, "LDAP_TARV_ADD_REPLACE_RESULT"};
    uint32_t result = 0;
    context_t context = 0;
    void trace(trace_text& out) const;
};

// ---- Events for the directory itself, without results

// A command to the module or to one of its connections.
struct ldap_event_ctl {
    static constexpr event_type type{0x2012, "LDAP_CTL"};
    static constexpr uint32_t delete_context = 1; // clears the context `argument`
    uint32_t code = 0;
    text argument;
};

// Lets LDAP clients search a naming context of the module if they bind as "cn=USER,cn=NAME" with
// the password. NAME is `outer_name` or `inner_name`, which may begin with "cn=" here. A sender has
// one mapping; an event without a user removes it.
struct ldap_event_server_map_dn {
    static constexpr event_type type{0x2013, "LDAP_SERVER_MAP_DN"};
    text outer_name;
    text inner_name;
    text user;
    text password;
};

// ---- Replication

enum class ldap_replicator_state : uint32_t {
    disabled = 1,
    stopped,
    stopping,
    down, // connects again after a while
    starting,
    up,        // copies all entries
    completed, // follows changes
};
const char* ldap_replicator_state_name(ldap_replicator_state state); // null for an unknown state

// Sent to a new local connection, turns it into a replicator, which keeps a naming context as a
// copy of a server's. Sent again, changes the settings.
struct ldap_event_replicator_config {
    static constexpr event_type type{0x2018, "LDAP_EVENT_REPLICATOR_CONFIG"};
    text server; // "address:port"; with TLS when the port is 636
    text alt_server;
    text user;
    text password;
    text remote_dn; // "cn=NAME"
    text local_dn;  // null: the same as remote_dn
    text location;  // if set, copies only entries with this `loc` or none
    // Entries with this `loc` are changed on this device, too. Such changes last until the server
    // changes the same values.
    text own_location;
    friend bool operator==(const ldap_event_replicator_config&,
                           const ldap_event_replicator_config&) = default;
};

struct ldap_event_replication_update {
    static constexpr event_type type{0x2014, "LDAP_REPLICATION_UPDATE"};
    ldap_replicator_state state = ldap_replicator_state::disabled;
    void trace(trace_text& out) const;
};

// Ends a replicator, which answers with the same event. Then the user closes the connection.
struct ldap_event_replicator_close {
    static constexpr event_type type{0x2017, "LDAP_EVENT_REPLICATOR_CLOSE"};
};

// ---- Operations that scripts can name, but no connection accepts

struct ldap_event_abandon {
    static constexpr event_type type{0x2006, "LDAP_ABANDON"};
};

struct ldap_event_abandon_result {
    static constexpr event_type type{0x2007, "LDAP_ABANDON_RESULT"};
};

struct ldap_event_modify_rdn {
    static constexpr event_type type{0x200a, "LDAP_MODIFY_RDN"};
};

struct ldap_event_modify_rdn_result {
    static constexpr event_type type{0x200b, "LDAP_MODIFY_RDN_RESULT"};
};

} // namespace tarv_os
