// Handling of the peer's messages in an H.245 session.
#include "common/os/debug.h"
#include "common/protocol/h323/channel/h245_session.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

h245_session::outcome h245_session::receive(packet encoded) {
    const auto decoded = transport.decode(encoded);
    if (!decoded)
        debug::print("H245 decode error");
    const h245_message& message = decoded ? *decoded : h245_message{};
    if (const auto* set = std::get_if<h245_capability_set>(&message))
        store_capabilities(*set, encoded);

    if (local_.is_transit()) {
        transit_inspect(message, std::move(encoded));
    } else if (!local_.negotiates()) {
        receive_in_pause(message);
    } else if (!receive_always(message)) {
        const auto pass = [&](const auto& m) -> outcome {
            if constexpr (requires { outcome{h245_dispatch(m)}; })
                return h245_dispatch(m);
            else if constexpr (requires { h245_dispatch(m); })
                h245_dispatch(m);
            return outcome::nothing;
        };
        return std::visit(pass, message);
    }
    return outcome::nothing;
}

// Handles messages that don't depend on whether the media are paused. False for any other message.
bool h245_session::receive_always(const h245_message& message) {
    if (std::holds_alternative<h245_capability_ack>(message)) {
        capabilities_.acknowledged();
    } else if (const auto* close = std::get_if<h245_close_channel>(&message)) {
        media.recv_clc(close->number);
    } else if (const auto* request = std::get_if<h245_delay_request>(&message)) {
        transport.send(h245_delay_response{request->sequence});
    } else if (const auto* input = std::get_if<h245_user_input>(&message)) {
        recv_user_input(*input);
    } else if (std::holds_alternative<h245_end_command>(message)) {
        transport.recv_end_session();
    } else {
        return false;
    }
    return true;
}

void h245_session::recv_user_input(const h245_user_input& input) {
    for (const char digit : input.digits) {
        channel_.send_bound(ph_event_dtmf_start{.digit = digit});
        channel_.send_bound(ph_event_dtmf{.digit = dtmf_digit(digit)});
    }
}

void h245_session::receive_in_pause(const h245_message& message) {
    if (const auto* set = std::get_if<h245_capability_set>(&message)) {
        const bool pauses = set->alternatives.empty();
        if (pauses)
            capabilities_.drop_peer_coders();
        if (!pauses && !capabilities_.own_sent())
            capabilities_.send_empty_tcs();
        media.close_all();
        if (pauses || phase_ == phase::paused)
            phase_ = pauses ? phase::paused : phase::opened;
        // Both sides have paused to begin again with new media. Without this, each would wait for
        // the other's capabilities.
        if (pauses && !local_.own().coders.empty())
            send_capabilities();
    } else if (const auto* opened = std::get_if<h245_open_ack>(&message)) {
        media.recv_olc_ack(*opened);
    } else if (const auto* refused = std::get_if<h245_open_reject>(&message)) {
        media.recv_olc_reject(refused->number);
    } else if (const auto* closed = std::get_if<h245_close_ack>(&message)) {
        media.recv_clc_ack(closed->number);
    } else if (const auto* request = std::get_if<h245_determination>(&message)) {
        h245_dispatch(*request);
    } else if (const auto* ack = std::get_if<h245_determination_ack>(&message)) {
        determination_.recv_msd_ack(*ack); // the peer awaits our own before a new request
    } else {
        receive_always(message);
    }
    reopen_pending();
}

// If another leg joins while the peer pauses the media, the new media must wait until it resumes.
void h245_session::transit_inspect(const h245_message& message, packet encoded) {
    if (const auto* set = std::get_if<h245_capability_set>(&message)) {
        if (phase_ != phase::efc)
            phase_ = set->table.empty() ? phase::paused : phase::opened;
        if (transit.try_forward(capabilities_.stored(), set->table.empty()))
            return;
    }
    if (std::holds_alternative<h245_capability_ack>(message) ||
        std::holds_alternative<h245_end_command>(message) ||
        (std::holds_alternative<h245_user_input>(message) &&
         call_.media_settings().user_input_as_dtmf)) {
        receive_always(message);
        return;
    }
    const h245_tag tag = h245_tag::of(message);
    media.relayed_in(tag);
    tag.put_on(encoded);
    transit.add(std::move(encoded));
}

void h245_session::transit_filter(packet messages) {
    while (messages) {
        packet rest = messages.take_next();
        const h245_tag tag = h245_tag::on(messages);
        if (tag.kind == h245_tag::capability_set)
            messages = capabilities_.pass_on(std::move(messages));
        media.relayed_out(tag);
        transport.send(std::exchange(messages, std::move(rest)));
    }
}

// ---- Capabilities, master and slave

