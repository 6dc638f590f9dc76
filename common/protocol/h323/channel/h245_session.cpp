// The H.245 session of a channel that agrees on the media itself.
#include "common/os/debug.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/h245/media_key.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

static constexpr uint32_t round_trip_delay_ticks = 6 * ticks_per_second;

static bool is_fax(uint16_t number) {
    return coder_bit(number) & t38_coders;
}

// ---- Coming up, which waits for the end of fast start

void h323_channel::h245_address() {
    const h323_peer_media* peer = call_.peer_media();
    if (!peer || state_ < state::fast_start_complete || setup_unanswered_ || transport_.is_up() ||
        close_requested_)
        return;
    const h323_media_settings settings = call_.media_settings();
    if (peer->tunneling && settings.tunneling) {
        transport_.use_tunnel();
    } else if (!peer->tunneling && peer->h245_port && !ip_addr_is_any(peer->h245_addr) &&
               !settings.plain_peer && state_ != state::opened_efc) {
        if (transport_.connect({peer->h245_addr, peer->h245_port}) &&
            state_ == state::fast_start_complete)
            set_state(state::connecting);
    }
    h245_up();
}

void h323_channel::h245_up() {
    if (state_ < state::fast_start_complete || setup_unanswered_ || !transport_.can_go_up())
        return;
    capabilities_.acknowledged(transport_.go_up());
    if (state_ == state::opened_efc)
        return;
    if (state_ <= state::connecting) { // else a restart has gone ahead
        if (negotiates())
            set_state(own_.coders.empty() ? state::fast_start_complete : state::opening);
        else if (mode_ != mode::none)
            set_state(state::opened);
        if (mode_ == mode::transit)
            media_update(nullptr);
    }
    if (h323_peer_media* peer = call_.peer_media())
        h245_recv(std::exchange(peer->early_h245, {}));
    if (call_.media_settings().round_trip_delay)
        delay_timer_.start(round_trip_delay_ticks);
}

void h323_channel::serial_timeoutx(p_timer&, context_t) {
    delay_timer_.start(round_trip_delay_ticks);
    transport_.send(h245_delay_request{});
}

// ---- Receiving

void h323_channel::h245_arrived(packet_list messages) {
    if (transport_.is_up())
        return h245_recv(std::move(messages));
    for (packet& encoded : messages) {
        const auto message = transport_.decode(encoded);
        if (message && std::holds_alternative<h245_end_command>(*message))
            transport_.recv_end_session();
        else if (h323_peer_media* peer = call_.peer_media())
            peer->early_h245.add(std::move(encoded));
    }
}

void h323_channel::h245_recv(packet_list messages) {
    for (packet& encoded : messages) {
        const auto decoded = transport_.decode(encoded);
        if (!decoded)
            debug::print("H245 decode error");
        const h245_message& message = decoded ? *decoded : h245_message{};
        if (const auto* set = std::get_if<h245_capability_set>(&message))
            recv_any_tcs(*set, encoded);

        if (mode_ == mode::transit) {
            transit_inspect(message, std::move(encoded));
        } else if (!negotiates()) {
            h245_while_paused(message);
        } else if (!h245_housekeeping(message)) {
            const auto pass = [&](const auto& m) {
                if constexpr (requires { h245_dispatch(m); })
                    h245_dispatch(m);
            };
            std::visit(pass, message);
        }
    }
    if (!collecting_)
        send_collected();
}

// What is done alike whether or not the media are paused. False for any other message.
bool h323_channel::h245_housekeeping(const h245_message& message) {
    if (std::holds_alternative<h245_capability_ack>(message))
        capabilities_.acknowledged();
    else if (const auto* close = std::get_if<h245_close_channel>(&message))
        channels_.recv_clc(close->number);
    else if (const auto* request = std::get_if<h245_delay_request>(&message))
        transport_.send(h245_delay_response{request->sequence});
    else if (const auto* input = std::get_if<h245_user_input>(&message))
        recv_user_input(*input);
    else if (std::holds_alternative<h245_end_command>(message))
        transport_.recv_end_session();
    else
        return false;
    return true;
}

void h323_channel::recv_user_input(const h245_user_input& input) {
    for (const char digit : input.digits) {
        send_bound(ph_event_dtmf_start{.digit = digit});
        send_bound(ph_event_dtmf{.digit = dtmf_digit(digit)});
    }
}

// ---- Capabilities, master and slave

void h323_channel::begin_opening() {
    if (own_.coders.empty())
        return determination_.forget();
    const h323_media_settings settings = call_.media_settings();
    capabilities_.send_tcs(own_, h235_key_.has_value());
    determination_.begin(settings.terminal_type, settings.keep_master_slave);
}

