// The page with the settings of the system and the options and the password of its database.
#pragma once

#include "common/dect/users/admin/users_page.h"

namespace tarv_os {

class settings_page {
public:
    settings_page(users_context& database, config_context& options)
        : database_(database), options_(options) {}

    packet show(arguments words) const;
    // If the password and its repetition differ, only the password stays as it was.
    packet submit(const users_page_request& request);

    bool needs_reset() const { return needs_reset_; } // submitted changes need a reset

private:
    struct password_fields {
        std::string wanted; // empty: unchanged
        const char* error = nullptr;
    };
    static password_fields read_password(const users_page_request& request);
    system_settings read_settings(arguments words) const;
    const char* set_password(const std::string& wanted);

    users_context& database_;
    config_context& options_;
    text error_; // error in the last form
    bool needs_reset_ = false;
};

} // namespace tarv_os
