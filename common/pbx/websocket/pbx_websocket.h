// The sub-object "pbx_websocket" of a PBX: browsers log in over a websocket, and then act as phones
// of their user. The map of this folder:
//
//   pbx_websocket_session.h       a connection, with its login
//   pbx_websocket_sig.h           a phone line of that connection
//   pbx_websocket_subscription.h  a party whose presence it shows
//   pbx_devices.h                 the sub-object "pbx_devices", for programs that manage phones
#pragma once

#include "common/lib/list.h"
#include "common/os/modular.h"

namespace tarv_os {

class pbx_api;
class pbx_websocket_session;
struct pbx_address;

class pbx_websocket final : public modular_entity {
public:
    MEM_CLASS(pbx_websocket, "pbx_websocket")
    using modular_entity::modular_entity;

    pbx_api& pbx() const;

private:
    bool cmd(bool, arguments) override { return true; }
    packet path_cmd(serial&, arguments, const char*) override { return packet("?"); }
    modular_account lookup(const char*, bool, uint8_t) override;
    modular_session* login(modular_login& login) override;

    list<pbx_websocket_session> unauthenticated_; // oldest first
};

// The URI of the sub-object of that name at another PBX.
std::string websocket_uri(const pbx_address& at, const char* name, bool secure);

} // namespace tarv_os
