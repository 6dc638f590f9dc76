#include "common/media/endpoint/media_endpoint.h"

#include "common/media/endpoint/local_channel.h"
#include "common/os/log_events.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr uint32_t tokens_each = 16;

// Returns a token other than 0. Its highest bit is clear: other modules set it to mark relayed
// tokens.
static uint32_t first_token() {
    static uint32_t endpoints = 0;
    endpoints = endpoints % (INT32_MAX / tokens_each) + 1;
    return endpoints * tokens_each;
}

media_endpoint::media_endpoint(const char* name, module_entity* owner, bool trace)
    : serial(name, 0, trace, owner), medialib(static_cast<serial&>(*this)), token_(first_token()) {}

void media_endpoint::serial_event(serial* sender, event& e) {
    using self = media_endpoint;
    if (lending_event(*sender, e)) {
        if (e.is<channel_event_media_unbind, channel_event_media_unbind_complete>())
            answer_waiting_offer();
    } else if (const auto* control = e.as<channel_event_control>()) {
        channel_control(*sender, control->control);
        send(*sender, channel_event_control_ack{});
    } else if (e.is<channel_event_connect>()) {
        channel_connect();
    } else if (e.is<channel_event_disconnect>()) {
        channel_disconnect();
    } else if (!line_event(e) && !media_event(e) &&
               !dispatch<&self::on_init, &self::on_unpause, &self::on_unpause_ack,
                         &self::on_unpause_start, &self::on_unpause_done>(*this, e)) {
        other_event(sender, e);
    }
}

// Handles media that a peer without a channel sends as events.
bool media_endpoint::line_event(event& e) {
    if (auto* audio = e.as<ph_event_send>())
        ph_recv(std::move(audio->data), audio->timestamp, audio->payload_type);
    else if (auto* fax = e.as<ph_event_fax_send>())
        ph_fax_recv(fax->control, std::move(fax->data));
    else if (const auto* key = e.as<ph_event_dtmf>())
        send(dtmf_receiver_, ph_event_dtmf_far{key->digit});
    else if (const auto* receiver = e.as<ph_event_dtmf_recv>())
        dtmf_receiver_ = reinterpret_cast<serial*>(receiver->value); // null if it no longer exists
    else if (const auto* key = e.as<ph_event_rtp_dtmf>(); key && current_channel())
        bearer().rtp_dtmf(key->digit);
    else
        return e.is<ph_event_fax_recv_result>(); // this event is ignored
    return true;
}

// Handles commands for a borrowed channel, which come from its owner.
bool media_endpoint::media_event(event& e) {
    if (const auto* own = e.as<channel_event_media_local_config>())
        bearer().local_config(own->key, own->audio, own->t38);
    else if (const auto* remote = e.as<channel_event_media_config>())
        bearer().media_config(remote->config);
    else if (e.is<channel_event_media_connected>())
        bearer().media_connected();
    else if (e.is<channel_event_media_disconnected>())
        bearer().media_disconnected();
    else if (e.is<channel_event_pause>())
        media_close();
    else
        return control_event(e);
    return true;
}

void media_endpoint::on_init(channel_event_init& e) {
    e.config.cng = true;
    if (coder_ == coder_unknown)
        coder_ = e.config.coder;
    channel_init(e.config);
}

// An error of a borrowed channel is reported to the channel's owner, which knows the call.
void media_endpoint::media_error(uint32_t code, const char* text, const char* source) {
    if (!owns_channel() && media_peer())
        send(*media_peer(),
             log_event_error{.code = code, .message = text, .source = source, .number = 1});
}

// ---- Offers. Each is answered, or its sender could never close.

void media_endpoint::bind_request(serial& from) {
    if (state_ != state::open)
        return medialib::bind_request(from);
    if (serial* older = std::exchange(waiting_offer_, &from).get(); older && older != &from)
        medialib::bind_request(*older);
    answer_waiting_offer();
}

void media_endpoint::answer_waiting_offer() {
    serial* from = waiting_offer_.get();
    if (!from || (state_ == state::open && has_loan()))
        return;
    waiting_offer_ = {};
    if (state_ == state::open)
        accept(*from);
    else
        medialib::bind_request(*from);
}

// ---- Closing

bool media_endpoint::close() {
    state_ = media_close() ? state::closed : state::closing;
    answer_waiting_offer();
    return state_ == state::closed;
}

void media_endpoint::media_closed() {
    if (state_ == state::closing) {
        state_ = state::closed;
        jb_closed();
    }
    if (std::exchange(done_is_due_, false))
        send_unpause_done();
    if (peer_channels_)
        join(std::exchange(peer_channels_, {}));
    answer_waiting_offer();
}

// ---- Joining

void media_endpoint::on_unpause(channel_event_unpause&) {
    peer_token_ = 0;
    token_ = token_ - token_ % tokens_each + (token_ + 1) % tokens_each;
    send_bound(channel_event_unpause_ack{token_});
}

void media_endpoint::on_unpause_ack(channel_event_unpause_ack& e) {
    peer_token_ = e.ref;
    send_bound(channel_event_unpause_start{e.ref});
}

void media_endpoint::on_unpause_start(channel_event_unpause_start& e) {
    if (e.ref != token_)
        return;
    if (media_close())
        send_unpause_done();
    else
        done_is_due_ = true;
}

void media_endpoint::send_unpause_done() {
    send_bound(channel_event_unpause_done{.ref = peer_token_, .channels = get_channels()});
}

void media_endpoint::on_unpause_done(channel_event_unpause_done& e) {
    const bool begins_call = !e.ref; // the first media of a call have no token
    const bool is_expected = begins_call ? !peer_token_ : e.ref == token_;
    if (!is_expected || channels_packet_peek(e.channels).type != channels_type::local)
        return;
    if (begins_call || media_close())
        join(e.channels);
    else
        peer_channels_ = std::move(e.channels); // joins them when the old media have closed
}

void media_endpoint::join(const packet& peer_channels) {
    peer_token_ = 0;
    if (owns_channel() || has_loan() || state_ != state::open)
        return;
    offer_local(*new local_channel(*this, channels_packet_peek(peer_channels).id,
                                   local_channel_coder(get_channels(), peer_channels, coder_)));
}

} // namespace tarv_os
