#include "common/dect/master/handsets/dectmaster_ep.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_gk_dummy_call {};

dectmaster_ep::dectmaster_ep(master_context& master, serves what, dectendpoint_if* handset,
                             const ep_registration_config&)
    : master_(master), what_(what), context_(0), handset_(handset) {}

dectmaster_ep::~dectmaster_ep() {}

void dectmaster_ep::start_registration() {}

void dectmaster_ep::unregister() {}

void dectmaster_ep::refresh_registration(bool, bool) {}

void dectmaster_ep::send_location_registration() {}

void dectmaster_ep::update_key(const char*) {}

void dectmaster_ep::release_deferred_up() {}

void dectmaster_ep::cf_counter_up() {}

void dectmaster_ep::cf_counter_down() {}

void dectmaster_ep::pbx_event(serial*, event&) {}

void dectmaster_ep::send_status() {}

void dectmaster_ep::write_status_xml(xml_io&, xml_io::index) const {}

std::string dectmaster_ep::xml_line() const {
    return {};
}

} // namespace tarv_os
