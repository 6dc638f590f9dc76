#include "common/pbx/registrar/user_login.h"

#include "common/os/modular.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

std::string login_password(const pbx_user& user) {
    const std::optional<stored_password>& stored = user.record().password;
    return stored ? user.pbx().secrets().decipher(*stored).value_or("") : "";
}

static std::optional<pbx_address> usable(pbx_address address) {
    if (ip_addr_is_any(address.addr) || address.path.empty())
        return std::nullopt;
    return address;
}

// The PBX of the user's location.
static std::optional<pbx_address> home_pbx(const pbx_user& user) {
    const peer_systems& peers = user.pbx().peers();
    const pbx_user* object = peers.resolve_object(user);
    return object ? usable(peers.serving_address(*object)) : std::nullopt;
}

login_server::login_server(const pbx_user& user) : elsewhere_(home_pbx(user)) {
    pbx_api& pbx = user.pbx();
    if (elsewhere_)
        return;
    const bool is_local = pbx.numbers().is_local(user.location());
    for_active_pbx_ = is_local && pbx.peers().standby_active();
    if (is_local && pbx.peers().master_registered())
        elsewhere_ =
            usable({.addr = pbx.peers().master_address(), .path = pbx.module().instance_name()});
}

bool pbx_user::is_served_elsewhere() const {
    return login_server(*this).elsewhere();
}

bool login_server::is_over(const pbx_user& user) const {
    return (for_active_pbx_ && !user.pbx().peers().standby_active()) || home_pbx(user);
}

} // namespace tarv_os
