#include "common/dect/users/user_writer.h"

#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/users_context.h"
#include "common/lib/str.h"

namespace tarv_os {

constexpr char ldap_error[] = "LDAP error";

// ---- Saving

const dectuser* user_writer::find_user(const submitted_user& wanted) const {
    const std::string given = wanted.guid.value_or("");
    if (given.empty())
        return nullptr;
    if (given.starts_with('*'))
        return database_.users.find_cn(wanted.cn.value_or(""));
    guid id{};
    str::hex_to_bytes(given, id);
    return database_.users.find(id);
}

static std::string digits_of(const submitted_user& wanted) {
    return std::string(party_number::from_text(wanted.e164.value_or("")).digits());
}

bool user_writer::is_reserved(const dectuser* to_other_than, auto test) const {
    return std::ranges::any_of(reservations_, [&](const reservation& each) {
        return !(to_other_than && each.to == to_other_than->guid) && test(each);
    });
}

const char* user_writer::check(const submitted_user& wanted, const dectuser* user,
                               const std::string& cn, number_check numbers) const {
    const dectuser_table& users = database_.users;
    if (cn.empty())
        return "Long Name missing";
    const bool keeps_name = user && users.find_cn(cn) == user;
    const auto has_name = [&](const reservation& other) {
        return !str::utf8_casecmp(other.cn, cn);
    };
    if (!keeps_name &&
        (users.is_taken(cn) || cn == database_.system_name.value() || is_reserved(user, has_name)))
        return "Long Name already exists";
    if (!user && database_.directory.has_more())
        return "LDAP operation pending"; // a new user could overwrite an entry that isn't read yet
    const std::string digits = digits_of(wanted);
    if (numbers == number_check::off || digits.empty())
        return nullptr;
    const auto has_number = [&](const reservation& other) { return other.digits == digits; };
    const dectuser* holder = users.find_number(digits);
    return (holder ? holder != user : is_reserved(user, has_number)) ? "Duplicate Number" : nullptr;
}

directory_link::ended user_writer::reserve(reservation what, directory_link::ended then) {
    const auto place = reservations_.insert(reservations_.end(), std::move(what));
    return [this, place, then = std::move(then)](bool ok) {
        reservations_.erase(place);
        then(ok);
    };
}

const char* user_writer::save(const submitted_user& wanted, const dectuser* user,
                              number_check numbers, directory_link::ended then) {
    if (!user && wanted.guid && !wanted.guid->empty() && !(user = find_user(wanted)))
        return "Invalid GUID";
    const std::string cn = wanted.cn.value_or(user ? std::string(user->address.cn) : "");
    if (const char* error = check(wanted, user, cn, numbers))
        return error;
    if (!database_.directory.connected())
        return ldap_error;
    if (then)
        then = reserve({.to = user ? user->guid : guid(),
                        .cn = cn,
                        .digits = numbers == number_check::on ? digits_of(wanted) : ""},
                       std::move(then));

    database_.directory.write(change_of_entry(database_, wanted, user, cn), cn, std::move(then));
    return nullptr;
}

const char* user_writer::remove(const guid& id, directory_link::ended then) {
    const dectuser* user = database_.users.find(id);
    if (!user)
        return "User does not exist";
    return database_.directory.remove(*user, std::move(then)) ? nullptr : ldap_error;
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

void user_writer::save_attribute(const dectendpoint& handset, const char* name) {
    const dectuser* const user = owner_of(handset);
    if (!user)
        return;
    const gw_value gw = gw_value::of(handset, database_.system_name.value(), *user);
    save({.handsets = std::vector{gw.write(gw_value::in_update)},
          .handset_attributes = std::vector{name}},
         user, number_check::off);
}

void user_writer::save_subscription(const dectendpoint& handset, const users_subscription& agreed) {
    gw_value gw = gw_value::of(handset, database_.system_name.value(), *handset.get_user());
    gw.ipei = agreed.ipei;
    gw.subs = lib_string("%H", agreed.subscription);
    gw.cki = text::unless_empty(agreed.cki);
    gw.ciph = text::unless_empty(lib_string("%H", agreed.cipher_key));
    save({.handsets = std::vector{gw.write(gw_value::in_update)},
          .handset_attributes = std::vector{"ipei", "subs", "cki", "ciph"}},
         owner_of(handset), number_check::off);
}

void user_writer::release_handset(const dectendpoint& handset, directory_link::ended then) {
    const gw_value gw{.name = database_.system_name.value(),
                      .ac = text::unless_empty(handset.authentication_code),
                      .dsp = text::unless_empty(handset.display_name),
                      .fc = handset.fc};
    save_value(*owner_of(handset), gw.write(gw_value::in_release), std::move(then));
}

} // namespace tarv_os
