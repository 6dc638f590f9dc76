// Data for the frame around the pages, and the device's capabilities, by which pages hide
// unavailable parts.
#include "common/dect/users/admin/users_admin.h"
#include "common/dect/users/system_object.h"
#include "common/protocol/http/httpfile.h"

namespace tarv_os {

static std::string modes_of(const users_context& database, const users_page_request& request) {
    const dect_roles& roles = database.device.roles;
    const text& protocol = database.device.protocol;
    const text& sys_id = database.system.settings().sys_id;
    const bool is_master = roles.master || roles.standby;
    const bool has_features =
        protocol == "H323" || protocol == "SIP" || protocol == "TSIP" || protocol == "SIPS";
    const bool is_device_admin = request.rights == dect_rights::none;

    std::string modes;
    const auto add = [&](const char* mode, bool holds) {
        if (holds)
            modes += mode;
    };
    add("!primaster", roles.master);
    add("!master", is_master);
    add("!radio", database.device.radio);
    add("!fc", is_master && has_features);
    add("!pripari", roles.pari_active && roles.master);
    add("!pari", roles.pari_active && is_master);
    add("!sari", roles.pari_active && is_master && sys_id != "void");
    add("!suppl", is_master);
    add(protocol == "PLENVAR" ? "!plenvar" : "!prot", true);
    modes += kernel::get_mode("CPU", "ADMIN").value_or("");
    add(is_device_admin ? "!admin" : "!view", true);
    add("!user", request.account.has_value());
    add("!rfpscan", is_device_admin && database.device.radio);
    add("!no-user-management", !kernel::get_mode("USERMANAGEMENT", "STARTED"));
    return modes;
}

packet show_page_frame(users_admin& admin, const users_page_request& request) {
    const users_context& database = admin.database;
    const std::string login_page = str::url_decode(database.start.login_page);
    xml_io document;
    const xml_body_node info = xml_body_node(document, xml_io::none).add("info");
    info.text_if_any("name", kernel::get_device_name())
        .attribute("product", kernel::get_product())
        .attribute("manufacturer-url", "http://www.tarvelonics.example");
    if (request.user)
        info.attribute("cn", str::escape_quotes(request.user));
    info.attribute("login-ref", login_page.empty() ? "login.xml" : login_page);
    for (const char* option : {"/m1", "/m2", "/m3"})
        info.text_if_any(option + 1, request.value(option).value_or(""));
    for (const char* option : {"/sel", "/help"})
        if (const auto value = request.value(option))
            info.attribute(option + 1, *value);
    if (const httpfile* menu = httpfile::find(request.value("/menu").value_or("")))
        info.add_xml(menu->content);
    info.add("modes").attribute("modes", modes_of(database, request));
    return document.encode();
}

} // namespace tarv_os
