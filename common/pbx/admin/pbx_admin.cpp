#include "common/pbx/admin/pbx_admin.h"

#include "common/pbx/admin/dynamic_pbxs.h"
#include "common/pbx/front_end.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"

namespace tarv_os {

static front_end_handler<pbx_admin> pbx_admin_handler("pbx_admin");

pbx_admin::pbx_admin(modular& owner, arguments args)
    : modular_entity(owner, args), serial(owner, "PBX_ADMIN", owner.level()),
      pbx_(*modular_to_api(&owner)), without_login_(new pbx_admin_session(*this)) {
    send(*this, pbx_admin_event_start{});
}

// ---- The sub-object

bool pbx_admin::cmd(bool, arguments args) {
    if (!args.empty() && args[0][0] != '/')
        login_page_ = args[0];
    const bool traced = pbx_.own_serial().trace;
    if (!pbx_.settings().is_dyn_instance && std::exchange(traces_others_, traced) != traced)
        trace_dynamic_pbxs(pbx_);
    return true;
}

packet pbx_admin::path_cmd(serial& requester, arguments words, const char*) {
    return without_login_->run(requester, words);
}

void pbx_admin::serial_event(serial* sender, event& e) {
    dispatch<&pbx_admin::on_start, &pbx_admin::on_config>(*this, e, sender);
}

void pbx_admin::on_start(pbx_admin_event_start&, serial*) {
    if (pbx_.settings().is_dyn_instance)
        pbx_.links().admin = this; // the administration stores the options set in its form
    else
        start_dynamic_pbxs(pbx_);
}

void pbx_admin::on_config(module_event_config& e, serial* sender) {
    configure_dynamic_pbx(pbx_, *this, sender, e);
}

// ---- Logins

// Only the PBX's administrators may log in.
modular_account pbx_admin::lookup(const char* user, bool create_session, uint8_t level) {
    modular_account account = modular_entity::owner().lookup(user, create_session, level);
    const pbx_user* administrator = pbx_.users().find_user_by_cn(account.name);
    if (!administrator || administrator->record().admin == admin_level::none)
        return {};
    account.admin = true;
    return account;
}

modular_session* pbx_admin::login(modular_login& login) {
    if (!login.admin)
        return nullptr;
    auto session = std::make_unique<pbx_admin_session>(*this, login);
    return session->update_rights() ? &modular_entity::owner().add_session(std::move(session))
                                    : nullptr;
}

} // namespace tarv_os
