// A call that a user's phone is ordered to place: the PBX calls the phone, which answers by itself
// and is then asked to call the target.
#pragma once

#include "common/pbx/legs/pbx_intercept.h"
#include "common/voip/party.h"

namespace tarv_os {

// Hangs at the leg to the phone, which ends when the phone has placed its call.
class ordered_call : public pbx_intercept {
public:
    // Who has ordered it, as the identity of a transfer, of which each octet is a digit. No real
    // transfer is given one of these.
    enum class orderer : uint32_t { client = 0x30303030, application = 0x39393939 };

    ordered_call(orderer by, sig_party target) : orderer_(by), target_(std::move(target)) {}

protected:
    bool intercept_recv(event& e) override;

private:
    const orderer orderer_;
    const sig_party target_;
};

} // namespace tarv_os
