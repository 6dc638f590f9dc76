#include "common/pbx/admin/listings.h"

#include "common/os/vars.h"
#include "common/pbx/admin/admin_entry.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/users/user_templates.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

static bool selects(std::string_view selection, std::string_view name) {
    return selection.empty() || selection == "*" || selection == name;
}

// Appends an element with one attribute.
static void append_named(packet& out, const char* element, const char* attribute,
                         std::string_view value) {
    append_xml(out, element, [&](xml_body_node node) { node.attribute(attribute, value); });
}

// ---- <show>

static void show_users(packet& out, pbx_api& pbx, xml_body_element request, with_secrets secrets) {
    const text cn = request.attribute("cn"), location = request.attribute("loc");
    if (location && !cn)
        return xml_location_users(out, pbx, location, request.attribute("grp"), secrets);
    const bool stored = request.attribute("config") == "true";
    xml_users(out, pbx, cn, stored ? user_view::stored : user_view::effective, secrets);
}

static void show_one(packet& out, pbx_api& pbx, xml_body_element request, with_secrets secrets) {
    const std::string_view what = request.name();
    const text name = request.attribute("name");
    if (what == "user")
        show_users(out, pbx, request, secrets);
    else if (what == "reg")
        xml_regs(out, pbx, {}, {}, secrets);
    else if (what == "loc")
        xml_locs(out, pbx, request.attribute("local") == "true" ? "." : name.view());
    else if (what == "admin")
        xml_admin(out, pbx);
    else if (what == "filter")
        xml_filters(out, pbx, name);
    else if (what == "access")
        xml_access(out, pbx);
    else if (what == "access-pwd")
        xml_access_pwd(out, pbx);
    else if (what == "call")
        xml_calls(out, pbx);
    else if (what == "unknown")
        xml_unknown(out, pbx);
    else if (what == "ctrl") {
        out.put_tail("<ctrl>");
        xml_ctrl(out, pbx);
        out.put_tail("</ctrl>");
    }
}

packet xml_show(pbx_api& pbx, xml_body_element command, with_secrets secrets) {
    packet out(lib_string("<show time=\"%u\">", kernel::get_uptime()));
    for (const xml_body_element request : command.children())
        show_one(out, pbx, request, secrets);
    out.put_tail("</show>\r\n");
    return out;
}

// ---- Locations

static void write_location(xml_body_node loc, const pbx_location& location,
                           const number_plan& numbers) {
    loc.attribute("name", location.name()).flag("local", numbers.is_local(location));
    if (const pbx_user* object = location.object())
        loc.flag("PBX", &object->location() != &numbers.root())
            .attribute("pbx", object->location().name())
            .attribute("node", object->node().name())
            .text_if_any("num", object->address().number.digits())
            .attribute("cn", object->cn())
            .attribute("guid", hex_of_bytes(object->record().guid));
    for (const pbx_group& group : location.groups().all())
        loc.add("grp").attribute("name", group.name());
}

void xml_locs(packet& out, pbx_api& pbx, std::string_view name) {
    number_plan& numbers = pbx.numbers();
    for (const pbx_location& each : numbers.locations().all())
        if (name == "." ? numbers.is_local(each) : selects(name, each.name()))
            append_xml(out, "loc", [&](xml_body_node loc) { write_location(loc, each, numbers); });
}

static void write_with_inner(xml_body_node loc, const pbx_location& location,
                             number_plan& numbers) {
    write_location(loc, location, numbers);
    for (const pbx_location& each : numbers.locations().all())
        if (each.above() == &location)
            write_with_inner(loc.add("loc"), each, numbers);
}

void xml_loc_tree(packet& out, pbx_api& pbx) {
    number_plan& numbers = pbx.numbers();
    for (const pbx_location& top : numbers.locations().all())
        if (!top.above())
            append_xml(out, "loc", [&](xml_body_node loc) { write_with_inner(loc, top, numbers); });
}

void xml_loc_groups(packet& out, pbx_api& pbx, std::string_view location) {
    const std::string_view name = location.empty() ? pbx.settings().location.view() : location;
    if (const pbx_location* found = pbx.numbers().locations().find(name))
        for (const pbx_group& group : found->groups().all())
            append_named(out, "grp", "name", group.name());
}

// ---- The PBX's own entry

