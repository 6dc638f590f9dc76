// The sub-object "pbx_voip": gives the PBX a further protocol stack at which phones register.
#include "common/os/modular.h"
#include "common/pbx/module/dyn_instances.h"
#include "common/pbx/module/pbx_settings.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/voip_interfaces.h"

namespace tarv_os {

namespace {

class pbx_voip final : public modular_entity {
public:
    MEM_CLASS(pbx_voip, "pbx_voip")

    using modular_entity::modular_entity;

private:
    // An interface stays for as long as the PBX, so only the first line counts.
    bool cmd(bool is_new, arguments args) override {
        if (!is_new || args.empty())
            return true;
        if (voip_provider* stack = modman::find_interface<voip_provider>(args[0]))
            modular_to_api(&owner())->interfaces().add(*stack);
        return true;
    }
};

class pbx_voip_handler final : public modular_handler {
public:
    pbx_voip_handler() : modular_handler("pbx_voip") {}

    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        pbx_api* pbx = modular_to_api(&owner);
        if (!pbx)
            return nullptr;
        if (!pbx->settings().is_dyn_instance)
            pbx->instances().cmd(args);
        return std::make_unique<pbx_voip>(owner, args);
    }
} voip_binding_handler;

} // namespace

} // namespace tarv_os
