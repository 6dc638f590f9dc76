#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

void handset_conference::start() {
    if (parts_.legs.conference())
        return;
    const text number = parts_.registration->settings().conf_unit_number;
    if (number.view().empty()) {
        if (radio_master_leg* const active = parts_.legs.active())
            active->send_to_master(sig_event_info{.keypad = octets(byte_view("!3"))});
        return;
    }
    radio_master_leg& unit = parts_.calls.call_out(leg_place::conference);
    parts_.handset.show_member(unit, handset_side::member::joined);
    unit.send_to_master(parts_.calls.setup_to(party_number::from_text(number.view())));
}

void handset_conference::connected(radio_master_leg& unit, sig_event_conn& conn) {
    conn.cn = {};
    conn.cn_name = ucs2_text(u"Conference call");
    if (const radio_master_leg* const active = parts_.legs.active())
        parts_.legs.move(*active, leg_place::held);
    parts_.signals.set(call_signal::off);
    parts_.handset.pause();
    parts_.handset.unpause();
    for (radio_master_leg* const member : parts_.legs.all(leg_place::held)) {
        member->open_conference_leg(unit.remote().number);
        parts_.handset.show_member(*member, handset_side::member::joined);
    }
    parts_.handset.show_conference(unit);
}

radio_master_leg* handset_conference::last_member() const {
    // Until the conference unit has answered, the handset still has an active leg.
    radio_master_leg* const active = parts_.legs.active();
    return active ? active : parts_.legs.newest(leg_place::held);
}

// Resumes a member's media with the codecs that the handset can receive.
static event media_are_back(const handset_side& handset) {
    return channel_event_unpause_done{.channels = handset.channels()};
}

void handset_conference::end(radio_master_leg* next) {
    radio_master_leg* const unit = parts_.legs.conference();
    if (!unit)
        return;
    parts_.calls.release(*unit, cause_ie::of(cause_normal));
    for (radio_master_leg* const member : parts_.legs.all(leg_place::held)) {
        member->close_conference_leg();
        if (member != next) {
            member->remote_hold();
            member->media().send_channel_event(media_are_back(parts_.handset));
        }
        parts_.handset.show_member(*member, handset_side::member::left);
    }
    parts_.calls.activate(next);
    if (radio_master_leg* const active = parts_.legs.active()) {
        active->media().send_channel_event(channel_event_unpause{});
        parts_.handset.show_state(active);
    } else {
        parts_.signals.set(call_signal::reorder);
        parts_.menu.close();
    }
}

void handset_conference::member_lost_unit(radio_master_leg& leg) {
    if (!parts_.legs.conference())
        return;
    parts_.handset.show_member(leg, handset_side::member::failed);
    parts_.signals.refuse();
    leg.media().send_channel_event(media_are_back(parts_.handset));
}

} // namespace tarv_os
