#include "common/pbx/routing/automatic/click_to_dial_call.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

bool click_to_dial_call::is_for(const leg_start& start) const {
    const auto* transfer =
        start.facilities ? find_facility<fty_event_ct_setup>(*start.facilities) : nullptr;
    const requester other =
        requester_ == requester::client ? requester::application : requester::client;
    // A SIP phone sends no transfer identity. So a call can only be excluded if it has the identity
    // of the other requester.
    const bool is_others = transfer && transfer->id == static_cast<uint32_t>(other);
    return given_ && !fulfilled_by_ && !is_others &&
           start.setup->cdpn.digits().starts_with(target_.number.digits());
}

const click_to_dial_call* click_to_dial_call::find_order(const pbx_connector_api& placed,
                                                         const leg_start& start) {
    std::vector<click_to_dial_call*> of_phone;
    for (const pbx_connector_api* leg : placed.user()->calls().legs())
        if (auto* order = leg->intercepts().find<click_to_dial_call>();
            order && leg->parties().device == placed.parties().device)
            of_phone.push_back(order);
    // Several observers of the phone call this function, and all must get the same order.
    auto found = std::ranges::find(of_phone, placed.id(), &click_to_dial_call::fulfilled_by_);
    if (found == of_phone.end())
        found = std::ranges::find_if(of_phone, [&](auto* order) { return order->is_for(start); });
    if (found == of_phone.end())
        return nullptr;
    (*found)->fulfilled_by_ = placed.id();
    return *found;
}

bool click_to_dial_call::intercept_recv(event& e) {
    if (e.is<sig_event_conn>()) {
        if (!std::exchange(given_, true))
            leg()->xmit_fty(fty_event_ct_initiate{static_cast<uint32_t>(requester_), target_.number,
                                                  target_.name});
    } else if (const auto* message = e.as<sig_event_facility>()) {
        if (find_facility<fty_event_ct_initiate_result>(fty_packets_to_events(message->facilities)))
            leg()->release();
    } else if (const auto* disconnect = e.as<sig_event_disc>()) {
        leg()->release(disconnect->cause); // the PBX itself would send no cause
    }
    return true;
}

} // namespace tarv_os
