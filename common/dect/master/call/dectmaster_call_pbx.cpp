#include "common/dect/master/call/dectmaster_call.h"

#include "common/dect/dect_text.h"
#include "common/dect/master/call/call_event_rules.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/handset_locations.h"
#include "common/dect/master/trunks/trunk_table.h"
#include "common/voip/ph_event.h"

#include <cstring>

namespace tarv_os {

void dectmaster_call::serial_event(serial* sender, event& e) {
    if (ended_ || !sender)
        return;
    if (sender == pbx_.get_call())
        pbx_event(e);
    else if (sender == pbx_.channel())
        pbx_channel_event(e);
}

void dectmaster_call::pbx_event(event& e) {
    if (master_.options.discard_gk_display)
        drop_display(e);
    if (!master_.options.allow_rtp_dtmf)
        drop_rtp_dtmf(e);
    if (e.is<sig_event_status>())
        return master_.trunks.answer_received(pbx_.stack());
    if (const auto* info = e.as<sig_event_media_info>())
        return media_.record(master_call_media::side::pbx, *info);
    if (auto* fault = e.as<log_event_error>())
        return record_.fault(std::move(*fault), dialling_.remote());
    if (dispatch<&dectmaster_call::on_pbx_disc, &dectmaster_call::on_pbx_rel>(*this, e))
        return;
    leg* const to = legs.selected();
    if (!to)
        return pbx_event_while_offered(e);
    // These handlers adapt the event. Then the handset's radio gets it.
    if (dispatch<&dectmaster_call::on_pbx_setup_ack, &dectmaster_call::on_pbx_call_proc,
                 &dectmaster_call::on_pbx_progress, &dectmaster_call::on_pbx_alert,
                 &dectmaster_call::on_pbx_conn, &dectmaster_call::on_pbx_channels,
                 &dectmaster_call::on_pbx_facility>(*this, e, *to) ||
        e.is<sig_event_info, sig_event_user_info>())
        to->send(std::move(e));
}

// ---- Before a leg is selected

void dectmaster_call::pbx_event_while_offered(event& e) {
    const std::vector<leg*> offered = legs.offered();
    if (auto* info = e.as<sig_event_info>()) {
        if (info->display)
            pbx_display_ = std::move(info->display);
        for (leg* to : offered)
            to->send(
                sig_event_info{.cdpn = info->cdpn, .keypad = info->keypad, .signal = info->signal});
    } else if (e.is<sig_event_user_info>()) {
        for (leg* to : offered)
            to->send(e.clone());
    } else if (const auto* facility = e.as<sig_event_facility>()) {
        for (leg* to : offered)
            to->send(sig_event_facility{.facilities = to->fty_to_radio(facility->facilities)});
    }
}

// ---- With a selected leg, which receives the event after the handler returns

void dectmaster_call::on_pbx_setup_ack(sig_event_setup_ack& ack, leg&) {
    record_.line("%s < SetupAck", ipei());
    phase_ = phase::pbx_awaits_digits;
    ack.in_band_info |= master_.trunk_mode(); // a trunk sends its dial tone in-band
}

void dectmaster_call::on_pbx_call_proc(sig_event_call_proc&, leg&) {
    record_.line("%s < CallProc", ipei());
    phase_ = phase::pbx_proceeds;
}

// Sends the media first, as SIG_CHANNELS: a radio ignores media in a progress message.
void dectmaster_call::on_pbx_progress(sig_event_progress& progress, leg& to) {
    if (!progress.media.channels)
        return;
    media_.pbx.read_address(progress.media.channels);
    const int16_t channel = std::exchange(progress.media.channel, 0);
    to.send(sig_event_channels{.media = std::exchange(progress.media, {})});
    progress.media = {.command = channels_command::select, .channel = channel};
}

void dectmaster_call::on_pbx_alert(sig_event_alert& alert, leg& to) {
    media_.pbx.read_address(alert.media.channels);
    record_.line("%s < Alert (%a:%u,%a:%u)", ipei(), media_.radio.addr, media_.radio.port,
                 media_.pbx.addr, media_.pbx.port);
    phase_ = phase::pbx_alerts;
    record_.start_duration();
    alert.facilities = to.fty_to_radio(alert.facilities);
}

void dectmaster_call::on_pbx_conn(sig_event_conn& conn, leg& to) {
    media_.pbx.read_address(conn.media.channels);
    record_.line("%s < Conn (%a:%u,%a:%u)", ipei(), media_.radio.addr, media_.radio.port,
                 media_.pbx.addr, media_.pbx.port);
    phase_ = phase::connected;
    record_.start_duration();
    conn.facilities = to.fty_to_radio(conn.facilities);
    dialling_.connected();
}

void dectmaster_call::on_pbx_channels(sig_event_channels& channels, leg&) {
    media_.pbx.read_address(channels.media.channels);
}

void dectmaster_call::on_pbx_facility(sig_event_facility& facility, leg& to) {
    facility.facilities = to.fty_to_radio(facility.facilities);
}

// ---- Clearing

void dectmaster_call::on_pbx_disc(sig_event_disc& disc) {
    record_.line("%s < Disc %u", ipei(), disc.cause.value());
    legs.withdraw();
    phase_ = phase::pbx_disconnects;
    moves_on_ = other_trunk(disc.cause);
    if (moves_on_)
        return pbx_.send(sig_event_disc{});
    if (leg* to = legs.selected()) {
        if (master_.trunk_mode() && disc.cause.value() == cause_no_circuit) {
            disc.signal = {call_signal::congestion};
            const uint8_t language = master_.locations.features_of(ipei()).language;
            if (const char* shown = dect_text(language, dect_text_id::all_lines_busy))
                disc.display = octets(shown, strlen(shown));
        }
        return to->send(std::move(disc));
    }
    if (legs.empty())
        return pbx_.send(sig_event_disc{});
    const std::vector<leg*> offered = legs.offered();
    for (leg* to : offered)
        to->send(sig_event_disc{.cause = disc.cause});
}

void dectmaster_call::on_pbx_rel(sig_event_rel& rel) {
    legs.withdraw();
    if (std::exchange(moves_on_, false)) // decided at SIG_DISC: the release may lack the cause
        rel.cause = cause_ie::of(cause_channel_unavailable);
    if (const running_trunk* trunk = other_trunk(rel.cause))
        return move_to(*trunk);
    record_.line("%s - Rel %u", ipei(), rel.cause.value());
    if (record_.is_from(from::pbx) && rel.cause.value() == cause_answered_elsewhere)
        record_.taken_elsewhere();
    const signaling* trunk = pbx_.stack();
    end(rel);
    if (master_.trunk_mode())
        master_.trunks.call_released(trunk, rel.cause);
}

// ---- Retry on another trunk

const running_trunk* dectmaster_call::other_trunk(const cause_ie& cause) const {
    const bool retries = dialling_.can_repeat() && record_.is_from(from::handset) &&
                         trunk_retries_ && master_.options.pbx_kind() == pbx_type::zuk &&
                         cause.value() == cause_channel_unavailable && get_ep();
    const running_trunk* next = retries ? master_.trunks.next_up(pbx_.stack()) : nullptr;
    return next && next->stack() && next->stack() != pbx_.stack() ? next : nullptr;
}

void dectmaster_call::move_to(const running_trunk& trunk) {
    --trunk_retries_;
    record_.line("%s < Trunk down", ipei());
    sig_event_setup setup = dialling_.repeat();
    trunk.address(setup);
    open_pbx_side(trunk.endpoint->pbx().shared(), setup.media.channel != 0);
    to_pbx(std::move(setup));
    phase_ = phase::begun;
    if (dectmaster_ep* endpoint = get_ep())
        endpoint->send_location_registration(trunk.stack());
}

// ---- The channel

void dectmaster_call::pbx_channel_event(event& e) {
    if (e.is<ph_event_deactivate>())
        pbx_.close_channel();
    else if (e.is<channel_event_msg>() && legs.selected())
        legs.selected()->send_channel(std::move(e));
    else if (auto* fault = e.as<log_event_error>())
        record_.fault(std::move(*fault), dialling_.remote());
}

} // namespace tarv_os
