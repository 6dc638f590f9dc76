// XML of a leg towards the master, for the administration.
#include "common/dect/radio/master_leg/dectradio_confcall.h"

namespace tarv_os {

static const char* state_name(master_leg_state state) {
    switch (state) {
    case master_leg_state::init:
        return "Init";
    case master_leg_state::postponed:
        return "Postponed";
    case master_leg_state::dialing:
        return "Dialing";
    case master_leg_state::proceeding:
        return "Proceeding";
    case master_leg_state::alerting:
        return "Alerting";
    case master_leg_state::paging:
    case master_leg_state::proceeding_here:
        return "Paging";
    case master_leg_state::ringing:
        return "Ringing";
    case master_leg_state::waiting:
        return "Waiting";
    case master_leg_state::connected:
        return "Connected";
    case master_leg_state::hold:
        return "Hold";
    case master_leg_state::disc_out:
        return "Disc-Out";
    case master_leg_state::disc_in:
        return "Disc-In";
    case master_leg_state::released:
        return "Released";
    }
    return "";
}

void dectradio_mastercall::describe(const void* object, packet& into) {
    into.put_tail(
        lib_string("state=0x%04x ",
                   static_cast<int>(static_cast<const dectradio_mastercall*>(object)->state_)));
}

void dectradio_mastercall::write_xml(xml_body_node call) const {
    const auto add = [](xml_body_node to, const char* name) {
        to.document().add_content(to.index(), "\r\n        ");
        return to.add(name);
    };
    const auto describe = [](xml_body_node element, const endpoint_addr& party) {
        element.attribute("e164", std::string(party.number.digits()));
        element.text_if_any("h323", party.h323.utf8()).text_if_any("dn", party.dn);
    };
    const xml_body_node element = call.add("master-call");
    element.attribute("dir", direction_ == call_direction::from_handset ? ">" : "<");
    describe(element, remote());
    element.attribute("state", state_name(state_)).flag("remote-hold", media_.is_held());
    if (const dectradio_confcall* unit = conference_.unit_leg()) {
        add(element, "conference-call")
            .attribute("dir", conference_.is_on() ? "<>" : "|")
            .attribute("e164", std::string(unit->remote().number.digits()))
            .attribute("state", state_name(unit->state()));
        element.document().add_content(element.index(), "\r\n      ");
    }
    if (const radio_master_leg* target = transfer_.target()) {
        describe(add(element, "transfer"), target->remote());
        element.document().add_content(element.index(), "\r\n      ");
    }
}

} // namespace tarv_os
