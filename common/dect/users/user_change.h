// A change of a user, and the request to the directory that makes it.
#pragma once

#include "common/dect/users/dectuser.h"
#include "common/protocol/ldap/ldap_event.h"

namespace tarv_os {

struct users_context;

// What isn't set stays as it is; an empty text clears.
struct submitted_user {
    std::optional<std::string> cn;
    std::optional<std::string> dn;
    std::optional<std::string> guid; // 32 hexadecimal digits; "*": the user of that cn
    std::optional<std::string> h323;
    std::optional<std::string> e164;
    std::optional<std::string> auth;
    std::optional<std::string> admin; // the name of the rights
    std::optional<std::string> critical;
    std::optional<std::string> password;
    std::optional<std::vector<std::string>> handsets; // the elements "gw"
    // The attributes of his handset that this is about; none: it is another handset. What others
    // have written to the rest of them stays.
    std::optional<std::vector<const char*>> handset_attributes;
};

std::string number_in_directory(const party_number& number); // "+49711555"

// For the user of that record, or for a new one; `cn` is his long name from now on. What others
// have written to his entry since it was read stays.
ldap_event_tarv_add_replace change_of_entry(const users_context& database,
                                            const submitted_user& wanted, const dectuser* user,
                                            std::string_view cn);

} // namespace tarv_os
