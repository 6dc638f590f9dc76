#include "common/protocol/h323/channel/h245_session.h"

namespace tarv_os {

h245_session::h245_session(serial& channel, channel_owner& call, local_media& local,
                           const h323_channel_config& config)
    : transport(channel, call, config.pcap, config.h245_trace), transit(channel),
      media(transport, local, config), channel_(channel), call_(call), local_(local),
      h235_media_(config.h235_key) {}

// ---- Phases

void h245_session::enter(phase next) {
    phase_ = next;
    if (next == phase::efc) // the peer may ignore earlier capability sets
        capabilities_.acknowledged(capabilities_.unacknowledged());
    if (!local_.negotiates())
        return;
    if (next == phase::opening)
        begin_opening();
    else if (next == phase::opened)
        open_channel();
}

bool h245_session::go_up() {
    capabilities_.acknowledged(transport.go_up());
    if (phase_ > phase::connecting)
        return false;
    if (local_.negotiates())
        enter(local_.own().coders.empty() ? phase::waiting : phase::opening);
    else if (local_.mode() != media_mode::none)
        enter(phase::opened);
    // New media wait until the channels of fast start have closed. So close them without waiting
    // for the peer's capabilities: the peer may be waiting for ours.
    if (local_.mode() == media_mode::start && !media.empty() && !capabilities_.own_sent()) {
        capabilities_.send_empty_tcs();
        media.close_all();
    }
    return true;
}

void h245_session::close_late(const channel_numbers& opened) {
    capabilities_.send_empty_tcs_ahead_of_queue();
    media.close_all_ahead_of_queue(opened);
}

// The other leg may not have known its codecs when H.245 began.
void h245_session::adopt_late_capabilities(const packet& descriptor) {
    if (!local_.other_leg_chooses() || !local_.own().coders.empty() || phase_ > phase::opened ||
        channels::decode(descriptor).coders.empty())
        return;
    local_.set_own(descriptor);
    media.complete_capabilities();
    if (transport.is_up() || phase_ >= phase::opening)
        enter(phase::opening);
}

// ---- Capabilities

void h245_session::begin_opening() {
    if (local_.own().coders.empty())
        return determination_.forget();
    const h323_media_settings settings = call_.media_settings();
    send_capabilities();
    determination_.begin(settings.terminal_type, settings.keep_master_slave);
}

void h245_session::send_capabilities() {
    capabilities_.send_tcs(local_.own(), h235_media_);
}

const channels* h245_session::read_capabilities() {
    const bool knew_fax = capabilities_.peer_fax();
    // In mode remote, the other leg's peer decides whether to use fax.
    capabilities_.read(local_.settings().fax || local_.mode() == media_mode::remote);
    if (!knew_fax && capabilities_.peer_fax() && local_.is_local() && !local_.other_leg_chooses() &&
        media.selected().audio.coder)
        send_running_settings();
    return capabilities_.peer();
}

void h245_session::send_running_settings() {
    const bool peer_has_fax = capabilities_.peer_fax() || phase_ == phase::efc;
    channel_.send_bound(
        channel_event_init{local_.running_settings(media.selected(), peer_has_fax)});
}

// A relay forwards audio unchanged, so it needs the settings only after a change of codec.
void h245_session::send_new_coder() {
    if (std::exchange(coder_changes_, false) || !local_.other_leg_chooses())
        send_running_settings();
}

// ---- Our channel

void h245_session::open_channel() {
    media.reopen_if_closing(); // the peer may end its pause before it has acknowledged the closing
    const channels* peer = read_capabilities();
    const uint16_t coder = media.selected().audio.coder;
    if (!peer || media.own() != logical_channels::own_state::none ||
        (media.selected().applied && !coder))
        return;
    const auto common = capabilities_.common_coder(local_.own(), determination_.is_master(), coder);
    if (common.own || coder)
        media.open_own(common, peer->id);
    else if (!local_.own().coders.empty() && !peer->coders.empty())
        call_.alarm_incompatible();
}

// ---- Between audio and fax

void h245_session::switch_coder(const coder_config& wanted) {
    const bool changes = is_fax(wanted.coder) != is_fax(media.selected().audio.coder);
    if (changes && is_fax(wanted.coder) && !capabilities_.peer_fax())
        send_running_settings(); // reports that the peer has no T.38
    else if (changes && transport.send(h245_mode_request{1, wanted.coder}))
        media.change_coder(wanted.coder);
    if (wanted.fax && capabilities_.own_sent() && !fax_withdrawn_ && local_.add_fax())
        send_capabilities();
}

void h245_session::begin_coder_change() {
    coder_changes_ = true;
    media.close_own();
    enter(media.own() == logical_channels::own_state::none ? phase::opened : phase::changing_coder);
}

// ---- Pauses

bool h245_session::pause(uint16_t music_coder) {
    const bool had_coder = media.selected().audio.coder;
    // A peer that has sent its capabilities waits for those of the other leg, which may never
    // arrive now. An empty set makes it begin again.
    const bool has_begun = capabilities_.own_sent() || capabilities_.stored();
    capabilities_.forget_own();
    media.forget_selection();
    coder_changes_ = false;
    media.forget_states();
    if (phase_ == phase::restarting)
        phase_ = has_efc_ ? phase::efc : phase::opened;
    else if (phase_ == phase::changing_coder)
        phase_ = phase::opened;

    if (phase_ == phase::efc)
        return had_coder || !media.empty();
    if ((phase_ == phase::opening || phase_ == phase::opened) && (has_begun || !media.empty())) {
        capabilities_.send_empty_tcs();
        media.close_all();
        media.end_relaying();
        music_coder_ = music_coder;
        reopen_pending();
    } else if (phase_ == phase::paused) { // the other leg's peer may not have closed all yet
        media.close_all();
        media.end_relaying();
    }
    return false;
}

void h245_session::reopen_pending() {
    if (music_coder_ && media.empty())
        media.play_music(std::exchange(music_coder_, 0));
}

void h245_session::resume() {
    music_coder_ = 0;
    transit.begin();
}

void h245_session::end_music() {
    media.close_own();
    if (phase_ == phase::opened && !capabilities_.stored())
        transport.send(h245_capability_request{});
}

bool h245_session::is_down() const {
    switch (phase_) {
    case phase::efc:
        return true;
    case phase::opening:
    case phase::opened:
        return media.empty() && !capabilities_.unacknowledged();
    case phase::paused:
    case phase::changing_coder:
        return false;
    case phase::waiting:
    case phase::connecting:
    case phase::restarting:
        break;
    }
    return media.empty();
}

void h245_session::start_anew() {
    capabilities_.forget_own();
    media.forget_selection();
}

void h245_session::pause_for_peer() {
    media.close_all();
    enter(phase::paused);
}

} // namespace tarv_os
