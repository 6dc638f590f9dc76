// Where a user's clients log in, and with which password.
#pragma once

#include "common/pbx/registrar/peer_systems.h"

#include <optional>

namespace tarv_os {

class pbx_user;

// Empty: he has none, or none that this PBX can read, and may not log in.
std::string login_password(const pbx_user& user);

// Which PBX serves a user's clients, as it is when one logs in.
class login_place {
public:
    explicit login_place(const pbx_user& user);

    // Where the client is to go: with address and path, and a port of 0 for the usual one. Null
    // when he is served here.
    const pbx_address* elsewhere() const { return elsewhere_ ? &*elsewhere_ : nullptr; }
    // He was served in the place of another PBX, which is back.
    bool is_over(const pbx_user& user) const;

private:
    std::optional<pbx_address> elsewhere_;
    bool for_active_pbx_ = false;
    bool for_other_location_ = false;
};

} // namespace tarv_os
