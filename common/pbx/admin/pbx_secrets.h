// The PBX's password (PWD), and the random KEY that encrypts its users' passwords.
//
// The directory holds the key encrypted with the password, and the password encrypted with the key.
// So a new password leaves the users' stored passwords valid. The device keeps both in its
// variables, where a DECT system may have stored them first.
#pragma once

#include "common/os/event.h"
#include "common/pbx/record/admin_record.h"
#include "common/pbx/record/user_record.h"

#include <functional>

namespace tarv_os {

class pbx_api;

class pbx_secrets {
public:
    enum class change { password, key }; // the key deciphers the passwords of users
    // Uses only module(), own_serial() and links() of the PBX. Calls `changed` when the password or
    // the key changes.
    pbx_secrets(pbx_api& pbx, std::function<void(change)> changed);

    // Context of the change notices from the variables, which the module receives.
    static constexpr context_t notices = 1000;
    void on_notice();

    bool has_key() const { return key_.has_value(); }
    bool has_password() const { return password_.has_value(); }
    bool has_kerberos_password() const { return kerberos_password_.has_value(); }
    text password() const; // password that other PBXs must know; empty if not set

    // Only the first 23 characters of a user's password are stored. With a longer one, nobody could
    // log in.
    static bool is_too_long(std::string_view password) {
        return password.size() >= stored_password().size();
    }
    // None without the key, or if the password was stored under another key.
    std::optional<stored_password> encipher(std::string_view password) const;
    std::optional<std::string> decipher(const stored_password& stored) const;

    // Adopts the secrets that the directory holds now. Forgets ours if they don't match.
    void follow(const stored_secrets& stored);

    // Creates the key of a PBX that has none yet, and sets its password. Only the first 15
    // characters of the password count.
    void create(std::string_view password);
    bool open(const stored_secrets& stored, std::string_view password); // false: wrong password
    void mark_synchronised() const;
    void store_password() const; // in the variable that is read at the start

    // Returns the secrets to store instead of `stored`, with the new passwords that are given. An
    // empty Kerberos password removes the present one. The new passwords take effect when the entry
    // is read back.
    stored_secrets seal(stored_secrets stored, std::optional<std::string_view> password = {},
                        std::optional<std::string_view> kerberos_password = {}) const;

private:
    void read();
    bool open(const stored_secrets& stored, const secret_block& password);
    void hold(const secret_block& password, const secret_block& key);
    void forget();
    const char* instance_name() const;

    pbx_api& pbx_;
    const std::function<void(change)> changed_;
    std::optional<secret_block> key_;
    std::optional<secret_block> password_;
    std::optional<secret_block> kerberos_password_;
};

} // namespace tarv_os
