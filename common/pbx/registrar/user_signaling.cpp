#include "common/pbx/registrar/user_signaling.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/port_identification.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

user_signaling::user_signaling(pbx_api& pbx, voip_interface& interface, device_record device)
    : listening_signaling(pbx), interface_(interface), device_(std::move(device)),
      connection_opener_(pbx.own_serial(), context()) {}

pbx_registration* user_signaling::registration() const {
    return pbx().registrations().find(reference_);
}

pbx_registration* user_signaling::open_line(pbx_sig_info& info, registered_endpoint endpoint) {
    is_line_ = true;
    if (!open(*interface_.provider(), {.voip_type = voip_type::registrar, .name = "PBX-SIG"}))
        return nullptr;
    listen("PBX-LISTEN");
    line_observer_.add(info);
    return &add(registration_origin::line, std::move(endpoint));
}

void user_signaling::open_registration(signaling_config config, std::function<void()> changed) {
    changed_ = std::move(changed);
    key_ = config.key;
    if (voip_provider* provider = interface_.provider())
        open(*provider, std::move(config));
}

void user_signaling::set_key(octets key) {
    if (key.empty() || key == key_) // empty if the PBX can't decipher the password
        return;
    key_ = std::move(key);
    send(ras_event_update_key{.key{byte_view(key_)}});
}

pbx_registration& user_signaling::add(registration_origin from, registered_endpoint endpoint) {
    endpoint.name = endpoint.hw = device_.hw;
    endpoint.authenticated = true;
    pbx_registration& added =
        pbx().registrations().add(from, *user_, &interface_, sig(), std::move(endpoint));
    reference_ = added.reference();
    return added;
}

void user_signaling::remove_registration() {
    if (pbx_registration* removed = registration())
        pbx().registrations().remove(*removed);
    if (pbx_sig_info* info = line_observer_.first()) {
        forget_observer();
        info->registration_gone();
    }
}

void user_signaling::forget_observer() {
    if (pbx_sig_info* info = line_observer_.first())
        line_observer_.remove(*info);
}

// If we are behind a NAT, the gatekeeper can only call us through a connection that we have opened.
// A call without number opens one.
void user_signaling::open_connection() {
    if (connection_opener_.create_call(sig(), 0, "PBX-DUMMY"))
        connection_opener_.send(port_identification());
}

void user_signaling::on_signaling_event(event& e) {
    if (is_line_) {
        if (pbx_registration* line = registration())
            line_observer_.notify(&pbx_sig_info::recv, *line, e);
        return;
    }
    if (e.is<sig_event_rel>())
        return connection_opener_.close();
    if (!is_open() || !e.is<ras_event_registration_up, ras_event_registration_down>())
        return;
    const auto* up = e.as<ras_event_registration_up>();
    if (up && up->keep_connection)
        open_connection();
    const pbx_registration* known = registration();
    if (up && known && known->endpoint().addr == up->addr)
        return;
    remove_registration();
    if (up)
        add(registration_origin::outgoing, {.addr = up->addr});
    if (changed_)
        changed_();
}

} // namespace tarv_os
