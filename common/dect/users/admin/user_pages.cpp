// The list of users, their export, and the form of a handset's features.
#include "common/dect/location_provider.h"
#include "common/dect/master_state.h"
#include "common/dect/users/admin/users_admin.h"
#include "common/dect/users/dectuser_table.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/user_listing.h"

namespace tarv_os {

// A second click on a column reverses its order.
static std::string sort_order(const users_page_request& request) {
    const std::string given = request.value("/sort-order").value_or("up");
    const auto column = request.value("/sort"), last = request.value("/sort-last");
    const bool turns = request.has("/sort-order") && column && column == last;
    return !turns ? given : given == "up" ? "down" : "up";
}

static void write_system(const users_context& database, xml_body_node show) {
    if (const text& id = database.system.settings().sys_id; !id.empty())
        show.add("sys-id").attribute("sys-id", id);
    if (!database.device.master_id.empty())
        show.add("master-id").attribute("master-id", database.device.master_id);
    if (kernel::get_mode("USERMANAGEMENT", "ENABLE_GET"))
        show.add("user-management");
    const pbx_type pbx = database.device.master ? database.device.master->pbx() : pbx_type::none;
    if (pbx != pbx_type::none)
        show.add("master").attribute("type", pbx == pbx_type::zuk ? "ZUK" : "WEX");
}

packet show_users(users_admin& admin, const users_page_request& request) {
    users_context& database = admin.database;
    subscribe_as_asked(database, request);

    const auto search = request.value("/search"), column = request.value("/sort");
    users_page page("show", request.rights);
    const xml_body_node show = page.top();
    show.flag("rep-enabled", database.replication.enabled())
        .flag("master", database.device.roles.master)
        .flag("subscribe-link", is_subscribing_offered(database, request));
    if (search)
        show.attribute("search", *search)
            .attribute("sort", column.value_or(""))
            .attribute("sort-order", sort_order(request));
    else
        show.add_xml(database.replication.local_attributes());
    write_system(database, show);
    show.add_xml("\r\n");

    packet users;
    const auto write = [&](const dectuser* user) {
        if (user)
            write_user_xml(database, *user, nullptr, users);
    };
    const arguments words = request.words;
    for (size_t i = 0; i < words.size(); ++i) {
        const std::string_view word = words[i];
        const bool is_last = i + 1 == words.size();
        if (word == "/user-cn" && !is_last) {
            write(database.users.find_cn(str::as_utf8(str::url_decode(words[i + 1]))));
        } else if (word == "/user-guid" && !is_last) {
            guid id{};
            str::hex_to_bytes(words[i + 1], id);
            write(database.users.find(id));
        } else if (word == "/user-new") {
            users.put_tail("<user/>");
        } else if (word == "/user") {
            for (const dectuser* user : database.users.select(search.value_or("")))
                write_user_xml(database, *user, column ? column->c_str() : nullptr, users);
        }
    }
    page.add(std::move(users));
    write_protocol(database, page);
    return page.finish();
}

packet export_users(users_admin& admin, const users_page_request& request) {
    uint32_t reader = 0;
    for (size_t i = 0; i + 1 < request.words.size(); ++i)
        if (str::view(request.words[i]) == "/rights")
            reader = str::to_unsigned(request.words[i + 1]);
    packet lines = packet::empty_packet();
    for (const char* word : request.words)
        if (str::view(word) == "/user")
            write_export(admin.database, request.value("/search").value_or(""),
                         static_cast<dect_rights>(reader & 0xff), lines);
    return lines;
}

// An observer that knows the handset's features handles the form for them.
packet submit_feature_form(users_admin& admin, const users_page_request& request) {
    const users_context& database = admin.database;
    guid id{};
    str::hex_to_bytes(request.value("/guid").value_or(""), id);
    const dectuser* const user =
        request.rights < dect_rights::cf_grp ? database.users.find(id) : nullptr;
    packet answer;
    if (user && user->handset)
        database.monitors.notify([&](dectusers_monitor& monitor) {
            if (!answer)
                answer = monitor.check_handset_edit(*user->handset, request.words);
        });
    return answer ? answer : packet("?");
}

} // namespace tarv_os
