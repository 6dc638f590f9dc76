#include "common/pbx/conference/participant_media.h"

#include "common/pbx/conference/share_filter.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

std::vector<pbx_conference_mcu_call*> participant_media::mcu_legs() const {
    std::vector<pbx_conference_mcu_call*> legs(mcu_.begin(), mcu_.end());
    std::erase(legs, nullptr);
    return legs;
}

bool participant_media::uses_device(const mcu_share& share) const {
    return std::ranges::any_of(mcu_legs(), [&](auto* leg) { return &leg->share() == &share; });
}

void participant_media::device_changed(const mcu_share& share) {
    if (!std::ranges::count(awaited_, &share))
        return;
    if (phase_ == phase::caller_answered || phase_ == phase::caller_selected) // without this device
        request_offer();
    else
        start_mcu_legs(reoffer::no);
}

void participant_media::enter(conference_rooms::room_ptr room) {
    room_ = std::move(room);
    // If an application holds the call for the caller, the caller's media are joined when the hold
    // ends.
    const bool comes_back = leg_.links().peer()->marks().holds_by_pbx;
    leg_media& caller = leg_.links().peer()->media();
    const bool talked_elsewhere = caller.partner() || caller.needs_new_media();
    // A phone that a wake-up call brings has no media yet, and may need an unpause to get them.
    const bool was_called = leg_.links().peer()->state().to_endpoint();
    if (phase_ == phase::none && !comes_back && !talked_elsewhere && !was_called)
        return request_offer();
    phase_ = phase::unpausing;
    if (comes_back)
        return;
    caller.join(leg_);
    caller.end().channel_xmit(channel_event_unpause{});
}

void participant_media::leave(const cause_ie& cause) {
    awaited_.clear();
    for (size_t slot = 0; slot < mcu_.size(); slot++)
        drop_mcu_leg(slot, cause);
}

// ---- From the caller

void participant_media::on_channel_event(event& e) {
    if (const auto* ack = e.as<channel_event_unpause_ack>(); ack && leg_.media().partner()) {
        pbx_connector_api& caller = *leg_.media().partner();
        caller.channel_xmit(channel_event_unpause_ack{ack->ref});
        caller.channel_xmit(channel_event_unpause_start{ack->ref});
        caller.channel_xmit(
            channel_event_unpause_done{ack->ref, packet_from_type(channels_type::remote)});
    } else if (e.is<channel_event_unpause_done>()) {
        phase_ = phase::none;
        if (room_)
            request_offer();
    } else if (e.is<ph_event_dtmf, ph_event_dtmf_start>()) {
        for (pbx_conference_mcu_call* leg : mcu_legs())
            if (pbx_connector_api* far = leg->links().far_leg())
                far->channel_xmit(e.clone());
    }
}

void participant_media::request_offer() {
    if (pbx_connector_api* caller = leg_.links().peer())
        caller->media().join(leg_);
    phase_ = phase::offer_requested;
    channels_to_caller(channels_command::request, {});
}

void participant_media::on_channels(call_media& media) {
    if (media.command == channels_command::proposal) {
        caller_channels_ = std::move(media.channels);
        phase_ = phase::caller_offered;
        start_mcu_legs(reoffer::yes);
    } else if (media.command == channels_command::select) {
        caller_channels_ = std::move(media.channels);
        phase_ = phase::caller_selected;
        forward_selection();
    } else if (media.command == channels_command::request && !mcu_legs().empty()) {
        offer_to_caller(); // the caller has another phone now, or the phone requests an offer
    }
}

void participant_media::start_mcu_legs(reoffer existing) {
    if (phase_ != phase::caller_offered)
        return;
    awaited_.clear();
    for (size_t slot = 0; slot < std::min(mcu_.size(), room_->shares.size()) && !leg_.ended();
         slot++) {
        const mcu_share& share = *room_->shares[slot];
        const pbx_registration* device = conference_->registration_of(share.device);
        if (!device && share.has(conference_media::audio))
            return to_.finish(cause_ie::of(cause_temporary_failure));
        if (!device)
            continue;
        const channels offer =
            filter_for_share(share.device, caller_channels_, device->endpoint().addr);
        if (offers_nothing(offer))
            drop_mcu_leg(slot, cause_ie::of(cause_normal));
        else if (!mcu_[slot] && share.now == mcu_share::state::calling)
            awaited_.push_back(&share);
        else if (!mcu_[slot])
            place_mcu_leg(slot, *device, offer.encode());
        else if (existing == reoffer::yes)
            mcu_[slot]->reoffer(offer.encode());
    }
    if (!leg_.ended() && awaited_.empty() && mcu_legs().empty())
        to_.finish(cause_ie::of(cause_temporary_failure));
}

