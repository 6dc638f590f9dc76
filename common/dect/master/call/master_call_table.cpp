#include "common/dect/master/call/master_call_table.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_call {};

class dectmaster_radio_call {};

master_call_table::master_call_table(master_context& master) : master_(master) {}

master_call_table::~master_call_table() {}

dectmaster_call& master_call_table::add(dectmaster_ep&, const shared_signaling&, from,
                                        sig_event_setup&) {
    assertion_failed("master_call_table");
}

dectmaster_call_if* master_call_table::add_for_leg(dectmaster_radio_call_if&, dectmaster_ep&,
                                                   sig_event_setup&, const std::vector<event>&) {
    return {};
}

void master_call_table::offer(dectmaster_call_if&, context_t, leg_offer::leg_kind) {}

dectmaster_call* master_call_table::find_selected_at_radio(const dectmaster_ep&) const {
    return {};
}

dectmaster_radio_call_if* master_call_table::running_leg(const dectmaster_ep&) const {
    return {};
}

bool master_call_table::on_trunk(const signaling&, event) {
    return {};
}

void master_call_table::release_pbx(const dectmaster_ep&) {}

void master_call_table::radio_gone(context_t) {}

void master_call_table::closed(serial*) {}

void master_call_table::write_xml(xml_io&, xml_io::index) const {}

void master_call_table::write_xml(xml_io&, xml_io::index, uint16_t) const {}

void master_call_table::clear(uint16_t, const call_identifier&) {}

} // namespace tarv_os
