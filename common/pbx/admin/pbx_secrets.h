// The PBX's password PWD, and the random KEY under which the passwords of its users are stored.
//
// The directory holds each enciphered under the other, so whoever knows the password finds the key,
// and a new password leaves the users' as they are. The device keeps both in its variables, where a
// DECT system may have put them first.
#pragma once

#include "common/os/event.h"
#include "common/pbx/record/admin_record.h"
#include "common/pbx/record/user_record.h"

#include <functional>

namespace tarv_os {

class pbx_api;

class pbx_secrets {
public:
    // Of the PBX it needs only what stands for the module, and its links. Tells when the password
    // has changed.
    pbx_secrets(pbx_api& pbx, std::function<void()> changed);

    // Of the notices that the variables have changed, which come to the module.
    static constexpr context_t notices = 1000;
    void on_notice();

    bool has_key() const { return key_.has_value(); }
    bool has_password() const { return password_.has_value(); }
    bool has_kerberos_password() const { return kerberos_password_.has_value(); }
    text password() const; // for other PBXs; none without one

    // The passwords of users, of which 23 characters count. None without the key, and for one that
    // was stored under another.
    std::optional<stored_password> encipher(std::string_view password) const;
    std::optional<std::string> decipher(const stored_password& stored) const;

    // Takes what the directory holds now. Secrets that don't belong to it are forgotten.
    void follow(const stored_secrets& stored);

    // For a PBX without a key. Of a password 15 characters count.
    void create(std::string_view password);
    bool open(const stored_secrets& stored, std::string_view password); // false: it is wrong
    void mark_synchronised() const;

    // What to store in place of `stored`, with new passwords where they are given. An empty one
    // removes that of the Kerberos administrator. They count from when the entry is read again.
    stored_secrets seal(stored_secrets stored, std::optional<std::string_view> password = {},
                        std::optional<std::string_view> kerberos_password = {}) const;

private:
    void read();
    bool open(const stored_secrets& stored, const secret_block& password);
    void hold(const secret_block& password, const secret_block& key);
    void forget();
    const char* instance_name() const;

    pbx_api& pbx_;
    const std::function<void()> changed_;
    std::optional<secret_block> key_;
    std::optional<secret_block> password_;
    std::optional<secret_block> kerberos_password_;
};

} // namespace tarv_os
