// All registrations, and how they follow changes of their users. registrar_ras.cpp handles the
// requests of endpoints.
#include "common/pbx/registrar/registrar.h"

#include "common/lib/str.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/registrar/user_signaling.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

registrar::registrar(pbx_api& pbx) : pbx_(pbx) {}

registrar::~registrar() = default;

pbx_registration* registrar::find(context_t reference) const {
    const auto found = by_reference_.find(reference);
    return found == by_reference_.end() ? nullptr : found->second.get();
}

pbx_registration* registrar::find_endpoint(context_t reference, const voip_interface& at) const {
    pbx_registration* found = find(reference);
    return found && found->origin() == registration_origin::endpoint && found->interface() == &at
               ? found
               : nullptr;
}

// ---- Adding and removing

pbx_registration& registrar::add(registration_origin from, pbx_user& user,
                                 voip_interface* interface, shared_signaling sig,
                                 registered_endpoint endpoint) {
    pbx_registration& added = make(from, user, interface, std::move(sig), std::move(endpoint));
    file(added);
    return added;
}

pbx_registration& registrar::make(registration_origin from, pbx_user& user,
                                  voip_interface* interface, shared_signaling sig,
                                  registered_endpoint endpoint) {
    auto& made = by_reference_[++last_reference_];
    made = std::make_unique<pbx_registration>(last_reference_, from, user, interface,
                                              std::move(sig), std::move(endpoint));
    return *made;
}

void registrar::remove(pbx_registration& registration) {
    if (auto owned = by_reference_.extract(registration.reference())) {
        retire(std::move(owned.mapped()));
        registration.answer({});
        unfile(registration);
    }
}

void registrar::file(pbx_registration& registration) {
    pbx_user& user = registration.user();
    const bool was_away = user.registrations().empty();
    index(registration, +1);
    user.registrations().add(registration);
    if (was_away)
        pbx_.peers().pbx_registered(user);
}

void registrar::unfile(pbx_registration& registration) {
    index(registration, -1);
    registration.user().registrations().remove(registration);
}

void registrar::index(const pbx_registration& registration, int change) {
    if (registration.origin() != registration_origin::endpoint)
        return;
    const registered_endpoint& endpoint = registration.endpoint();
    const std::pair address(endpoint.addr, endpoint.port);
    if (!(at_address_[address] += change))
        at_address_.erase(address);
    const std::pair name(str::to_lower(endpoint.name), registration.reference());
    if (change < 0)
        unknown_by_name_.erase(name);
    else if (&registration.user() == pbx_.users().find(built_in::unknown))
        unknown_by_name_.insert(name);
}

void registrar::refresh(pbx_registration& registration, pbx_user& user,
                        registered_endpoint endpoint) {
    if (&user != &registration.user()) {
        unfile(registration);
        registration.refresh(user, std::move(endpoint));
        return file(registration);
    }
    const bool changed = endpoint != registration.endpoint();
    index(registration, -1);
    registration.refresh(user, std::move(endpoint));
    index(registration, +1);
    if (changed)
        user.registrations().changed(registration);
}

// Releases the endpoint's calls first: a stack forgets the calls of an endpoint that it
// unregisters, and the phone would go on ringing or talking. Releases subscriptions last: SIP
// notifies the phone of their end only if they still exist when the phone is unregistered.
void registrar::turn_away(pbx_registration& registration, const std::function<void()>& unregister) {
    using enum pbx_user::phone_calls;
    pbx_user& user = registration.user();
    const context_t reference = registration.setup_reference();
    if (reference)
        user.release_calls(reference, all_others);
    remove(registration);
    unregister();
    if (reference)
        user.release_calls(reference, subscriptions);
}

void registrar::call_began(context_t reference) {
    if (pbx_registration* phone = find(reference))
        phone->call_began();
}

void registrar::call_ended(context_t reference) {
    if (pbx_registration* phone = find(reference); phone && phone->call_ended())
        verify(*phone);
}

// A stack can only unregister all endpoints at an address. If other endpoints share the address,
// ask all of them to register again. This endpoint will then be refused.
void registrar::release(pbx_registration& registration) {
    const registered_endpoint& endpoint = registration.endpoint();
    turn_away(registration, [&] {
        verify(registration, !at_address_.contains({endpoint.addr, endpoint.port}));
    });
}

void registrar::release(pbx_user& user) {
    close_signalings(user, [](user_signaling&) { return true; });
    for (pbx_registration* registration : user.registrations().all())
        if (!registration->retired())
            release(*registration);
}

// ---- Updates after a change

void registrar::verify(const pbx_registration& registration, bool unregister) const {
    const registered_endpoint& endpoint = registration.endpoint();
    // To a stack, no address means all addresses, so this must not unregister all endpoints.
    if (registration.origin() == registration_origin::endpoint)
        registration.send(ras_event_registration_verify{
            .addr = endpoint.addr,
            .port = endpoint.port,
            .unregister = unregister && !ip_addr_is_any(endpoint.addr)});
}

// Stacks renew a registration without asking the PBX, so an excluded endpoint would stay for good.
void registrar::verify_excluded() const {
    const access_lists& access = pbx_.store().admin().access;
    for (const auto& [reference, registration] : by_reference_) {
        const registered_endpoint& endpoint = registration->endpoint();
        if (!ip_addr_is_any(endpoint.addr) && !access.admits(endpoint.addr, endpoint.authenticated))
            verify(*registration);
    }
}

