#include "common/dect/master/peers/dectmaster_mirror.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/context/role_change.h"
#include "common/dect/master/peers/mobility_link.h"
#include "common/dect/master/peers/standby_masters.h"
#include "common/lib/str.h"
#include "common/os/kernel.h"
#include "common/os/vars.h"

#include <algorithm>

namespace tarv_os {

constexpr uint32_t ticks_to_return = 3000; // a mirror that has signed off has a minute to return
constexpr uint32_t ticks_between_batches_to_mirror = 5;
constexpr uint32_t ticks_until_users_loaded = 10;

// ---- State that outlives a restart

static constexpr const char* activation = "MIRROR-ACTIVE"; // time of the activation
static constexpr const char* complete_copy = "MIRROR-SYNC";

static bool is_stored(const char* name) {
    return the_vars && the_vars->read("MASTER", name);
}

static void store(const char* name, const std::string& value = {}) {
    if (the_vars)
        the_vars->create("MASTER", name, -1, value, vars_type::text);
}

static void forget(const char* name) {
    if (the_vars)
        the_vars->remove("MASTER", name);
}

static uint64_t stored_activation() {
    const auto found = the_vars ? the_vars->read("MASTER", activation) : std::nullopt;
    return found ? str::to_unsigned(found->str()) : 0;
}

uint32_t dectmaster_mirror::store_activation() {
    const auto now = static_cast<uint32_t>(kernel::get_date());
    store(activation, lib_string("%u", now));
    return now;
}

// ---- Construction

dectmaster_mirror::dectmaster_mirror(master_context& master, serial_ref directory_server,
                                     serial_ptr<ldapapi> directory)
    : serial(master.self, "DECTMASTER-MIRROR", 0), master_(master), name_(master.gatekeeper_name()),
      client_(master, *this), directory_(*this, std::move(directory_server), std::move(directory)),
      retry_timer_(*this, [this] { try_to_activate(); }),
      sync_timer_(*this, [this] { send_user_data(); }) {
    voip_provider& provider = *master.neighbours.radios;
    gatekeeper_ = provider.create_gatekeeper(name_.c_str(), *this, 0, nullptr);
    server_ = provider.create_voip_signaling(dect_registrar("DECTMASTER-MIRROR-SERVER", *this, 0));
    active_since_ = stored_activation();
    has_user_data_ = is_stored(complete_copy);
    send(gatekeeper_, ras_event_start{});
    if (!server_)
        return;
    send(*server_, ras_event_stop{});
    if (!master.role.mobility_member())
        provider.tune(*server_, {.connections = connection_policy::keep});
}

void dectmaster_mirror::start() {
    const ip_addr& other = master_.options.pri_ip;
    if (ip_addr_is_any(other))
        return try_to_activate();
    client_.start("DECTMASTER-MIRROR-CLIENT", dect_role::mirror,
                  {.addr = other, .gk_id = name_, .key = master_.registration_key()});
}

void dectmaster_mirror::set_name(const std::string& name) {
    send(gatekeeper_, ras_event_set_gk_id{name});
    name_ = name;
    renew_access();
}

// A new copy of the directory can begin only when the old copy has ended.
void dectmaster_mirror::renew_access() {
    if (state_ == mirror_state::active)
        directory_.offer(directory_access());
    else
        directory_.stop_copying();
}

void dectmaster_mirror::serial_event(serial* sender, event& e) {
    using m = dectmaster_mirror;
    if (e.is<ras_event_unregister_confirm>())
        on_unregistered(sender);
    else
        dispatch<&m::on_discovery, &m::on_registration, &m::on_unregistration, &m::on_up,
                 &m::on_down, &m::on_message, &m::on_copy_state, &m::on_copy_closed,
                 &m::on_stopped>(*this, e);
}

// ---- The gatekeeper for the other mirror

void dectmaster_mirror::on_discovery(ras_event_discovery& e) {
    const text name =
        dect_name_in_role(dect_alias_text(e.alias), dect_role::mirror, role_case::ignored);
    if (!name || releasing_ || master_.users.admin_password().empty())
        return send(gatekeeper_, ras_event_discovery_reject{.context = e.context});
    send(gatekeeper_, ras_event_discovery_confirm{.context = e.context,
                                                  .addr = e.addr,
                                                  .port = e.port,
                                                  .password = master_.registration_key()});
}

static std::string_view from_dash(std::string_view name) {
    return name.substr(std::min(name.find('-'), name.size()));
}

static text mirror_name(const packet& aliases) {
    return dect_name_in_role(dect_alias_text(aliases), dect_role::mirror, role_case::exact);
}

const dectmaster_mirror_registration* dectmaster_mirror::find_device(std::string_view name) const {
    const std::string_view device = from_dash(name);
    const auto found = std::ranges::find_if(peers_, [&](const auto& peer) {
        return peer->name == name || (!device.empty() && from_dash(peer->name) == device);
    });
    return found == peers_.end() ? nullptr : found->get();
}

dect_reason dectmaster_mirror::refusal(const ras_event_registration& e) const {
    if (releasing_ || (!e.authenticated && !master_.options.nopwd))
        return dect_reason::not_authorized;
    if (dect_alias_text(e.alias).empty())
        return dect_reason::no_alias;
    const text name = mirror_name(e.alias);
    if (!name)
        return dect_reason::not_authorized;
    return find_device(name) ? dect_reason::duplicate : dect_reason::none;
}

void dectmaster_mirror::refuse(const ras_event_registration& e, dect_reason reason) {
    const text name = mirror_name(e.alias);
    send(gatekeeper_, ras_event_registration_reject{.context = e.context,
                                                    .silent = reason == dect_reason::not_authorized,
                                                    .reason = static_cast<uint16_t>(reason),
                                                    .other_role = !name});
    const registration* const present =
        reason == dect_reason::duplicate ? find_device(name) : nullptr;
    if (present && !ip_addr_is_any(present->addr))
        send(gatekeeper_, ras_event_registration_verify{.addr = present->addr,
                                                        .port = present->port,
                                                        .unregister = true,
                                                        .info = "Duplicate registrations."});
}

void dectmaster_mirror::on_registration(ras_event_registration& e) {
    const dect_reason reason = refusal(e);
    if (reason != dect_reason::none)
        return refuse(e, reason);
    registration& peer = *peers_.emplace_back(std::make_unique<registration>());
    peer.handle = master_.new_handle();
    peer.registered_at = kernel::get_uptime();
    peer.addr = e.addr;
    peer.port = e.port;
    peer.name = mirror_name(e.alias).view();
    send(gatekeeper_,
         ras_event_registration_confirm{.context = e.context,
                                        .reference = peer.handle,
                                        .sig = server_,
                                        .alias = dect_alias(dect_role::master, dect_device_id())});
    master_.mobility.send_device_info();
    master_.mobility.send_identity();
    send_user_data();
}

void dectmaster_mirror::on_unregistration(ras_event_unregistration& e) {
    std::erase_if(peers_, [&](const auto& peer) { return peer->handle == e.reference; });
}

dectmaster_mirror_registration* dectmaster_mirror::find(context_t handle) const {
    const auto found =
        std::ranges::find_if(peers_, [&](const auto& peer) { return peer->handle == handle; });
    return found == peers_.end() ? nullptr : found->get();
}

void dectmaster_mirror::send_to(const registration& peer, packet message) {
    if (server_)
        send(*server_,
             ras_event_tarvelonics_data{.reference = peer.handle, .data = std::move(message)});
}

void dectmaster_mirror::send_to_peers(packet message) {
    for (const auto& peer : peers_)
        send_to(*peer, message);
}

// ---- Our registration at the other mirror

void dectmaster_mirror::on_up(ras_event_registration_up& e) {
    peer_ = e.addr;
    reason_ = 0;
    retry_timer_.stop();
    send_info();
    set_up_directory();
}

void dectmaster_mirror::on_down(ras_event_registration_down& e) {
    peer_ = {};
    reason_ = e.reason & 0x3f;
    if (releasing_)
        return;
    client_.update_key(master_.registration_key());
    if (other_still_serves(e.reason))
        retry_timer_.start(ticks_to_return);
    else if (!retry_timer_.running())
        try_to_activate();
}

// ---- Messages

mirror_message dectmaster_mirror::info(mirror_command command) const {
    mirror_message message{.command = command,
                           .device_name = kernel::get_device_name(),
                           .version = kernel::get_version(),
                           .connected = peer_,
                           .state = state_,
                           .active_ts = static_cast<uint32_t>(active_since_)};
    if (const char* serial_number = kernel::get_serial_number(); *serial_number)
        message.serial_number = serial_number;
    return message;
}

void dectmaster_mirror::send_info() {
    if (!ip_addr_is_any(peer_))
        client_.send(info(mirror_command::info));
}

void dectmaster_mirror::on_message(ras_event_tarvelonics_data& e) {
    if (releasing_)
        return;
    const std::optional<dect_message> message = read_dect_message(e.data);
    registration* const from = find(e.reference);
    if (e.reference && !from)
        return;
    if (const auto* received = dect_message_as<mirror_message>(message))
        return handle(*received, from);
    if (state_ == mirror_state::active)
        return; // the active mirror keeps its own data
    if (const auto* users = dect_message_as<users_message>(message))
        master_.users.radio_message(*users, 0);
    else if (const auto* radio = dect_message_as<standby_radio>(message))
        master_.standbys.on_listed_radio(*radio);
}

void dectmaster_mirror::handle(const mirror_message& received, registration* from) {
    if (received.state && received.active_ts && received.serial_number) {
        const mirror_side own{state_, static_cast<uint32_t>(active_since_),
                              kernel::get_serial_number()};
        switch (decide(own, {*received.state, *received.active_ts, received.serial_number})) {
        case mirror_step::none:
            break;
        case mirror_step::try_to_activate:
            try_to_activate();
            break;
        case mirror_step::deactivate:
            deactivate();
            break;
        }
    }
    if (from) {
        from->device_name = received.device_name;
        from->version = received.version;
    }
    if (state_ == mirror_state::active || received.command == mirror_command::info)
        return;
    has_user_data_ = received.command == mirror_command::user_data_complete;
    if (has_user_data_)
        return copy_changed();
    forget(complete_copy);
    master_.users.radio_message(users_handsets{.command = users_command::del_all_anon}, 0);
}

// ---- Activation

void dectmaster_mirror::activate() {
    store_activation();
    forget(complete_copy);
    try_to_activate();
}

// Activates this mirror if it was active before, or if it has a complete copy of a mirror that was.
void dectmaster_mirror::try_to_activate() {
    active_since_ = stored_activation();
    if (!active_since_ && is_stored(complete_copy)) {
        active_since_ = store_activation();
        forget(complete_copy);
    }
    if (!active_since_ || state_ == mirror_state::active)
        return;
    state_ = mirror_state::active;
    set_up_directory();
    send_info();
    for (const auto& peer : peers_)
        peer->transfer.reset();
    send_user_data();
    master_.change.become_active();
}

void dectmaster_mirror::deactivate() {
    forget(activation);
    active_since_ = 0;
    if (state_ == mirror_state::active) {
        forget(complete_copy);
        has_user_data_ = false;
        state_ = mirror_state::inactive;
        send_info();
    }
    master_.change.become_inactive();
    set_up_directory();
}

// ---- The inactive mirror's copy

void dectmaster_mirror::send_user_data() {
    if (state_ != mirror_state::active || peers_.empty())
        return;
    if (!master_.users.loaded())
        return sync_timer_.start(ticks_until_users_loaded);
    bool more = false;
    for (const auto& peer : peers_)
        if (!peer->transfer || !peer->transfer->complete())
            more |= send_user_data(*peer);
    if (more)
        sync_timer_.start(ticks_between_batches_to_mirror);
}

bool dectmaster_mirror::send_user_data(registration& peer) {
    if (!peer.transfer) {
        peer.transfer.emplace();
        send_to(peer, write_dect_message(info(mirror_command::user_data_start)));
    }
    users_handsets next = peer.transfer->next(master_.users);
    if (!next.handsets.empty())
        send_to(peer, write_dect_message(users_message(std::move(next))));
    if (!peer.transfer->complete())
        return true;
    for (standby_radio& radio : master_.standbys.radio_list())
        send_to(peer, write_dect_message(std::move(radio)));
    send_to(peer,
            write_dect_message(mirror_message{.command = mirror_command::user_data_complete}));
    return false;
}

mirror_directory::access dectmaster_mirror::directory_access() const {
    return {.context = master_.users.pbx_name(),
            .user = name_,
            .password = master_.users.admin_password()};
}

void dectmaster_mirror::set_up_directory() {
    if (state_ == mirror_state::active) {
        directory_.stop_copying();
        return directory_.offer(directory_access());
    }
    directory_.withdraw(directory_access());
    if (!releasing_)
        directory_.copy_from(peer_, directory_access());
}

void dectmaster_mirror::on_copy_state(ldap_event_replication_update& e) {
    directory_.copy_changed(e);
    copy_changed();
}

void dectmaster_mirror::on_copy_closed(ldap_event_replicator_close&) {
    directory_.copy_closed();
    set_up_directory();
    close_when_released();
}

void dectmaster_mirror::copy_changed() {
    if (!has_user_data_ || directory_.copy() != mirror_directory::copy_state::synchronized)
        return;
    if (!is_stored(complete_copy))
        store(complete_copy);
    if (state_ == mirror_state::inactive)
        master_.change.become_inactive();
    else if (active_since_)
        master_.change.become_active();
}

// ---- Closing

void dectmaster_mirror::release() {
    forget(activation);
    forget(complete_copy);
    has_user_data_ = false;
    active_since_ = 0;
    state_ = mirror_state::inactive;
    directory_.withdraw(directory_access());
    directory_.stop_copying();
    peer_ = {};
    if (!std::exchange(releasing_, true)) {
        send(gatekeeper_, ras_event_registration_verify{.unregister = true});
        client_.unregister();
        if (server_)
            send(*server_, ras_event_unregister{});
    }
    retry_timer_.stop();
    master_.change.become_inactive();
}

void dectmaster_mirror::on_unregistered(serial* sender) {
    if (client_.is(sender)) {
        client_.close();
    } else if (sender && sender == server_.get()) {
        server_ = nullptr;
        if (voip_provider* provider = master_.neighbours.radios)
            send(*provider, serial_event_close{.closing = sender});
    }
    if (releasing_ && !client_.exists() && !server_)
        send(gatekeeper_, ras_event_stop{});
}

void dectmaster_mirror::on_stopped(ras_event_stop_complete&) {
    gatekeeper_ = {};
    close_when_released();
}

void dectmaster_mirror::close_when_released() {
    if (releasing_ && !gatekeeper_.get() && !server_ && !client_.exists() && !directory_.copies())
        send(master_.self, serial_event_close{.closing = this});
}

} // namespace tarv_os
