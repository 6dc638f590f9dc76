#include "common/protocol/ldap/ldap_event.h"

#include "common/lib/str.h"

namespace tarv_os {

// ---- Values

const char* ldap_result_name(uint32_t result) {
    static constexpr std::pair<uint32_t, const char*> names[] = {
        {0, "success"},
        {1, "operationsError"},
        {2, "protocolError"},
        {3, "timeLimitExceeded"},
        {4, "sizeLimitExceeded"},
        {5, "compareFalse"},
        {6, "compareTrue"},
        {7, "authMethodNotSupported"},
        {8, "strongerAuthRequired"},
        {10, "referral"},
        {11, "adminLimitExceeded"},
        {12, "unavailableCriticalExtension"},
        {13, "confidentialityRequired"},
        {14, "saslBindInProgress"},
        {16, "noSuchAttribute"},
        {17, "undefinedAttributeType"},
        {18, "inappropriateMatching"},
        {19, "constraintViolation"},
        {20, "attributeOrValueExists"},
        {21, "invalidAttributeSyntax"},
        {32, "noSuchObject"},
        {33, "aliasProblem"},
        {34, "invalidDNSyntax"},
        {36, "aliasDereferencingProblem"},
        {48, "inappropriateAuthentication"},
        {49, "invalidCredentials"},
        {50, "insufficientAccessRights"},
        {51, "busy"},
        {52, "unavailable"},
        {53, "unwillingToPerform"},
        {54, "loopDetect"},
        {64, "namingViolation"},
        {65, "objectClassViolation"},
        {66, "notAllowedOnNonLeaf"},
        {67, "notAllowedOnRDN"},
        {68, "entryAlreadyExists"},
        {69, "objectClassModsProhibited"},
        {71, "affectsMultipleDSAs"},
        {80, "other"},
    };
    for (const auto& [code, name] : names)
        if (code == result)
            return name;
    return "unknown";
}

const char* ldap_replicator_state_name(ldap_replicator_state state) {
    switch (state) {
    case ldap_replicator_state::disabled:
        return "Disabled";
    case ldap_replicator_state::stopped:
        return "Stopped";
    case ldap_replicator_state::stopping:
        return "Stopping";
    case ldap_replicator_state::down:
        return "Down";
    case ldap_replicator_state::starting:
        return "Starting";
    case ldap_replicator_state::up:
        return "Up";
    case ldap_replicator_state::completed:
        return "Completed";
    }
    return nullptr;
}

std::string_view ldap_entry::value(std::string_view name) const {
    for (const ldap_attribute& attribute : attributes)
        if (str::equal_nocase(attribute.name, name))
            return attribute.value;
    return {};
}

std::vector<std::string> ldap_entry::values(std::string_view name) const {
    std::vector<std::string> all;
    for (const ldap_attribute& attribute : attributes)
        if (str::equal_nocase(attribute.name, name))
            all.push_back(attribute.value);
    return all;
}

bool ldap_entry::is_deleted() const {
    return str::is_true(value("isDeleted"));
}

static size_t drop_attribute(std::vector<ldap_attribute>& from, std::string_view name) {
    return std::erase_if(
        from, [&](const ldap_attribute& each) { return str::equal_nocase(each.name, name); });
}

static uint32_t apply_mod(const ldap_mod& mod, std::vector<ldap_attribute>& to) {
    const auto same = std::ranges::find_if(to, [&](const ldap_attribute& each) {
        return str::equal_nocase(each.name, mod.name) && each.value == mod.value;
    });
    switch (mod.op) {
    case ldap_mod_op::add:
        if (same != to.end())
            return ldap_result::attribute_or_value_exists;
        break;
    case ldap_mod_op::replace:
        drop_attribute(to, mod.name);
        break;
    case ldap_mod_op::remove:
        if (mod.value.empty()) // removes all values
            return drop_attribute(to, mod.name) ? ldap_result::success
                                                : ldap_result::no_such_attribute;
        if (same == to.end())
            return ldap_result::no_such_attribute;
        to.erase(same);
        return ldap_result::success;
    }
    if (!mod.value.empty())
        to.push_back({mod.name, mod.value});
    return ldap_result::success;
}

uint32_t ldap_entry::modify(const ldap_mods& mods) {
    for (const ldap_mod& mod : mods)
        if (const uint32_t refused = apply_mod(mod, attributes))
            return refused;
    return ldap_result::success;
}

void ldap_entry::replace(const ldap_mods& mods) {
    for (const ldap_mod& mod : mods)
        drop_attribute(attributes, mod.name);
    for (const ldap_mod& mod : mods)
        if (!mod.value.empty())
            attributes.push_back({mod.name, mod.value});
}

ldap_event_search ldap_event_search::notification(context_t context) {
    return {.scope = ldap_scope::subtree,
            .filter = "(objectclass=*)",
            .context = context,
            .notify_search = true};
}

// ---- Names and filters

std::string ldap_dn_of(std::string_view cn) {
    std::string dn = "cn=\"";
    for (const char c : cn) {
        if (c == '"' || c == '\\')
            dn += '\\';
        dn += c;
    }
    return dn + '"';
}

bool is_reserved_cn(std::string_view cn) {
    static constexpr std::string_view names[] = {"_ADMIN_",  "_KADMIN_",  "_EXTERN_", "_UNKNOWN_",
                                                 "_MASTER_", "_STANDBY_", "_ACTIVE_", "_MOH_",
                                                 "_HTTP_",   "_CONF_",    "*"};
    return std::ranges::find(names, cn) != std::end(names);
}

static std::string with_hex_escapes(std::string_view value, std::string_view special) {
    std::string escaped;
    for (const char c : value) {
        if (!c || special.find(c) != special.npos)
            escaped += lib_string("\\%02x", static_cast<unsigned>(c));
        else
            escaped += c;
    }
    return escaped;
}

std::string ldap_filter_escape(std::string_view value) {
    return with_hex_escapes(value, "()\\*");
}

std::string ldap_filter_escape_keep_wildcards(std::string_view value) {
    return with_hex_escapes(value, "()\\");
}

// ---- Traces

static void trace_request(trace_text& out, const event_type& type, const text& dn) {
    out.print("%s(%s)", type.name, dn.c_str());
}

static void trace_result(trace_text& out, const event_type& type, uint32_t result) {
    out.print("%s(%s)", type.name, ldap_result_name(result));
}

void ldap_event_bind::trace(trace_text& out) const {
    trace_request(out, type, dn);
}

void ldap_event_bind_complete::trace(trace_text& out) const {
    trace_result(out, type, result);
}

void ldap_event_disconnected::trace(trace_text& out) const {
    trace_result(out, type, reason);
}

void ldap_event_search::trace(trace_text& out) const {
    trace_request(out, type, filter);
}

void ldap_event_search_result::trace(trace_text& out) const {
    out.print("%s(%s,%u)", type.name, ldap_result_name(result), entries.size());
}

void ldap_event_modify::trace(trace_text& out) const {
    trace_request(out, type, dn);
}

void ldap_event_add::trace(trace_text& out) const {
    trace_request(out, type, dn);
}

void ldap_event_delete::trace(trace_text& out) const {
    trace_request(out, type, dn);
}

void ldap_event_tarv_add_replace::trace(trace_text& out) const {
    trace_request(out, type, dn);
}

void ldap_event_modify_result::trace(trace_text& out) const {
    trace_result(out, type, result);
}

void ldap_event_add_result::trace(trace_text& out) const {
    trace_result(out, type, result);
}

void ldap_event_delete_result::trace(trace_text& out) const {
    trace_result(out, type, result);
}

void ldap_event_tarv_add_replace_result::trace(trace_text& out) const {
    trace_result(out, type, result);
}

void ldap_event_replication_update::trace(trace_text& out) const {
    out.print("%s(%s)", type.name, ldap_replicator_state_name(state));
}

} // namespace tarv_os
