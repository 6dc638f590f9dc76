// Users in the formats of pages and files.
#pragma once

#include "common/dect/users/dectuser.h"

namespace tarv_os {

struct users_context;
class packet;

// Appends the element "user" and a line end. For sorting, the value of one attribute is repeated.
// `sort_key` names it: an attribute of the user or, after "gw/", of the handset. Null: none.
void write_user_xml(const users_context& database, const dectuser& user, const char* sort_key,
                    packet& into);

// A line of an export: "Long Name;h323;number;Display Name;auth;shown by the handset;IPEI;".
void write_export_line(const dectuser& user, packet& into);
// Exports the users that the page lists for `search`, except those with more rights than the
// reader.
void write_export(const users_context& database, std::string_view search, dect_rights reader,
                  packet& into);

// The result of reading a line of an import. The first values equal those of dect_check.
enum class import_result : uint8_t {
    ok,
    ipei_too_long,
    ipei_too_short,
    ipei_illegal,
    ipei_wrong_check,
    no_long_name,
    long_name_too_long,
    long_name_illegal,
    h323_too_long,
    number_too_long,
    no_number,
    display_name_too_long,
    auth_too_long,
    shown_too_long,
    password_too_long,
    long_name_exists,
    number_exists,
    ipei_exists,
};

// Fills a new user, including a handset with a new authentication code.
import_result read_import_line(const users_context& database, std::string_view line,
                               dectuser& into);

} // namespace tarv_os
