// The own capabilities, and what follows from a selection.
#include "common/os/debug.h"
#include "common/protocol/h323/channel/h323_channel.h"

namespace tarv_os {

// ---- The own capabilities

bool h323_channel::dtls_off() {
    const uint8_t keying = local_.settings().keying;
    return call_.media_settings().dtls_disabled || keying == srtp_keying::sdes ||
           keying == srtp_keying::no_srtp;
}

fast_start_rules h323_channel::rules() {
    return {.protection = {h235_key_, call_.shared_secret()},
            .keying = local_.settings().keying,
            .relay = mode_ == mode::local && relay_,
            .no_dtls = dtls_off(),
            .no_dtmf = local_.no_dtmf(),
            .trace = h245_trace_};
}

// Of the descriptors that go to the call logic.
channels_type h323_channel::descriptor_type() const {
    if (mode_ == mode::remote)
        return channels_type::remote;
    if (mode_ == mode::local && relay_)
        return channels_type::relay;
    return remote_efc_ ? channels_type::h323efc : channels_type::h323;
}

void h323_channel::take_capabilities(const packet& descriptor) {
    own_ = channels::decode(descriptor);
    std::erase_if(own_.coders, [&](const coder_entry& entry) {
        return !(coder_bit(entry.coder) & h323_coders) ||
               (entry.coder == coder::dtmf && local_.no_dtmf());
    });
}

// Gives them the addresses at which media are received, or takes these from them.
void h323_channel::complete_capabilities(peer_place peer) {
    if (mode_ == mode::local) {
        local_.complete(own_, relay_ ? local_media::role::relay : local_media::role::endpoint,
                        peer);
        media_local_config(own_, 1, local_.settings().srtp);
    } else if (!own_.coders.empty()) {
        local_.take_address_of(own_);
        selected_.multicast = {own_.coders.front().multicast_addr,
                               own_.coders.front().multicast_port};
    }
}

void h323_channel::alarm_incompatible() {
    call_.media_alarm(0x60006, "Media incompatible");
}

// Settles how the media of a proposal and its answer are protected. False: the call ends.
bool h323_channel::check_keys() {
    if (h235_key_ && own_.key.suite != peer_.key.suite) {
        call_.media_alarm(0x60005, "SRTP Key Mismatch");
        return false;
    }
    if (!h235_key_ && mode_ == mode::local)
        adopt_sdes_keys(peer_, own_, rules());
    return true;
}

// ---- The selection

void h323_channel::clear_media() {
    selected_ = {};
    channels_.clear();
}

void h323_channel::media_update(const channels* peer, cause why) {
    const bool dtls = !selected_.has_keys() && !dtls_off() && peer &&
                      !peer->audio.fingerprint.empty() && !local_.transport().audio.empty();
    statistics_.begin(selected_, dtls || selected_.has_keys());
    if (mode_ != mode::transit)
        last_selection_ = selected_.descriptor(descriptor_type(), peer).encode();
    if (mode_ == mode::local)
        run_media(peer, why == cause::answer);
    selected_.applied = true;
    if (why != cause::change || selected_.audio.coder)
        report_media(dtls ? peer : nullptr, selected_.has_keys() ? "SDES" : dtls ? "DTLS" : "");
}

static void trace_ice(const char* whose, const candidate_section& section) {
    trace_text shown(SIZE_MAX);
    section.trace(shown, "AUDIO");
    debug::printf("%s ICE %s", whose, shown.str());
}

void h323_channel::run_media(const channels* peer, bool answered) {
    struct media_config config = local_.engine_config(selected_, peer);
    if (!selected_.audio.coder) {
        media_config(config);
        return send_bound(channel_event_init{{.setting = 0}});
    }
    if (config.media_type == media_type::t38tcp && capabilities_.peer_has_v3_fax())
        config.media_type = media_type::v3fax;
    config.keep_alive = relay_starts_;
    config.ice_controlling = answered;
    media_config(config);

    // Whoever makes the sound must know its coder; a relay passes on what comes.
    if (std::exchange(mode_changing_, false) || !other_leg_chooses())
        send_running_settings();
    if (!relay_)
        send_channels({.channels = last_selection_, .command = channels_command::select}, answered);
    if (ice_trace_) {
        trace_ice("Local", own_.audio);
        trace_ice("Remote", peer ? peer->audio : candidate_section{});
    }
}

void h323_channel::send_running_settings() {
    const bool peer_has_fax = capabilities_.peer_fax() || state_ == state::opened_efc;
    send_bound(channel_event_init{local_.running_settings(selected_, peer_has_fax)});
}

void h323_channel::send_selection(packet_list elements) {
    send_channels({.channels = last_selection_,
                   .command = channels_command::select,
                   .faststart = std::move(elements)});
}

// With the peer's descriptor it shows the fingerprints.
void h323_channel::report_media(const channels* peer, const char* security) {
    static constexpr const char* modes[] = {"-", "LOCAL", "REMOTE", "TRANSIT", "PAUSE", "START"};
    static constexpr const char* protocols[2][3] = {{"H323", "H323/H245", "H323/H245T"},
                                                    {"H323FC", "H323FC", "H323FC/H245T"}};
    const int h245 = transport_.is_up() ? 1 + transport_.is_tunneled() : 0;
    sig_event_media_info info = statistics_.info();
    info.protocol = state_ == state::opened_efc ? "H323EFC" : protocols[fast_start_used_][h245];
    info.mode = mode_ == mode::local && relay_ ? "RELAY" : modes[static_cast<size_t>(mode_)];
    info.security = security;
    info.local_addr = local_.transport().addr;
    info.local_port = local_.transport().rtp_port;
    info.remote_addr = selected_.audio.remote.ip;
    info.remote_port = selected_.audio.remote.port;
    if (peer) {
        info.local_fingerprint = local_.transport().audio.fingerprint.view();
        info.remote_fingerprint = peer->audio.fingerprint.view();
    }
    call_.deliver(std::move(info));
}

} // namespace tarv_os
