#include "common/dect/users/credentials.h"

#include "common/dect/users/directory_link.h"
#include "common/dect/users/element_edit.h"
#include "common/dect/users/entry_merger.h"
#include "common/dect/users/user_entry.h"
#include "common/dect/users/users_context.h"
#include "common/lib/crypto/hmac.h"
#include "common/lib/document/xml_body.h"
#include "common/os/sealed_password.h"

namespace tarv_os {

using user_password_block = std::array<uint8_t, credentials::max_user_password + 1>;

credentials::credentials(users_context& database) : database_(database) {
    if (!the_vars)
        return;
    const char* const pbx = database_.start.pbx.c_str();
    key_ = secret_in(the_vars->read(pbx, "KEY"));
    password_ = secret_in(the_vars->read(pbx, "PWD"));
    the_vars->watch(pbx, "KEY", -1, database_.self, static_cast<context_t>(users_variable::key));
    the_vars->watch(pbx, "PWD", -1, database_.self,
                    static_cast<context_t>(users_variable::password));
}

text credentials::password() const {
    return password_ ? text(text_in(*password_)) : text();
}

std::string credentials::encipher(std::string_view password) const {
    if (!key_)
        return {};
    return lib_string("%H", ciphered(password_block<user_password_block>(password), *key_));
}

std::string credentials::decipher(std::string_view stored) const {
    if (!key_ || stored.empty())
        return {};
    user_password_block password{};
    str::hex_to_bytes(stored, password);
    password = ciphered(password, *key_);
    return std::string(text_in(password));
}

// ---- The entry in the directory

void credentials::follow(const ldap_entry& admin) {
    const text before = password();
    values_ = admin.values("pbx");
    for (const std::string& value : values_) {
        const xml_body_reader document(value);
        const xml_body_element user = document.root("user");
        const text password = user.attribute("pwd"), key = user.attribute("key");
        if (!password || !key)
            continue;
        sealed stored{};
        str::hex_to_bytes(password, stored.password);
        str::hex_to_bytes(key, stored.key);
        follow(stored);
    }
    if (password() != before)
        database_.monitors.notify(&dectusers_monitor::admin_password_changed);
}

void credentials::follow(const sealed& stored) {
    stored_ = stored;
    if (password_) {
        const block key = ciphered(stored.key, *password_);
        if (same_secret(ciphered(stored.password, key), *password_)) {
            if (key_ != key)
                store_key(key);
            return;
        }
    }
    if (key_) {
        const block password = ciphered(stored.password, *key_);
        if (same_secret(ciphered(stored.key, password), *key_))
            return store_password(password);
    }
    forget();
}

// Of the entry's values only the element "user" changes: the others are the PBX's filters.
static ldap_mods values_with(const attribute_edits& secrets,
                             const std::vector<std::string>& values) {
    const auto user = find_user_value(values);
    ldap_mods mods{{ldap_mod_op::add, "pbx",
                    edit_element(user == values.end() ? "" : *user, "user", secrets)}};
    for (auto value = values.begin(); value != values.end(); ++value)
        if (value != user)
            mods.push_back({ldap_mod_op::add, "pbx", *value});
    return mods;
}

void credentials::write_entry(const block& password) const {
    const attribute_edits secrets{
        {"pwd", lib_string("%H", ciphered(password, *key_))},
        {"key", lib_string("%H", ciphered(*key_, password))},
    };
    const auto renew = [secrets](const ldap_entry* now, ldap_mods& mods) -> uint32_t {
        if (now)
            mods = values_with(secrets, now->values("pbx"));
        return ldap_result::success;
    };
    database_.directory.write({.dn = ldap_dn_of("_ADMIN_"),
                               .mods = values_with(secrets, values_),
                               .renewal = {.renew = renew}});
}

bool credentials::set_password(std::string_view password) {
    // A new key would make the stored passwords of all users unreadable.
    if (!key_ && !stored_ && database_.directory.connected() &&
        !database_.directory.has_read_secrets())
        return false;
    const block wanted = password_block<block>(password);
    if (key_) {
        write_entry(wanted); // takes effect when the entry is read again
    } else if (stored_) {
        const block key = ciphered(stored_->key, wanted);
        if (same_secret(ciphered(stored_->password, key), wanted)) {
            store_password(wanted);
            store_key(key);
        }
    } else {
        store_key(new_secret());
        store_password(wanted);
        write_entry(wanted);
    }
    database_.monitors.notify(&dectusers_monitor::admin_password_changed);
    return true;
}

// ---- The variables

void credentials::store_password(const block& password) {
    password_ = password;
    if (the_vars)
        the_vars->create(database_.start.pbx.c_str(), "PWD", -1, password, vars_type::password);
}

void credentials::adopt_key(const std::optional<block>& key) {
    if (std::exchange(key_, key) != key && key)
        read_missing_passwords(database_);
}

void credentials::store_key(const block& key) {
    adopt_key(key);
    if (the_vars)
        the_vars->create(database_.start.pbx.c_str(), "KEY", -1, key, vars_type::key);
}

void credentials::forget() {
    const bool had_any = password_ || key_;
    password_.reset();
    key_.reset();
    if (had_any && the_vars)
        for (const char* variable : {"PWD", "KEY"})
            the_vars->remove(database_.start.pbx.c_str(), variable);
}

void credentials::on_variable(const vars_notify& e) {
    if (e.context == static_cast<context_t>(users_variable::key))
        return adopt_key(secret_in(e.record));
    const text before = password();
    password_ = secret_in(e.record);
    if (password() != before)
        database_.monitors.notify(&dectusers_monitor::admin_password_changed);
}

} // namespace tarv_os
