// A signaling for one registration of one user: the line of a device without a protocol, or the
// PBX's own registration at another system.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/record/user_parts.h"
#include "common/pbx/registrar/listening_signaling.h"
#include "common/pbx/registrar/pbx_registration.h"

namespace tarv_os {

// All calls offered on this signaling belong to that registration. It must end before its user.
class user_signaling final : public listening_signaling {
public:
    user_signaling(pbx_api& pbx, voip_interface& interface, device_record device = {});

    // Call this before the signaling has a registration.
    void set_user(pbx_user& user) { user_ = &user; }
    const voip_interface& interface() const { return interface_; }
    const device_record& device() const { return device_; }
    pbx_registration* registration() const;
    bool is_line() const { return is_line_; }

    // Adds the registration at once. The observer gets the events of the signaling.
    pbx_registration* open_line(pbx_sig_info& info, registered_endpoint endpoint);
    // The registration exists from RAS_REGISTRATION_UP to _DOWN. `changed` is called for both.
    void open_registration(signaling_config config, std::function<void()> changed = {});
    void set_key(octets key); // takes a new password for the next REGISTER; calls go on

    void remove_registration(); // if this is a line, also notifies its observer
    void forget_observer();

private:
    pbx_registration* caller(const sig_event_setup&) const override { return registration(); }
    void on_signaling_event(event& e) override;
    pbx_registration& add(registration_origin from, registered_endpoint endpoint);
    void open_connection();

    pbx_user* user_ = nullptr;
    voip_interface& interface_;
    const device_record device_;
    octets key_;
    bool is_line_ = false;
    context_t reference_ = 0;
    call_handle connection_opener_;
    observer_list<pbx_sig_info> line_observer_;
    std::function<void()> changed_;
};

} // namespace tarv_os
