// The session of an administrator, whose rights are read again for each command.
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
    dectusers_admin(users_admin& admin, const modular_login& login);
    // None if the user no longer has any.
    std::optional<dect_rights> rights() const;

    users_admin& admin_;
    std::optional<guid> user_; // none: an administrator of the device
    text name_;
    const bool only_views_;
};

} // namespace tarv_os
