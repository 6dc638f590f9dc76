#include "common/dect/radio/master_leg/forked_call.h"

#include "common/dect/dect_registration.h"
#include "common/dect/radio/master_leg/dectradio_reg_call.h"
#include "common/voip/channel_event.h"

namespace tarv_os {

forked_call::forked_call(dectradio_reg_call& leg, const radio_context& radio,
                         dectradio_reg_if& registration, std::unique_ptr<facility_entity> entity,
                         bool to_all)
    : serial(leg, "DECTRADIO-REG-CALL", leg.level()), leg_(leg), to_all_(to_all), handle_(*this, 0),
      entity_(std::move(entity)) {
    const bool traced = radio.traces(radio_trace::stack);
    const shared_signaling on = registration.master_signaling();
    if (handle_.create_call(on, dect_call_options, "DECTRADIO-CALL-MASTER", traced) && !entity_)
        entity_ = on->create_facility_entity(*this, 0, level(), "DECTRADIO-FTY-MASTER", traced);
    if (const broadcast_children* below = registration.children())
        for (const auto& child : *below)
            children_.push_back(std::make_unique<dectradio_bc_reg_call>(
                *this, radio, registration.child_signaling(), *child));
    selected_ = children_.empty();
}

// ---- From the master

void forked_call::handle_setup(sig_event_setup setup, dectradio_reg_if& registration) {
    if (call* listener = registration.listen_call())
        send(*listener, sig_event_accept{.taker = handle_.get_call()});
    setup.facilities =
        entity_ ? event_to_packet(entity_->decode_list(setup.facilities)) : packet_list();
    for (const auto& child : children_)
        child->to_child(setup);
    report_to_leg(std::move(setup));
}

void forked_call::serial_event(serial* sender, event& e) {
    if (sender && sender == handle_.channel())
        from_channel(std::move(e));
    else if (e.is<sig_event_media_info>())
        answer_media_info(std::move(e));
    else if (!e.is<sig_event_accept_complete>())
        from_master(std::move(e));
}

void forked_call::answer_media_info(event info) {
    if (entity_)
        handle_.send(
            sig_event_facility{.facilities = entity_->encode_list(event_list(std::move(info)))});
}

void forked_call::from_master(event e) {
    if (packet_list* list = sig_facilities_of(e); list && entity_)
        *list = event_to_packet(entity_->decode_list(*list));
    if (e.is<sig_event_rel>()) {
        entity_.reset();
        handle_.close();
        report_to_leg(e.clone()); // before the radios below are notified
    }
    if (!e.is<log_event_error>())
        for (const auto& child : children_)
            child->to_child(e.clone());
    report_to_leg(std::move(e));
    leg_.end_check();
}

void forked_call::report_to_leg(event e) {
    const bool released = e.is<sig_event_rel>();
    if (leg_state_ == leg_state::over || (leg_state_ != leg_state::open && !released))
        return;
    if (released)
        leg_state_ = leg_state::over;
    std::vector<event> facilities;
    if (packet_list* list = sig_facilities_of(e))
        facilities = fty_packets_to_events(std::exchange(*list, {}));
    leg_.on_master_signal(std::move(e), std::move(facilities));
}

void forked_call::from_channel(event e) {
    if (e.is<ph_event_deactivate>()) {
        handle_.close_channel();
        if (leg_state_ != leg_state::over)
            leg_.on_channel_closed();
    } else if (leg_state_ != leg_state::over) {
        leg_.on_channel_event(std::move(e));
    } else if (e.is<channel_event_media_initialized>()) {
        handle_.send_to_channel(channel_event_media_reject{});
    }
}

// ---- Towards the master

void forked_call::from_leg(event e, std::vector<event> facilities) {
    if (leg_state_ == leg_state::over)
        return;
    if (packet_list* list = sig_facilities_of(e); list && list->empty())
        *list = event_to_packet(std::move(facilities));
    if (e.is<sig_event_rel>())
        leg_state_ = leg_state::rel_sent;
    else if (e.is<sig_event_disc>() && leg_state_ == leg_state::open)
        leg_state_ = leg_state::disc_sent;
    // Without a stack the call would get no answer.
    if (!handle_.get_call() && e.is<sig_event_setup, sig_event_disc, sig_event_rel>())
        send(*this, sig_event_rel{.cause = cause_ie::of(cause_destination_out_of_order)});
    if (passes(nullptr, e))
        to_master(std::move(e));
}

void forked_call::from_child(dectradio_bc_reg_call& child, event e) {
    const dectradio_bc_reg_call* const side = &child;
    if (e.is<sig_event_rel>())
        remove(child);
    if (passes(side, e))
        to_master(std::move(e));
    leg_.end_check();
}

void forked_call::remove(dectradio_bc_reg_call& child) {
    const auto found =
        std::ranges::find(children_, &child, &std::unique_ptr<dectradio_bc_reg_call>::get);
    retire(std::move(*found));
    children_.erase(found);
}

bool forked_call::passes(const dectradio_bc_reg_call* side, const event& e) {
    if (selected_)
        return side == winner_;
    if (e.is<sig_event_channels, sig_event_alert, sig_event_conn>()) {
        select(side);
        return true;
    }
    if (const auto* disc = e.as<sig_event_disc>())
        return clearing_passes(disc->cause);
    if (const auto* rel = e.as<sig_event_rel>())
        return clearing_passes(rel->cause);
    return e.is<sig_event_setup_ack, sig_event_call_proc, sig_event_progress, sig_event_facility>();
}

// True if the master must be notified that a side has cleared: no other side is left, or the cause
// comes from the user, so that no other radio needs to ring.
bool forked_call::clearing_passes(const cause_ie& cause) const {
    if (leg_state_ != leg_state::open && children_.empty())
        return true;
    constexpr uint8_t by_the_user[] = {cause_normal,
                                       cause_user_busy,
                                       cause_call_rejected,
                                       cause_normal_unspecified,
                                       cause_resource_unavailable,
                                       cause_service_not_implemented};
    return !to_all_ &&
           std::ranges::any_of(by_the_user, [&](uint8_t each) { return cause.is(each); });
}

void forked_call::select(const dectradio_bc_reg_call* side) {
    selected_ = true;
    winner_ = side;
    const sig_event_rel elsewhere{.cause = cause_ie::of(cause_answered_elsewhere)};
    for (const auto& child : children_)
        if (child.get() != side)
            child->to_child(elsewhere);
    if (side)
        report_to_leg(elsewhere);
}

void forked_call::to_master(event e) {
    if (released_)
        return;
    released_ = e.is<sig_event_rel>();
    if (packet_list* list = sig_facilities_of(e))
        *list = entity_ ? entity_->encode_list(fty_packets_to_events(*list)) : packet_list();
    handle_.send(std::move(e));
}

} // namespace tarv_os
