#include "common/dect/radio/air/incoming_handovers.h"

#include "common/dect/radio/interface/master_leg.h"
#include "common/os/debug.h"

namespace tarv_os {

// ---- Another radio asks for the call

bool incoming_handovers::start(dectradio_reg_if& registration, sig_event_setup& setup,
                               std::unique_ptr<facility_entity>& entity, const event& handover) {
    const bool can_ask_handset = context_.handset.has_air_call() || any();
    if (!context_.media.is_open() || pending() || !can_ask_handset)
        return false;
    auto made =
        std::make_unique<dectradio_handover_in>(context_.radio, registration, &context_.owner,
                                                context_.ipei, std::move(entity), setup.addr);
    dectradio_handover_in& leg = *made;
    leg.handle_setup(std::move(setup));
    if (!leg.open_media(context_.media)) {
        constexpr uint32_t no_resources = 0x30101;
        context_.self.send(context_.radio.users.log(),
                           log_event_error{.code = no_resources,
                                           .message = "Necessary CPU resources are not available.",
                                           .source = context_.self.name()});
        legs_.push_back(std::move(made));
        leg.send(sig_event_rel{.cause = cause_ie::of(cause_resource_unavailable)});
        return true;
    }
    new_leg_ = &leg;
    for (const auto& earlier : legs_)
        earlier->request_handover(handover.clone());
    if (context_.handset.has_air_call()) {
        handset_asked_ = true;
        context_.handset.send_facility(handover.clone());
    }
    legs_.push_back(std::move(made));
    return true;
}

bool incoming_handovers::pending() const {
    return handset_asked_ ||
           std::ranges::any_of(legs_, [](const auto& leg) { return leg->result_pending(); });
}

// ---- The handset's answer

bool incoming_handovers::end_request(dectradio_handover_in* at) {
    return at ? at->take_result() : std::exchange(handset_asked_, false);
}

void incoming_handovers::on_facilities(dectradio_handover_in* from,
                                       const std::vector<event>& facilities) {
    for (const event& each : facilities) {
        const auto* result = each.as<fty_event_tarvelonics_handover_result>();
        if (result && end_request(from))
            on_result(*result);
        else if (from && each.is<fty_event_tarvelonics_handover_complete>())
            complete(*from, each);
    }
}

void incoming_handovers::on_result(const fty_event_tarvelonics_handover_result& result) {
    dectradio_handover_in* const to = std::exchange(new_leg_, nullptr);
    if (!to)
        return;
    if (!result.error)
        return hand_over(*to, result);
    debug::printf("DECTRADIO_CALL: HANDOVER RESULT error = %u", result.error);
    to->send(sig_event_disc{.cause = cause_ie::of(cause_interworking)});
}

call_media incoming_handovers::master_media() const {
    radio_master_leg* const leg = context_.call.media_leg();
    return {.channels = leg ? leg->media().channels() : packet(),
            .command = channels_command::select,
            .channel = any_channel};
}

// Sends the new radio the events that lead to the present state of the call.
void incoming_handovers::hand_over(dectradio_handover_in& to, event result) {
    call_media media = master_media();
    std::vector<event> facilities = event_list(std::move(result));
    switch (context_.handset.state()) {
    case air_state::alerting:
        to.send(sig_event_alert{.media = std::move(media), .in_band_info = true},
                std::move(facilities));
        break;
    case air_state::ringing:
        to.send(sig_event_alert{.media = std::move(media),
                                .in_band_info = true,
                                .signal = {call_signal::ring_internal}},
                std::move(facilities));
        break;
    case air_state::connected:
        if (!media.channels)
            media.channels = packet_from_type(channels_type::relay);
        to.send(sig_event_conn{.media = std::move(media)}, std::move(facilities));
        break;
    case air_state::disc_sent:
    case air_state::disc_received:
        to.send(sig_event_disc{});
        break;
    case air_state::init:
    case air_state::setup_sent:
    case air_state::setup_received:
    case air_state::setup_ack_sent:
    case air_state::setup_ack_received:
    case air_state::call_proc_sent:
    case air_state::released:
        to.send(sig_event_setup_ack{.in_band_info = true});
        to.send(sig_event_channels{.media = std::move(media)});
        to.send(sig_event_facility{}, std::move(facilities));
        break;
    }
    if (const uint8_t signal = context_.call.signal(); signal != call_signal::off)
        to.send(sig_event_info{.signal = {signal}});
}

void incoming_handovers::complete(dectradio_handover_in& leg, const event& completion) {
    leg.handset_arrived();
    for (const auto& other : legs_)
        if (other.get() != &leg)
            other->send_facility(completion.clone());
    context_.handset.send_facility(completion.clone());
    switch (context_.handset.state()) {
    case air_state::setup_received:
    case air_state::setup_ack_sent:
    case air_state::call_proc_sent:
    case air_state::alerting:
    case air_state::connected:
        leg.activate_media();
        break;
    case air_state::ringing: // media follow when the handset answers
    case air_state::init:
    case air_state::setup_sent:
    case air_state::setup_ack_received:
    case air_state::disc_sent:
    case air_state::disc_received:
    case air_state::released:
        break;
    }
}

// ---- Legs that end without an answer

void incoming_handovers::reject_new_radio() {
    if (new_leg_ && !pending())
        new_leg_->send(sig_event_disc{});
}

void incoming_handovers::air_call_released() {
    if (end_request(nullptr))
        reject_new_radio();
}

void incoming_handovers::leg_released(dectradio_handover_in& leg) {
    const auto found = std::ranges::find(legs_, &leg, &std::unique_ptr<dectradio_handover_in>::get);
    if (found == legs_.end())
        return;
    closing_.push_back(std::move(*found));
    legs_.erase(found);
    if (new_leg_ == &leg)
        new_leg_ = nullptr;
    else if (end_request(&leg))
        reject_new_radio();
}

void incoming_handovers::leg_closed(dectradio_handover_in& leg) {
    const auto found =
        std::ranges::find(closing_, &leg, &std::unique_ptr<dectradio_handover_in>::get);
    if (found == closing_.end())
        return;
    retire(std::move(*found));
    closing_.erase(found);
}

// ---- Events for the handset

void incoming_handovers::send(const event& e, const packet_list& facilities) {
    for (const auto& leg : legs_)
        if (leg.get() != new_leg_ || e.is<sig_event_rel>())
            leg->send(e.clone(), fty_packets_to_events(facilities));
}

void incoming_handovers::send_facility(const event& facility) {
    for (const auto& leg : legs_)
        leg->send_facility(facility.clone());
}

void incoming_handovers::send_channels() {
    for (const auto& leg : legs_)
        leg->send_channels(master_media());
}

void incoming_handovers::write_xml(xml_body_node dect) const {
    for (const auto& leg : legs_) {
        dect.document().add_content(dect.index(), "        ");
        leg->write_xml(dect);
        dect.document().add_content(dect.index(), "\r\n");
    }
}

} // namespace tarv_os
