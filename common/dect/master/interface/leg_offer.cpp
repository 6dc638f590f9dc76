#include "common/dect/master/interface/dectmaster_call_if.h"

#include <algorithm>

namespace tarv_os {

dectmaster_radio_call_if::~dectmaster_radio_call_if() {
    if (call_)
        call_->legs.remove(*this);
}

leg_offer::~leg_offer() {
    if (selected_)
        selected_->call_ = nullptr;
    for (dectmaster_radio_call_if* leg : legs_)
        leg->call_ = nullptr;
}

bool leg_offer::has_radio(context_t handle) const {
    return (selected_ && selected_->radio() == handle) ||
           std::ranges::any_of(legs_, [&](auto* leg) { return leg->radio() == handle; });
}

void leg_offer::add(dectmaster_radio_call_if& leg) {
    if (leg.call_)
        leg.call_->legs.remove(leg);
    leg.call_ = &call_;
    legs_.push_back(&leg);
}

void leg_offer::remove(dectmaster_radio_call_if& leg) {
    if (leg.call_ != &call_)
        return;
    leg.call_ = nullptr;
    std::erase(legs_, &leg);
    if (selected_ != &leg)
        return;
    selected_ = nullptr;
    answered_ = false;
}

dectmaster_radio_call_if* leg_offer::release_selected() {
    dectmaster_radio_call_if* leg = selected_;
    if (leg)
        remove(*leg);
    return leg;
}

void leg_offer::select(dectmaster_radio_call_if& leg) {
    release_selected();
    add(leg);
    legs_.pop_back();
    selected_ = &leg;
    leg.selected();
    clear_others(&leg);
}

void leg_offer::handset_rings_at(const dectmaster_radio_call_if& leg) {
    if (selected_ && selected_ != &leg && !answered_)
        release_selected()->send(sig_event_disc{.cause = cause_ie::of(cause_answered_elsewhere)});
}

void leg_offer::handset_answers_at(const dectmaster_radio_call_if& leg) {
    handset_rings_at(leg);
    answered_ = true;
    if (selected_)
        clear_others(selected_);
}

void leg_offer::handset_refuses_at(const dectmaster_radio_call_if& leg) {
    if (selected_ == &leg)
        clear_others(selected_);
}

void leg_offer::open(sig_event_setup setup, const std::vector<event>& facilities) {
    setup_ = std::move(setup);
    facilities_.clear();
    for (const event& facility : facilities)
        facilities_.push_back(facility.clone());
}

void leg_offer::withdraw() {
    setup_.reset();
    paging_queue_hook::remove();
}

void leg_offer::clear_others(const dectmaster_radio_call_if* but) {
    const auto others = legs_;
    for (dectmaster_radio_call_if* leg : others) {
        if (leg == but)
            continue;
        remove(*leg);
        leg->send(sig_event_disc{.cause = cause_ie::of(cause_answered_elsewhere)});
    }
}

void leg_offer::release_all(const event& rel) {
    while (!empty()) {
        dectmaster_radio_call_if* leg = legs_.empty() ? selected_ : legs_.front();
        remove(*leg);
        leg->send(rel.clone());
    }
}

static bool is_cause_from_handset(uint8_t cause) {
    return cause == cause_normal || cause == cause_user_busy || cause == cause_no_user_responding ||
           cause == cause_call_rejected || cause == cause_normal_unspecified ||
           cause == cause_service_not_implemented;
}

void leg_offer::leg_released(dectmaster_radio_call_if& leg, leg_kind kind, const cause_ie& cause) {
    remove(leg);
    if (kind != leg_kind::broadcast &&
        is_cause_from_handset(cause.value() ? cause.value() : cause_normal))
        clear_others(nullptr);
}

} // namespace tarv_os
