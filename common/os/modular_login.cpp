#include "common/lib/crypto/digest_auth.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/str.h"
#include "common/os/digest_check.h"
#include "common/os/modular.h"

namespace tarv_os {

constexpr size_t max_user_name = 64;

// Clients may have encoded the password in Latin-1. A password that Latin-1 can't represent is
// returned unchanged.
static std::string latin1_form(std::string_view password) {
    std::string latin1;
    for (std::string_view rest = password; !rest.empty();) {
        char32_t character;
        const size_t size = str::get_utf8(rest, character);
        if (!size || character > 0xff)
            return std::string(password);
        latin1 += static_cast<char>(character);
        rest.remove_prefix(size);
    }
    return latin1;
}

static bool knows(const module_event_login& e, std::string_view password) {
    return same_secret(e.password, password) || same_secret(e.password, latin1_form(password));
}

bool digest_proves(const module_event_login_digest& e, std::string_view password, const serial&) {
    const auto answers = [&](std::string_view form) {
        return same_secret(e.response, digest_response({.user = e.user,
                                                        .realm = e.realm,
                                                        .password = form,
                                                        .method = e.method,
                                                        .uri = e.uri,
                                                        .nonce = e.nonce,
                                                        .nc = e.nc,
                                                        .cnonce = e.cnonce,
                                                        .qop = e.qop}));
    };
    return !password.empty() && (answers(password) || answers(latin1_form(password)));
}

static bool admits(const module_event_login& e, const modular_account& account, const serial&) {
    return account.open || (!account.password.empty() && knows(e, account.password));
}

static bool admits(const module_event_login_digest& e, const modular_account& account,
                   const serial& client) {
    return account.open || the_digest_check(e, account.password, client);
}

template <class Login>
void modular::log_in(const Login& e, serial& client) {
    if (!serial_is_alive(&client)) // a deleted client can't end its session
        return;
    modular_target* target = e.module.empty() ? nullptr : find_entity(e.module);
    if (!target)
        target = this;
    modular_login login{.client = client,
                        .user = e.user.c_str(),
                        .account = nullptr,
                        .admin = e.admin,
                        .level = e.admin ? e.level : uint8_t{0},
                        .addr = e.addr,
                        .secure_channel = e.secure_channel};
    module_event_login_result result{.ok = false, .level = 1};
    modular_session* session = nullptr;
    modular_account account;
    std::string utf8_user;
    if (e.admin) {
        session = target->login(login);
    } else {
        account = target->lookup(login.user, e.create_session, e.level);
        if (!account.name) { // the client may write names in Latin-1
            utf8_user = str::latin1_to_utf8(e.user, max_user_name);
            login.user = utf8_user.c_str();
            account = target->lookup(login.user, e.create_session, e.level);
        }
        result.ok = account.name && admits(e, account, client);
        if (result.ok && e.create_session) {
            login.account = account.name.c_str();
            login.admin = account.admin;
            session = target->login(login);
        }
    }
    if (session) {
        session->client_ = &client;
        result = {.context = session->context(), .name = account.name};
    }
    result.redirect = login.redirect;
    send(client, std::move(result));
}

void modular::on_login(module_event_login& e, serial& client) {
    log_in(e, client);
}

void modular::on_login_digest(module_event_login_digest& e, serial& client) {
    log_in(e, client);
}

} // namespace tarv_os
