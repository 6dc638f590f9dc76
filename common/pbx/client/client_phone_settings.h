// Settings that a client shares with its user's phones: their configuration and dialling rules.
#pragma once

#include "common/pbx/phone/phone_user_config.h"
#include "common/voip/party.h"

namespace tarv_os {

class pbx_client;
class pbx_user;

class client_phone_settings {
public:
    client_phone_settings(const pbx_client& client, const pbx_user& user);

    const phone_user_config& config() const { return config_; }
    phone_user_config inherited() const; // from the defaults and the user's templates
    void reload();

    const number_settings& dialling() const { return dialling_; } // rules in force at login
    // Calls show international and national numbers as "I04989777" and "N089777", with the access
    // code. Returns them as the user dials them, if the country code is known, and other numbers
    // unchanged.
    std::string as_dialled(std::string_view shown) const;
    // The party meant by a number and name that the user has entered or chosen from a list of
    // calls.
    sig_party party(std::string_view number, std::string_view name) const;

private:
    const pbx_client& client_;
    const pbx_user& user_;
    phone_user_config config_;
    number_settings dialling_;
};

} // namespace tarv_os
