// The main form of an object, which also creates and deletes it.
#include "common/pbx/admin/admin_session.h"
#include "common/pbx/admin/editors/object_form.h"
#include "common/pbx/admin/listings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

namespace {

// ---- The form's page

std::string tab_xml(std::string_view tab) {
    return tab.empty()
               ? ""
               : xml_text_of([&](xml_body_node top) { top.add("tab").attribute("active", tab); });
}

packet start_page(const pbx_admin_session& session) {
    return packet("<show state=\"up\"" + rights_attributes(session.rights()) + ">");
}

void end_page(packet& out, pbx_api& pbx) {
    xml_locs(out, pbx);
    xml_filters(out, pbx);
    xml_templates(out, pbx);
    xml_voip(out, pbx);
    xml_pseudo_types(out);
    out.put_tail("</show>");
}

std::string free_number(pbx_api& pbx, const pbx_object_update& update) {
    constexpr size_t max_pattern = 15;
    const std::string name = update.node.value_or("");
    const pbx_location* node =
        name.empty() ? &pbx.numbers().local() : pbx.numbers().locations().find(name);
    const std::string first = update.e164->substr(1, max_pattern - 1);
    const std::string number = node ? number_plan::new_e164(*node, first) : "";
    return number.empty() ? "-" : number;
}

// The page with the values as submitted.
packet form_page(const admin_line& line, object_form& form, const char* error) {
    pbx_api& pbx = line.pbx();
    packet out = start_page(line.session);
    put_local_attributes(out);
    out.put_tail(tab_xml(form.option("tab-active")));

    const xml_body_node user = form.echo();
    if (form.asks_for_number())
        user.attribute("new-e164", free_number(pbx, form.update()));
    user.attribute("error", error);
    if (const auto id = guid_of_hex(form.update().guid.value_or("")))
        if (const pbx_user* object = pbx.users().find_user_by_guid(*id))
            user.add_xml(groups_xml(*object).str());
    user.add_xml(xml_escape(form.option("repsrc")));
    user.document().encode(out);

    end_page(out, pbx);
    return out;
}

// The page with the object's current values.
struct object_page {
    std::string tab;
    std::optional<guid> id;
    std::string cn; // name for a new object

    packet write(pbx_admin_session& session) const;
};

packet object_page::write(pbx_admin_session& session) const {
    pbx_api& pbx = session.pbx();
    packet out = start_page(session);
    out.put_tail(tab_xml(tab));
    const pbx_user* object =
        id ? pbx.users().find_user_by_guid(*id) : pbx.users().find_user_by_cn(cn);
    if (object)
        write_user_xml(out, *object, {.single = true, .secrets = session.sees_secrets()});
    end_page(out, pbx);
    return out;
}

// ---- The change

const char* start_change(pbx_api& pbx, object_update_pending& pending, const object_form& form) {
    const pbx_object_update& update = form.update();
    if (update.pwd && form.option("pwd1") != *update.pwd)
        return "Password mismatch";
    if (form.option("save") != "Delete")
        return object_modify(pbx, &pending, update);
    return form.is_new() ? "GUID missing"
                         : object_delete(pbx, &pending, guid_of_hex(*update.guid).value_or(guid()));
}

packet submit_object(const admin_line& line) {
    object_form form(line.words);
    if (form.option("save") == "Cancel")
        return packet(form_is_closed);
    const char* error = form.complete(line.pbx(), line.session.rights());
    if (form.asks_for_number())
        return form_page(line, form, error);

    // The answer if the directory refuses the change. Written below, while the form still exists.
    const auto failed = std::make_shared<packet>();
    const object_page applied{std::string(form.option("tab-active")),
                              guid_of_hex(form.update().guid.value_or("")),
                              form.update().cn.value_or("")};
    const bool stays_open = form.option("save") == "Apply";
    const auto answer = [&session = line.session, failed, applied, stays_open](bool ok) {
        if (!ok)
            return *failed;
        return stays_open ? applied.write(session) : packet(form_is_closed);
    };
    const auto start = [&](object_update_pending& pending) {
        return error ? error : start_change(line.pbx(), pending, form);
    };
    error = line.session.change(line, start, answer);
    packet page = form_page(line, form, error ? error : change_has_failed);
    if (error)
        return page;
    *failed = std::move(page);
    return {};
}

const pbx_admin_command submit_object_command("submit-object", allowed_to::object_editors,
                                              submit_object);

} // namespace

} // namespace tarv_os
