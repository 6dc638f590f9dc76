#include "common/dect/users/handsets/keypad_login.h"

#include "common/dect/handset_checks.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/user_writer.h"
#include "common/dect/users/users_context.h"
#include "common/lib/crypto/hmac.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

using result = dectusers_if::login_result;

constexpr std::string_view number_ends = "*#";

// ---- Login of a new hot-desk user

// Null if all names are taken.
static std::optional<std::string> free_name(const dectuser_table& users, std::string_view ipei) {
    constexpr unsigned tries = 100;
    for (unsigned i = 0; i < tries; ++i) {
        const std::string name =
            i ? lib_string("User-%s-%u", ipei, i) : lib_string("User-%s", ipei);
        if (!users.is_taken(name))
            return name;
    }
    return std::nullopt;
}

// Reads "*PIN#" or "#". Returns logged_in if it is complete.
static result read_pin(std::string_view dialled, std::string_view& pin) {
    if (dialled.empty())
        return result::wait;
    if (!dialled.starts_with('*'))
        return result::logged_in;
    dialled.remove_prefix(1);
    const size_t end = dialled.find_first_of(number_ends);
    if (end == dialled.npos)
        return result::wait;
    pin = dialled.substr(0, end);
    return dialled[end] == '#' ? result::logged_in : result::not_a_login;
}

static result create_user(users_context& database, const dectendpoint& handset,
                          const std::string& name, std::string_view number, std::string_view pin) {
    gw_value gw = gw_value::of(handset, database.system_name.value(), dectuser());
    gw.fc = "cw";
    gw.user_assigned = gw.hot_desk = true;
    const submitted_user user{.cn = name,
                              .dn = std::string(number),
                              .e164 = std::string(number),
                              .auth = std::string(number),
                              .password = std::string(pin),
                              .handsets = std::vector{gw.write(gw_value::in_new_user)}};
    const char* const error =
        database.writer.save(user, nullptr, user_writer::number_check::off, [](bool) {});
    return error ? result::not_a_login : result::logged_in;
}

// ---- Login of an existing user

// Compares "*CODE#" with the user's code, as far as it has been dialled.
static result check_code(std::string_view dialled, std::string_view code) {
    if (!dialled.starts_with('*'))
        return result::wait;
    dialled.remove_prefix(1);
    const size_t end = dialled.find('#');
    if (end == dialled.npos)
        return dialled.size() > code.size() + 1 ? result::not_a_login : result::wait;
    return same_secret(dialled.substr(0, end), code) ? result::logged_in : result::not_a_login;
}

static result log_in_at(users_context& database, dectendpoint& handset, std::string_view number,
                        std::string_view rest) {
    const dectuser* const user = database.users.next_number(number);
    if (!user || (user->repsrc == "ad" && database.replication.is_ipei_local()))
        return result::not_a_login;
    if (number.size() < user->address.number.digits().size())
        return result::wait;
    dectendpoint* const place = user->handset.get();
    const std::string_view code = place ? place->authentication_code : std::string_view();
    if (!place || (!place->ipei.empty() && code.empty()))
        return result::not_a_login;
    if (!code.empty())
        if (const result checked = check_code(rest, code); checked != result::logged_in)
            return checked;

    if (place->ipei.empty()) // the report from the directory will assign the handset
        database.writer.save_subscription(*place, {.ipei = handset.ipei,
                                                   .subscription = handset.subscription,
                                                   .cki = handset.cki,
                                                   .cipher_key = handset.cipher_key});
    else
        database.handsets.exchange(*place, handset);
    return result::logged_in;
}

// ---- Dialled digits

static dectendpoint* find_dialling(const handset_table& handsets, const party_number& identity) {
    const std::string_view digits = identity.digits();
    dectendpoint* const handset =
        digits.size() < ipei_digits ? nullptr : handsets.find(digits.substr(0, ipei_digits));
    return handset && handset->is_anonymous() ? handset : nullptr;
}

result keypad_login(users_context& database, const party_number& identity,
                    std::string_view dialled) {
    if (!database.replication.allows_subscribing())
        return result::not_a_login;
    if (dialled.empty())
        return result::wait;
    const bool creates = dialled.starts_with(recall_key);
    if (!creates && !database.users.has_numbers())
        return result::not_a_login;
    if (creates)
        dialled.remove_prefix(1);
    if (dialled.empty())
        return result::wait;
    dectendpoint* const handset = find_dialling(database.handsets, identity);
    if (!dialled.starts_with('*') || !handset)
        return result::not_a_login;
    dialled.remove_prefix(1);

    const size_t end = std::min(dialled.find_first_of(number_ends), dialled.size());
    const std::string_view number = dialled.substr(0, end), rest = dialled.substr(end);
    if (number.empty())
        return rest.empty() ? result::wait : result::not_a_login;
    if (creates) {
        std::string_view pin;
        if (const result read = read_pin(rest, pin); read != result::logged_in)
            return read;
        if (const auto name = free_name(database.users, handset->ipei))
            return create_user(database, *handset, *name, number, pin);
    }
    const size_t candidates = database.users.with_number(number, 2).size();
    if (!candidates)
        return result::not_a_login;
    if (candidates > 1 && rest.empty())
        return result::wait;
    return log_in_at(database, *handset, number, rest);
}

} // namespace tarv_os
