// The password of the system, which is that of the PBX, and the random key under which the
// passwords of its users are stored.
//
// The directory holds each enciphered under the other. The device keeps both in the variables "PWD"
// and "KEY" of the PBX, who changes them too.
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
    bool are_in_directory() const { return stored_.has_value(); } // whether we can read them or not

    // The passwords of users, in hexadecimal digits. Both are empty without the key.
    std::string encipher(std::string_view password) const;
    std::string decipher(std::string_view stored) const;

    // The entry "_ADMIN_" has been read. Secrets that don't belong to it are forgotten.
    void follow(const ldap_entry& admin);

    // Of the password 15 characters count. It goes to the directory, or opens what is there. False
    // until that has been read, which may hold secrets already.
    bool set_password(std::string_view password);

    void on_variable(const vars_notify& e);

private:
    struct sealed { // as the directory holds them
        block password;
        block key;
    };
    void follow(const sealed& stored);
    void store_password(const block& password);
    void store_key(const block& key);
    void take_key(const std::optional<block>& key);
    void forget();
    void write_entry(const block& password) const;

    users_context& database_;
    std::optional<block> key_;
    std::optional<block> password_;
    std::optional<sealed> stored_;
    std::vector<std::string> values_; // of "pbx" in the entry, which also holds the PBX's filters
};

} // namespace tarv_os
