// The administration of a DECT system's users and handsets: its pages, and the directory change for
// which a page is waiting.
#pragma once

#include "common/dect/users/admin/settings_page.h"
#include "common/dect/users/admin/users_import.h"
#include "common/os/deferred_answer.h"

namespace tarv_os {

class users_admin {
public:
    // `options` are the module's own options, which the settings page shows, too.
    users_admin(users_context& database, config_context& options)
        : database(database), settings(database, options), import(database, pending) {}

    packet run(const users_page_request& request); // "?\r\n" for an unknown command

    users_context& database;
    deferred_answer pending;
    settings_page settings;
    users_import import;
};

// ---- The pages
packet show_users(users_admin& admin, const users_page_request& request);
packet submit_user(users_admin& admin, const users_page_request& request);
packet submit_feature_form(users_admin& admin, const users_page_request& request);
packet export_users(users_admin& admin, const users_page_request& request);
packet show_anonymous(users_admin& admin, const users_page_request& request);
packet submit_anonymous(users_admin& admin, const users_page_request& request);
packet export_anonymous(users_admin& admin, const users_page_request& request);
packet show_page_frame(users_admin& admin, const users_page_request& request);

} // namespace tarv_os
