#include "common/dect/master/radios/radio_gatekeeper.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/master_endpoints.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/dect/master/radios/radio_supervision.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr ip_addr own_device{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};

// ---- The gatekeepers

bool radio_gatekeeper::update_name() {
    const std::string name = master_.gatekeeper_name();
    if (running()) {
        master_.self.send(gatekeeper_, ras_event_set_gk_id{name});
        return false;
    }
    voip_provider* const provider = master_.neighbours.radios;
    if (!provider)
        return false;
    gatekeeper_ =
        provider->create_gatekeeper(name.c_str(), master_.self, radios_gatekeeper, nullptr);
    master_.self.send(gatekeeper_, ras_event_start{});
    create_signaling(*provider);
    return true;
}

void radio_gatekeeper::create_signaling(voip_provider& provider) {
    const bool trace = master_.log.trace(master_trace::radio_signaling);
    signaling_config config =
        dect_registrar("DECTMASTER-SIG-RADIOS", master_.self, dect_port::radios);
    config.context = radios_signaling;
    config.trace = trace;
    signaling_ = provider.create_voip_signaling(config);
    if (!signaling_)
        return;
    if (!master_.role.mobility_member())
        provider.tune(*signaling_, {.connections = connection_policy::keep});
    if (master_.role.deploying())
        provider.tune(*signaling_, {.signaling_address = own_device});
    listener_ = signaling_->create_call(master_.self, radios_listener, dect_call_options,
                                        "DECTMASTER-LISTEN-RADIOS", trace);
    if (listener_)
        master_.self.send(*listener_, sig_event_listen{});
}

void radio_gatekeeper::update_unconfigured(bool wanted, bool changed) {
    voip_provider* const provider = master_.neighbours.radios;
    const bool is_new = wanted && !unconfigured_.get() && provider;
    if (is_new)
        unconfigured_ = provider->create_gatekeeper("RADIOS-UNINIT", master_.self,
                                                    unconfigured_gatekeeper, nullptr);
    if (!unconfigured_.get() || !(is_new || changed))
        return;
    if (wanted) {
        master_.self.send(unconfigured_, ras_event_start{});
    } else {
        master_.self.send(unconfigured_, ras_event_stop{});
        master_.radios.remove_unconfigured();
    }
}

void radio_gatekeeper::verify_all() {
    master_.self.send(gatekeeper_, ras_event_registration_verify{.unregister = true});
}

void radio_gatekeeper::verify(const dectmaster_reg& radio) {
    if (radio.registered())
        master_.self.send(gatekeeper_,
                          ras_event_registration_verify{.addr = radio.last_registration().addr,
                                                        .port = radio.last_registration().port,
                                                        .unregister = true,
                                                        .poll_now = true});
}

// ---- Discovery

void radio_gatekeeper::gatekeeper_event(event& e) {
    using g = radio_gatekeeper;
    dispatch<&g::on_discovery, &g::on_registration, &g::on_unregistration, &g::on_update,
             &g::message>(*this, e);
}

void radio_gatekeeper::on_discovery(ras_event_discovery& e) {
    const std::string alias = dect_alias_text(e.alias);
    const bool has_role = dect_name_in_role(alias, dect_role::standby, role_case::ignored) ||
                          dect_name_in_role(alias, dect_role::radio, role_case::ignored);
    if (!has_role || str::view(master_.users.system_name()).empty())
        return master_.self.send(gatekeeper_, ras_event_discovery_reject{.context = e.context});
    master_.self.send(gatekeeper_, ras_event_discovery_confirm{
                                       .context = e.context,
                                       .addr = e.addr,
                                       .port = e.port,
                                       .password = master_.registration_key(),
                                       .password_holder = reinterpret_cast<context_t>(stack())});
}

// ---- Registration

static std::optional<alias_entry> second_alias(const ras_event_registration& e) {
    return alias_list_get(e.alias, 1);
}

static dectmaster_reg::registration registration_in(const ras_event_registration& e) {
    return {.addr = e.addr, .port = e.port, .version = text_in(e.version)};
}

static std::string text_of(const alias_entry& alias) {
    return alias.type == alias_type::h323 ? str::ucs2_to_utf8(alias.name()) : alias.value;
}

// Sends the radio its id as the same type of alias in which it sent its old id.
static packet id_alias(const ras_event_registration& e, const std::string& id) {
    packet aliases;
    const auto second = second_alias(e);
    if (id.empty())
        return aliases;
    if (second && second->type != alias_type::h323)
        alias_list_put_e164(aliases, id);
    else
        alias_list_put_h323(aliases, id);
    return aliases;
}