// In every mode.
void h323_channel::recv_any_tcs(const h245_capability_set& set, const packet& encoded) {
    transport_.send(h245_capability_ack{set.sequence});
    if (set.table.empty())
        return;
    packet kept = encoded.bytes_only();
    h245_tag{h245_tag::capability_set, set.sequence}.put_on(kept);
    capabilities_.store(set, std::move(kept));
    if (negotiates() && state_ == state::paused) {
        selected_ = {};
        set_state(state::opening);
    }
}

void h323_channel::read_capabilities() {
    const bool knew_fax = capabilities_.peer_fax();
    capabilities_.read(local_.settings().fax);
    if (!knew_fax && capabilities_.peer_fax() && mode_ == mode::local && !other_leg_chooses() &&
        selected_.audio.coder)
        send_running_settings();
}

void h323_channel::h245_dispatch(const h245_capability_set& set) {
    if (!set.table.empty()) {
        read_capabilities();
        if (determination_.determined() && (state_ == state::opening || state_ == state::opened))
            set_state(state::opened);
        return;
    }
    if (state_ == state::restart_initializing) // its own set will follow
        return;
    capabilities_.drop_peer_coders();
    selected_ = {};
    media_update(nullptr);
    send_channels({.channels = packet_from_type(mode_ == mode::local ? channels_type::h323
                                                                     : channels_type::remote),
                   .command = channels_command::select});
    channels_.close_all();
    set_state(state::paused);
}

void h323_channel::h245_dispatch(const h245_capability_request&) {
    capabilities_.send_tcs(own_, h235_key_.has_value());
}

// Some peers can't decode a set that names T.38.
void h323_channel::h245_dispatch(const h245_not_supported& refusal) {
    const octets& returned = refusal.returned;
    const bool own_set = returned.size() > 2 && returned[0] == 0x02 && returned[1] == 0x30;
    if (!own_set || std::exchange(fax_withdrawn_, true))
        return;
    capabilities_.acknowledged(); // nothing else will answer it
    std::erase_if(own_.coders, [](const coder_entry& entry) { return is_fax(entry.coder); });
    capabilities_.send_tcs(own_, h235_key_.has_value());
}

void h323_channel::h245_dispatch(const h245_determination& request) {
    determination_.recv_msd(request, state_ == state::opening);
}

void h323_channel::h245_dispatch(const h245_determination_ack& ack) {
    if (state_ != state::opening)
        return;
    determination_.recv_msd_ack(ack);
    if (capabilities_.stored())
        set_state(state::opened);
}

void h323_channel::h245_dispatch(const h245_determination_reject&) {
    determination_.send_msd();
}

// ---- The own channel

void h323_channel::open_channel() {
    read_capabilities();
    const channels* peer = capabilities_.peer();
    media_stream& audio = selected_.audio;
    if (!peer || channels_.own() != logical_channels::own_state::none ||
        (selected_.applied && !audio.coder))
        return;
    const auto [own_entry, peer_entry] =
        capabilities_.common_coder(own_, determination_.is_master(), audio.coder);
    if (!own_entry && !audio.coder) {
        if (!own_.coders.empty() && !peer->coders.empty())
            alarm_incompatible();
        return;
    }
    if (own_entry) {
        if (!audio.coder)
            audio.coder = peer_entry->coder;
        const auto [shorter, longer] = std::minmax(own_entry->xmit, peer_entry->recv);
        audio.xmit = shorter ? shorter : longer; // 0 is none
        audio.xmit_type = dynamic_payload_type(own_entry->pt);
    }
    selected_.peer_id = peer->id;
    if (h235_key_)
        selected_.own_key = own_.key;
    send_olc();
}

static uint8_t session_for(uint16_t number) {
    return is_fax(number) ? 3 : 1;
}

// Over TCP there is none.
static std::optional<transport_address> control_address(uint16_t number, transport_address media) {
    if (number == coder::t38tcp)
        return {};
    ++media.port;
    return media;
}

void h323_channel::send_olc() {
    const media_stream& audio = selected_.audio;
    const bool silence = local_.settings().sc;
    h245_media media = media_of(own_, {.coder = audio.coder, .pt = audio.xmit_type}, audio.xmit,
                                h235_key_.has_value());
    media.silence = silence;
    h245_rtp_parameters rtp{.session = session_for(audio.coder),
                            .media_guaranteed = audio.coder == coder::t38tcp,
                            .control =
                                control_address(audio.coder, local_.address_for(audio.coder))};
    if (rtp.control)
        rtp.control_guaranteed = false;
    if (!is_fax(audio.coder)) {
        rtp.silence = silence;
        rtp.payload_type = audio.xmit_type;
        if (selected_.multicast.port)
            rtp.media = selected_.multicast;
    }
    channels_.send_olc({.data = media,
                        .rtp = rtp,
                        .h235_key = h235_key_
                                        ? key_encode(selected_.own_key, *h235_key_, h245_trace_)
                                        : octets()});
}

