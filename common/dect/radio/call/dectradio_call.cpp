#include "common/dect/radio/call/dectradio_call.h"

#include "common/dect/call_report.h"
#include "common/dect/radio/call/radio_call_parts.h"

namespace tarv_os {

static std::unique_ptr<dectdisplay_call_if> display_of(const radio_context& radio,
                                                       const displaying_handset& handset) {
    if (!radio.display)
        return {};
    std::unique_ptr<dectdisplay_call_if> display = radio.display->create_display_record(handset);
    if (display && radio.users.settings().display_leg_original)
        display->set_diversion_mode(true);
    return display;
}

radio_call_parts::radio_call_parts(radio_call& self, radio_context& radio,
                                   dectradio_reg_if& registration, dectradio_call::handset&& who)
    : self(self), radio(radio), ipei(std::move(who.ipei)), dials_anonymously(who.dials_anonymously),
      registration(registration), handset(display_of(radio, who.display)) {}

dectradio_call::dectradio_call(radio_context& radio, dectradio_reg_if& registration, handset who)
    : radio_call(radio.self, "DECTRADIO-CALL", 0),
      parts_(std::make_unique<radio_call_parts>(*this, radio, registration, std::move(who))) {
    trace = radio.traces(radio_trace::events);
}

dectradio_call::~dectradio_call() = default;

void dectradio_call::describe(const void* object, packet& into) {
    into.put_tail(lib_string("ipei=%s ", static_cast<const dectradio_call*>(object)->ipei()));
}

// ---- For the radio

const std::string& dectradio_call::ipei() const {
    return parts_->ipei;
}

bool dectradio_call::has_air_leg() const {
    return static_cast<bool>(parts_->handset);
}

bool dectradio_call::has_air_connection() const {
    return parts_->handset && parts_->handset.leg()->has_air_call();
}

bool dectradio_call::has_postponed_legs() const {
    return parts_->legs.any({leg_place::postponed});
}

void dectradio_call::air_setup(sig_event_setup setup, std::unique_ptr<facility_entity> entity) {
    if (!parts_->handset)
        parts_->handset.begin(parts_->radio.legs.make_air_leg(*this, call_direction::from_handset,
                                                              std::move(entity)));
    parts_->handset.leg()->handle_setup(std::move(setup));
}

// Where a master's call begins among the handset's legs. Depends on the handset's state.
static leg_place place_beside(air_state handset) {
    switch (handset) {
    case air_state::setup_received:
    case air_state::setup_ack_sent:
    case air_state::call_proc_sent:
    case air_state::alerting:
    case air_state::ringing:
    case air_state::connected:
        return leg_place::waiting;
    case air_state::init:
    case air_state::setup_sent:
    case air_state::setup_ack_received:
    case air_state::disc_sent:
    case air_state::disc_received:
    case air_state::released:
        break;
    }
    return leg_place::postponed;
}

void dectradio_call::offer(dectradio_reg_if& registration, sig_event_setup setup,
                           std::unique_ptr<facility_entity> entity, turn when) {
    radio_call_parts& parts = *parts_;
    const bool reaches_idle_handset = !parts.handset && !has_postponed_legs();
    const leg_place place = when == turn::postponed ? leg_place::postponed
                            : reaches_idle_handset  ? leg_place::active
                                                    : place_beside(parts.handset.state());
    std::unique_ptr<radio_master_leg> made =
        parts.calls.make(registration, call_direction::to_handset, std::move(entity));
    if (place == leg_place::active)
        parts.calls.call_handset();
    radio_master_leg& leg = parts.legs.add(std::move(made), place);
    leg.deliver(std::move(setup), place == leg_place::postponed ? radio_master_leg::keep::yes
                                                                : radio_master_leg::keep::no);
    if (place == leg_place::waiting) {
        parts.waiting.add(leg);
        parts.clearing.shorten_busy_tone();
    }
}

static radio_master_leg* leg_with_identity(const leg_set& legs, std::string_view identity) {
    for (const leg_place place : {leg_place::active, leg_place::conference, leg_place::held,
                                  leg_place::waiting, leg_place::postponed})
        for (radio_master_leg* const leg : legs.all(place))
            if (!identity.empty() && leg->transfer().identity() == identity)
                return leg;
    return nullptr;
}

bool dectradio_call::has_identity(std::string_view identity) const {
    return leg_with_identity(parts_->legs, identity);
}

bool dectradio_call::replace(dectradio_reg_if& registration, sig_event_setup& setup,
                             std::unique_ptr<facility_entity>& entity, std::string_view identity) {
    radio_call_parts& parts = *parts_;
    radio_master_leg* const old = leg_with_identity(parts.legs, identity);
    if (!old)
        return false;
    const master_leg_state state = old->state();
    const bool is_postponed = parts.legs.has(old, leg_place::postponed);
    radio_master_leg& leg = parts.legs.add_beside(
        parts.calls.make(registration, call_direction::to_handset, std::move(entity)), *old);
    parts.legs.move(*old, leg_place::released);
    leg.deliver(std::move(setup),
                is_postponed ? radio_master_leg::keep::yes : radio_master_leg::keep::no);

    if (state == master_leg_state::ringing) {
        leg.send_to_master(sig_event_alert{.media = parts.handset.media(channels_command::select),
                                           .in_band_info = true});
    } else if (state == master_leg_state::waiting) {
        leg.call_waiting();
    } else if (state == master_leg_state::connected || state == master_leg_state::hold) {
        parts.calls.answer(leg);
        if (state == master_leg_state::hold)
            leg.remote_hold();
        else if (&leg == parts.legs.media_leg())
            parts.handset.unpause();
    }
    old->send_to_master(sig_event_rel{});
    return true;
}

bool dectradio_call::handover_request(dectradio_reg_if& registration, sig_event_setup& setup,
                                      std::unique_ptr<facility_entity>& entity,
                                      const event& handover) {
    const air_state state = parts_->handset.state();
    return parts_->handset && state != air_state::init && state != air_state::setup_sent &&
           state != air_state::setup_ack_received &&
           parts_->handset.leg()->handover_request(registration, setup, entity, handover);
}

bool dectradio_call::attach_handover_out(serial& leg) {
    if (handover_out_.get())
        return false;
    handover_out_ = &leg;
    return true;
}

void dectradio_call::detach_handover_out(const serial& leg) {
    if (handover_out_.get() != &leg)
        return;
    handover_out_ = {};
    parts_->calls.deliver_postponed();
    end_check();
}

void dectradio_call::stop_anonymous_retry() {
    parts_->anonymous.stop();
}

void dectradio_call::write_xml(xml_body_node calls) const {
    const handset_side& handset = parts_->handset;
    const xml_body_node call = calls.add("call").attribute("ipei", ipei());
    const auto text = [&](const char* spaces) {
        call.document().add_content(call.index(), spaces);
    };
    if (handset)
        call.attribute("dir", handset.is_called() ? "<" : ">");
    call.flag("radio", has_air_connection());
    text("\r\n");
    if (handset) {
        text("      ");
        handset.leg()->write_xml(call);
        text("\r\n");
    }
    const auto write = [&](const std::vector<radio_master_leg*>& legs) {
        for (const radio_master_leg* leg : legs) {
            text("      ");
            leg->write_xml(call);
            text("\r\n");
        }
    };
    for (const leg_place place : {leg_place::postponed, leg_place::waiting, leg_place::active})
        write(parts_->legs.all(place));
    for (const leg_place place :
         {leg_place::held, leg_place::conference, leg_place::transferred, leg_place::released})
        write(parts_->legs.from_newest(place));
    text("    ");
}

// ---- For both sides

void dectradio_call::fault(log_event_error fault) {
    const call_report report{.from = *this, .log = parts_->radio.faults.get()};
    report.fault(std::move(fault), "radio",
                 [this](xml_body_node radio) { radio.attribute("ipei", ipei()); });
}

text dectradio_call::recording_address() const {
    const text own = parts_->registration->settings().record;
    return own.view().empty() ? parts_->radio.masters.recording_address() : own;
}

radio_master_leg* dectradio_call::media_leg() const {
    return parts_->legs.media_leg();
}

uint8_t dectradio_call::signal() const {
    return parts_->signals.current();
}

void dectradio_call::media_from_air(event e) {
    if (radio_master_leg* const leg = media_leg())
        leg->media().send_channel_event(std::move(e));
    else if (e.is<channel_event_media_initialized>()) // an offer must get an answer
        parts_->handset.leg()->to_media(channel_event_media_reject{});
}

void dectradio_call::media_from_master(radio_master_leg& leg, event e) {
    if (&leg == media_leg() && parts_->handset.has_media())
        parts_->handset.leg()->to_media(std::move(e));
    else if (e.is<channel_event_media_initialized>())
        leg.media().send_channel_event(channel_event_media_reject{});
}

// Releases transferred legs that would wait forever, since the other call of the transfer ended
// without a result.
static void release_forgotten(radio_call_parts& parts) {
    const std::vector<radio_master_leg*> transferred = parts.legs.all(leg_place::transferred);
    const auto is_idle = [](const radio_master_leg* leg) {
        return leg->step() == transfer_step::none;
    };
    if (std::ranges::all_of(transferred, is_idle))
        for (radio_master_leg* const leg : transferred)
            parts.calls.release(*leg, cause_ie::of(cause_normal));
}

void dectradio_call::end_check() {
    leg_set& legs = parts_->legs;
    if (has_ended_ || parts_->handset || legs.any({leg_place::active, leg_place::held}))
        return;
    if (legs.any({leg_place::waiting, leg_place::conference})) {
        if (radio_master_leg* const waiting = legs.oldest(leg_place::waiting))
            parts_->calls.release(*waiting, cause_ie::of(cause_answered_elsewhere));
        if (radio_master_leg* const unit = legs.conference())
            parts_->calls.release(*unit, cause_ie::of(cause_normal));
    } else if (has_postponed_legs()) {
        if (!handover_out_.get())
            parts_->calls.deliver_postponed();
    } else if (legs.any({leg_place::transferred})) {
        release_forgotten(*parts_);
    } else if (!legs.any({leg_place::released})) {
        has_ended_ = true;
        send(parts_->radio.self, serial_event_close{.closing = this});
    }
}

} // namespace tarv_os
