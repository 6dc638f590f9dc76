// A call that a user's phone is made to place: the PBX calls the phone, which answers by itself and
// is then transferred to the destination.
#pragma once

#include "common/pbx/soap/pbx_soap_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// What an application's "rc" asks of a phone; 0 asks nothing, so 1 stands for that control.
fty_event_tarvelonics_remote_control soap_remote_control(int32_t rc);

// Hangs at the leg to the phone, and keeps the application's call until the phone's own comes.
class pbx_soap_makecall final : public pbx_intercept {
public:
    MEM_CLASS(pbx_soap_makecall, "pbx_soap_makecall")
    struct order {
        sig_party destination;
        party_number source; // none: the user's own
        int32_t rc = 0;
        bool no_diversion = false;
    };
    pbx_soap_makecall(pbx_soap_user& owner, order what);
    static pbx_soap_makecall* of(const pbx_soap_call& call); // null when none keeps it

    pbx_soap_call* call() const { return call_; }
    void add_digits(const party_number& more) { early_digits_ += more.digits(); }
    // If that is the phone's call to the destination, completes its setup and gives the call away.
    pbx_soap_call* hand_over(const leg_start& start);
    void abandon(); // its owner ends

private:
    bool intercept_recv(event& e) override;
    void leg_ended(pbx_connector_api&) override { leave_owner(); }
    void leave_owner();

    pbx_soap_user* owner_;
    pbx_soap_call* call_;
    const order order_;
    std::string early_digits_;
};

} // namespace tarv_os
