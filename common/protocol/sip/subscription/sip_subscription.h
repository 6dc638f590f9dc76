// One dialog of SUBSCRIBE and NOTIFY (RFC 6665).
#pragma once

#include "common/lib/list.h"
#include "common/lib/text_index.h"
#include "common/os/timer.h"
#include "common/protocol/sip/message/sip_tables.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/protocol/sip/transaction/sip_dialog.h"
#include "common/voip/cause.h"

namespace tarv_os {

class sip_inbound_subscription;

// Common part of inbound and outbound subscriptions. A subscription may represent a control call,
// which ends with it.
class sip_subscription : public list_element {
public:
    virtual ~sip_subscription() = default;
    virtual sip_inbound_subscription* inbound() { return nullptr; } // null if it is outbound
    virtual void terminate(const cause_ie& cause = {}) = 0;

    // Its control call, or the call whose digits it reports. The call links back to it. A new link
    // replaces the old ones of both.
    sip_call* call() const { return call_; }
    void link(sip_call& to);
    void unlink();

    context_t timer() const { return number_; } // the context of its timer at the owner
    uint32_t remaining() { return expiry_timer_.remaining(); } // seconds
    uint32_t timer_interval() const { return expiry_timer_.interval(); }
    const char* package_name() const { return sip_event_package_name(package); }

    const sip_dialog& dialog() const { return dialog_; } // for our requests
    const std::string& local_tag() const { return local_tag_; }
    const text& resource() const { return resource_; } // the URI that is watched
    bool microsoft_peer() const { return microsoft_peer_; }

    trace_switch note; // with the provider's "/dbg-trace"
    const sip_event_package package;
    const bool eventlist;

protected:
    static constexpr size_t tag_limit = 63;

    sip_subscription(sip_provider& provider, serial& timer_owner, sip_event_package package,
                     uint32_t expires, bool eventlist);
    // Each destructor begins with leave(), which returns the control call, and ends by passing that
    // to release().
    sip_call* leave();
    static void release(sip_call* control_call, const cause_ie& cause = {});
    static void describe(sip_subscription& subscription, const char* direction, packet& into);
    static bool is_microsoft_peer(const SIPMessage& message);

    sip_provider& provider_;
    sip_dialog dialog_;
    std::string local_tag_;
    text resource_;
    bool microsoft_peer_ = false;
    const context_t number_; // even; the next number is for its digit timer
    uint32_t expires_;       // seconds
    // Scripts see both, whatever the subscription is for.
    p_timer digit_timer_;
    sys_timer expiry_timer_; // inbound: its end; outbound: the next SUBSCRIBE

private:
    virtual bool has_control_call() const { return call_; }

    sip_call* call_ = nullptr;
};

} // namespace tarv_os
