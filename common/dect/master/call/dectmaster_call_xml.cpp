// XML of a call, for the administration.
#include "common/dect/master/call/dectmaster_call.h"

namespace tarv_os {

static void write_party(xml_body_node element, const endpoint_addr& party) {
    party.write_xml(element.document(), element.index());
}

static const char* phase_name(master_call_phase phase) {
    switch (phase) {
    case master_call_phase::begun:
        return "-";
    case master_call_phase::pbx_awaits_digits:
        return "Incomplete";
    case master_call_phase::pbx_proceeds:
    case master_call_phase::radio_proceeds:
        return "Complete";
    case master_call_phase::pbx_alerts:
    case master_call_phase::radio_alerts:
        return "Alerting";
    case master_call_phase::connected:
        return "Connected";
    case master_call_phase::cleared:
    case master_call_phase::pbx_disconnects:
        return "Disconnecting";
    }
    return nullptr;
}

void dectmaster_call::write_xml(xml_body_node parent) const {
    const bool outgoing = record_.is_from(from::handset);
    const xml_body_node call = parent.add("call");
    call.number_attribute("time", record_.since())
        .attribute("dir", outgoing ? ">>" : "<<")
        .attribute("state", phase_name(phase_));
    if (pbx_.get_call() && pbx_.get_call()->conf_id != call_identifier())
        call.document().add_attrib_hexstring(call.index(), "conf", pbx_.get_call()->conf_id);

    const auto id = static_cast<uint16_t>(number_);
    const xml_body_node handset = call.add("a-leg");
    handset.number_attribute("id", id).attribute("dir", outgoing ? "Out" : "In");
    if (const dectuser_if* user = record_.user())
        write_party(handset, user->address);
    media_.radio.write_xml(handset);

    const xml_body_node pbx = call.add("b-leg");
    pbx.number_attribute("id", id)
        .attribute("dir", outgoing ? "In" : "Out")
        .attribute("state", phase_name(phase_));
    write_party(pbx, dialling_.remote());
    media_.pbx.write_xml(pbx);

    if (const leg* selected = legs.selected())
        call.add("radio").attribute("name", selected->radio_name());
}

} // namespace tarv_os