void h323_channel::h245_dispatch(const h245_open_ack& ack) {
    if (state_ != state::opened || !channels_.recv_olc_ack(ack.number))
        return;
    selected_.audio.remote = ack.media.value_or(transport_address{});
    media_update(nullptr);
    if (!ends_here())
        send_selection();
}

void h323_channel::h245_dispatch(const h245_open_reject& reject) {
    if (channels_.recv_olc_reject(reject.number) && state_ == state::opened) {
        channels_.forget_own();
        open_channel();
    }
}

// After the peer's pause and its new capabilities, the old channel may still have been closing.
void h323_channel::h245_dispatch(const h245_close_ack& ack) {
    const bool reopens = channels_.recv_clc_ack(ack.number) || !selected_.audio.coder;
    if (channels_.own() != logical_channels::own_state::none)
        return;
    if (state_ == state::req_mode_closing || (state_ == state::opened && reopens))
        set_state(state::opened);
}

void h323_channel::h245_dispatch(const h245_close_request& request) {
    channels_.recv_request_channel_close(request.number);
}

// ---- The peer's channel

void h323_channel::h245_dispatch(const h245_open_channel& channel) {
    const bool expected =
        state_ == state::opening || state_ == state::opened || state_ == state::req_mode_closing;
    if (state_ != state::paused && !(expected && channels_.takes_olc()))
        return;
    const h245_media* media = channel.reverse ? nullptr : channel.media();
    if (!media || !h245_has_capability(media->coder)) {
        transport_.send(
            h245_open_reject{channel.number, h245_open_reject::data_type_not_supported});
        return;
    }
    media_stream& audio = selected_.audio;
    if (channels_.own_in_use() && !coder_compatible(media->coder, audio.coder, choice::exclusive)) {
        // Two that both believe to be the slave would trade their coders for ever.
        if (determination_.is_master() || channels_.gave_way()) {
            transport_.send(
                h245_open_reject{channel.number, h245_open_reject::master_slave_conflict});
            return;
        }
        channels_.give_way();
    }

    const h245_rtp_parameters rtp = channel.rtp.value_or(h245_rtp_parameters{});
    selected_.multicast =
        rtp.media && ip_addr_is_multicast(rtp.media->ip) ? *rtp.media : transport_address{};
    audio.coder = media->coder;
    audio.recv = media->packet_time;
    audio.silence = media->silence || rtp.silence.value_or(false);
    audio.recv_type = dynamic_payload_type(rtp.payload_type);
    send_olc_ack(channel.number);
    const bool has_key = h235_key_ && !channel.h235_key.empty();
    if (has_key)
        selected_.peer_key = key_decode(
            channel.h235_key, media->h235_suite ? media->h235_suite : +srtp_suite::aes128_80,
            *h235_key_, h245_trace_);

    if (state_ == state::paused) { // music on hold
        media_update(nullptr);
        send_selection();
    } else if (has_key && channels_.own() == logical_channels::own_state::open) {
        media_update(nullptr);
    } else if (state_ == state::req_mode_closing &&
               channels_.own() == logical_channels::own_state::none) {
        set_state(state::opened);
    } else if (state_ == state::opened && channels_.was_rejected_early()) {
        channels_.forget_own();
        open_channel();
    }
}

void h323_channel::send_olc_ack(uint16_t number) {
    const uint16_t received = selected_.audio.coder;
    const transport_address here = local_.address_for(received);
    if (local_.transport().rtp_port)
        channels_.send_olc_ack(
            {number, session_for(received), here, control_address(received, here)});
    else if (!selected_.multicast.port)
        channels_.leave_unanswered(number);
}

// ---- Between audio and fax

void h323_channel::switch_coder(const coder_config& wanted) {
    const bool changes = is_fax(wanted.coder) != is_fax(selected_.audio.coder);
    if (state_ == state::opened_efc) {
        if (changes)
            efc_switch_coder(wanted.coder);
        return;
    }
    if (changes && is_fax(wanted.coder) && !capabilities_.peer_fax())
        send_running_settings(); // which say that there is no T.38
    else if (changes && transport_.send(h245_mode_request{1, wanted.coder}))
        selected_.audio.coder = wanted.coder;
    if (wanted.fax && capabilities_.own_sent() && !fax_withdrawn_ && local_.add_fax(own_))
        capabilities_.send_tcs(own_, h235_key_.has_value());
}

void h323_channel::h245_dispatch(const h245_mode_request& request) {
    if (state_ != state::opened || !request.coder || request.coder == selected_.audio.coder)
        return;
    transport_.send(h245_mode_ack{request.sequence});
    selected_.audio.coder = request.coder;
    begin_mode_change();
}

void h323_channel::h245_dispatch(const h245_mode_ack&) {
    if (state_ == state::opened)
        begin_mode_change();
}

void h323_channel::begin_mode_change() {
    mode_changing_ = true;
    channels_.close_own();
    set_state(channels_.own() == logical_channels::own_state::none ? state::opened
                                                                   : state::req_mode_closing);
}

} // namespace tarv_os
