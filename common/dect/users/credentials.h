// The system's password, which is also the PBX's password, and the random key that encrypts the
// passwords of its users.
//
// The directory holds the password encrypted with the key, and the key encrypted with the password.
// The device keeps both in the PBX's variables "PWD" and "KEY", which the PBX also changes.
#pragma once

#include "common/os/vars.h"
#include "common/protocol/ldap/ldap_event.h"

#include <array>

namespace tarv_os {

struct users_context;

class credentials {
public:
    static constexpr size_t max_user_password = 23;
    using block = std::array<uint8_t, 16>;

    explicit credentials(users_context& database); // reads the variables

    bool has_key() const { return key_.has_value(); }
    text password() const;                                        // none: not set
    bool are_in_directory() const { return stored_.has_value(); } // even if we can't decrypt them

    // Convert passwords of users to and from their encrypted form, in hexadecimal digits. Both
    // return an empty text without the key.
    std::string encipher(std::string_view password) const;
    std::string decipher(std::string_view stored) const;

    // Reads the directory entry "_ADMIN_", and forgets secrets that don't match this entry.
    void follow(const ldap_entry& admin);

    // Sets the password, of which only 15 characters count. If the directory already has secrets,
    // they are decrypted with the password; if not, the password is stored there. Returns false if
    // the directory hasn't answered yet whether it has secrets.
    bool set_password(std::string_view password);

    void on_variable(const vars_notify& e);

private:
    // Password and key as the directory holds them.
    struct sealed {
        block password;
        block key;
    };
    void follow(const sealed& stored);
    void store_password(const block& password);
    void store_key(const block& key);
    void adopt_key(const std::optional<block>& key);
    void forget();
    void write_entry(const block& password) const;

    users_context& database_;
    std::optional<block> key_;
    std::optional<block> password_;
    std::optional<sealed> stored_;
    std::vector<std::string> values_; // values of "pbx" in the entry, including the PBX's filters
};

} // namespace tarv_os
