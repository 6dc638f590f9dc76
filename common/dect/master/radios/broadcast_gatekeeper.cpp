#include "common/dect/master/radios/broadcast_gatekeeper.h"

#include "common/dect/master/context/master_context.h"
#include "common/dect/master/radios/dectmaster_bc.h"

namespace tarv_os {

broadcast_gatekeeper::broadcast_gatekeeper(master_context& master) : master_(master) {}

broadcast_gatekeeper::~broadcast_gatekeeper() = default;

void broadcast_gatekeeper::update() {
    if (gatekeeper_)
        return gatekeeper_->set_name(master_.gatekeeper_name());
    if (!master_.neighbours.radios)
        return;
    gatekeeper_ = std::make_unique<dectmaster_bc>(master_);
    if (master_.role.acting())
        gatekeeper_->activate();
}

void broadcast_gatekeeper::activate() {
    if (gatekeeper_)
        gatekeeper_->activate();
}

void broadcast_gatekeeper::deactivate() {
    if (gatekeeper_)
        gatekeeper_->deactivate();
}

std::vector<dectmaster_reg_if*> broadcast_gatekeeper::radios() const {
    std::vector<dectmaster_reg_if*> all;
    if (gatekeeper_)
        for (const auto& radio : gatekeeper_->all())
            all.push_back(radio.get());
    return all;
}

dectmaster_reg_if* broadcast_gatekeeper::find(context_t handle) const {
    for (dectmaster_reg_if* radio : radios())
        if (radio->handle() == handle)
            return radio;
    return nullptr;
}

dectmaster_reg_if* broadcast_gatekeeper::find_name(std::string_view name) const {
    for (dectmaster_reg_if* radio : radios())
        if (radio->name() == name)
            return radio;
    return nullptr;
}

std::string broadcast_gatekeeper::document() const {
    return gatekeeper_ ? gatekeeper_->document() : "<bc-regs/>\r\n";
}

void broadcast_gatekeeper::closed(serial* object) {
    if (object == gatekeeper_.get())
        gatekeeper_.reset();
}

} // namespace tarv_os
