#include "common/pbx/routing/pbx_mobility_api.h"

#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_forks.h"

namespace tarv_os {

pbx_connector_api* device_call(pbx_user& user, std::string_view hw, sig_event_setup setup) {
    pbx_fork* fork = user.forks().find_mobility(hw);
    pbx_mobility_api* mobility = fork ? fork->mobility() : nullptr;
    return mobility ? mobility->device_call(*fork, std::move(setup)) : nullptr;
}

bool device_cmd(pbx_user& user, std::string_view hw, arguments args) {
    pbx_fork* fork = user.forks().find_mobility(hw);
    pbx_mobility_api* mobility = fork ? fork->mobility() : nullptr;
    if (mobility)
        mobility->device_cmd(*fork, args);
    return mobility;
}

} // namespace tarv_os
