#include "common/pbx/admin/user_element.h"

#include "common/pbx/admin/listings.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/users/user_templates.h"
#include "common/pbx/users/user_watchers.h"

namespace tarv_os {

namespace {

// Writes one XML element about a user.
class user_writer {
public:
    user_writer(const pbx_user& user, const user_listing& how, const char* name)
        : user_(user), record_(user.record()), how_(how),
          element_(xml_body_node(document_, xml_io::none).add(name)) {}

    void write_user();
    void write_registration(const pbx_registration& registration);
    void write_admin();
    void append_to(packet& out);

private:
    bool is_stored() const { return how_.view == user_view::stored; }
    void write_identity();
    std::string number_text() const;
    std::string email_text() const;
    void write_place_and_settings();
    void write_lists();
    void write_allows();
    void write_pseudo();
    void write_sort();
    template <class Record>
    void write_each(const std::vector<Record>& records) {
        for (const Record& each : records)
            add_record(element_, each);
    }

    const pbx_user& user_;
    const user_record& record_;
    const user_listing& how_;
    xml_io document_;
    const xml_body_node element_;
};

void user_writer::write_user() {
    write_identity();
    write_place_and_settings();
    write_lists();
    write_pseudo();
    for (const std::string& other : record_.others)
        if (stored_xml(other)) // other text would make the whole listing invalid
            element_.add_xml(other);
    if (!is_stored())
        for (const pbx_registration* registration : user_.registrations().all())
            element_.add_xml(registration->ep_xml() + registration->product_xml());
    write_sort();
}

void user_writer::write_registration(const pbx_registration& registration) {
    write_identity();
    if (const voip_interface* at = registration.interface())
        element_.attribute("prot", at->name() == "DUMMYVOIP" ? "WebRTC" : at->name());
    element_.add_xml(registration.ep_xml() + registration.product_xml());
    element_.text_if_any("dev", registration.endpoint().hw);
    write_pseudo();
    write_sort();
}

void user_writer::write_admin() {
    pbx_api& pbx = user_.pbx();
    const admin_record& admin = pbx.store().admin();
    element_.attribute("cn", record_.cn).attribute("guid", hex_of_bytes(record_.guid));
    element_.text_if_any("h323", record_.h323);
    for (const auto& [name, block] :
         {std::pair{"key", admin.secrets.key}, {"pwd", admin.secrets.pwd}})
        if (block && how_.secrets == with_secrets::yes)
            element_.attribute(name, hex_of_bytes(*block));

    packet children;
    xml_filters(children, pbx);
    if (!admin.access.open.empty())
        xml_access(children, pbx);
    if (!admin.access.with_password.empty())
        xml_access_pwd(children, pbx);
    element_.add_xml(children.str());
}

void user_writer::append_to(packet& out) {
    document_.encode(out);
    out.put_tail("\r\n");
}

// ---- Attributes. The stored view includes numbers and names lost to another user

void user_writer::write_identity() {
    const bool is_catch_all = &user_ == user_.pbx().users().find(built_in::unknown);
    if (how_.hw_id.empty())
        element_.attribute("cn", record_.cn).attribute("guid", hex_of_bytes(record_.guid));
    element_.flag("not-configurable", user_.is_reserved() && record_.cn != admin_cn)
        .text_if_any("e164", number_text())
        .text_if_any("dn", record_.dn);
    if (!is_catch_all)
        element_.text_if_any("h323", is_stored() ? record_.h323 : user_.identity().h323());
    if (how_.single)
        element_.text_if_any("email", email_text());

    element_.text_if_any("hw-id", how_.hw_id);
    if (record_.password && how_.hw_id.empty()) {
        element_.attribute("pwd", hidden_password);
        if (how_.secrets == with_secrets::yes)
            element_.attribute("pwdx", hex_of_bytes(*record_.password));
    }
    element_.text_if_any("fake", record_.fake)
        .text_if_any("text", record_.text)
        .text_if_any("url", record_.url)
        .text_if_any("repsrc", record_.repsrc)
        .text_if_any("error", user_.identity().fault());
}

std::string user_writer::number_text() const {
    if (record_.e164.empty() || !(is_stored() || user_.address().number))
        return {};
    return (how_.single ? "" : user_.pbx().numbers().node_prefix(user_.node(), ".")) + record_.e164;
}

std::string user_writer::email_text() const {
    if (is_stored() && !user_.identity().has_all_keys())
        return record_.email_text();
    return user_record{.emails = user_.identity().emails(), .h323_email = record_.h323_email}
        .email_text();
}

void user_writer::write_place_and_settings() {
    element_.flag("critical", record_.critical);
    if (record_.admin != admin_level::none)
        element_.attribute("admin", admin_level_name(record_.admin))
            .text_if_any("admin-node", record_.admin_node)
            .text_if_any("admin-pbx", record_.admin_pbx);
    element_.text_if_any("loc", record_.loc)
        .text_if_any("node", record_.node)
        .flag("hide", record_.hide)
        .text_if_any("gi", record_.gi)
        .flag("local", record_.local)
        .text_if_any("config", record_.config);

    if (is_stored()) {
        record_.settings.write_xml(element_, how_.exported ? user_settings::form::exported
                                                           : user_settings::form::stored);
        element_.attribute("type", record_.is_gateway() ? "gw" : nullptr)
            .flag("no-dev", record_.no_dev);
    } else {
        user_.settings().write_xml(element_, user_settings::form::effective);
        element_.attribute("type", user_.kind() == user_kind::gateway ? "gw" : "ep");
    }
}

void user_writer::write_sort() {
    const std::vector<device_record>& devices = user_.identity().devices();
    if (how_.sort == "pseudo/type")
        element_.text_if_any("sort", record_.pseudo_type());
    else if (how_.sort == "hw-id")
        element_.text_if_any("sort", devices.empty() ? "" : devices.front().hw);
    else if (!how_.sort.empty())
        element_.attribute("sort",
                           document_.get_attrib(element_.index(), std::string(how_.sort).c_str()));
}

// ---- Children

void user_writer::write_lists() {
    for (presence_record entry : record_.presence) {
        entry.status = user_.presence().status_of(entry);
        add_record(element_, entry);
    }
    write_each(record_.wakeups);
    const auto* handler = user_.object().handler();
    const bool hides_devices = handler && handler->common().hides_devices;
    if (!hides_devices || (how_.exported && user_.kind() == user_kind::gateway))
        write_each(is_stored() ? record_.all_devices() : user_.identity().devices());
    if (!record_.phone.empty())
        element_.add_xml(!how_.single                        ? "<phone/>"
                         : how_.secrets == with_secrets::yes ? record_.phone
                                                             : without_passwords(record_.phone));
    write_each(record_.diversions);
    write_each(record_.forks);
    for (const profile_record& profile : record_.profiles)
        add_record(element_, how_.single ? profile : profile_record{profile.id, profile.name});
    write_allows();
    write_each(record_.groups);
}

void user_writer::write_allows() {
    if (is_stored())
        return write_each(record_.allows);

    for (const user_record* inherited : user_.templates().records()) {
        const xml_body_node allows = element_.add("allows").attribute("template", inherited->cn);
        for (const allow_record& allow : inherited->allows)
            allow.write_listing(allows);
    }
    for (const allow_record& allow : record_.allows)
        allow.write_listing(element_);
    if (!how_.single)
        return;
    for (const watcher_identity& watcher : user_.watchers().unallowed()) {
        const xml_body_node unallowed =
            element_.add("unallowed").attribute("name", watcher.address.h323.utf8());
        for (const std::string& group : watcher.groups)
            unallowed.add("grp").attribute("name", group);
    }
}

void user_writer::write_pseudo() {
    const pbx_pseudo_handler* handler = user_.object().handler();
    if (record_.pseudo.empty())
        return;
    if (!handler && how_.single)
        return element_.add_xml(record_.pseudo);

    if (handler && !is_stored())
        write_pseudo_common(element_, *handler);
    const xml_body_node pseudo = element_.add("pseudo").attribute("type", record_.pseudo_type());
    if (handler && how_.single)
        user_.pseudo()->config_xml(document_, pseudo.index());
    if (handler && how_.single && is_stored())
        user_.pseudo()->stored_lists_xml(document_, pseudo.index());
    if (handler && !is_stored()) {
        pseudo.attribute("text", handler->display_text());
        user_.pseudo()->info_xml(document_, pseudo.index());
    }
}

} // namespace

void write_user_xml(packet& out, const pbx_user& user, const user_listing& how) {
    user_writer writer(user, how, "user");
    if (user.cn() == admin_cn && how.view == user_view::stored)
        writer.write_admin();
    else if (user.is_reserved() && user.cn().starts_with('_'))
        return;
    else
        writer.write_user();
    writer.append_to(out);
}

void write_registrations_xml(packet& out, const pbx_user& user, const user_listing& how) {
    for (const pbx_registration* registration : user.registrations().all()) {
        user_writer writer(user, how, "reg");
        writer.write_registration(*registration);
        writer.append_to(out);
    }
}

void write_export_xml(packet& out, const pbx_user& user, with_secrets secrets) {
    write_user_xml(
        out, user,
        {.view = user_view::stored, .single = true, .exported = true, .secrets = secrets});
}

packet groups_xml(const pbx_user& user) {
    packet out;
    for (const membership_record& membership : user.record().groups)
        out.put_tail(xml_text_of(membership));
    return out;
}

void write_pseudo_common(xml_body_node parent, const pbx_pseudo_handler& handler) {
    const pbx_pseudo_handler::traits& common = handler.common();
    parent.add("pseudo-common")
        .flag("ep", common.endpoint)
        .flag("send-num", common.sends_number)
        .flag("no-regs", common.no_registrations)
        .flag("hide", common.hides_devices);
}

} // namespace tarv_os
