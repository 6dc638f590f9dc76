#include "common/relay/interface/gk_interface_table.h"

#include "common/os/log_events.h"

namespace tarv_os {

// ---- Providers

void gk_interface_table::add_provider(voip_provider* provider) {
    if (provider && providers_.size() < max_providers)
        providers_.push_back({provider});
}

std::vector<voip_provider*> gk_interface_table::providers() const {
    std::vector<voip_provider*> running;
    for (const provider_entry& entry : providers_)
        if (entry.provider)
            running.push_back(entry.provider);
    return running;
}

voip_provider* gk_interface_table::provider_for(voip_protocol protocol) const {
    const std::vector<voip_provider*> running = providers();
    const auto found = std::ranges::find(running, protocol, &voip_provider::get_protocol);
    return found != running.end() ? *found : running.empty() ? nullptr : running.front();
}

voip_provider* gk_interface_table::provider_of_gatekeeper(const serial* gatekeeper) const {
    for (const provider_entry& entry : providers_)
        if (entry.gatekeeper.get() == gatekeeper)
            return entry.provider;
    return nullptr;
}

bool gk_interface_table::is_private(const ip_addr& addr) const {
    const std::vector<voip_provider*> running = providers();
    return !running.empty() && running.front()->check_private_addr(addr);
}

void gk_interface_table::set_gk_id(const text& id) {
    gk_id_ = id;
    for (const provider_entry& entry : providers_)
        gk_.send(entry.gatekeeper, ras_event_set_gk_id{id});
}

// ---- Finding

std::vector<gk_interface*> gk_interface_table::all() const {
    std::vector<gk_interface*> listed;
    for (const auto& interface : interfaces_)
        listed.push_back(interface.get());
    return listed;
}

static gk_interface* first_interface(const std::vector<std::shared_ptr<gk_interface>>& among,
                                     const auto& fits) {
    const auto found = std::ranges::find_if(among, [&](const auto& one) { return fits(*one); });
    return found == among.end() ? nullptr : found->get();
}

gk_interface* gk_interface_table::find(const id8& id) const {
    return first_interface(interfaces_, [&](const gk_interface& one) { return one.id() == id; });
}

gk_interface* gk_interface_table::find_listening(context_t context) const {
    const auto fits = [&](const gk_interface& one) { return one.context() == context; };
    gk_interface* found = first_interface(interfaces_, fits);
    return found ? found : first_interface(removed_, fits);
}

gk_interface* gk_interface_table::find_signaling(const serial* sender) const {
    return first_interface(interfaces_,
                           [&](const gk_interface& one) { return one.sig_.get() == sender; });
}

gk_interface* gk_interface_table::predecessor_of(const gk_interface& interface) const {
    return first_interface(removed_, [&](const gk_interface& old) {
        return old.id() == interface.id() && old.owns_sig_;
    });
}

party_number gk_interface_table::alias_number(const ucs2_text& name) const {
    for (const auto& interface : interfaces_)
        if (const gk_alias* alias =
                interface->is_registrar() ? interface->aliases().by_name(name) : nullptr)
            return party_number(party_number::unknown, alias->number).if_digits();
    return {};
}

ucs2_text gk_interface_table::alias_name(const party_number& number) const {
    for (const auto& interface : interfaces_)
        if (const gk_alias* alias = interface->is_registrar()
                                        ? interface->aliases().by_number(number.digits())
                                        : nullptr)
            return ucs2_text(alias->name);
    return {};
}

// ---- Taking interfaces down

void gk_interface_table::clear_config() {
    for (auto& interface : std::exchange(interfaces_, {})) {
        interface->cancelled_ = true;
        if (!interface->listen_)
            continue;
        gk_.send(*interface->listen_, sig_event_listen_cancel{});
        if (interface->cei_listen_)
            gk_.send(*interface->cei_listen_, sig_event_listen_cancel{});
        removed_.push_back(std::move(interface));
    }
    for (const provider_entry& entry : providers_)
        gk_.send(entry.gatekeeper, ras_event_registration_verify{});
}

void gk_interface_table::end_features() {
    for (const auto* list : {&interfaces_, &removed_})
        for (const auto& interface : *list)
            interface->features_.reset();
}

// A server may admit only one registration of an account. If two registrations share a port, the
// older one gets all calls.
static bool is_in_the_way(const interface_settings& old, const interface_settings& other) {
    return (old.port && old.port == other.port) ||
           (old.addr == other.addr && old.gk_id == other.gk_id && old.aliases == other.aliases);
}

// A SIP server may end the calls of a device that logs out. So a removed interface stays registered
// until its calls have ended, unless another interface needs its account or port.
bool gk_interface_table::stays_registered(const gk_interface& removed) const {
    const interface_settings& old = removed.settings();
    return is_sip(removed.protocol()) && old.registers() && removed.sig_.is_shared() &&
           !first_interface(interfaces_, [&](const gk_interface& other) {
               return other.sig_ && is_in_the_way(old, other.settings());
           });
}

// Logs out removed interfaces whose account or port a new interface needs.
void gk_interface_table::end_former_registrations(const interface_settings& wanted) {
    std::erase_if(former_, [&](const former_registration& old) {
        const bool ends = old.sig && is_in_the_way(old.settings, wanted);
        if (ends)
            gk_.send(*old.sig.get(), ras_event_unregister{"RELAY IF deleted"});
        return ends || !old.sig;
    });
}

void gk_interface_table::listener_closed(gk_interface& interface, serial* listener) {
    serial_ptr<call>& which =
        listener == interface.listen_ ? interface.listen_ : interface.cei_listen_;
    if (!interface.cancelled_ || listener != which)
        return;
    which = {};
    if (interface.sig_)
        gk_.send(*interface.sig_.get(), serial_event_close{listener});
    if (interface.listen_ || interface.cei_listen_)
        return;
    interface.cei_facilities_.reset();
    clear_alarm(interface);
    if (std::exchange(interface.owns_sig_, false) && interface.sig_) {
        if (!stays_registered(interface))
            return gk_.send(*interface.sig_.get(), ras_event_unregister{"RELAY IF deleted"});
        former_.push_back({std::move(interface.settings_), interface.sig_.get()});
    }
    remove_closed(interface);
}

void gk_interface_table::unregister_confirmed(ras_event_unregister_confirm&, serial* sender) {
    const auto has_asked = [&](const gk_interface& old) {
        return old.sig_.get() == sender && !old.listen_;
    };
    if (const gk_interface* old = first_interface(removed_, has_asked))
        remove_closed(*old);
}

// Deletes a removed interface. Its signaling closes when no leg uses it any more.
void gk_interface_table::remove_closed(const gk_interface& removed) {
    // Delete the interface last: its destructor releases calls, which use the lists.
    const auto kept = removed.shared_from_this();
    std::erase(removed_, kept);
}

// ---- States and alarms

constexpr uint32_t interface_down = 0x10001, registration_lost = 0x10002;

static text alarm_source(const gk_interface& interface) {
    return lib_string("RELAY/%I", interface.id());
}

void gk_interface_table::raise_alarm(gk_interface& interface, uint32_t code, const char* message,
                                     packet details) {
    if (interface.alarm_)
        return;
    interface.alarm_ = code;
    gk_.send(log_, log_event_alarm{.code = code,
                                   .message = message,
                                   .source = alarm_source(interface),
                                   .number = 1,
                                   .details = std::move(details),
                                   .style_sheet = "fault_relay.xsl"});
}

void gk_interface_table::clear_alarm(gk_interface& interface) {
    if (const uint32_t code = std::exchange(interface.alarm_, 0))
        gk_.send(log_, log_event_clear_alarm{code, alarm_source(interface)});
}

// States 0 and 1 mean that the line is down or up. States 2 and 3 mean that the data link on the
// line is down or up.
void gk_interface_table::link_info(gk_interface& interface, const sig_event_link_info& info) {
    if (info.state > 3 || interface.cancelled_)
        return;
    const bool up = info.state & 1, of_line = info.state < 2;
    if (of_line && info.flag && !interface.settings().disabled)
        up ? clear_alarm(interface) : raise_alarm(interface, interface_down, "Interface down");
    const uint8_t bit = of_line ? 2 : 1;
    interface.link_state_ = up ? interface.link_state_ | bit : interface.link_state_ & ~bit;
}

void gk_interface_table::registration_up(ras_event_registration_up& e, serial* sender) {
    gk_interface* const interface = find_signaling(sender);
    if (!interface)
        return;
    if (interface->features_)
        interface->features_->registered(e);
    else
        user_.dummy_call(*interface);
    interface->static_reg_.reset(new gk_registration{
        .is = gk_registration::kind_of_peer(e.addr), .addr = e.addr, .aliases = e.alias});
    clear_alarm(*interface);
}

void gk_interface_table::registration_down(ras_event_registration_down& e, serial* sender) {
    gk_interface* const interface = find_signaling(sender);
    if (!interface)
        return;
    interface->static_reg_.reset();
    xml_io details;
    const auto relay = details.add_tag(xml_io::none, "relay");
    details.add_attrib(relay, "prot", protocol_name(interface->protocol()));
    details.add_packet(relay, std::move(e.info));
    raise_alarm(*interface, registration_lost, "Registration down", details.encode());
}

} // namespace tarv_os