dect_reason radio_gatekeeper::refusal(const ras_event_registration& e,
                                      const radio_alias& alias) const {
    const dectmaster_reg* known = alias.who == radio_alias::role::standby
                                      ? master_.standbys.find(alias.name)
                                      : master_.radios.find_device(alias.name);
    const dectmaster_ep* emergency = master_.endpoints.emergency();
    const master_options& o = master_.options;
    const emergency_line line = !emergency                   ? emergency_line::missing
                                : emergency->is_registered() ? emergency_line::up
                                                             : emergency_line::down;
    return refusal_of({.who = alias.who,
                       .authenticated = e.authenticated != 0,
                       .own_device = master_.is_own_device(e.addr),
                       .brings_id = alias.brings_id(),
                       .device_type = alias.device_type,
                       .known = known != nullptr,
                       .registered = known && known->registered(),
                       .mode = master_.role.mode(),
                       .acting = master_.role.acting(),
                       .nopwd = o.nopwd,
                       .loaded = master_.users.loaded(),
                       .verify_pbx = o.verify_pbx_conn,
                       .emergency = line,
                       .list_is_full = master_.missing_radios.list_is_full(),
                       .member = master_.role.mobility_member(),
                       .pari_active = o.pari_active,
                       .own_device_type = static_cast<uint32_t>(kernel::get_device_type()),
                       .pbx = o.pbx_kind()});
}

void radio_gatekeeper::on_registration(ras_event_registration& e) {
    const radio_alias alias = radio_alias::read(e.alias);
    const dect_reason reason = refusal(e, alias);
    if (alias.who == radio_alias::role::radio && reason == dect_reason::radio_list_full)
        master_.missing_radios.check_limit();
    if (reason != dect_reason::none)
        return master_.self.send(
            gatekeeper_,
            ras_event_registration_reject{.context = e.context,
                                          .silent = reason == dect_reason::not_authorized,
                                          .reason = static_cast<uint16_t>(reason),
                                          .other_role = alias.who == radio_alias::role::unknown});
    alias.who == radio_alias::role::standby ? admit_standby(e, alias) : admit_radio(e, alias);
}

void radio_gatekeeper::admit_standby(const ras_event_registration& e, const radio_alias& alias) {
    auto registering =
        std::make_unique<dectmaster_reg>(alias.name, radio_kind::standby, "", text_in(e.product));
    registering->set_region_code(master_.options.region_code);
    const dectmaster_reg& standby =
        master_.standbys.add(std::move(registering), registration_in(e));
    master_.self.send(gatekeeper_, ras_event_registration_confirm{.context = e.context,
                                                                  .reference = standby.handle(),
                                                                  .sig = stack()});
    master_.standbys.confirmed(standby);
}

void radio_gatekeeper::admit_radio(const ras_event_registration& e, const radio_alias& alias) {
    dectmaster_reg& radio = find_or_add_record(e, alias);
    const bool dynamic = radio.kind() == radio_kind::dynamic;
    if (!dynamic)
        radio.set_region_code(master_.options.region_code);
    master_.radios.admit(radio, registration_in(e));
    master_.self.send(gatekeeper_,
                      ras_event_registration_confirm{.context = e.context,
                                                     .reference = radio.handle(),
                                                     .sig = stack(),
                                                     .alias = master_.options.pari_active
                                                                  ? id_alias(e, radio.id())
                                                                  : packet()});
    master_.users.radios().radio_registered(
        radio.handle(), dynamic ? dect_radios::kind::dynamic : dect_radios::kind::configured);
    master_.radios.send_info(radio);
    master_.missing_radios.check();
    master_.missing_radios.check_limit();
}

// Removes an unconfigured radio: it has its configuration now, or another device had taken its
// name.
void radio_gatekeeper::remove_unconfigured(const std::string& name) {
    dectmaster_reg* const waiting = master_.radios.find(name);
    if (!waiting || waiting->kind() != radio_kind::unconfigured)
        return;
    const auto& [addr, port, version] = waiting->last_registration();
    if (!ip_addr_is_any(addr))
        master_.self.send(unconfigured_, ras_event_registration_verify{
                                             .addr = addr, .port = port, .unregister = true});
    master_.radios.leave(*waiting);
}

// Unconfigured radios register without authentication, so a single host can register any number of
// them. Makes room by removing the oldest radio of the host that has the most. Returns false if no
// host has more than one.
bool radio_gatekeeper::make_room_for_unconfigured() {
    const dectmaster_reg* const surplus = master_.radios.surplus_unconfigured();
    if (surplus)
        remove_unconfigured(surplus->name());
    return surplus;
}

