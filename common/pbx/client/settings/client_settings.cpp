#include "common/pbx/client/settings/client_settings.h"

#include "common/lib/document/xml_body.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/client/settings/client_diversions.h"
#include "common/pbx/client/settings/client_reporting.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_watchers.h"

namespace tarv_os {

void pbx_client_settings::report_site() {
    const number_settings& dialling = session_.phone_settings().dialling();
    if (dialling != number_settings{}) {
        xml_body_writer update(xml_declaration::none, "update-phone");
        update.root()
            .add("loc")
            .text_if_any("cc", dialling.cc)
            .text_if_any("ac", dialling.ac)
            .text_if_any("ntp", dialling.ntp)
            .text_if_any("itp", dialling.itp)
            .text_if_any("col", dialling.col)
            .text_if_any("cor", dialling.cor)
            .text_if_any("pbx", dialling.pbx)
            .text_if_any("len", dialling.len);
        session_.queue_notification(update.to_packet());
    }
    const user_settings& settings = session_.user().settings();
    const std::string number = settings.voicemail_num.value_or("");
    const std::string name = settings.voicemail_name.value_or("");
    if (!number.empty() || !name.empty()) {
        xml_body_writer update(xml_declaration::none, "update-vm");
        update.root().text_if_any("number", number).text_if_any("name", name);
        session_.queue_notification(update.to_packet());
    }
    report_reporting(session_);
}

void pbx_client_settings::report_user() {
    report_devices();
    report_forwarding();
    report_mobility();
    unallowed_changed();
}

void pbx_client_settings::observe() {
    session_.user().registrations().add_info(*this);
    session_.user().add_config_info(*this);
}

void pbx_client_settings::config_changed() {
    session_.phone_settings().reload();
    report_forwarding();
    report_mobility();
}

// ---- Registrations

static xml_body_node name_registration(xml_body_writer& update,
                                       const pbx_registration& registration) {
    return update.root()
        .attribute("addr", lib_string("%a", registration.endpoint().addr))
        .number_attribute("port", registration.endpoint().port);
}

void pbx_client_settings::reg_added(pbx_registration& registration) {
    xml_body_writer update(xml_declaration::none, "add-reg");
    name_registration(update, registration).text_if_any("hw", registration.endpoint().hw);
    session_.queue_notification(update.to_packet());
}

void pbx_client_settings::reg_deleted(pbx_registration& registration) {
    xml_body_writer update(xml_declaration::none, "remove-reg");
    name_registration(update, registration);
    session_.queue_notification(update.to_packet());
}

void pbx_client_settings::reg_changed(pbx_registration& registration) {
    xml_body_writer update(xml_declaration::none, "update-reg-info");
    name_registration(update, registration).add_xml(registration.product_xml());
    session_.queue_notification(update.to_packet());
}

// ---- Devices and mobiles

template <class Show>
static void each_mobile(const pbx_user& user, Show show) {
    for (const fork_record& fork : user.record().forks)
        if (!fork.mobility.empty() && !fork.hw.empty())
            show(fork);
}

void pbx_client_settings::report_devices() const {
    const pbx_user& user = session_.user();
    xml_body_writer update(xml_declaration::none, "update-devices");
    const auto add = [&](const std::string& hw, const std::string& shown) {
        return update.root().add("device").attribute("hw", hw).attribute(
            "text", shown.empty() ? hw : shown);
    };
    for (const device_record& device : user.identity().devices())
        add(device.hw, device.text)
            .flag("create-sig", session_.pbx().registrations().is_websocket(device));
    each_mobile(user, [&](const fork_record& mobile) {
        const auto& [number, name] = mobile.target;
        add(mobile.hw, number.empty() ? name : number).flag("mobile", true);
    });
    session_.queue_notification(update.to_packet());
}

void pbx_client_settings::report_mobility() {
    xml_body_writer update(xml_declaration::none, "update-mobility");
    bool has_mobiles = false;
    each_mobile(session_.user(), [&](const fork_record& mobile) {
        has_mobiles = true;
        update.root()
            .add("mobility")
            .attribute("hw", mobile.hw)
            .text_if_any("number", mobile.target.e164)
            .text_if_any("name", mobile.target.h323)
            .flag("active", !mobile.off);
    });
    report_change(mobility_, update, has_mobiles);
}

void pbx_client_settings::report_forwarding() {
    xml_body_writer update(xml_declaration::none, "update-cfx");
    const bool has_targets = write_forwarding(update.root(), session_);
    report_change(forwarding_, update, has_targets);
}

void pbx_client_settings::report_change(std::string& last, xml_body_writer& update,
                                        bool has_content) const {
    const std::string now = update.str();
    if (last.empty() ? has_content : now != last)
        session_.queue_notification(packet(now));
    last = now;
}

// ---- Watchers without rights

void pbx_client_settings::unallowed_changed() {
    const std::vector<watcher_identity> watchers = session_.user().watchers().unallowed();
    const std::string name = watchers.empty() ? "" : watchers.front().address.h323.utf8();
    if (std::exchange(unallowed_, name) == name)
        return;
    xml_body_writer update(xml_declaration::none, "update-unallowed");
    if (!watchers.empty()) {
        const endpoint_addr& address = watchers.front().address;
        update.root()
            .flag("active", true)
            .add("unallowed")
            .text_if_any("display", address.dn.empty() ? address.cn : address.dn)
            .attribute("name", name);
    }
    session_.queue_notification(update.to_packet());
}

// ---- Requests for mobiles

static void set_client_mobile(pbx_client_session& session, const pbx_client_request& request,
                              std::optional<bool> off) {
    const party_record target =
        party_record::of(session.phone_settings().party(request["number"], request["name"]));
    session.user().forks().set_mobility(request["hw"], target, target.empty() ? true : off);
}

static void update_mobile(pbx_client_session& session, const pbx_client_request& request) {
    set_client_mobile(session, request, std::nullopt);
}

static void update_and_activate_mobile(pbx_client_session& session,
                                       const pbx_client_request& request) {
    set_client_mobile(session, request, false);
}

static void activate_mobile(pbx_client_session& session, const pbx_client_request& request) {
    session.user().forks().set_mobility(request["hw"], std::nullopt, false);
}

static void deactivate_mobile(pbx_client_session& session, const pbx_client_request& request) {
    session.user().forks().set_mobility(request["hw"], std::nullopt, true);
}

static const pbx_client_method mobility_methods[] = {
    {"mobility-update", "hw [number] [name]", update_mobile},
    {"mobility-update-activate", "hw [number] [name]", update_and_activate_mobile},
    {"mobility-activate", "hw", activate_mobile},
    {"mobility-deactivate", "hw", deactivate_mobile},
};

} // namespace tarv_os
