#include "common/dect/master/call/call_event_rules.h"
#include "common/dect/master/call/dectmaster_call.h"
#include "common/dect/master/call/paging.h"
#include "common/dect/master/context/master_context.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

// Replaces causes that the PBX doesn't understand on a trunk.
static cause_ie cause_for_pbx(const master_context& master, const cause_ie& cause) {
    if (!master.trunk_mode())
        return cause;
    const bool wex = master.options.pbx_kind() == pbx_type::wex;
    switch (cause.value()) {
    case cause_user_busy:
        return cause_ie::of(cause_call_rejected);
    case cause_no_user_responding:
        return cause_ie::of(wex ? cause_subscriber_absent : cause_normal_unspecified);
    case cause_temporary_failure:
        return cause_ie::of(wex ? cause_normal_unspecified : cause_subscriber_absent);
    }
    return cause;
}

void dectmaster_call::radio_event(leg* from, event e) {
    if (ended_)
        return;
    if (!master_.options.allow_rtp_dtmf)
        drop_rtp_dtmf(e);
    if (!from)
        to_pbx(std::move(e));
    else if (auto* fault = e.as<log_event_error>())
        record_.fault(std::move(*fault), dialling_.remote());
    else if (const auto* info = e.as<sig_event_media_info>())
        media_.record(master_call_media::side::radio, *info);
    else if (legs.selected())
        selected_event(*from, e);
    else
        offer_event(*from, e);
}

void dectmaster_call::radio_channel_event(leg*, event e) {
    if (auto* fault = e.as<log_event_error>())
        return record_.fault(std::move(*fault), dialling_.remote());
    const auto* key = e.as<ph_event_dtmf>();
    if (key && pbx_.channel() && legs.selected())
        dialling_.pressed(key->digit);
    else if (e.is<channel_event_msg>())
        pbx_.send_to_channel(std::move(e));
}

// ---- Before a leg is selected

void dectmaster_call::offer_event(leg& from, event& e) {
    if (auto* alert = e.as<sig_event_alert>()) {
        phase_ = phase::radio_alerts;
        media_.radio.read_address(alert->media.channels);
        record_.line("%s > Alert %s (%a:%u,%a:%u)", ipei(), from.radio_name(), media_.radio.addr,
                     media_.radio.port, media_.pbx.addr, media_.pbx.port);
        alert->facilities = from.fty_to_pbx(alert->facilities);
        select_leg(from, std::move(e));
    } else if (const auto* conn = e.as<sig_event_conn>()) {
        phase_ = phase::connected;
        media_.radio.read_address(conn->media.channels);
        record_.line("%s > Conn %s (%a:%u,%a:%u)", ipei(), from.radio_name(), media_.radio.addr,
                     media_.radio.port, media_.pbx.addr, media_.pbx.port);
        select_leg(from, std::move(e));
    } else if (e.is<sig_event_disc>()) {
        from.send(sig_event_rel{});
    } else if (auto* rel = e.as<sig_event_rel>()) {
        on_offer_released(*rel, from);
    } else if (auto* facility = e.as<sig_event_facility>()) {
        facility->facilities = from.fty_to_pbx(facility->facilities);
        to_pbx(std::move(e));
    }
}

void dectmaster_call::select_leg(leg& chosen, event answer) {
    record_.start_duration();
    response_timer_.stop();
    to_pbx(std::move(answer));
    if (ended_)
        return;
    legs.select(chosen);
    if (pbx_display_)
        chosen.send(sig_event_info{.display = std::exchange(pbx_display_, {})});
}

// Called when the offer has no leg any more: the last leg was released, or a cause such as "busy"
// has ended all legs.
void dectmaster_call::on_offer_released(sig_event_rel& rel, leg& from) {
    record_.line("%s > Rel %u", ipei(), rel.cause.value());
    response_timer_.stop();
    if (rel.cause.value() == cause_handset_lost)
        record_.report_abnormal_release(legs, from, rel.cause, dialling_.remote());
    if (rel.cause.value() == cause_user_busy)
        record_.delivered();
    rel.cause = cause_for_pbx(master_, rel.cause);
    phase_ = phase::cleared;
    to_pbx(std::move(rel));
}

// ---- With a selected leg

