// A call that a client has its user's phone place.
#pragma once

#include "common/os/memory.h"
#include "common/pbx/routing/ordered_call.h"

namespace tarv_os {

class pbx_connector_api;
class pbx_registration;

// Needs nothing of the client, which may leave meanwhile.
class pbx_client_makecall final : public ordered_call {
public:
    MEM_CLASS(pbx_client_makecall, "pbx_client_makecall")
    // Gives the leg to the phone; null when that can't be called.
    static pbx_connector_api* place(const pbx_registration& phone, const sig_party& target);
    explicit pbx_client_makecall(const sig_party& target) : ordered_call(orderer::client, target) {}
    ~pbx_client_makecall() override;
};

} // namespace tarv_os
