// The dialog of a call (RFC 3261, section 12): its identification, and the route of its requests.
#pragma once

#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_dialog.h"

namespace tarv_os {

struct sip_dialog_key;

enum class sip_routing : uint8_t {
    unknown, // the message names no target, so the old one stays
    direct,
    loose,  // requests go to the first route
    strict, // the first route also becomes the target (RFC 2543)
};

class sip_call_dialog {
public:
    operator const sip_dialog&() const { return dialog_; } // used by the builders of our requests

    const text& call_id() const { return dialog_.call_id; }
    const text& local_uri() const { return dialog_.from; } // includes the tag
    const text& remote_uri() const { return dialog_.to; }  // includes the tag
    const text& target() const { return dialog_.request_uri; }
    const text& contact() const { return dialog_.contact; } // our own Contact
    const sip_route_set& routes() const { return dialog_.route_set; }
    bool is(const sip_dialog_key& key) const;

    void set_call_id(const text& id) { dialog_.call_id = id; }
    void set_local_uri(const text& from) { dialog_.from = from; }
    void set_remote_uri(const text& to) { dialog_.to = to; }
    void set_target(const text& uri) { dialog_.request_uri = uri; }
    void set_contact(const text& address) { dialog_.contact = address; }

    // Reads the parties from the peer's request that begins the dialog.
    void read_parties(const SIPMessage& request);
    bool is_begun_by(const SIPMessage& request) const; // true also for a copy of the request
    bool is_begun_by_peer() const { return begun_by_ != 0; }
    // Reads the routes from the message that sets up the dialog.
    sip_routing read_routes(const SIPMessage& message);
    sip_route_set release_routes(); // moves the routes to the subscription of a control call
    void reset();                   // forgets the dialog, so that a new INVITE doesn't refer to it
    // Returns false if the target hasn't changed.
    bool update_target(const SIPMessage& reinvite, uint16_t default_port);

private:
    sip_dialog dialog_;
    size_t begun_by_ = 0; // fingerprint of the peer's request that began the dialog
};

} // namespace tarv_os
