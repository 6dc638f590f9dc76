#include "common/protocol/sip/subscription/sip_subscription.h"

#include "common/protocol/sip/message/sip_headers.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// The numbers are also contexts of timers: an even number for the expiry timer, and the next one
// for the digit timer. They start at a high value, so that they differ from the contexts of the
// owner's own timers.
static context_t next_subscription_number() {
    static context_t last = 0x10000;
    return last += 2;
}

sip_subscription::sip_subscription(sip_provider& provider, serial& timer_owner,
                                   sip_event_package package, uint32_t expires, bool eventlist)
    : note(provider.note), package(package), eventlist(eventlist), provider_(provider),
      number_(next_subscription_number()), expires_(std::min(expires, sip_max_interval)),
      digit_timer_(timer_owner, number_ + 1), expiry_timer_(timer_owner, number_) {}

sip_call* sip_subscription::leave() {
    remove();
    sip_call* const control_call = has_control_call() ? call_ : nullptr;
    unlink();
    return control_call;
}

void sip_subscription::describe(const void* object, packet& into) {
    auto& it = const_cast<sip_subscription&>(*static_cast<const sip_subscription*>(object));
    into.put_tail(lib_string("%s '%s' timer=%i/%i", it.inbound() ? "Inbound" : "Outbound",
                             it.package_name(), it.remaining(), it.timer_interval()));
}

bool sip_subscription::is_microsoft_peer(const SIPMessage& message) {
    const SIP_User_Agent agent(message);
    return agent.contains("RTCC") || agent.contains("UCCAPI") || agent.contains("Lync");
}

} // namespace tarv_os
