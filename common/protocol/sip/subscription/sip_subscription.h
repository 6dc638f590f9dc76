// One dialog of SUBSCRIBE and NOTIFY (RFC 6665).
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/os/timer.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_dialog.h"
#include "common/voip/cause.h"

namespace tarv_os {

// Base class for inbound and outbound subscriptions. A subscription may belong to a control call,
// which ends with it.
class sip_subscription : public list_element {
public:
    virtual ~sip_subscription() { expiry_timer_.stop(); }
    // Returns this object if it is an inbound subscription, otherwise null.
    virtual sip_inbound_subscription* inbound() { return nullptr; }
    virtual void terminate(const cause_ie& cause = {}) = 0;

    // The control call of the subscription, or the call whose digits are reported. Call and
    // subscription refer to each other. A new link replaces any earlier ones.
    sip_call* call() const { return call_; }
    void link(sip_call& to);
    void unlink();

    // Context of the timer events that the owner forwards.
    context_t timer() const { return number_; }
    uint32_t remaining() { return expiry_timer_.remaining(); } // seconds until the timer expires
    uint32_t timer_interval() const { return expiry_timer_.interval(); }
    const char* package_name() const { return sip_event_package_name(package); }

    const sip_dialog& dialog() const { return dialog_; } // dialog data for our own requests
    std::string_view local_tag() const { return sip_get_tag(dialog_.from); }
    const text& resource() const { return resource_; } // URI of the watched resource
    bool microsoft_peer() const { return microsoft_peer_; }

    trace_switch note; // enabled by "/dbg-trace"
    const sip_event_package package;
    const bool eventlist;

protected:
    sip_subscription(sip_provider& provider, serial& timer_owner, sip_event_package package,
                     uint32_t expires, bool eventlist);
    // For destructors only: they first call leave(), which returns the control call, and finally
    // pass that call to release(). Scripts see that the expiry timer stops after that.
    sip_call* leave();
    static void release(sip_call* control_call, const cause_ie& cause = {});
    // Describes subscriptions of both kinds, because they share a memory class.
    static void describe(const void* object, packet& into);
    static bool is_microsoft_peer(const SIPMessage& message);

    sip_provider& provider_;
    sip_dialog dialog_;
    text resource_;
    bool microsoft_peer_ = false;
    const context_t number_; // always even; the digit timer has the next number
    uint32_t expires_;       // in seconds
    // Every subscription has a digit timer and an expiry timer, because scripts may name them.
    p_timer digit_timer_;
    sys_timer expiry_timer_; // end of an inbound subscription, or next SUBSCRIBE of an outbound one

private:
    virtual bool has_control_call() const { return call_; }

    sip_call* call_ = nullptr;
};

} // namespace tarv_os
