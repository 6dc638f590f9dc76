// The handsets that belong to no user.
#include "common/dect/users/admin/users_admin.h"
#include "common/dect/users/handsets/handset_table.h"

namespace tarv_os {

packet show_anonymous(users_admin& admin, const users_page_request& request) {
    users_context& database = admin.database;
    handset_table& handsets = database.handsets;
    dectendpoint* const unwanted = handsets.find(request.value("/del").value_or(""));
    if (unwanted && unwanted->is_anonymous() && request.may_edit())
        handsets.remove_anonymous(*unwanted);
    subscribe_as_asked(database, request);

    xml_io document;
    const xml_body_node page = xml_body_node(document, xml_io::none).add("unknown");
    page.number_attribute("ts", kernel::get_date());
    if (request.rights != dect_rights::none)
        page.attribute("admin", dect_rights_name(request.rights));
    page.flag("del", request.may_edit() && database.device.roles.master)
        .flag("subscribe-link", is_subscribing_offered(database, request));
    packet all;
    for (dectendpoint* handset : handsets.anonymous())
        write_handset_xml(database, *handset, all);
    if (!all.empty())
        all.put_head("\r\n");
    document.add_packet(page.index(), std::move(all));
    return document.encode();
}

packet export_anonymous(users_admin& admin, const users_page_request&) {
    packet lines = packet::empty_packet();
    for (const dectendpoint* handset : admin.database.handsets.anonymous())
        lines.put_tail(byte_view(handset->ipei + ";\r\n"));
    return lines;
}

static const char* add_anonymous(handset_table& handsets, const users_page_request& request,
                                 std::string ipei) {
    if (!request.is_full_admin())
        return insufficient_rights;
    if (ipei.empty())
        return "No input";
    if (const char* error = ipei_error(dect_ipei_check(ipei)))
        return error;
    if (handsets.find(ipei))
        return "Duplicate IPEI";
    return handsets.add_anonymous(ipei) ? nullptr : "Vars full";
}

packet submit_anonymous(users_admin& admin, const users_page_request& request) {
    constexpr size_t longest = 19;
    const auto action = request.value("/save");
    if (action == "Cancel")
        return packet("<show state=\"ok\"/>");
    const std::string ipei = str::copy(request.value("/ipei").value_or(""), longest);
    const char* const error =
        action ? add_anonymous(admin.database.handsets, request, ipei) : "Wrong operation";
    users_page page("show", request.rights);
    if (error)
        page.top().attribute("error", error).attribute("ipei", ipei);
    else
        page.top().attribute("state", "ok");
    return page.finish();
}

} // namespace tarv_os
