#include "common/dect/master/radios/radio_table.h"

namespace tarv_os {

void radio_table::load() {}

dectmaster_reg* radio_table::find(std::string_view) const {
    return {};
}

dectmaster_reg* radio_table::find_renamed(std::string_view) const {
    return {};
}

dectmaster_reg* radio_table::find_handle(context_t) const {
    return {};
}

dectmaster_reg_if* radio_table::destination(context_t) const {
    return {};
}

dectmaster_reg& radio_table::add(std::string, radio_kind, std::string_view) {
    assertion_failed("radio_table");
}

void radio_table::rename(dectmaster_reg&, std::string) {}

void radio_table::set_id(dectmaster_reg&, std::string_view) {}

void radio_table::remove(dectmaster_reg&) {}

void radio_table::admit(dectmaster_reg&, const ip_addr&, uint16_t) {}

void radio_table::leave(dectmaster_reg&) {}

void radio_table::take_region_code() {}

void radio_table::clear_statistics() {}

void radio_table::write_xml(xml_io&, xml_io::index) const {}

void radio_table::write_xml(const dectmaster_reg&, xml_io&, xml_io::index) {}

void radio_table::send(const dectmaster_reg&, dect_message) {}

void radio_table::send(context_t, const packet&) {}

void radio_table::send_to_all(const dect_message&, const dectmaster_reg*) {}

void radio_table::send_info(const dectmaster_reg&) {}

void radio_table::send_info() {}

void radio_table::configure(dectmaster_reg&, radio_setup) {}

void radio_table::add(dectmaster_radios_monitor&) {}

} // namespace tarv_os
