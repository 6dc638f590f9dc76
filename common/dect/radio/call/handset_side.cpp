#include "common/dect/radio/call/handset_side.h"

#include "common/voip/fty_event.h"

namespace tarv_os {

void handset_side::to_air(event e, std::vector<event> facilities) {
    if (leg_)
        leg_->to_air(std::move(e), std::move(facilities));
}

void handset_side::send_facility(event facility) {
    if (leg_)
        leg_->send_facility(std::move(facility));
}

void handset_side::play(uint8_t signal) {
    if (leg_)
        leg_->play(signal);
}

void handset_side::pause() {
    if (leg_)
        leg_->pause_media();
}

void handset_side::unpause() {
    if (leg_)
        leg_->unpause_media();
}

// ---- Texts

static unsigned number_of(const radio_master_leg* leg) {
    return leg ? leg->number() : 0;
}

void handset_side::show(const octets& text) {
    if (leg_)
        leg_->show(byte_view(text).characters());
}

void handset_side::show_event(const radio_master_leg* leg, event& e,
                              std::vector<event>& facilities) {
    if (display_)
        show(display_->network_event(number_of(leg), e, facilities));
}

void handset_side::show_signal(const radio_master_leg* leg, uint8_t signal) {
    event info = sig_event_info{.signal = {signal}};
    std::vector<event> none;
    show_event(leg, info, none);
}

void handset_side::show_sent(const radio_master_leg* leg, const event& e, const event& facility) {
    if (display_)
        show(display_->handset_event(number_of(leg), e, facility));
}

void handset_side::update_display(const radio_master_leg& leg, const event& facility) {
    if (display_)
        display_->handset_event(leg.number(), sig_event_facility{}, facility);
}

void handset_side::show_keys(const radio_master_leg* leg, std::string_view keys) {
    if (!display_)
        return;
    octets text;
    for (const char key : keys)
        text = display_->echo_key(number_of(leg), static_cast<uint8_t>(key));
    show(text);
}

void handset_side::show_state(const radio_master_leg* leg) {
    if (display_ && leg)
        show(display_->take_display(leg->number()));
}

void handset_side::show_notice(const radio_master_leg& leg) {
    if (display_)
        show(display_->call_notice(leg.number()));
}

void handset_side::mark(const radio_master_leg& leg) {
    if (display_)
        show(display_->mark_call(leg.number(), true));
}

void handset_side::unmark(const radio_master_leg& leg) {
    if (display_)
        show(display_->mark_call(leg.number(), false));
}

void handset_side::show_member(const radio_master_leg& leg, member result) {
    if (display_)
        show(display_->conference_result(leg.number(), static_cast<uint32_t>(result)));
}

void handset_side::show_conference(const radio_master_leg& unit) {
    if (display_)
        show(display_->show_conference(unit.number()));
}

// ---- Waiting calls

static std::optional<uint32_t> waiting_status(master_leg_state state) {
    switch (state) {
    case master_leg_state::ringing:
    case master_leg_state::waiting:
        return 4;
    case master_leg_state::connected:
    case master_leg_state::hold:
        return 5;
    case master_leg_state::disc_out:
    case master_leg_state::disc_in:
    case master_leg_state::released:
        return 7;
    case master_leg_state::init:
    case master_leg_state::postponed:
    case master_leg_state::dialing:
    case master_leg_state::proceeding:
    case master_leg_state::alerting:
    case master_leg_state::paging:
    case master_leg_state::proceeding_here:
        break;
    }
    return {};
}

void handset_side::report_waiting(const radio_master_leg& leg) {
    if (const auto status = waiting_status(leg.state()))
        send_facility(fty_event_tarvelonics_waiting_call{
            .call_id = leg.number(),
            .state = *status,
            .party = {leg.remote().number, leg.remote().h323},
            .name = ucs2_text::from_utf8(leg.remote().dn.view())});
}

} // namespace tarv_os
