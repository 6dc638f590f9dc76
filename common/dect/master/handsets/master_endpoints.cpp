#include "common/dect/master/handsets/master_endpoints.h"

namespace tarv_os {

master_endpoints::~master_endpoints() {}

dectmaster_ep* master_endpoints::find(std::string_view) const {
    return {};
}

dectmaster_ep* master_endpoints::find_number(std::string_view) const {
    return {};
}

dectmaster_ep* master_endpoints::find_context(context_t) const {
    return {};
}

void master_endpoints::handset_added(dectendpoint_if&) {}

void master_endpoints::handset_changed(dectendpoint_if&, uint16_t) {}

void master_endpoints::handset_removed(dectendpoint_if&) {}

void master_endpoints::update_keys() {}

void master_endpoints::rebuild_emergency() {}

void master_endpoints::add_all() {}

void master_endpoints::remove_all() {}

std::unique_ptr<dectmaster_ep> master_endpoints::make_trunk(const ep_registration_config&) {
    return {};
}

void master_endpoints::close(std::unique_ptr<dectmaster_ep>) {}

void master_endpoints::pbx_event(context_t, serial*, event&) {}

void master_endpoints::closed(serial*) {}

void master_endpoints::add(dectmaster_eps_monitor&) {}

} // namespace tarv_os
