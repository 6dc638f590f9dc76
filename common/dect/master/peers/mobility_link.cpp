#include "common/dect/master/peers/mobility_link.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_mmreg {};

mobility_link::mobility_link(master_context& master) : master_(master) {}

mobility_link::~mobility_link() {}

void mobility_link::load_password() {
    const auto stored = the_vars ? the_vars->read("MASTER", "MM-PWD") : std::nullopt;
    if (stored)
        password_ = stored->str();
}

void mobility_link::set_password(std::string_view) {}

void mobility_link::rebuild() {}

void mobility_link::start() {}

void mobility_link::unregister() {}

bool mobility_link::is_up() const {
    return {};
}

void mobility_link::announce() {}

void mobility_link::configure() {}

void mobility_link::inform() {}

void mobility_link::handset_added(const dectendpoint_if&) {}

void mobility_link::handset_removed(const dectendpoint_if&) {}

void mobility_link::users_complete() {}

void mobility_link::send(dect_message) {}

void mobility_link::write_xml(xml_io&, xml_io::index) const {}

void mobility_link::closed(serial*) {}

} // namespace tarv_os
