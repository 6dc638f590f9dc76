#include "common/dect/master/handsets/handset_locations.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_location_upd {};

handset_locations::handset_locations(master_context& master) : master_(master) {}

handset_locations::~handset_locations() {}

void handset_locations::reported(dectmaster_reg&, const handset_location&) {}

void handset_locations::given_up(dectmaster_reg&, const std::string&) {}

void handset_locations::cancel_confirmed(dectmaster_reg&, const std::string&) {}

void handset_locations::called(dectmaster_reg&, const std::string&) {}

void handset_locations::refresh(dectmaster_ep&, dectmaster_reg&) {}

void handset_locations::cancel(const std::string&, const char*) {}

void handset_locations::radio_gone(context_t) {}

void handset_locations::move(dectmaster_ep&, dectmaster_ep&) {}

bool handset_locations::pending(const dectmaster_ep&) const {
    return {};
}

} // namespace tarv_os