void dectmaster_call::selected_event(leg& from, event& e) {
    dispatch<&dectmaster_call::on_setup, &dectmaster_call::on_info, &dectmaster_call::on_channels,
             &dectmaster_call::on_call_proc, &dectmaster_call::on_alert, &dectmaster_call::on_conn,
             &dectmaster_call::on_facility, &dectmaster_call::on_user_info,
             &dectmaster_call::on_disc, &dectmaster_call::on_rel>(*this, e, from);
}

void dectmaster_call::on_setup(sig_event_setup& setup, leg& from) {
    for (packet& facility : fty_encode(from.take_held_facilities()))
        setup.facilities.add(std::move(facility));
    media_.radio.read_address(setup.media.channels);
    record_.line("%s > Setup %s (%a:%u,-)", ipei(), from.radio_name(), media_.radio.addr,
                 media_.radio.port);
    setup.reference = 0;
    if (dialling_.setup(setup) == handset_dialling::next::forward)
        to_pbx(std::move(setup));
    else
        from.send(sig_event_setup_ack{.in_band_info = master_.trunk_mode()});
}

void dectmaster_call::on_info(sig_event_info& info, leg&) {
    if (dialling_.info(info, phase_) == handset_dialling::next::forward)
        to_pbx(std::move(info));
}

void dectmaster_call::on_channels(sig_event_channels& channels, leg&) {
    media_.radio.read_address(channels.media.channels);
    to_pbx(std::move(channels));
}

void dectmaster_call::on_call_proc(sig_event_call_proc& proc, leg&) {
    record_.line("%s > CallProc", ipei());
    phase_ = phase::radio_proceeds;
    to_pbx(std::move(proc));
}

void dectmaster_call::on_alert(sig_event_alert& alert, leg& from) {
    if (pbx_.channel())
        record_.delivered();
    phase_ = phase::radio_alerts;
    record_.start_duration();
    media_.radio.read_address(alert.media.channels);
    record_.line("%s > Alert %s (%a:%u,%a:%u)", ipei(), from.radio_name(), media_.radio.addr,
                 media_.radio.port, media_.pbx.addr, media_.pbx.port);
    to_pbx(std::move(alert));
}

void dectmaster_call::on_conn(sig_event_conn& conn, leg&) {
    if (pbx_.channel())
        record_.delivered();
    phase_ = phase::connected;
    record_.start_duration();
    media_.radio.read_address(conn.media.channels);
    record_.line("%s > Conn (%a:%u,%a:%u)", ipei(), media_.radio.addr, media_.radio.port,
                 media_.pbx.addr, media_.pbx.port);
    conn.display = {};
    to_pbx(std::move(conn));
}

void dectmaster_call::on_facility(sig_event_facility& facility, leg& from) {
    facility.facilities = from.fty_to_pbx(facility.facilities);
    to_pbx(std::move(facility));
}

void dectmaster_call::on_user_info(sig_event_user_info& info, leg&) {
    to_pbx(std::move(info));
}

// ---- Clearing

void dectmaster_call::on_disc(sig_event_disc& disc, leg& from) {
    if (&from == legs.selected() && leg_clears(disc.cause, from, "Disc"))
        to_pbx(std::move(disc));
    else
        from.send(sig_event_rel{});
}

void dectmaster_call::on_rel(sig_event_rel& rel, leg& from) {
    rel.facilities = from.fty_to_pbx(rel.facilities);
    if (leg_clears(rel.cause, from, "Rel"))
        to_pbx(std::move(rel));
}

// Returns false if the call goes on: the handset has moved, and its new radio is offered the call.
bool dectmaster_call::leg_clears(cause_ie& cause, leg& from, const char* step) {
    record_.line("%s > %s %u", ipei(), step, cause.value());
    if (!legs.offered().empty()) { // the new radio is being called already
        legs.release_selected();
        return false;
    }
    dectmaster_ep* const endpoint = get_ep();
    if (cause.value() == cause_handset_lost || cause.value() == cause_interworking) {
        record_.report_abnormal_release(legs, from, cause, dialling_.remote());
    } else if (cause == master_.options.rejected_cause() && !record_.is_delivered()) {
        record_.delivered();
    } else if (cause.value() == cause_answered_elsewhere && legs.setup() && endpoint) {
        legs.release_selected();
        master_.pages.start(*this, endpoint, *legs.setup(), legs.facilities());
        return false;
    }
    cause = cause_for_pbx(master_, cause);
    dialling_.stop();
    phase_ = phase::cleared;
    return true;
}

} // namespace tarv_os
