#include "common/pbx/websocket/pbx_websocket.h"

#include "common/os/open_account.h"
#include "common/pbx/front_end.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/websocket/pbx_websocket_session.h"

namespace tarv_os {

static front_end_handler<pbx_websocket> pbx_websocket_handler("pbx_websocket");

pbx_api& pbx_websocket::pbx() const {
    return *modular_to_api(&owner());
}

// Anyone may connect: the session itself authenticates the user.
modular_account pbx_websocket::lookup(const char*, bool, uint8_t) {
    return {.name = open_account, .open = true};
}

// Limits sessions without a login: they would never end, and use up the web server's connections.
modular_session* pbx_websocket::login(modular_login& login) {
    constexpr size_t most_unauthenticated = 1000;
    auto made = std::make_unique<pbx_websocket_session>(*this, login);
    unauthenticated_.put_tail(*made);
    if (unauthenticated_.count() > most_unauthenticated)
        unauthenticated_.first()->close();
    return &owner().add_session(std::move(made));
}

std::string websocket_uri(const pbx_address& at, const char* name, bool secure) {
    const char* scheme = secure ? "wss" : "ws";
    const uint16_t port = secure ? at.https_port : at.http_port;
    const uint16_t usual_port = secure ? 443 : 80;
    const std::string shown_port = port && port != usual_port ? lib_string(":%u", port) : "";
    return lib_string("%s://%#a%s/%s/%s/websocket", scheme, at.addr, shown_port, at.path, name);
}

} // namespace tarv_os
