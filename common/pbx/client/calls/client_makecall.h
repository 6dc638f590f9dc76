// A call that the user's phone places for a client.
#pragma once

#include "common/os/memory.h"
#include "common/pbx/routing/automatic/click_to_dial_call.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_registration;

// The call continues if the client logs out.
class pbx_client_makecall final : public click_to_dial_call {
public:
    MEM_CLASS(pbx_client_makecall, "pbx_client_makecall")
    // Returns the leg to the phone, or null if the phone can't be called.
    static pbx_connector_api* place(const pbx_registration& phone, const sig_party& target);
    explicit pbx_client_makecall(const sig_party& target)
        : click_to_dial_call(requester::client, target) {}
    ~pbx_client_makecall() override;
};

} // namespace tarv_os
