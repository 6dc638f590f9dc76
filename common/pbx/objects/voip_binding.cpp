// The sub-object "pbx_voip": gives the PBX a further protocol stack at which phones register.
#include "common/pbx/front_end.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/voip_interfaces.h"

namespace tarv_os {

namespace {

class pbx_voip final : public modular_entity {
public:
    MEM_CLASS(pbx_voip, "pbx_voip")

    using modular_entity::modular_entity;

private:
    // Interfaces are kept for as long as the PBX exists, so only the first command line counts.
    bool cmd(bool is_new, arguments args) override {
        if (!is_new || args.empty())
            return true;
        if (voip_provider* stack = modman::find_interface<voip_provider>(args[0]))
            modular_to_api(&owner())->interfaces().add(*stack);
        return true;
    }
};

front_end_handler<pbx_voip> voip_binding_handler("pbx_voip");

} // namespace

} // namespace tarv_os
