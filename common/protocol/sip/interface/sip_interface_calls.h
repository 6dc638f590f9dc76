// The calls of an interface.
#pragma once

#include "common/lib/list.h"
#include "common/lib/str.h"
#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/sip_forward.h"

#include <optional>

namespace tarv_os {

class call;

// These types link calls and call objects into the lists of an interface.
struct sip_owned_by_interface : list_element {};
struct sip_listening : list_element {};

// Owns the calls, and the call objects that the call layer has created. The functions are defined
// in call/.
class sip_interface_calls {
public:
    explicit sip_interface_calls(sip_signaling& sig_app);
    ~sip_interface_calls();

    void begin();     // creates the internal listener
    void end_users(); // call this before end_calls() when the interface is being deleted
    void end_calls();

    sip_call& add(std::unique_ptr<sip_call> call);
    void remove(sip_call& ended);
    const owning_list<sip_call, sip_owned_by_interface>& all() const { return calls_; }

    call& create_user(uint32_t call_flags, const char* name, bool traced);
    void close_user(serial* closing); // does nothing if the object isn't a call object
    void listen(sip_call_user& user); // the call object later removes itself from the list
    const list<sip_call_user, sip_listening>& listeners() const { return listeners_; }
    // Handles calls for which the call layer has no listener.
    sip_call_user& internal_listener() { return *internal_listener_; }

    // True if any call has an endpoint, except control calls and those with a peer at this address.
    bool busy(const std::optional<ip_addr>& except = {}) const;

    // Call this after an outage. Soon asks the peers whether they still have their calls, except
    // those at this address.
    void verify_sessions(const ip_addr& except);

    // Handles the end of a lookup for a call's host name.
    void lookup_ended(str::view host, dns_result result);

private:
    sip_signaling& sig_app_;
    owning_list<sip_call, sip_owned_by_interface> calls_;
    owning_list<sip_call_user, sip_owned_by_interface> users_;
    list<sip_call_user, sip_listening> listeners_;
    std::unique_ptr<sip_call_user> internal_listener_;
    bool dns_alarm_ = false; // true after a lookup that found no name server
};

} // namespace tarv_os
