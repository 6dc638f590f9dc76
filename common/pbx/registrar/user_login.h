// The login of a user's clients: which PBX serves them, and the password.
#pragma once

#include "common/pbx/registrar/peer_systems.h"

#include <optional>

namespace tarv_os {

class pbx_user;

// Empty if the user has no password, or none that this PBX can read. The user then can't log in.
std::string login_password(const pbx_user& user);

// The PBX that serves a user's clients, as determined when a client logs in.
class login_server {
public:
    explicit login_server(const pbx_user& user);

    // The PBX to which the client must go, with address and path; port 0 means the default port.
    // Null if the user is served here.
    const pbx_address* elsewhere() const { return elsewhere_ ? &*elsewhere_ : nullptr; }
    // True if another PBX serves the user now: the user has moved there, or it is available again.
    bool is_over(const pbx_user& user) const;

private:
    std::optional<pbx_address> elsewhere_;
    bool for_active_pbx_ = false;
};

} // namespace tarv_os
