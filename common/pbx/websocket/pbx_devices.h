// The sub-object "pbx_devices" of a PBX: programs that manage a user's phones ask over a websocket,
// in SOAP, which phones he has, and have the PBX answer the phones' digest challenges, so that they
// never learn a password.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/protocol/soap/soap_ws.h"

namespace tarv_os {

class pbx_api;

class pbx_devices final : public modular_entity, private serial, public soap_ws_appl {
public:
    MEM_CLASS(pbx_devices, "pbx_devices")
    pbx_devices(modular& owner, arguments args);

private:
    bool cmd(bool, arguments) override { return true; }
    packet path_cmd(serial&, arguments, const char*) override { return packet("?"); }
    modular_account lookup(const char* user, bool create_session, uint8_t level) override;
    modular_session* login(modular_login& login) override;

    pbx_api& pbx_;
};

// That of the user who has logged in. When he is removed it closes.
class pbx_devices_session final : public soap_ws_session, private pbx_user_holder {
public:
    MEM_CLASS(pbx_devices_session, "pbx_devices_session")
    pbx_devices_session(pbx_devices& module, serial& client, pbx_user& user);

    pbx_user& user() const { return user_; } // for requests, which come no more when he has gone

private:
    void user_ends(pbx_user&) override;

    pbx_user& user_;
};

} // namespace tarv_os