// This side acknowledges capability sets in every mode.
void h245_session::store_capabilities(const h245_capability_set& set, const packet& encoded) {
    transport.send(h245_capability_ack{set.sequence});
    if (set.table.empty())
        return;
    packet kept = encoded.bytes_only();
    h245_tag{h245_tag::capability_set, set.sequence}.put_on(kept);
    capabilities_.store(set, std::move(kept));
    if (local_.negotiates() && phase_ == phase::paused) {
        media.forget_selection();
        enter(phase::opening);
    }
}

h245_session::outcome h245_session::h245_dispatch(const h245_capability_set& set) {
    if (set.table.empty()) {
        if (phase_ == phase::restarting) // the peer sends its capabilities later
            return outcome::nothing;
        capabilities_.drop_peer_coders();
        media.forget_selection();
        return outcome::peer_pauses;
    }
    read_capabilities();
    if (determination_.determined() && (phase_ == phase::opening || phase_ == phase::opened))
        enter(phase::opened);
    return outcome::nothing;
}

// Some peers can't decode a capability set that names T.38. They answer with functionNotSupported,
// so send the set again without T.38.
void h245_session::h245_dispatch(const h245_not_supported& refusal) {
    const octets& returned = refusal.returned;
    const bool own_set = returned.size() > 2 && returned[0] == 0x02 && returned[1] == 0x30;
    if (!own_set || std::exchange(fax_withdrawn_, true))
        return;
    capabilities_.acknowledged(); // the rejection takes the place of the acknowledgement
    local_.drop_fax();
    send_capabilities();
}

void h245_session::h245_dispatch(const h245_determination& request) {
    determination_.recv_msd(request, phase_ == phase::opening);
}

void h245_session::h245_dispatch(const h245_determination_ack& ack) {
    if (phase_ != phase::opening)
        return;
    determination_.recv_msd_ack(ack);
    if (capabilities_.stored())
        enter(phase::opened);
}

// ---- Our channel

h245_session::outcome h245_session::h245_dispatch(const h245_open_ack& ack) {
    if (phase_ != phase::opened || !media.recv_olc_ack(ack))
        return outcome::nothing;
    return local_.ends_here() ? outcome::media_changed : outcome::selected;
}

void h245_session::h245_dispatch(const h245_open_reject& reject) {
    if (media.recv_olc_reject(reject.number) && phase_ == phase::opened) {
        media.forget_own_channel();
        open_channel();
    }
}

void h245_session::h245_dispatch(const h245_close_ack& ack) {
    const bool reopens = media.recv_clc_ack(ack.number);
    if (media.own() != logical_channels::own_state::none)
        return;
    if (phase_ == phase::changing_coder || (phase_ == phase::opened && reopens))
        enter(phase::opened);
}

void h245_session::h245_dispatch(const h245_close_request& request) {
    media.recv_request_channel_close(request.number);
}

// ---- The peer's channel

// Both directions need the same codec, so the slave changes its own to the one offered. Returns
// false if the peer must change its codec instead.
bool h245_session::follow_coder(uint16_t offered) {
    if (!media.own_in_use() ||
        coder_compatible(offered, media.selected().audio.coder, coder_match::exclusive))
        return true;
    // If both sides believed that they were the slave, they would swap codecs forever.
    if (determination_.is_master() || media.has_yielded())
        return false;
    media.yield_to_master();
    return true;
}

h245_session::outcome h245_session::h245_dispatch(const h245_open_channel& channel) {
    const bool expected =
        phase_ == phase::opening || phase_ == phase::opened || phase_ == phase::changing_coder;
    if (phase_ != phase::paused && !(expected && media.accepts_olc()))
        return outcome::nothing;
    const h245_media* offered = channel.reverse ? nullptr : channel.media();
    if (!offered || !h245_has_capability(offered->coder)) {
        transport.send(h245_open_reject{channel.number, h245_open_reject::data_type_not_supported});
        return outcome::nothing;
    }
    if (!follow_coder(offered->coder)) {
        transport.send(h245_open_reject{channel.number, h245_open_reject::master_slave_conflict});
        return outcome::nothing;
    }

    const bool has_key = media.accept(channel, *offered);
    if (phase_ == phase::paused) // the peer opens a channel for music on hold
        return outcome::selected;
    if (has_key && media.own() == logical_channels::own_state::open)
        return outcome::media_changed;
    if (phase_ == phase::changing_coder && media.own() == logical_channels::own_state::none) {
        enter(phase::opened);
    } else if (phase_ == phase::opened && media.was_rejected_early()) {
        media.forget_own_channel();
        open_channel();
    }
    return outcome::nothing;
}

// ---- Between audio and fax

void h245_session::h245_dispatch(const h245_mode_request& request) {
    if (phase_ != phase::opened || !request.coder || request.coder == media.selected().audio.coder)
        return;
    transport.send(h245_mode_ack{request.sequence});
    media.change_coder(request.coder);
    begin_coder_change();
}

void h245_session::h245_dispatch(const h245_mode_ack&) {
    if (phase_ == phase::opened)
        begin_coder_change();
}

} // namespace tarv_os