void participant_media::place_mcu_leg(size_t slot, const pbx_registration& device, packet offer) {
    mcu_[slot] = &leg_.pbx().legs().make<pbx_conference_mcu_call>(
        conference_, room_, *room_->shares[slot], [this, slot](event& e) { from_mcu(slot, e); });
    if (!mcu_[slot]->place(device, leg_.parties().remote, std::move(offer)))
        to_.trace("mcu call failed");
}

void participant_media::drop_mcu_leg(size_t slot, const cause_ie& cause) {
    if (pbx_conference_mcu_call* leg = std::exchange(mcu_[slot], nullptr)) {
        leg->drop(cause);
        room_->release_device(leg->share());
    }
}

void participant_media::forward_selection() {
    for (pbx_conference_mcu_call* leg : mcu_legs()) {
        const conference_mcu_device& share = leg->share().device;
        const pbx_registration* device = conference_->registration_of(share);
        const ip_addr fake_at = device ? device->endpoint().addr : ip_addr();
        leg->select(filter_for_share(share, caller_channels_, fake_at, &leg->offer()).encode());
    }
}

// ---- From the devices

void participant_media::from_mcu(size_t slot, event& e) {
    to_.trace("recv mcu call:", &e);
    if (const auto* carrier = e.as<sig_event_channels>()) {
        if (carrier->media.command == channels_command::select)
            answer_to_caller();
        else if (carrier->media.command == channels_command::proposal)
            offer_to_caller();
    } else if (const auto* conn = e.as<sig_event_conn>()) {
        room_->device_connected(mcu_[slot]->share(), conn->cn);
        answer_to_caller();
    } else if (const auto* release = e.as<sig_event_rel>()) {
        lose_mcu_leg(slot, release->cause);
    } else if (e.is<ph_event_dtmf, ph_event_dtmf_start>()) {
        leg_.media().pass_on(e);
    }
}

void participant_media::lose_mcu_leg(size_t slot, const cause_ie& cause) {
    const bool had_audio = mcu_[slot]->share().has(conference_media::audio);
    drop_mcu_leg(slot, cause);
    if (had_audio || mcu_legs().empty())
        to_.finish(cause);
    else if (phase_ == phase::caller_offered)
        answer_to_caller();
    else
        offer_to_caller();
}

// Sends the caller an offer once all devices have sent theirs. Until then, requests the offers that
// are missing.
void participant_media::offer_to_caller() {
    channels merged{.type = channels_type::remote};
    bool complete = true;
    for (pbx_conference_mcu_call* leg : mcu_legs()) {
        leg->request_offer();
        if (leg->is(channel_state::offered))
            merged.add_packet(filter_for_share(leg->share().device, leg->offer()).encode());
        else
            complete = false;
    }
    if (complete)
        channels_to_caller(channels_command::proposal, merged.encode_as(channels_type::remote));
}

// Answers the caller once all devices have selected their media. The caller doesn't wait for a
// video device that another participant still calls, but an answer without audio would end a SIP
// call.
void participant_media::answer_to_caller() {
    if (std::ranges::any_of(awaited_, [](const mcu_share* awaited) {
            return awaited->has(conference_media::audio);
        }))
        return;
    channels merged{.type = channels_type::remote};
    bool one_offers = false;
    for (const pbx_conference_mcu_call* leg : mcu_legs()) {
        if (!leg->is_connected() || !leg->selection() ||
            !(leg->is(channel_state::offered) || leg->is(channel_state::selected)))
            return;
        merged.add_packet(leg->selection());
        one_offers |= leg->is(channel_state::offered);
    }
    phase_ = phase::caller_answered;
    channels_to_caller(channels_command::select, merged.encode_as(channels_type::remote));
    if (one_offers)
        for (pbx_conference_mcu_call* leg : mcu_legs())
            leg->request_offer();
}

void participant_media::channels_to_caller(channels_command command, packet channels) {
    if (pbx_connector_api* caller = leg_.media().partner())
        caller->xmit(sig_event_channels{.media = {std::move(channels), command, any_channel}});
}

std::string participant_media::dump() const {
    std::string out;
    for (const pbx_conference_mcu_call* leg : mcu_legs())
        out += leg->dump();
    return out;
}

} // namespace tarv_os
