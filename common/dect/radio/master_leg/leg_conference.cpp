#include "common/dect/radio/master_leg/leg_conference.h"

#include "common/dect/radio/master_leg/dectradio_confcall.h"

namespace tarv_os {

leg_conference::leg_conference(dectradio_mastercall& leg, master_leg_owner& owner,
                               radio_context& radio, dectradio_reg_if& registration)
    : leg_(leg), owner_(owner), radio_(radio), registration_(registration) {}

leg_conference::~leg_conference() = default;

void leg_conference::open(const party_number& unit) {
    if (unit_)
        return;
    std::string digits = owner_.ipei();
    std::erase_if(digits, [](char c) { return !str::is_digit(c); });
    unit_ = std::make_unique<dectradio_confcall>(radio_, owner_, registration_, leg_, *this);
    on_ = true;
    leg_.send_to_channel(channel_event_pause{});
    unit_->send_to_master(
        sig_event_setup{.cgpn = party_number(party_number::isdn_plan, digits),
                        .cdpn = unit,
                        .media = {.channels = packet_from_type(channels_type::remote),
                                  .command = channels_command::proposal,
                                  .channel = any_channel}});
}

void leg_conference::close() {
    on_ = false;
    if (unit_)
        unit_->send_to_master(sig_event_rel{});
}

void leg_conference::party_clears() {
    on_ = false;
    if (unit_)
        unit_->send_to_master(sig_event_rel{.cause = cause_ie::of(cause_normal)});
}

void leg_conference::unit_leg_ended() {
    retire(std::move(unit_));
    if (release_cause_)
        return owner_.from_master(leg_, sig_event_rel{.cause = *release_cause_}, {});
    if (!std::exchange(on_, false))
        return;
    leg_.remote_hold();
    owner_.conference_leg_ended(leg_);
}

void leg_conference::release_when_ended(const cause_ie& cause) {
    release_cause_ = cause;
}

void leg_conference::send_to_unit(event facility) {
    if (on_ && unit_)
        unit_->send_master_facility(std::move(facility));
}

static packet as_remote(packet channels) {
    if (channels)
        channels_packet_set_type(channels, channels_type::remote);
    return channels;
}

// Restarts the party's channel with the unit's media description.
void leg_conference::relay_media(event e) {
    if (auto* media = e.as<sig_event_channels>(); media && unit_) {
        media->media.channels = as_remote(std::move(media->media.channels));
        unit_->send_to_master(std::move(e));
    } else if (const auto* ack = e.as<channel_event_unpause_ack>(); ack && unit_) {
        const uint32_t ref = ack->ref;
        leg_.send_to_channel(channel_event_unpause_ack{1});
        leg_.send_to_channel(channel_event_unpause_start{ref});
        leg_.send_to_channel(channel_event_unpause_done{
            .ref = ref, .channels = as_remote(unit_->media().channels())});
    } else if (e.is<channel_event_unpause_done>()) {
        leg_.media_are_back();
    } else if (e.is<channel_event_media_initialized>()) {
        leg_.send_to_channel(channel_event_media_reject{});
    }
}

} // namespace tarv_os
