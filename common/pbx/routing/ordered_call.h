// A call that a user's phone is ordered to place: the PBX calls the phone, which answers by itself
// and is then asked to call the target.
#pragma once

#include "common/pbx/legs/pbx_intercept.h"
#include "common/pbx/pbx_observers.h"
#include "common/voip/party.h"

namespace tarv_os {

// Hangs at the leg to the phone, which ends when the phone has placed its call.
class ordered_call : public pbx_intercept {
public:
    // Who has ordered it, as the identity of a transfer, of which each octet is a digit. No real
    // transfer is given one of these.
    enum class orderer : uint32_t { client = 0x30303030, application = 0x39393939 };

    ordered_call(orderer by, sig_party target) : orderer_(by), target_(std::move(target)) {}

    // The order that a new call of a phone fulfils: the oldest that it has been given for that
    // target, and that no other has fulfilled. Null when there is none.
    static const ordered_call* behind(const pbx_connector_api& placed, const leg_start& start);

protected:
    bool intercept_recv(event& e) override;

private:
    bool is_for(const leg_start& start) const;

    const orderer orderer_;
    const sig_party target_;
    bool given_ = false;
    uint32_t fulfilled_by_ = 0; // the id of a leg
};

} // namespace tarv_os
