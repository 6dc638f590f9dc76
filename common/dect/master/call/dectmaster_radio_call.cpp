#include "common/dect/master/call/dectmaster_radio_call.h"

#include "common/dect/dect_registration.h"
#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/handsets/dectmaster_ep.h"
#include "common/dect/master/radios/radio_table.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

dectmaster_radio_call::dectmaster_radio_call(master_context& master, const dectmaster_reg_if& radio,
                                             leg_offer::leg_kind kind, uint16_t number)
    : serial(master.self, "DECTMASTER-RADIO", number), master_(master), handle_(radio.handle()),
      name_(radio.name()), kind_(kind) {
    trace = master.log.trace(master_trace::calls);
}

bool dectmaster_radio_call::open(signaling& on, bool with_media,
                                 std::unique_ptr<facility_entity> entity) {
    if (!radio_.create_call(on, dect_call_options, "RADIO-CALL", trace))
        return false;
    radio_.send(sig_event_bind{});
    if (entity)
        radio_.use_facility_entity(std::move(entity));
    else
        radio_.create_facility_entity("RADIO-FTY", trace);
    if (with_media)
        radio_.create_channel(channel_kind::audio, "RADIO-CHANNEL");
    return true;
}

void dectmaster_radio_call::start(sig_event_setup setup, const std::vector<event>& facilities,
                                  uint32_t delay) {
    setup.clear_addresses();
    setup.reference = handle_;
    setup.facilities = fty_encode(facilities);
    held_setup_ = std::move(setup);
    if (delay)
        start_.start(delay);
    else
        start_now();
}

void dectmaster_radio_call::start_now() {
    if (held_setup_)
        send(*std::exchange(held_setup_, {}));
}

context_t dectmaster_radio_call::radio() const {
    return master_.radios.destination(handle_) ? handle_ : 0;
}

void dectmaster_radio_call::selected() {
    const dectmaster_ep* endpoint = call()->get_ep();
    if (!endpoint || endpoint->ipei() == ipei_)
        return;
    master_.calls.add_running(endpoint->ipei(), *this);
    ipei_ = endpoint->ipei();
}

// ---- Facilities

std::vector<event> dectmaster_radio_call::fty_decode(const packet_list& packets) {
    std::vector<event> facilities = radio_.decode(packets);
    std::erase_if(facilities, [&](const event& facility) {
        const bool media_info = facility.is<sig_event_media_info>();
        if (media_info && call() && !master_.trunk_mode())
            call()->radio_event(this, facility.clone());
        return media_info && master_.trunk_mode();
    });
    return facilities;
}

packet_list dectmaster_radio_call::fty_encode(const std::vector<event>& facilities) {
    return radio_.encode(facilities);
}

packet_list dectmaster_radio_call::fty_to_pbx(const packet_list& from_radio) {
    const std::vector<event> facilities = fty_decode(from_radio);
    return call() ? call()->fty_encode(facilities) : packet_list();
}

packet_list dectmaster_radio_call::fty_to_radio(const packet_list& from_pbx) {
    return call() ? fty_encode(call()->fty_decode(from_pbx)) : packet_list();
}

// ---- Events

void dectmaster_radio_call::send(event e) {
    if (e.is<sig_event_setup>()) {
        if (dectmaster_reg_if* radio = master_.radios.destination(handle_))
            radio->count_call();
        if (radio_.get_call())
            master_.log.trace(master_trace::broadcasts)("%s.%u: setup out, %s -> %s.%u", name(),
                                                        level(), name_, radio_.get_call()->name(),
                                                        radio_.get_call()->level());
    }
    const bool clears = e.is<sig_event_disc, sig_event_rel>();
    if (clears && held_setup_) {
        held_setup_.reset();
        start_.stop();
    }
    if (radio_.get_call())
        radio_.send(std::move(e));
    else if (clears && !ended_) // the call has ended with its stack: no SIG_REL follows
        released({});
}

void dectmaster_radio_call::serial_event(serial* sender, event& e) {
    if (ended_ || !sender)
        return;
    if (e.is<ph_event_deactivate>()) {
        radio_.close_channel();
        start_.stop();
        return;
    }

    auto* disc = e.as<sig_event_disc>();
    auto* rel = e.as<sig_event_rel>();
    if (rel && rel->cause.empty())
        rel->cause = disconnected_with_;
    cause_ie* const cause = disc ? &disc->cause : rel ? &rel->cause : nullptr;
    // Radios that don't know all handsets report a refusal as a normal end.
    if (cause && call() && (cause->is(cause_normal) || cause->is(cause_call_rejected)))
        call()->legs.handset_refuses_at(*this);
    if (cause && cause->is(cause_call_rejected))
        *cause = master_.options.rejected_cause();
    if (disc)
        disconnected_with_ = disc->cause;
    if (call() && e.is<sig_event_alert>())
        call()->legs.handset_rings_at(*this);
    if (call() && e.is<sig_event_conn>())
        call()->legs.handset_answers_at(*this);
    if (rel)
        released(*rel);
    else if (call() && sender == radio_.get_call())
        call()->radio_event(this, std::move(e));
    else if (call())
        call()->radio_channel_event(this, std::move(e));
}

void dectmaster_radio_call::released(const sig_event_rel& rel) {
    ended_ = true;
    if (dectmaster_call_if* const of = call()) {
        sig_event_rel report{.cause = rel.cause, .user_user = rel.user_user};
        if (of->legs.selected() == this) {
            of->radio_event(this, std::move(report));
            of->legs.remove(*this);
        } else {
            of->legs.leg_released(*this, kind_, rel.cause);
            if (of->legs.empty())
                of->radio_event(this, std::move(report));
        }
    }
    radio_.close();
    serial::send(master_.self, serial_event_close{.closing = this});
}

} // namespace tarv_os
