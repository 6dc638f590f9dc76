// The interfaces of a PBX for people, applications and further protocol stacks. Each is a
// sub-object of the module "pbx".
#pragma once

#include "common/os/modular.h"

namespace tarv_os {

// Stores the command line of a sub-object, so that further PBXs can get the same sub-object. False
// if the owner isn't a PBX.
bool store_front_end(modular& owner, arguments args);

// Example: static front_end_handler<pbx_client> client_handler("pbx_client");
template <class Entity>
class front_end_handler final : public modular_handler {
public:
    using modular_handler::modular_handler;
    std::unique_ptr<modular_entity> create(modular& owner, arguments args) override {
        return store_front_end(owner, args) ? std::make_unique<Entity>(owner, args) : nullptr;
    }
};

} // namespace tarv_os
