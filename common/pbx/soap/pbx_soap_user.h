// A user whose calls an application watches and controls.
#pragma once

#include "common/pbx/soap/pbx_soap_call.h"
#include "common/pbx/soap/pbx_soap_session.h"

namespace tarv_os {

class pbx_soap_makecall;

pbx_api& soap_pbx(const soap_request& request);
// Finds the user with the cn in that element; null if not found.
pbx_user* soap_named_user(soap_request& request, const char* element);
sig_party soap_party(soap_request& request, const char* e164 = "e164", const char* h323 = "h323");

// Owned by its session; ends with its user.
class pbx_soap_user final : public soap_handle,
                            private pbx_connector_info,
                            private pbx_transfering_info,
                            private pbx_user_holder {
public:
    MEM_CLASS(pbx_soap_user, "pbx_soap_user")
    static pbx_soap_user* find(soap_request& request); // null also for a user of another session
    pbx_soap_user(pbx_soap_session& session, pbx_user& user, soap_reader& request);
    void start();
    void stop(); // ends its calls

    pbx_soap_session& session() const { return session_; }
    pbx_user& user() const { return user_; }
    const text& hw() const { return hw_; } // hardware id of the watched device; empty: all devices

    pbx_soap_call& add_call();
    void remove_call(const pbx_soap_call& call);
    pbx_soap_call* call_of(const pbx_connector_api& leg) const;
    // Marks the leg if the application wants its disconnects.
    void mark(pbx_connector_api& leg) const;
    void drop_infos();

    std::list<pbx_soap_makecall*>& makecalls() { return makecalls_; } // owned by their legs
    int32_t pick_up(pbx_connector_api& caller); // returns the call's handle, or 0

private:
    void connector_added(pbx_connector_api& leg, const leg_start& start) override;
    void transfer_added(pbx_connector_api& leg) override;
    void transfer_removed(pbx_connector_api& leg) override;
    void user_ends(pbx_user&) override { session_.remove_user(*this); }
    pbx_soap_call* awaiting_call(const pbx_connector_api& leg, const leg_start& start);

    pbx_soap_session& session_;
    pbx_user& user_;
    const text hw_;
    const bool shows_transfers_;
    const bool wants_disconnects_;
    std::list<std::shared_ptr<pbx_soap_call>> calls_;
    std::list<pbx_soap_makecall*> makecalls_;
    pbx_soap_call* pickup_call_ = nullptr; // picked-up call that has no leg yet
};

} // namespace tarv_os
