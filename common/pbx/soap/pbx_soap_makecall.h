// A call that an application has a user's phone place.
#pragma once

#include "common/pbx/routing/ordered_call.h"
#include "common/pbx/soap/pbx_soap_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// What an application's "rc" asks of a phone; 0 asks nothing, so 1 stands for that control.
fty_event_tarvelonics_remote_control soap_remote_control(int32_t rc);

// Keeps the application's call until the phone's own comes.
class pbx_soap_makecall final : public ordered_call {
public:
    MEM_CLASS(pbx_soap_makecall, "pbx_soap_makecall")
    struct wish {
        sig_party destination;
        party_number source; // none: the user's own
        int32_t rc = 0;
        bool no_diversion = false;
    };
    pbx_soap_makecall(pbx_soap_user& owner, const wish& what);
    static pbx_soap_makecall* of(const pbx_soap_call& call); // null when none keeps it

    pbx_soap_call* call() const { return call_; }
    void add_digits(const party_number& more) { early_digits_ += more.digits(); }
    // To the phone's call, whose setup it completes.
    pbx_soap_call* hand_over(const leg_start& start);
    void abandon(); // its owner ends

private:
    bool intercept_recv(event& e) override;
    void leg_ended(pbx_connector_api&) override { leave_owner(); }
    void leave_owner();

    pbx_soap_user* owner_;
    pbx_soap_call* call_;
    const wish wish_;
    std::string early_digits_;
};

} // namespace tarv_os
