#include "common/protocol/h323/gatekeeper/client_refusal.h"

#include "common/protocol/h323/provider/h323.h"

namespace tarv_os {

void client_refusal::add_alternate(const ip_addr& address, const ucs2_text& id) {
    if (!alternate && !ip_addr_is_any(address))
        alternate = {{address, h323_ras_port}, id};
}

void client_refusal::add(const ras_event_registration_reject& refused) {
    add_alternate(refused.addr, refused.name);
    if (refused.other_role && decided)
        return;
    if (!refused.other_role && !std::exchange(decided, true)) {
        silent = false;
        reason = 0;
    }
    silent |= refused.silent;
    add_cause(refused.reason);
}

// Causes 32 to 63 are the vendor's own reasons.
void client_refusal::add_cause(uint16_t cause) {
    constexpr uint8_t denial = ras::registration_reject::security_denial;
    if (cause == 256 + denial)
        reason = denial;
    else if (cause >= 32 && cause <= 63 && reason != denial)
        reason = static_cast<uint8_t>(cause);
    else if (!reason)
        reason = ras::registration_reject::undefined;
}

ras::registration_reject client_refusal::message() const {
    return {h323::h225_version(), reason, alternate};
}

std::string client_refusal::described_as(const char* what) const {
    return alternate ? lib_string("%s->%a", what, alternate->address.ip) : what;
}

} // namespace tarv_os
