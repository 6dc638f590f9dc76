// The calls that are bound to one endpoint.
#pragma once

#include "common/lib/list.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_tas.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Links a call into the list of its endpoint.
struct sip_bound_to_endpoint : list_element {};

// Reason for the end of a call, sent from one side to the other.
struct sip_release {
    cause_ie cause;
    octets user_user;
    octets display;
    bool can_be_completed = false; // the peer supports call completion
};

// The functions are defined in call/.
class sip_client_calls {
public:
    using calls = list<sip_call, sip_bound_to_endpoint>;

    explicit sip_client_calls(sip_client& client);
    ~sip_client_calls();

    void bind(sip_call& call);
    void bind_control(sip_call& call);
    void adopt(sip_call& call); // takes an outgoing call from another endpoint
    // Sends SIG_REL to the call layer. The endpoint then ends if it isn't used any more.
    void unbind(sip_call& call, const sip_release& why = {});
    void unbind_all();
    // Call this when the phone's registration ends. The phone stops ringing, and its user hears the
    // end of the call.
    void end_all();
    // Call this when the phone may have restarted. Soon asks it whether it still has its calls.
    void verify_sessions();
    void update(); // call this when trace switches have changed

    bool empty() const { return incoming_.empty() && outgoing_.empty() && control_.empty(); }
    const calls& incoming() const { return incoming_; } // incoming calls, except control calls
    const calls& outgoing() const { return outgoing_; } // outgoing calls, except control calls
    sip_call* find(const SIPMessage& message) const;    // compares only the Call-ID
    // True if the peer of the call is known to send from this address.
    static bool comes_from(const sip_call& call, const ip_addr& source);
    // True if the request has both tags of the dialog, not only the Call-ID.
    static bool names_dialog(const sip_call& call, const SIPMessage& request);
    // Finds the other party of a call that was reported to this endpoint for pickup.
    std::optional<sig_party> find_pickup_party(const call_identifier& pickup_id) const;

    // Keeps an INVITE that replaces another call, until the call layer sends
    // FTY_CT_IDENTIFY_RESULT.
    void keep_replacing(sip_tas_invite& invite) { replacing_ = &invite; }
    // The waiting INVITE; null if there is none.
    sip_tas_invite* replacing() const { return replacing_.get(); }
    sip_tas_invite* take_replacing() { return replacing_.take(); }

private:
    calls& list_of(const sip_call& call);
    void enlist(sip_call& call, const char* operation);
    void delist(sip_call& call);

    sip_client& client_;
    calls incoming_, outgoing_, control_;
    serial_ptr<sip_tas_invite> replacing_;
};

} // namespace tarv_os
