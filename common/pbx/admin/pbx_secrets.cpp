#include "common/pbx/admin/pbx_secrets.h"

#include "common/lib/crypto/hmac.h"
#include "common/os/modular.h"
#include "common/os/sealed_password.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/protocol/kerberos/kerberos_event.h"

namespace tarv_os {

pbx_secrets::pbx_secrets(pbx_api& pbx, std::function<void(change)> changed)
    : pbx_(pbx), changed_(std::move(changed)) {
    if (!the_vars)
        return;
    read();
    for (const char* variable : {"KEY", "PWD"})
        the_vars->watch(instance_name(), variable, -1, pbx_.own_serial(), notices);
}

void pbx_secrets::read() {
    key_ = secret_in(the_vars->read(instance_name(), "KEY"));
    password_ = secret_in(the_vars->read(instance_name(), "PWD"));
}

void pbx_secrets::on_notice() {
    if (key_)
        return;
    read();
    if (password_)
        changed_(change::key);
}

const char* pbx_secrets::instance_name() const {
    return pbx_.module().instance_name();
}

text pbx_secrets::password() const {
    return password_ ? text(text_in(*password_)) : text();
}

// ---- The passwords of users

std::optional<stored_password> pbx_secrets::encipher(std::string_view password) const {
    if (!key_)
        return std::nullopt;
    return ciphered(password_block<stored_password>(password), *key_);
}

std::optional<std::string> pbx_secrets::decipher(const stored_password& stored) const {
    if (!key_)
        return std::nullopt;
    const stored_password clear = ciphered(stored, *key_);
    const std::string_view password = text_in(clear);
    if (password_block<stored_password>(password) != clear)
        return std::nullopt;
    return std::string(password);
}

// ---- The PBX's own secrets

void pbx_secrets::follow(const stored_secrets& stored) {
    if (stored.pwd && stored.key) {
        const std::optional<secret_block> before = password_;
        const secret_block password = key_ ? ciphered(*stored.pwd, *key_) : secret_block();
        if (key_ && ciphered(*stored.key, password) == *key_) {
            password_ = password;
        } else if (password_ && open(stored, *password_)) {
            mark_synchronised(); // this PBX is a slave and has its master's entry
        } else if (key_ || password_) {
            forget();
        }
        if (password_ != before)
            changed_(change::password);
    }
    kerberos_password_.reset();
    if (key_ && stored.kpwd)
        kerberos_password_ = ciphered(*stored.kpwd, *key_);
}

void pbx_secrets::create(std::string_view password) {
    hold(password_block<secret_block>(password), new_secret());
}

bool pbx_secrets::open(const stored_secrets& stored, std::string_view password) {
    if (!open(stored, password_block<secret_block>(password)))
        return false;
    follow(stored);
    return true;
}

bool pbx_secrets::open(const stored_secrets& stored, const secret_block& password) {
    if (!stored.key || !stored.pwd)
        return false;
    const secret_block key = ciphered(*stored.key, password);
    if (!same_secret(ciphered(*stored.pwd, key), password))
        return false;
    hold(password, key);
    return true;
}

void pbx_secrets::mark_synchronised() const {
    if (the_vars)
        the_vars->create(instance_name(), "SYNC", -1, "ok", vars_type::plain);
}

stored_secrets pbx_secrets::seal(stored_secrets stored, std::optional<std::string_view> password,
                                 std::optional<std::string_view> kerberos_password) const {
    if (kerberos_password && kerberos_password->empty())
        stored.kpwd.reset();
    if (!key_)
        return stored;
    if (kerberos_password && !kerberos_password->empty())
        stored.kpwd = ciphered(password_block<secret_block>(*kerberos_password), *key_);
    if (password || (password_ && !(stored.pwd && stored.key))) {
        const secret_block clear = password ? password_block<secret_block>(*password) : *password_;
        stored.pwd = ciphered(clear, *key_);
        stored.key = ciphered(*key_, clear);
    }
    return stored;
}

void pbx_secrets::store_password() const {
    if (the_vars && password_)
        the_vars->create(instance_name(), "PWD", -1, *password_, vars_type::password);
}

void pbx_secrets::hold(const secret_block& password, const secret_block& key) {
    password_ = password;
    key_ = key;
    store_password();
    if (the_vars)
        the_vars->create(instance_name(), "KEY", -1, key, vars_type::key);
    pbx_.own_serial().send(pbx_.links().kerberos,
                           kerberos_event_ldap_update_key{.key = key, .present = true});
    changed_(change::key);
}

void pbx_secrets::forget() {
    password_.reset();
    key_.reset();
    if (the_vars)
        for (const char* variable : {"PWD", "KEY", "SYNC"})
            the_vars->remove(instance_name(), variable);
}

} // namespace tarv_os
