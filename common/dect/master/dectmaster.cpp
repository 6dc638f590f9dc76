#include "common/dect/master/dectmaster.h"

#include "common/dect/master/admin/dectmaster_session.h"

namespace tarv_os {

// Only modules with a user database can have a master.
static class dectmaster_handler final : public modular_handler {
public:
    dectmaster_handler() : modular_handler("dectmaster") {}
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        auto* users = get_interface<dectusers_if>(owner);
        return users ? std::make_unique<dectmaster>(owner, *users, args) : nullptr;
    }
} the_dectmaster_handler;

static dectmaster_if* master_in(const modular& module, const char* name) {
    auto* found = dynamic_cast<dectmaster*>(module.find_entity(name));
    return found ? &found->services() : nullptr;
}

dectmaster_if* dectmaster_if::find(const modular& own, const char* name) {
    if (!name)
        return nullptr;
    if (dectmaster_if* found = master_in(own, name))
        return found;
    const auto* other = dynamic_cast<const modular*>(modman::find(name));
    return other ? master_in(*other, "dectmaster") : nullptr;
}

// ---- Construction

dectmaster::dectmaster(modular& module, dectusers_if& users, arguments args)
    : modular_entity(module, args),
      serial("DECTMASTER", module), context_{.self = *this,
                                             .name = module.instance_name(),
                                             .users = users,
                                             .options = options_,
                                             .role = role_,
                                             .log = log_,
                                             .directory = directory_,
                                             .statistics = statistics_,
                                             .radios = radios_,
                                             .gatekeeper = gatekeeper_,
                                             .missing_radios = missing_radios_,
                                             .broadcast = broadcast_,
                                             .endpoints = endpoints_,
                                             .locations = locations_,
                                             .requests = requests_,
                                             .reservations = reservations_,
                                             .displays = displays_,
                                             .registrations = registrations_,
                                             .pace = pace_,
                                             .calls = calls_,
                                             .pages = pages_,
                                             .incoming = incoming_,
                                             .offered = offered_,
                                             .handovers = handovers_,
                                             .system = system_,
                                             .trunks = trunks_,
                                             .change = change_,
                                             .primary = primary_,
                                             .standbys = standbys_,
                                             .mirror = mirror_,
                                             .mobility = mobility_} {
    directory_.watch(*this);
    standbys_.load();
    kernel::mode("GW-DECT", "started");
}

dectmaster::~dectmaster() {
    context_.users.set_location_provider(nullptr);
}

// ---- Events

void dectmaster::serial_event(serial* sender, event& e) {
    if (dispatch<&dectmaster::on_closed, &dectmaster::on_config_result,
                 &dectmaster::on_directory_state, &dectmaster::on_cei_disconnect>(*this, e))
        return;
    switch (e.context()) {
    case unbound:
        break;
    case radios_gatekeeper:
    case radios_signaling:
        gatekeeper_.gatekeeper_event(e);
        break;
    case unconfigured_gatekeeper:
        gatekeeper_.unconfigured_event(e);
        break;
    case radios_listener:
        if (auto* setup = e.as<sig_event_setup>())
            offered_.offer(sender, *setup);
        break;
    case standby_registration:
        primary_.registration_event(e);
        break;
    case airsync_module:
        if (auto* data = e.as<sig_event_airsync_data>())
            if (const dectmaster_reg* radio = radios_.find(data->name.view()))
                radios_.send(*radio, airsync_message{std::move(data->data)});
        break;
    default:
        endpoints_.pbx_event(e.context(), sender, e);
    }
}

// Each part checks whether the object is one of its own.
void dectmaster::on_closed(serial_event_close& e) {
    calls_.closed(e.closing);
    handovers_.closed(e.closing);
    system_.closed(e.closing);
    endpoints_.closed(e.closing);
    broadcast_.closed(e.closing);
    standbys_.closed(e.closing);
    mirror_.closed(e.closing);
    mobility_.closed(e.closing);
}

void dectmaster::on_config_result(module_event_config_result&) {
    config_result(*this);
}

void dectmaster::on_directory_state(vars_notify& e) {
    const bool was_usable = directory_.usable();
    directory_.changed(e);
    if (directory_.usable() != was_usable)
        primary_.start();
    primary_.send_radio_info();
}

void dectmaster::on_cei_disconnect(sig_event_cei_disconnect&) {
    pace_.answered();
}

// ---- Commands

packet dectmaster::path_cmd(serial& requester, arguments words, const char*) {
    const std::string_view command = words.empty() ? "" : words[0];
    if (command == "xml-info")
        return xml_info(words);
    if (command != "form")
        return commands_.run(words);
    if (form_.handle_button(words))
        return xml_info(words);
    form_.begin();
    const bool taken = mod_form(*this, requester, full_name(), words.subspan(1));
    return taken ? packet() : packet("?\r\n");
}

packet dectmaster::xml_info(arguments words) {
    return form_.xml_info(words,
                          [&](xml_io& xml, xml_io::index info) { xml_form(xml, info, words); });
}

void dectmaster::form_option_unknown(arguments group, config_lines& lines) {
    form_.row_field(group, lines);
}

modular_session* dectmaster::login(modular_login&) {
    return &modular_entity::owner().add_session(std::make_unique<dectmaster_session>());
}

} // namespace tarv_os
