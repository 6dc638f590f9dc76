#include "common/dect/master/peers/mirror_link.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_mirror {};

mirror_link::mirror_link(master_context& master) : master_(master) {}

mirror_link::~mirror_link() {}

void mirror_link::connect(const char*, const char*) {}

void mirror_link::update() {}

void mirror_link::activate() {}

void mirror_link::release() {}

void mirror_link::send(const dect_message&) {}

ip_addr mirror_link::peer() const {
    return {};
}

void mirror_link::write_xml(xml_io&, xml_io::index) const {}

std::string mirror_link::standbys_document() const {
    return {};
}

void mirror_link::closed(serial*) {}

} // namespace tarv_os
