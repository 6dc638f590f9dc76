#include "common/dect/master/radios/broadcast_gatekeeper.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_bc {};

broadcast_gatekeeper::broadcast_gatekeeper(master_context& master) : master_(master) {}

broadcast_gatekeeper::~broadcast_gatekeeper() {}

void broadcast_gatekeeper::update() {}

void broadcast_gatekeeper::activate() {}

void broadcast_gatekeeper::deactivate() {}

std::vector<dectmaster_reg_if*> broadcast_gatekeeper::radios() const {
    return {};
}

dectmaster_reg_if* broadcast_gatekeeper::find(context_t) const {
    return {};
}

dectmaster_reg_if* broadcast_gatekeeper::find_name(std::string_view) const {
    return {};
}

std::string broadcast_gatekeeper::document() const {
    return {};
}

void broadcast_gatekeeper::closed(serial*) {}

} // namespace tarv_os
