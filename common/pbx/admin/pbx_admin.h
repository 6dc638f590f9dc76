// The sub-object "pbx_admin" of a PBX: the web administration with its sessions.
#pragma once

#include "common/pbx/admin/admin_session.h"

namespace tarv_os {

struct pbx_admin_event_start {
    static constexpr event_type type{0x2100, "PBX_ADMIN_START"};
};

class pbx_admin final : public modular_entity, public serial {
public:
    MEM_CLASS(pbx_admin, "pbx_admin")

    pbx_admin(modular& owner, arguments args);

    pbx_api& pbx() const { return pbx_; }
    const text& login_page() const { return login_page_; }

    bool cmd(bool is_new, arguments args) override;
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    modular_account lookup(const char* user, bool create_session, uint8_t level) override;
    modular_session* login(modular_login& login) override;

    void serial_event(serial* sender, event& e) override;

private:
    void on_start(pbx_admin_event_start&, serial*);
    void on_config(module_event_config& e, serial* sender);

    pbx_api& pbx_;
    text login_page_ = "login.xml";
    const std::unique_ptr<pbx_admin_session> without_login_; // runs the commands of path_cmd()
    bool traces_others_ = false; // trace setting last sent to the further PBXs
};

} // namespace tarv_os
