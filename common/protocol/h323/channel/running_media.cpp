#include "common/protocol/h323/channel/running_media.h"

#include "common/lib/enum_words.h"
#include "common/os/debug.h"

namespace tarv_os {

channels_type running_media::descriptor_type() const {
    if (local_.mode() == media_mode::remote)
        return channels_type::remote;
    if (local_.is_relay())
        return channels_type::relay;
    return session_.has_efc() ? channels_type::h323efc : channels_type::h323;
}

call_media running_media::selected(const channels* peer) const {
    return {.channels = session_.media.selected().descriptor(descriptor_type(), peer).encode(),
            .command = channels_command::select};
}

call_media running_media::offer() const {
    channels offer = session_.media.selected().descriptor(descriptor_type(), nullptr);
    const channels* peer = session_.capabilities().peer();
    // During a fax, the peer doesn't receive audio at this port.
    const bool has_audio =
        !offer.coders.empty() && coder_bit(offer.coders.front().coder) & audio_coders;
    if (offer.type == channels_type::remote && peer && has_audio) {
        size_t place = 0;
        for (const coder_entry& entry : peer->coders) {
            const auto is_known = [&](const coder_entry& offered) {
                return coder_compatible(entry.coder, offered.coder, coder_match::exclusive);
            };
            if (!(coder_bit(entry.coder) & audio_coders) ||
                std::ranges::any_of(offer.coders, is_known))
                continue;
            coder_entry added = offer.coders.front();
            added.coder = entry.coder;
            added.pt = 0;
            offer.insert_coder(++place, added);
        }
    }
    return {.channels = offer.encode(), .command = channels_command::proposal};
}

call_media running_media::refusal() const {
    call_media earlier = selected();
    earlier.refusal = media_refusal::refused;
    return earlier;
}

call_media running_media::media_update(const channels* peer, cause why) {
    const media_selection& selected = session_.media.apply();
    const bool dtls = !selected.has_keys() && !local_.no_dtls(call_.media_settings()) && peer &&
                      !peer->audio.fingerprint.empty() && !local_.transport().audio.empty();
    statistics_.begin(selected, dtls || selected.has_keys());
    call_media shown = local_.is_transit() ? call_media{.command = channels_command::select}
                                           : this->selected(peer);
    if (local_.is_local())
        configure_media(selected, peer, shown, why == cause::answer);
    if (why != cause::change || selected.audio.coder)
        report(selected, dtls ? peer : nullptr, selected.has_keys() ? "SDES" : dtls ? "DTLS" : "");
    return shown;
}

static void trace_ice(const char* whose, const candidate_section& section) {
    trace_text shown(SIZE_MAX);
    section.trace(shown, "AUDIO");
    debug::printf("%s ICE %s", whose, shown.str());
}

bool running_media::is_on_hold() const {
    const h323_peer_media* peer = call_.peer_media();
    return peer && (peer->holds || peer->is_held);
}

bool running_media::rings() const {
    const h323_peer_media* peer = call_.peer_media();
    return peer && peer->rings;
}

bool running_media::begin_again() {
    if (!began_early_)
        return false;
    begins_again_ = true;
    if (!rings())
        answered();
    return true;
}

void running_media::answered() {
    if (!std::exchange(begins_again_, false))
        return;
    began_early_ = false;
    engine_.bearer().media_config(config_);
}

void running_media::configure_media(const media_selection& selected, const channels* peer,
                                    const call_media& shown, bool answered) {
    began_during_hold_ = is_on_hold();
    began_early_ = rings();
    begins_again_ = false;
    media_config& config = config_ = local_.engine_config(selected, peer);
    if (!selected.audio.coder) {
        engine_.bearer().media_config(config);
        return engine_.media_owner().send_bound(channel_event_init{{.setting = 0}});
    }
    if (config.media_type == media_type::t38tcp && session_.capabilities().peer_has_v3_fax())
        config.media_type = media_type::v3fax;
    config.ice_controlling = answered;
    engine_.bearer().media_config(config);

    session_.send_new_coder();
    if (!local_.is_relay())
        call_.deliver(sig_event_channels{shown, answered});
    if (ice_trace_) {
        trace_ice("Local", local_.own().audio);
        trace_ice("Remote", peer ? peer->audio : candidate_section{});
    }
}

// Reports DTLS fingerprints only if `peer` is given.
void running_media::report(const media_selection& selected, const channels* peer,
                           const char* security) {
    static constexpr enum_words<media_mode> modes{"-",       "LOCAL", "REMOTE",
                                                  "TRANSIT", "PAUSE", "START"};
    static constexpr const char* protocols[2][3] = {{"H323", "H323/H245", "H323/H245T"},
                                                    {"H323FC", "H323FC", "H323FC/H245T"}};
    const int h245 = session_.transport.is_up() ? 1 + session_.transport.is_tunneled() : 0;
    sig_event_media_info info = statistics_.info();
    info.protocol = session_.uses_efc() ? "H323EFC" : protocols[fast_start_used_][h245];
    info.mode = local_.is_relay() ? "RELAY" : modes[local_.mode()];
    info.security = security;
    info.local_addr = local_.transport().addr;
    info.local_port = local_.transport().rtp_port;
    info.remote_addr = selected.audio.remote.ip;
    info.remote_port = selected.audio.remote.port;
    if (peer) {
        info.local_fingerprint = local_.transport().audio.fingerprint.view();
        info.remote_fingerprint = peer->audio.fingerprint.view();
    }
    call_.deliver(std::move(info));
}

// ---- Statistics

static constexpr uint32_t no_statistic = 0xffffffff;

void media_statistics::begin(const media_selection& selected, bool encrypted) {
    const auto start = [&](uint16_t packet_time) {
        return direction{{.coder = selected.audio.coder,
                          .packet_time = packet_time,
                          .srtp = encrypted,
                          .video_coder = selected.video.coder}};
    };
    recv_ = start(selected.audio.recv);
    xmit_ = start(selected.audio.xmit);
}

void media_statistics::average::add(uint32_t value, uint32_t& mean, uint32_t& maximum) {
    if (value == no_statistic)
        return;
    sum += value;
    mean = static_cast<uint32_t>(sum / ++count);
    maximum = std::max(maximum, value);
}

void media_statistics::add(const channel_event_media_statistics& report) {
    auto& [shown, jitters, round_trips] = report.xmit ? xmit_ : recv_;
    const auto [loss, jitter, round_trip] = report.counters;
    if (loss != no_statistic)
        shown.packet_loss = loss;
    jitters.add(jitter, shown.jitter, shown.max_jitter);
    round_trips.add(round_trip, shown.round_trip, shown.max_round_trip);
}

void running_media::add_statistics(const channel_event_media_statistics& report) {
    statistics_.add(report);
    call_.deliver(statistics_.info());
}

} // namespace tarv_os
