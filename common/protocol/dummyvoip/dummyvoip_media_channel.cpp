#include "common/os/debug.h"
#include "common/protocol/dummyvoip/dummyvoip.h"

namespace tarv_os {

dummyvoip_media_channel::dummyvoip_media_channel(dummyvoip_signaling& line,
                                                 dummyvoip_call_state& call)
    : line_(line), call_(call), number_(line.add_channel(*this)) {}

dummyvoip_media_channel::~dummyvoip_media_channel() {
    watch("_dummyvoip_media_channel");
    if (media_requested_)
        send(channels_command::none, {});
    tone_off();
    line_.remove_channel(number_);
}

// ---- Ringing and tones

void dummyvoip_media_channel::alert_on() {
    if (!std::exchange(ringing_, true))
        line_.send_bound(ph_event_alert_on{.channel = number_});
}

void dummyvoip_media_channel::alert_off() {
    if (std::exchange(ringing_, false))
        line_.send_bound(ph_event_alert_off{.channel = number_});
}

void dummyvoip_media_channel::tone_on(tone which) {
    ph_event_tone_on e = country_tone(line_.tone_set, which);
    e.channel = number_;
    tone_ = true;
    line_.send_bound(e);
}

void dummyvoip_media_channel::tone_off() {
    if (std::exchange(tone_, false))
        line_.send_bound(ph_event_tone_off{.channel = number_});
}

void dummyvoip_media_channel::dtmf(char digit) {
    line_.send_bound(ph_event_dtmf{.digit = dtmf_digit(digit), .channel = number_});
}

// ---- Media

void dummyvoip_media_channel::send(channels_command command, packet channels) {
    line_.send_bound(sig_event_channels{
        .media = {.channels = std::move(channels), .command = command, .channel = number()}});
}

void dummyvoip_media_channel::request_media(channels_command command, packet channels) {
    media_requested_ = true;
    state_ = command == channels_command::request ? state::requested : state::proposed;
    send(command, std::move(channels));
}

void dummyvoip_media_channel::select(packet channels) {
    if (state_ != state::line_proposed)
        return;
    state_ = state::selected;
    line_channels = {};
    send(channels_command::select, std::move(channels));
}

void dummyvoip_media_channel::media_from_user(channels_command command, packet channels) {
    if (channels)
        user_channels = channels;
    if (command == channels_command::request ||
        (command == channels_command::proposal && channels)) {
        request_media(command, std::move(channels));
    } else if (command == channels_command::select && channels) {
        select(std::move(channels));
    } else if (command == channels_command::none &&
               (state_ == state::idle || state_ == state::selected)) {
        state_ = state::idle;
        send(command, {});
    }
}

void dummyvoip_media_channel::media_from_line(channels_command command, packet channels) {
    if (command == channels_command::close)
        return call_.release(cause_ie::of(cause_no_circuit));
    const bool proposed = state_ == state::requested && command == channels_command::proposal;
    const bool selected = state_ == state::proposed && command == channels_command::select;
    if (!proposed && !selected)
        return;
    if (!channels) {
        state_ = state::idle;
        return call_.release({});
    }
    state_ = proposed ? state::line_proposed : state::selected;
    if (proposed)
        line_channels = channels;
    else if (dummyvoip_channel* channel = call_.channel())
        channel->line_selected(channels);
    call_.media_from_line(command, std::move(channels));
}

} // namespace tarv_os
