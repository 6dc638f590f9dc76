// Admits endpoints, and owns all registrations.
#pragma once

#include "common/pbx/registrar/pbx_registration.h"
#include "common/voip/ras_event.h"

#include <functional>
#include <map>
#include <set>

namespace tarv_os {

class user_signaling;
class pbx_api;
class pbx_sig_info;
struct admission;
struct device_record;

class registrar {
public:
    explicit registrar(pbx_api& pbx);
    ~registrar();

    pbx_registration* find(context_t reference) const; // null if not found
    size_t count() const { return by_reference_.size(); }

    // Handles the events of an interface's gatekeeper.
    void on_ras_event(voip_interface& interface, event& e);
    pbx_registration* find_endpoint(context_t reference, const voip_interface& at) const;

    // True if the device's interface has no protocol: such a device registers over a websocket.
    bool is_websocket(const device_record& device) const;
    // Registers a line for a device whose interface has no protocol. Null for any other device. The
    // line lasts until release_sig() or pbx_sig_info::registration_gone().
    pbx_registration* register_sig(pbx_sig_info& info, pbx_user& user, std::string_view hw,
                                   std::string phys, const ip_addr& addr);
    void release_sig(context_t reference);

    // Adds a registration for a signaling that the PBX has created itself.
    pbx_registration& add(registration_origin from, pbx_user& user, voip_interface* interface,
                          shared_signaling sig, registered_endpoint endpoint);
    void remove(pbx_registration& registration); // doesn't notify the endpoint's protocol stack

    // After a change of the user, the user's endpoints must register again, and so must unknown
    // endpoints that use the name of one of the user's devices. _ADMIN_ has the access lists: after
    // a change of _ADMIN_, the endpoints that these lists exclude must register again.
    void verify(const pbx_user& user);
    void verify_unknown_regs();
    void verify_admin_devices(); // verifies the devices that use the PBX's own password
    void verify_all();
    void follow_devices(pbx_user& user); // adapts the registrations to the user's devices
    void follow_all_devices();           // the same for all users
    void release(pbx_user& user); // removes the user's registrations, and notifies their endpoints
    void call_began(context_t reference);
    void call_ended(context_t reference);

private:
    void on_discovery(ras_event_discovery& e, voip_interface& interface);
    void on_registration(ras_event_registration& e, voip_interface& interface);
    void on_unregistration(ras_event_unregistration& e, voip_interface& interface);
    void on_non_standard_info(ras_event_non_standard_info& e, voip_interface& interface);
    void on_data(ras_event_tarvelonics_data& e, voip_interface& interface);

    void admit(const ras_event_registration& e, voip_interface& interface, const admission& found,
               pbx_registration* known, bool authenticated);
    void refresh(pbx_registration& registration, pbx_user& user, registered_endpoint endpoint);
    void verify(const pbx_registration& registration, bool unregister = false) const;
    void verify_excluded() const;
    void register_device(pbx_user& user, const device_record& device);
    // The key with which the user's devices register at another system.
    octets key_for(const pbx_user& user, const voip_interface& interface) const;
    user_signaling& add_signaling(pbx_user& user, voip_interface& interface,
                                  const device_record& device);
    pbx_registration& make(registration_origin from, pbx_user& user, voip_interface* interface,
                           shared_signaling sig, registered_endpoint endpoint);
    void index(const pbx_registration& registration, int change);
    void file(pbx_registration& registration);
    void unfile(pbx_registration& registration);
    void release(pbx_registration& registration);
    void turn_away(pbx_registration& registration, const std::function<void()>& unregister);
    void close_signalings(const pbx_user& user, const std::function<bool(user_signaling&)>& which);

    pbx_api& pbx_;
    context_t last_reference_ = 0;
    std::map<context_t, std::unique_ptr<pbx_registration>> by_reference_;
    // Registrations of unknown endpoints, by name in lower case.
    std::set<std::pair<std::string, context_t>> unknown_by_name_;
    // Number of endpoints at each address.
    std::map<std::pair<ip_addr, uint16_t>, unsigned> at_address_;
    std::multimap<const pbx_user*, std::unique_ptr<user_signaling>> signalings_;
};

} // namespace tarv_os