void registrar::verify(const pbx_user& user) {
    if (user.cn() == admin_cn)
        return verify_excluded();
    for (const pbx_registration* registration : user.registrations().all())
        verify(*registration);
    if (unknown_by_name_.empty())
        return;
    std::set<std::string> names{std::string(user.address().number.digits())};
    for (const device_record& device : user.identity().devices())
        names.insert(str::to_lower(device.hw));
    names.erase("");
    for (const std::string& name : names)
        for (auto at = unknown_by_name_.lower_bound({name, 0});
             at != unknown_by_name_.end() && at->first == name; ++at)
            verify(*find(at->second));
}

void registrar::verify_unknown_regs() {
    if (const pbx_user* unknown = pbx_.users().find(built_in::unknown))
        verify(*unknown);
}

void registrar::verify_admin_devices() {
    for (const auto& [reference, registration] : by_reference_) {
        const pbx_user& user = registration->user();
        const device_record* device = user.identity().find_device(registration->endpoint().hw);
        if (!user.is_reserved() && device && device->admin)
            verify(*registration);
    }
}

void registrar::verify_all() {
    for (const auto& [reference, registration] : by_reference_)
        verify(*registration);
}

void registrar::follow_devices(pbx_user& user) {
    const user_identity& identity = user.identity();
    // A standby leaves these registrations to the active PBX, or both would get each call.
    const bool registers =
        pbx_.numbers().is_local(user.location()) && !pbx_.peers().master_registered();
    close_signalings(user, [&](const user_signaling& own) {
        const device_record* device = identity.find_device(own.device().hw);
        if (!device || device->reg != own.device().reg)
            return true;
        // A registration that has failed may succeed with the user's new password.
        return !own.is_line() && !(registers && own.registration());
    });
    for (auto [own, end] = signalings_.equal_range(&user); own != end; ++own)
        if (!own->second->is_line())
            own->second->set_key(key_for(user, own->second->interface()));
    for (pbx_registration* registration : user.registrations().all()) {
        if (registration->retired() || registration->has_device())
            continue;
        if (registration->user_talks())
            registration->verify_after_calls();
        else
            release(*registration);
    }
    for (const device_record& device : std::vector(identity.devices()))
        if (registers && device.reg && !user.registrations().find_device(device.hw))
            register_device(user, device);
}

void registrar::follow_all_devices() {
    for (pbx_user& user : pbx_.users().all())
        follow_devices(user);
}

// ---- Signalings of the PBX's own

user_signaling& registrar::add_signaling(pbx_user& user, voip_interface& interface,
                                         const device_record& device) {
    auto made = std::make_unique<user_signaling>(pbx_, interface, device);
    made->set_user(user);
    return *signalings_.emplace(&user, std::move(made))->second;
}

void registrar::close_signalings(const pbx_user& user,
                                 const std::function<bool(user_signaling&)>& which) {
    std::vector<std::unique_ptr<user_signaling>> closing;
    for (auto [at, end] = signalings_.equal_range(&user); at != end;)
        if (which(*at->second))
            closing.push_back(std::move(signalings_.extract(at++).mapped()));
        else
            ++at;
    for (std::unique_ptr<user_signaling>& each : closing) {
        if (each->is_line()) // ends the device's calls
            each->unregister();
        each->drop();
        each->remove_registration();
        retire(std::move(each));
    }
}

bool registrar::is_websocket(const device_record& device) const {
    const voip_interface* interface =
        device.reg ? pbx_.interfaces().find(device.reg->voip) : nullptr;
    return interface && interface->provider() &&
           interface->provider()->get_protocol() == voip_protocol::none;
}

void registrar::register_device(pbx_user& user, const device_record& device) {
    voip_interface* interface = pbx_.interfaces().find(device.reg->voip);
    if (!interface || is_websocket(device))
        return;
    signaling_config config{.addr = device.reg->prim,
                            .voip_type = user.kind() == user_kind::gateway
                                             ? voip_type::reg_gateway
                                             : voip_type::reg_endpoint,
                            .gk_id = device.reg->gk_id,
                            .alt_gk = device.reg->alt,
                            .key = key_for(user, *interface),
                            .name = "PBX-OUT-REG"};
    alias_list_put_h323(config.alias, device.hw);
    user_signaling& made = add_signaling(user, *interface, device);
    made.open_registration(std::move(config));
    made.send(ras_event_start{});
    made.listen("PBX-LISTEN");
}

octets registrar::key_for(const pbx_user& user, const voip_interface& interface) const {
    const std::optional<stored_password>& stored = user.record().password;
    return interface.protect_password(stored ? pbx_.secrets().decipher(*stored).value_or("") : "");
}

pbx_registration* registrar::register_sig(pbx_sig_info& info, pbx_user& user, std::string_view hw,
                                          std::string phys, const ip_addr& addr) {
    const device_record* device = user.identity().find_device(hw);
    if (!device || user.ending() || !is_websocket(*device))
        return nullptr;
    user_signaling& line = add_signaling(user, *pbx_.interfaces().find(device->reg->voip), *device);
    pbx_registration* made = line.open_line(info, {.addr = addr, .phys = std::move(phys)});
    if (!made)
        close_signalings(user, [&](const user_signaling& own) { return &own == &line; });
    return made;
}

void registrar::release_sig(context_t reference) {
    const pbx_registration* line = find(reference);
    if (!line || line->origin() != registration_origin::line)
        return;
    close_signalings(line->user(), [&](user_signaling& own) {
        if (own.registration() != line)
            return false;
        own.forget_observer();
        return true;
    });
}

} // namespace tarv_os
