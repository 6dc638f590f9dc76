#include "common/dect/users/user_writer.h"

#include "common/dect/users/credentials.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/element_edit.h"
#include "common/dect/users/user_entry.h"
#include "common/dect/users/users_context.h"

namespace tarv_os {

constexpr char ldap_error[] = "LDAP error";

// ---- The element "user" of an entry

static attribute_edits user_value_edits(const submitted_user& wanted, const credentials& secrets) {
    attribute_edits edits;
    if (wanted.password && (wanted.password->empty() || secrets.has_key()))
        edits.emplace_back(
            "pwd", wanted.password->empty() ? text() : text(secrets.encipher(*wanted.password)));
    if (wanted.admin)
        edits.emplace_back("admin",
                           wanted.admin == "none" ? text() : text::unless_empty(*wanted.admin));
    if (wanted.critical)
        edits.emplace_back("critical", text::unless_empty(*wanted.critical));
    return edits;
}

// All of "pbx" but the handsets: the element "user" first when it changes.
static std::vector<std::string> pbx_values_of(const submitted_user& wanted, const dectuser* user,
                                              const credentials& secrets) {
    std::vector<std::string> values;
    if (user)
        values = user->pbx_values;
    if (!wanted.password && !wanted.admin && !wanted.critical)
        return values;
    std::string stored;
    if (const auto found = find_user_value(values); found != values.end()) {
        stored = *found;
        values.erase(found);
    }
    values.insert(values.begin(), edit_element(stored, "user", user_value_edits(wanted, secrets)));
    return values;
}

// The user's part in this system, which he would lose without it. A handset that has just come has
// no value yet, and one that has just left, or that another entry names too, leaves a free place.
static std::string handset_value_of(const dectuser& user, std::string_view system) {
    if (!user.handset)
        return gw_value{.name = system}.write(gw_value::in_release);
    if (!user.handset->directory_value.empty())
        return std::string(user.handset->directory_value);
    return gw_value::of(*user.handset, system, user).write(gw_value::in_update);
}

// ---- Saving

std::string number_in_directory(const party_number& number) {
    const bool international = number.octet3() == party_number::international;
    return (international ? "+" : "") + std::string(number.digits());
}

const dectuser* user_writer::named_by(const submitted_user& wanted) const {
    const std::string given = wanted.guid.value_or("");
    if (given.empty())
        return nullptr;
    if (given.starts_with('*'))
        return database_.users.find_cn(wanted.cn.value_or(""));
    guid id{};
    str::hex_to_bytes(given, id);
    return database_.users.find(id);
}

const char* user_writer::save(const submitted_user& wanted, const dectuser* user,
                              number_check numbers, directory_link::ended then) {
    const dectuser_table& users = database_.users;
    if (!user && wanted.guid && !wanted.guid->empty() && !(user = named_by(wanted)))
        return "Invalid GUID";
    const std::string cn = wanted.cn.value_or(user ? std::string(user->address.cn) : "");
    if (cn.empty())
        return "Long Name missing";
    const bool keeps_name = user && users.find_cn(cn) == user;
    if (!keeps_name && (users.is_taken(cn) || cn == database_.system_name.value()))
        return "Long Name already exists";
    if (!user && database_.directory.has_more())
        return "LDAP operation pending"; // he could take the place of an entry that is still to
                                         // come
    if (numbers == number_check::on && wanted.e164 && !wanted.e164->empty()) {
        const auto number = party_number::from_text(*wanted.e164);
        if (const dectuser* holder = users.find_number(number.digits()); holder && holder != user)
            return "Duplicate Number";
    }

    ldap_mods mods;
    const auto put = [&](const char* name, std::string_view value) {
        mods.push_back({ldap_mod_op::replace, name, std::string(value)});
    };
    // A value that the user had and has no more is removed by a record without one.
    const auto put_field = [&](const char* name, const std::optional<std::string>& given,
                               std::string_view before) {
        const std::string_view value = given ? std::string_view(*given) : before;
        if (!value.empty() || !before.empty())
            put(name, value);
    };
    if (user && wanted.guid)
        put("guid", byte_view(user->guid).characters());
    put_field("dn", wanted.dn, user ? user->address.dn : text());
    put_field("h323", wanted.h323, user ? user->address.h323.utf8() : std::string());
    put_field("e164", wanted.e164,
              user ? number_in_directory(user->address.number) : std::string());
    put_field("auth", wanted.auth, user ? user->auth : text());
    for (const std::string& value : pbx_values_of(wanted, user, database_.secrets))
        put("pbx", value);
    if (wanted.handsets)
        for (const std::string& value : *wanted.handsets)
            put("pbx", value);
    else if (user)
        put("pbx", handset_value_of(*user, database_.system_name.value()));

    const bool sent = database_.directory.write({.dn = ldap_dn_of(cn), .mods = std::move(mods)}, cn,
                                                std::move(then));
    return sent ? nullptr : ldap_error;
}

const char* user_writer::remove(const guid& id, directory_link::ended then) {
    const dectuser* user = database_.users.find(id);
    if (!user)
        return "User does not exist";
    return database_.directory.remove(std::string(user->address.cn), std::move(then)) ? nullptr
                                                                                      : ldap_error;
}

// ---- Handsets

void user_writer::save_value(const dectuser& user, std::string gw, directory_link::ended then) {
    save({.handsets = std::vector{std::move(gw)}}, &user, number_check::off, std::move(then));
}

void user_writer::save_handset(const dectendpoint& handset, gw_value::order order,
                               directory_link::ended then) {
    if (const dectuser* user = owner_of(handset))
        save_value(*user, gw_value::of(handset, database_.system_name.value(), *user).write(order),
                   std::move(then));
}

void user_writer::save_subscription(const dectendpoint& handset, const users_subscription& agreed) {
    gw_value gw = gw_value::of(handset, database_.system_name.value(), *handset.user);
    gw.ipei = agreed.ipei;
    gw.subs = lib_string("%H", agreed.subscription);
    gw.cki = text::unless_empty(agreed.cki);
    gw.ciph = text::unless_empty(lib_string("%H", agreed.cipher_key));
    save_value(*owner_of(handset), gw.write(gw_value::in_update));
}

void user_writer::release_handset(const dectendpoint& handset, directory_link::ended then) {
    const gw_value gw{.name = database_.system_name.value(),
                      .ac = text::unless_empty(handset.authentication_code),
                      .dsp = text::unless_empty(handset.display_name),
                      .fc = handset.fc};
    save_value(*owner_of(handset), gw.write(gw_value::in_release), std::move(then));
}

} // namespace tarv_os
