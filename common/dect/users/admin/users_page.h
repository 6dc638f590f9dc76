// Shared by the administration pages of the DECT users.
//
// The function of a page returns XML, or nothing if the reply follows later.
#pragma once

#include "common/dect/handset_checks.h"
#include "common/dect/users/dectuser.h"
#include "common/dect/users/users_context.h"
#include "common/lib/document/xml_body.h"

namespace tarv_os {

// A command, with the rights of the user who sent it.
struct users_page_request {
    serial& requester;
    arguments words; // the command and its options
    dect_rights rights = dect_rights::none;
    text user;                   // name of the logged-in user
    std::optional<guid> account; // none for an administrator of the device

    bool has(const char* option) const { return str::args_value(words, option); }
    std::optional<std::string> value(const char* option) const; // decoded; none without the option
    bool may_edit() const { return rights <= dect_rights::non_critical; }
    bool is_full_admin() const { return rights <= dect_rights::full; }
};

const char* ipei_error(dect_check result); // null if the IPEI is valid

constexpr const char* insufficient_rights = "Insufficient rights";
constexpr const char* operation_pending = "LDAP operation pending";

// A page being written. Its top element contains the reader's rights.
class users_page {
public:
    users_page(const char* element, dect_rights rights);

    xml_body_node top() { return {document_, 0}; }
    // Adds encoded elements unchanged.
    void add(packet elements) { document_.add_packet(0, std::move(elements)); }
    packet finish() { return document_.encode(); }

private:
    xml_io document_;
};

void write_protocol(const users_context& database, users_page& page);
// Writes the part of a page that precedes the element of a single user.
void begin_user_page(const users_context& database, users_page& page);

// Appends the XML element of a handset that has no user, followed by a line end.
void write_handset_xml(const users_context& database, dectendpoint& handset, packet& into);

bool is_subscribing_offered(const users_context& database, const users_page_request& request);
// Lets the handset named by "/subscribe" subscribe for a while.
void subscribe_as_asked(users_context& database, const users_page_request& request);

} // namespace tarv_os