// With PARI the master assigns the ids; without it a radio has its own.
dectmaster_reg& radio_gatekeeper::find_or_add_record(const ras_event_registration& e,
                                                     const radio_alias& alias) {
    remove_unconfigured(alias.name);
    const text product = text_in(e.product);
    const auto second = second_alias(e);
    dectmaster_reg* known = master_.radios.find_device(alias.name);
    if (known && master_.role.mobility_member() && alias.brings_id()) {
        master_.radios.remove(*known);
        known = nullptr;
    }
    if (known) {
        std::string id = known->id();
        if (alias.brings_id())
            id = *alias.id;
        else if (second && !alias.id && (id.empty() || !master_.options.pari_active))
            id = text_of(*second);
        master_.radios.update(*known, alias.name, id, product);
    } else {
        const std::string own_id = second && !alias.id ? text_of(*second) : "";
        known = &master_.radios.add(alias.name,
                                    alias.brings_id() ? radio_kind::dynamic : radio_kind::fixed,
                                    alias.id.value_or(own_id), product);
    }
    return *known;
}

void radio_gatekeeper::on_unregistration(ras_event_unregistration& e) {
    if (dectmaster_reg* radio = master_.radios.find_handle(e.reference))
        master_.radios.leave(*radio);
    else if (dectmaster_reg* standby = master_.standbys.find_handle(e.reference))
        master_.standbys.leave(*standby);
}

void radio_gatekeeper::on_update(ras_event_update& e) {
    if (dectmaster_reg* radio = master_.radios.find_handle(e.context))
        master_.radios.set_product(*radio, text_in(e.data));
    else if (dectmaster_reg* standby = master_.standbys.find_handle(e.context))
        standby->describe(standby->name(), standby->id(), text_in(e.data));
}

// ---- Radios without a configuration

void radio_gatekeeper::unconfigured_event(event& e) {
    using g = radio_gatekeeper;
    dispatch<&g::on_unconfigured_discovery, &g::on_unconfigured_registration,
             &g::on_unconfigured_unregistration>(*this, e);
}

void radio_gatekeeper::send_unconfigured(ras_event_tarvelonics_data message) {
    master_.self.send(unconfigured_, std::move(message));
}

void radio_gatekeeper::on_unconfigured_discovery(ras_event_discovery& e) {
    const master_mode mode = master_.role.mode();
    const bool open =
        mode == master_mode::active || (mode == master_mode::mirror && master_.role.acting());
    const text name =
        dect_name_in_role(dect_alias_text(e.alias), dect_role::radio, role_case::ignored);
    if (!open || !name || str::view(master_.users.system_name()).empty())
        return master_.self.send(unconfigured_, ras_event_discovery_reject{.context = e.context});
    master_.self.send(unconfigured_, ras_event_discovery_confirm{
                                         .context = e.context, .addr = e.addr, .port = e.port});
}

void radio_gatekeeper::on_unconfigured_registration(ras_event_registration& e) {
    const auto reject = [&](dect_reason reason) {
        master_.self.send(unconfigured_,
                          ras_event_registration_reject{.context = e.context,
                                                        .reason = static_cast<uint16_t>(reason)});
    };
    const master_mode mode = master_.role.mode();
    if (mode != master_mode::active && mode != master_mode::mirror)
        return reject(dect_reason::not_in_master_mode);
    const text name =
        dect_name_in_role(dect_alias_text(e.alias), dect_role::radio, role_case::exact);
    if (name.empty())
        return reject(dect_reason::none);
    if (!stack())
        return reject(dect_reason::booting);
    if (master_.radios.find(name))
        return reject(dect_reason::already_configured);
    if (master_.missing_radios.too_many_unconfigured() && !make_room_for_unconfigured())
        return reject(dect_reason::radio_list_full);

    const auto second = second_alias(e);
    dectmaster_reg& radio = master_.radios.add(std::string(name.view()), radio_kind::unconfigured,
                                               second ? text_of(*second) : "", text_in(e.product));
    master_.radios.admit(radio, registration_in(e));
    master_.self.send(unconfigured_,
                      ras_event_registration_confirm{.context = e.context,
                                                     .reference = radio.handle(),
                                                     .sig = stack(),
                                                     .alias = id_alias(e, radio.id())});
}

void radio_gatekeeper::on_unconfigured_unregistration(ras_event_unregistration& e) {
    if (dectmaster_reg* radio = master_.radios.find_unconfigured(e.reference))
        master_.radios.leave(*radio);
}

} // namespace tarv_os
