#include "common/pbx/trunk/device_rotation.h"

#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_registrations.h"

namespace tarv_os {

const pbx_registration* device_rotation::next(const pbx_user& trunk, position& at) {
    const std::vector<device_record>& devices = trunk.identity().devices();
    turns_.resize(devices.size());
    for (; at.device < devices.size(); at = {.device = at.device + 1}) {
        std::vector<pbx_registration*> gateways = trunk.registrations().all();
        std::erase_if(gateways, [&](const pbx_registration* each) {
            return each->endpoint().hw != devices[at.device].hw;
        });
        if (at.tried >= gateways.size())
            continue;
        if (!at.tried) {
            at.start = turns_[at.device];
            turns_[at.device] = (at.start + 1) % gateways.size();
        }
        return gateways[(at.start + at.tried++) % gateways.size()];
    }
    return nullptr;
}

} // namespace tarv_os
