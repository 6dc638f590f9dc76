// A call that a user's phone places for a SOAP application.
#pragma once

#include "common/pbx/routing/automatic/click_to_dial_call.h"
#include "common/pbx/soap/pbx_soap_user.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

// Returns the command for the SOAP parameter "rc". In that parameter 0 means no command, so 1
// stands for command 0.
fty_event_tarvelonics_remote_control soap_remote_control(int32_t rc);

// Holds the application's call until the phone places its own.
class pbx_soap_makecall final : public click_to_dial_call {
public:
    MEM_CLASS(pbx_soap_makecall, "pbx_soap_makecall")
    struct options {
        sig_party destination;
        party_number source; // empty: the user's own number
        int32_t rc = 0;
        bool no_diversion = false;
    };
    pbx_soap_makecall(pbx_soap_user& owner, const options& what);
    // Null if no phone is about to place that call.
    static pbx_soap_makecall* of(const pbx_soap_call& call);

    pbx_soap_call* call() const { return call_; }
    void add_digits(const party_number& more) { early_digits_ += more.digits(); }
    // Returns the application's call for the phone's new leg, whose setup it completes.
    pbx_soap_call* hand_over(const leg_start& start);
    void cancel(); // called when the owner is deleted

private:
    bool intercept_recv(event& e) override;
    void leg_ended(pbx_connector_api&) override { leave_owner(); }
    void leave_owner();

    pbx_soap_user* owner_;
    pbx_soap_call* call_;
    const options options_;
    std::string early_digits_;
};

} // namespace tarv_os
