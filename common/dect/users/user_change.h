// A change of a user, and the directory request for it.
#pragma once

#include "common/dect/users/dectuser.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

// A field without a value stays as it is; an empty text clears it.
struct submitted_user {
    std::optional<std::string> cn;
    std::optional<std::string> dn;
    std::optional<std::string> guid; // 32 hexadecimal digits; "*": the user of that cn
    std::optional<std::string> h323;
    std::optional<std::string> e164;
    std::optional<std::string> auth;
    std::optional<std::string> admin; // name of the user's rights, as in the form
    std::optional<std::string> critical;
    std::optional<std::string> password;
    std::optional<std::vector<std::string>> handsets; // the elements "gw"
    // The handset's attributes that change; all others keep their stored values. If this isn't set,
    // the submitted handset replaces the stored one.
    std::optional<std::vector<const char*>> handset_attributes;
};

std::string number_in_directory(const party_number& number); // "+49711555"

// The request to change `user`, or to add one if it is null; `cn` is the new long name. Keeps
// values that others have written to the entry since it was read.
ldap_event_tarv_add_replace change_of_entry(const users_context& database,
                                            const submitted_user& wanted, const dectuser* user,
                                            std::string_view cn);

} // namespace tarv_os
