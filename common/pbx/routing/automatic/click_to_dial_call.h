// Click to dial: the PBX calls a user's phone, which answers automatically and is then asked to
// call the target.
#pragma once

#include "common/pbx/legs/pbx_intercept.h"
#include "common/pbx/pbx_observers.h"
#include "common/voip/party.h"

namespace tarv_os {

// An intercept on the leg to the phone, which ends when the phone has placed its call.
class click_to_dial_call : public pbx_intercept {
public:
    // The values are transfer identities of four ASCII digits. Real transfers never get one of
    // these.
    enum class requester : uint32_t { client = 0x30303030, application = 0x39393939 };

    click_to_dial_call(requester by, sig_party target)
        : requester_(by), target_(std::move(target)) {}

    // The order that made a phone place a new call: the oldest order of that phone for that target
    // that isn't fulfilled yet. Null if there is none.
    static const click_to_dial_call* find_order(const pbx_connector_api& placed,
                                                const leg_start& start);

protected:
    bool intercept_recv(event& e) override;

private:
    bool is_for(const leg_start& start) const;

    const requester requester_;
    const sig_party target_;
    bool given_ = false;
    uint32_t fulfilled_by_ = 0; // id of the leg of the phone's new call; 0: none yet
};

} // namespace tarv_os
