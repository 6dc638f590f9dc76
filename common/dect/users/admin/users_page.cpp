#include "common/dect/users/admin/users_page.h"

#include "common/dect/protocol/dect_message.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/handsets/handset_subscriptions.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/system_object.h"

namespace tarv_os {

std::optional<std::string> users_page_request::value(const char* option) const {
    return str::args_text(words, option);
}

const char* ipei_error(dect_check result) {
    switch (result) {
    case dect_check::ok:
        break;
    case dect_check::too_long:
        return "IPEI is too long.";
    case dect_check::too_short:
        return "IPEI is too short.";
    case dect_check::illegal_character:
        return "IPEI includes a wrong character.";
    case dect_check::wrong_check_character:
        return "IPEI checksum error";
    }
    return nullptr;
}

users_page::users_page(const char* element, dect_rights rights) {
    document_.add_tag(xml_io::none, element);
    if (rights != dect_rights::none)
        top().attribute("admin", dect_rights_name(rights));
}

void begin_user_page(const users_context& database, users_page& page) {
    page.top().flag("rep-enabled", database.replication.enabled());
    page.top().add_xml(database.replication.local_attributes());
    write_protocol(database, page);
}

void write_protocol(const users_context& database, users_page& page) {
    if (database.device.protocol == "PLENVAR")
        page.top().add("prot").attribute("pr", database.device.protocol);
}

void write_handset_xml(const users_context& database, dectendpoint& handset, packet& into) {
    xml_io document;
    const xml_io::index element = write_handset_entry(document, xml_io::none, handset.entry());
    database.monitors.notify(&dectusers_monitor::write_handset_extras, handset, document, element);
    document.encode(into);
    into.put_tail(byte_view("\r\n"));
}

bool is_subscribing_offered(const users_context& database, const users_page_request& request) {
    return request.may_edit() && database.system.settings().ac_mode == dect_ac_mode::user &&
           database.replication.allows_subscribing();
}

// Send the request before marking the handset as subscribing: the request ends an older one, and
// that removes the mark.
void subscribe_as_asked(users_context& database, const users_page_request& request) {
    const std::string ipei = request.value("/subscribe").value_or("");
    if (!request.may_edit() || !database.handsets.find(ipei))
        return;
    database.subscriptions.subscription_request(ipei);
    database.handsets.find(ipei)->set_subscribing(true);
    database.monitors.notify(&dectusers_monitor::subscription_progress, ipei, false);
}

} // namespace tarv_os
