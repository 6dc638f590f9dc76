#include "common/dect/master/peers/standby_masters.h"

#include "common/dect/master/master_context.h"
#include "common/lib/str.h"

namespace tarv_os {

standby_masters::standby_masters(master_context& master) : master_(master) {}

standby_masters::~standby_masters() {}

void standby_masters::load() {
    const auto stored = the_vars ? the_vars->read("MASTER", "STANDBY") : std::nullopt;
    if (stored)
        address_ = str::to_ip(stored->str()).address;
}

dectmaster_reg* standby_masters::find(std::string_view) const {
    return {};
}

dectmaster_reg* standby_masters::find_handle(context_t) const {
    return {};
}

void standby_masters::forget_address() {}

ip_addr standby_masters::alternate_master() const {
    return {};
}

void standby_masters::admit(std::unique_ptr<dectmaster_reg>) {}

void standby_masters::leave(dectmaster_reg&) {}

void standby_masters::radio_changed(const dectmaster_reg&, radio_change) {}

void standby_masters::anonymous_handset(const dectendpoint_if&, handset_change) {}

void standby_masters::take_radio(const standby_radio&) {}

std::string standby_masters::document() const {
    return {};
}

void standby_masters::closed(serial*) {}

} // namespace tarv_os
