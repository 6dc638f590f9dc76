// Types and replies that the handlers of administration commands share.
#pragma once

#include "common/lib/document/xml_body.h"
#include "common/pbx/directory/user_store.h"

namespace tarv_os {

class soap_http_session;

namespace admin_reply {
constexpr const char* follows = nullptr;
constexpr const char* ok = "<ok/>\r\n";
constexpr const char* unknown_command = "<error title=\"unknown command\"/>\r\n";
constexpr const char* missing_tag = "<error title=\"missing tag\"/>\r\n";
constexpr const char* unknown_tag = "<error title=\"unknown tag\"/>\r\n";
constexpr const char* unauthorized = "<error title=\"unauthorized\"/>\r\n";
constexpr const char* missing_password = "<error title=\"missing password\"/>\r\n";
constexpr const char* password_too_long = "<error title=\"Password is too long.\"/>\r\n";
constexpr const char* wrong_password = "<error title=\"wrong password\"/>\r\n";
constexpr const char* wrong_name = "<error title=\"wrong name\"/>\r\n";
constexpr const char* invalid_name = "<error title=\"invalid name\"/>\r\n";
constexpr const char* invalid_network = "<error title=\"Invalid IP Filter\"/>\r\n";
constexpr const char* parameters_missing = "<error title=\"parameters missing\"/>\r\n";
} // namespace admin_reply

enum class admin_verb : uint8_t { add, del, modify, add_attrib, del_attrib };

// An administrator's command that changes an object. Valid only while the command is handled.
struct admin_request {
    pbx_api& pbx;
    soap_http_session& session;
    admin_verb verb;
    xml_body_element object;

    // Writes to the directory. The session receives the result.
    const char* write(directory_write what) const;
};

const char* admin_user_command(const admin_request& request);

} // namespace tarv_os
