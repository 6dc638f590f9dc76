// A call that a user's phone is made to place: the PBX calls the phone, which answers by itself and
// is then asked to call the target.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

namespace tarv_os {

class pbx_registration;

// Hangs at the leg to the phone, and needs nothing of the client, which may leave meanwhile.
class pbx_client_makecall final : public pbx_intercept {
public:
    MEM_CLASS(pbx_client_makecall, "pbx_client_makecall")
    // Gives the leg to the phone; null when that can't be called.
    static pbx_connector_api* place(const pbx_registration& phone, const sig_party& target);
    explicit pbx_client_makecall(const sig_party& target) : target_(target) {}
    ~pbx_client_makecall() override;

private:
    bool intercept_recv(event& e) override;

    const sig_party target_;
};

} // namespace tarv_os
