#include "common/dect/users/user_change.h"

#include "common/dect/users/credentials.h"
#include "common/dect/users/element_edit.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/user_entry.h"
#include "common/dect/users/users_context.h"
#include "common/lib/document/xml_body.h"

namespace tarv_os {

std::string number_in_directory(const party_number& number) {
    const bool international = number.octet3() == party_number::international;
    return (international ? "+" : "") + std::string(number.digits());
}

namespace {

// ---- Existing values of an entry

struct kept_values {
    std::string dn;
    std::string h323;
    std::string e164;
    std::string auth;
    std::vector<std::string> pbx; // values of "pbx" except the handset
    std::string handset;          // empty: not a user of this system

    static kept_values of(const dectuser& user, std::string_view system);
    static kept_values of(const ldap_entry& entry, std::string_view system);
};

// The element "gw" by which a user belongs to this system. A new handset has no stored element yet,
// so a new one is made. If the user has no handset at present, the element contains only the
// system's name.
std::string handset_value_of(const dectuser& user, std::string_view system) {
    if (!user.handset)
        return gw_value{.name = system}.write(gw_value::in_release);
    if (!user.handset->directory_value().empty())
        return std::string(user.handset->directory_value());
    return gw_value::of(*user.handset, system, user).write(gw_value::in_update);
}

kept_values kept_values::of(const dectuser& user, std::string_view system) {
    return {.dn = std::string(user.address.dn),
            .h323 = user.address.h323.utf8(),
            .e164 = number_in_directory(user.address.number),
            .auth = std::string(user.auth),
            .pbx = user.pbx_values,
            .handset = handset_value_of(user, system)};
}

kept_values kept_values::of(const ldap_entry& entry, std::string_view system) {
    kept_values kept{.dn = std::string(entry.value("dn")),
                     .h323 = std::string(entry.value("h323")),
                     .e164 = std::string(entry.value("e164")),
                     .auth = std::string(entry.value("auth"))};
    for (std::string& value : entry.values("pbx")) {
        const std::optional<gw_value> gw = gw_value::read(value);
        if (gw && gw->name == system)
            kept.handset = std::move(value);
        else
            kept.pbx.push_back(std::move(value));
    }
    return kept;
}

// ---- A change of an entry

struct entry_change {
    submitted_user wanted;
    std::optional<attribute_edits> settings; // changes of the element "user"; none if unchanged
    std::string guid;                        // GUID of an existing entry, which may be renamed
    // Changes of the element "gw"; none if it is written as a whole.
    std::optional<attribute_edits> handset;

