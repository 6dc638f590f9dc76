// The calls of an interface.
#pragma once

#include "common/lib/list.h"
#include "common/lib/str.h"
#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class call;

// Link calls and call objects into its lists.
struct sip_owned_by_interface : list_element {};
struct sip_listening : list_element {};

// Owns the calls, and the call objects made by the call layer. Its functions are defined in call/.
class sip_interface_calls {
public:
    explicit sip_interface_calls(sip_signaling& sig_app);
    ~sip_interface_calls();

    void begin();     // makes the internal listener
    void end_users(); // before end_calls(), when the interface is deleted
    void end_calls();

    sip_call& add(std::unique_ptr<sip_call> call);
    void remove(sip_call& ended);
    const owning_list<sip_call, sip_owned_by_interface>& all() const { return calls_; }

    call& create_user(uint32_t call_flags, const char* name, bool traced);
    void close_user(serial* closing); // ignores other objects
    void listen(sip_call_user& user); // until the user removes itself from the list
    const list<sip_call_user, sip_listening>& listeners() const { return listeners_; }
    sip_call_user& internal_listener() { return *internal_listener_; } // if there is no listener

    // Count the calls that are bound to an endpoint, without control calls.
    void count_bound() { ++bound_; }
    void count_unbound() { --bound_; }
    bool busy() const { return bound_ != 0; }

    void lookup_ended(str::view host, dns_result result); // for one of these calls

private:
    sip_signaling& sig_app_;
    owning_list<sip_call, sip_owned_by_interface> calls_;
    owning_list<sip_call_user, sip_owned_by_interface> users_;
    list<sip_call_user, sip_listening> listeners_;
    std::unique_ptr<sip_call_user> internal_listener_;
    unsigned bound_ = 0;
    bool dns_alarm_ = false; // a lookup has found no name server
};

} // namespace tarv_os
