// A user's entry in the directory as a plain value.
#pragma once

#include "common/dect/users/dectuser.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

class credentials;
struct users_context;

struct user_entry {
    std::optional<tarv_os::guid> guid;
    uint32_t usn = 0;
    bool deleted = false;
    std::string cn;
    std::string dn;
    std::string e164;
    std::string h323;
    text auth;
    std::string password; // in clear
    dect_rights admin = dect_rights::none;
    bool critical = false;
    bool hot_desk = false;
    std::string repsrc;
    std::vector<std::unique_ptr<dectendpoint>> handsets; // the user's handsets at this system
    // The values of "pbx" that don't describe one of these handsets. One is the element "user".
    std::vector<std::string> pbx_values;

    static user_entry read(const users_context& database, const ldap_entry& entry);
};

// Finds the first element "user" among the values of "pbx", or the end. Like the PBX, ignores all
// later ones, since users with fewer rights can write them.
std::vector<std::string>::const_iterator
find_user_value(const std::vector<std::string>& pbx_values);

// The password in an element "user", or none.
std::string stored_password(std::string_view user_value, const credentials& secrets);

} // namespace tarv_os