    ldap_mods in(kept_values kept) const;
    // Drops the fields that the form hasn't changed: a form sends all fields, and other programs
    // may be changing them at the same time.
    void drop_unchanged_fields(const kept_values& before);
};

// `are_first`: nothing is stored in the user's settings yet.
std::optional<attribute_edits> settings_edits(const submitted_user& wanted, bool are_first,
                                              const credentials& secrets) {
    if (!wanted.password && !wanted.admin && !wanted.critical)
        return std::nullopt;
    attribute_edits edits;
    if (wanted.password && (wanted.password->empty() || secrets.has_key()))
        edits.emplace_back(
            "pwd", wanted.password->empty() ? text() : text(secrets.encipher(*wanted.password)));
    if (wanted.admin) {
        // Only the first settings name the rights "none". Later the attribute is removed.
        const bool removed = wanted.admin == "none" && !are_first;
        edits.emplace_back("admin", removed ? text() : text::unless_empty(*wanted.admin));
    }
    if (wanted.critical)
        edits.emplace_back("critical", text::unless_empty(*wanted.critical));
    return edits;
}

ldap_mods entry_change::in(kept_values kept) const {
    ldap_mods mods;
    const auto put = [&](const char* name, std::string_view value) {
        mods.push_back({ldap_mod_op::add, name, std::string(value)});
    };
    // An empty value removes the stored value. If nothing is stored, there is nothing to remove.
    const auto put_field = [&](const char* name, const std::optional<std::string>& given,
                               const std::string& before) {
        const std::string& value = given ? *given : before;
        if (!value.empty() || !before.empty())
            put(name, value);
    };
    if (!guid.empty())
        put("guid", guid);
    put_field("dn", wanted.dn, kept.dn);
    put_field("h323", wanted.h323, kept.h323);
    put_field("e164", wanted.e164, kept.e164);
    put_field("auth", wanted.auth, kept.auth);
    if (settings) {
        std::string stored;
        if (const auto found = find_user_value(kept.pbx); found != kept.pbx.end()) {
            stored = *found;
            kept.pbx.erase(found);
        }
        put("pbx", edit_element(stored, "user", *settings));
    }
    for (const std::string& value : kept.pbx)
        put("pbx", value);
    if (handset)
        put("pbx", edit_element(kept.handset, "gw", *handset));
    else if (wanted.handsets)
        for (const std::string& value : *wanted.handsets)
            put("pbx", value);
    else if (!kept.handset.empty())
        put("pbx", kept.handset);
    return mods;
}

void entry_change::drop_unchanged_fields(const kept_values& before) {
    const auto forget = [](auto& given, const auto& old) {
        if (given == old)
            given.reset();
    };
    forget(wanted.dn, before.dn);
    forget(wanted.h323, before.h323);
    forget(wanted.e164, before.e164);
    forget(wanted.auth, before.auth);
    if (wanted.handset_attributes) {
        const xml_body_reader gw(xml_io::unlimited_nodes(), wanted.handsets->front());
        handset.emplace();
        for (const char* name : *wanted.handset_attributes)
            handset->emplace_back(name, gw.root("gw").attribute(name));
    }
    if (!settings)
        return;
    const auto value = find_user_value(before.pbx);
    const xml_body_reader stored(xml_io::unlimited_nodes(),
                                 value == before.pbx.end() ? "" : *value);
    std::erase_if(*settings, [&](const auto& edit) {
        return stored.root("user").attribute(edit.first) == edit.second;
    });
    if (settings->empty())
        settings.reset();
}

// Called when the change is written. Adapts it to the entry's present values: the PBX, or an
// earlier change of ours, may have changed the entry since it was read.
ldap_renewal renewal_of(entry_change change, const dectuser* user, std::string system) {
    if (!user)
        return {.renew = [](const ldap_entry* now, ldap_mods&) -> uint32_t {
            return now ? ldap_result::entry_already_exists : ldap_result::success;
        }};
    return {.cn = std::string(user->address.cn),
            .guid = std::string(byte_view(user->guid).characters()),
            .renew = [change = std::move(change), system = std::move(system),
                      usn = user->usn](const ldap_entry* now, ldap_mods& mods) -> uint32_t {
                if (now && str::to_unsigned(now->value("usn")) == usn)
                    return ldap_result::success;
                kept_values kept = now ? kept_values::of(*now, system) : kept_values();
                if (kept.handset.empty()) // no longer a user of this system
                    return ldap_result::no_such_object;
                mods = change.in(std::move(kept));
                return ldap_result::success;
            }};
}

} // namespace

ldap_event_tarv_add_replace change_of_entry(const users_context& database,
                                            const submitted_user& wanted, const dectuser* user,
                                            std::string_view cn) {
    const std::string system(database.system_name.value());
    const kept_values kept = user ? kept_values::of(*user, system) : kept_values();
    const bool has_settings = find_user_value(kept.pbx) != kept.pbx.end();
    entry_change change{
        .wanted = wanted,
        .settings = settings_edits(wanted, !has_settings, database.secrets),
        .guid = user && wanted.guid ? std::string(byte_view(user->guid).characters()) : ""};
    ldap_mods mods = change.in(kept);
    change.drop_unchanged_fields(kept);
    return {.dn = ldap_dn_of(cn),
            .mods = std::move(mods),
            .renewal = renewal_of(std::move(change), user, system)};
}

} // namespace tarv_os
