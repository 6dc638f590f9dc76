// The sub-object "pbx_devices" of a PBX, for programs that manage a user's phones. Over a websocket
// they query the phones by SOAP, and let the PBX answer the phones' digest challenges, so that they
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

// The session of a logged-in user. Closes when the user is deleted.
class pbx_devices_session final : public soap_ws_session, private pbx_user_holder {
public:
    MEM_CLASS(pbx_devices_session, "pbx_devices_session")
    pbx_devices_session(pbx_devices& module, serial& client, pbx_user& user);

    pbx_user& user() const { return user_; } // valid only while a request is handled

private:
    void user_ends(pbx_user&) override;
    void login_changed(pbx_user& user) override;

    pbx_user& user_;
};

} // namespace tarv_os
