// The registration of an interface at a server.
#pragma once

#include "common/protocol/sip/provider/sip_auth.h"
#include "common/protocol/sip/provider/sip_debug.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"

namespace tarv_os {

// Registers one address of record and keeps it registered. Its interface owns it, and hears
// RAS_REGISTRATION_UP and RAS_REGISTRATION_DOWN from it.
class sip_reg final : public serial, public sip_transaction_user, public sip_debug {
public:
    enum class state_id : uint8_t {
        idle,
        initializing,
        registering,
        registered,
        unregistering,
        rejected,
        redirected,
        timeout,
    };

    ~sip_reg() override;

    void cancel();

    state_id state() const { return state_; }
    const char* state_name() const;
    bool has_subscription(std::string_view call_id, std::string_view local_tag) const; // to "reg"

    sip_socket_addr proxy; // the server
    text proxy_name;
    text domain;
    sip_socket_addr local;
    text aor;
    text contact; // without angle brackets
    text gruu;
    bool same_make = false;
    sip_auth_data auth;

private:
    state_id state_ = state_id::idle;
};

} // namespace tarv_os
