// The session of an administrator.
#pragma once

#include "common/dect/users/admin/users_admin.h"
#include "common/os/modular.h"

namespace tarv_os {

class dectusers_admin final : public modular_session {
public:
    MEM_CLASS(dectusers_admin, "dectusers_admin")

    // Null for an account without rights.
    static std::unique_ptr<dectusers_admin> create(users_admin& admin, const modular_login& login);

    packet cmd(packet command) override;
    upload_answer data(serial& requester, packet piece, bool last) override;

private:
    explicit dectusers_admin(users_admin& admin) : admin_(admin) {}

    users_admin& admin_;
    dect_rights rights_ = dect_rights::none;
    text user_;
    bool is_one_of_us_ = false;
};

} // namespace tarv_os
