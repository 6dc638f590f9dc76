#include "common/pbx/front_end.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/settings/pbx_settings.h"

namespace tarv_os {

bool store_front_end(modular& owner, arguments args) {
    pbx_api* pbx = modular_to_api(&owner);
    if (pbx && !pbx->settings().is_dyn_instance)
        pbx->instances().cmd(args);
    return pbx;
}

} // namespace tarv_os