void xml_admin(packet& out, pbx_api& pbx) {
    const pbx_secrets& secrets = pbx.secrets();
    append_xml(out, "admin", [&](xml_body_node admin) {
        if (secrets.has_password())
            admin.attribute("pwd", "ok")
                .flag("sync", the_vars && the_vars->read(pbx.module().instance_name(), "SYNC"));
        else
            admin.attribute("pwd", pbx.store().admin().secrets.pwd ? "nok" : "missing");
        admin.attribute("kadmin.pwd", secrets.has_kerberos_password() ? "ok" : nullptr);
    });
}

void xml_filters(packet& out, pbx_api& pbx, std::string_view name) {
    std::vector<filter_record> filters = all_filters(pbx);
    std::ranges::stable_partition(filters, [](auto& each) { return each.name == "normal"; });
    for (const filter_record& filter : filters)
        if (selects(name, filter.name))
            out.put_tail(xml_text_of(filter) + "\r\n");
}

static void append_access(packet& out, const char* element, const access_list& list) {
    append_xml(out, element, [&](xml_body_node node) {
        write_record(node.number_attribute("max", access_list::max_networks), list);
    });
}

void xml_access(packet& out, pbx_api& pbx) {
    append_access(out, "access", pbx.store().admin().access.open);
}

void xml_access_pwd(packet& out, pbx_api& pbx) {
    append_access(out, "access-pwd", pbx.store().admin().access.with_password);
}

// ---- Choices for editors

static const char* reason_name(bool_reason reason) {
    switch (reason) {
    case bool_reason::manual:
        return "manual";
    case bool_reason::automatic:
        return "automatic";
    case bool_reason::undefined:
        break;
    }
    return "undefined";
}

void xml_bools(packet& out, pbx_api& pbx, std::string_view name) {
    // Booleans that are only referred to are listed as well.
    std::vector<named_ref<pbx_bool>> conditions;
    const auto refer = [&](const auto& list) {
        for (const auto& each : list)
            if (!each.condition.name.empty())
                conditions.push_back(pbx.booleans().get(each.condition.name));
    };
    for (const filter_record& filter : pbx.filters().records())
        refer(filter.destinations);
    for (const pbx_user& user : pbx.users().all()) {
        refer(user.record().diversions);
        refer(user.record().forks);
        refer(user.record().wakeups);
    }
    for (const pbx_bool& each : pbx.booleans().all())
        if (selects(name, each.name()))
            append_xml(out, "bool", [&](xml_body_node node) {
                node.attribute("name", each.name())
                    .attribute("value", each.value() ? "true" : "false")
                    .attribute("reason", reason_name(each.reason()));
            });
}

void xml_templates(packet& out, pbx_api& pbx, std::string_view name) {
    for (const pbx_config_template& each : pbx.templates().all())
        if (selects(name, each.name()))
            append_named(out, "config", "name", each.name());
}

void xml_voip(packet& out, pbx_api& pbx) {
    for (const voip_interface& each : pbx.interfaces().all())
        append_named(out, "voip", "id", each.name());
}

void xml_reg_parms(packet& out, pbx_api& pbx) {
    append_named(out, "reg-parms", "gk-id", pbx.settings().system_name);
}

void xml_pseudo_types(packet& out) {
    for (const auto* handler = pbx_pseudo_handler::first(); handler; handler = handler->next())
        append_xml(out, "pseudo-type", [&](xml_body_node node) {
            node.attribute("type", handler->type()).attribute("text", handler->display_text());
        });
}

void xml_activities(packet& out) {
    for (uint32_t activity = presence::none; activity <= presence::dnd; ++activity)
        if (const char* name = presence_activity_name(activity))
            append_named(out, "activity", "value", name);
}

void xml_presence(packet& out) {
    for (const presence::status status : {presence::open, presence::closed})
        append_named(out, "presence", "status", presence_status_name(status));
}

// ---- Sessions

void xml_ctrl(packet& out, pbx_api& pbx) {
    pbx.soap().status(out);
}

void xml_session_info(packet& out, pbx_api& pbx) {
    static constexpr const char* command[] = {"session-info"};
    if (modular_entity* clients = pbx.module().find_entity(pbx.links().client_entity))
        out.join(clients->path_cmd(pbx.own_serial(), command, ""));
}

} // namespace tarv_os
