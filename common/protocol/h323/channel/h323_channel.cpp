// The channel's lifetime and events.
#include "common/protocol/h323/channel/h323_channel.h"

#include "common/os/log_events.h"
#include "common/protocol/inet/socket.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

h323_channel::h323_channel(channel_owner& call, const h323_channel_config& config)
    : serial(config.name, config.level, config.h245_trace, config.owner),
      medialib(static_cast<serial&>(*this)), call_(call), ip_provider_(config.ip_provider),
      t38_trace_(config.t38_trace), ice_trace_(config.ice_trace), dtls_trace_(config.dtls_trace),
      session_(*this, call, local_, config), running_(*this, call, local_, session_, config),
      fast_connect_(call, local_, session_, running_, config) {}

// The call layer may close the channel while its media are running.
h323_channel::~h323_channel() {
    close_requested_ = false;
    unpause_ = {};
    media_bind_cancel();
    media_close();
}

void h323_channel::describe(const void* object, packet& into) {
    const auto& c = *static_cast<const h323_channel*>(object);
    const h245_session& session = c.session_;
    into.put_tail(lib_string(
        "%s mode=%x,state=%x,x_chs=%x,r_chs=%x,tcs_ack=%i,remote_efc=%x,"
        "h245=%x,h245_listen=%x,h245_close_req=%x,up=%x",
        c.name(), static_cast<unsigned>(c.local_.mode()),
        static_cast<unsigned>(c.state_) + static_cast<unsigned>(session.where()),
        session.media.xmit_count(), session.media.recv_count(),
        session.capabilities().unacknowledged(), session.has_efc(), session.transport.connection(),
        session.transport.listener(), c.close_requested_, c.user()));
    into.put_tail(c.media_state());
}

// ---- Starting

void h323_channel::h245_start(const packet& descriptor, const ip_addr& local_addr, side own) {
    if (close_requested_)
        return call_.channel_initialized(start_result::failed);
    session_.transport.listen();
    if (state_ != state::start) {
        if (state_ != state::starting)
            call_.channel_initialized(start_result::ready);
        return;
    }
    state_ = state::starting;
    sends_setup_ = own == side::sends_setup;
    local_.set_signaling_addr(local_addr);

    // Media that another channel has described before the call started.
    const channels& known = local_.own();
    if (!descriptor && !local_.is_paused() &&
        (!known.coders.empty() || (local_.is_transit() && known.type != channels_type::none)))
        pending_ = {.channels = known.encode(),
                    .command = channels_command::proposal,
                    .faststart = std::exchange(other_items_, {})};
    if (local_.mode() == media_mode::start)
        return; // the media follow from the other channel
    if (descriptor || pending_)
        select_mode(descriptor ? descriptor : pending_->channels);
    else if (local_.is_paused())
        end_start(start_result::ready);
}

bool h323_channel::h245_user_channels(const call_media& user) {
    if (state_ != state::starting || local_.mode() == media_mode::start || !user.channels ||
        close_requested_)
        return false;
    pending_ = user;
    if (user.command == channels_command::request)
        offer_ = offer::owed;
    select_mode(user.channels);
    return true;
}

void h323_channel::h245_init() {
    if (state_ == state::starting)
        end_start(start_result::ready);
}

void h323_channel::select_mode(const packet& descriptor) {
    const channels_type type = channels_packet_peek(descriptor).type;
    if (type != channels_type::none &&
        (local_.mode() == media_mode::none || local_.mode() == media_mode::pause))
        local_.set_mode_from(type);
    local_.set_sends_first(sends_setup_);
    if (local_.is_local())
        create_media(channels::decode(descriptor));
    else if (local_.mode() != media_mode::none)
        end_start(start_result::ready);
    if (local_.is_transit())
        for (packet& messages : early_messages_.take())
            session_.transit_filter(std::move(messages));
}

void h323_channel::create_media(const channels& descriptor) {
    const h323_media_settings settings = call_.media_settings();
    media_initialize({.user = this,
                      .flags = descriptor.flags | (settings.ice_disabled ? channels::no_ice : 0) |
                               (local_.no_dtls(settings) ? channels::no_dtls : 0),
                      .t38_trace = t38_trace_,
                      .ice_trace = ice_trace_,
                      .dtls_trace = dtls_trace_,
                      .key = descriptor.key,
                      .mips = call_.take_srtp_budget(),
                      .addr = local_.signaling_addr(),
                      .capture_directory = local_.settings().record,
                      .capture_id = call_.conference_id(),
                      .t38 = local_.settings().fax});
    if (!owns_channel() && state_ == state::starting)
        end_start(start_result::failed); // no media for an address of that family
}

void h323_channel::end_start(start_result result) {
    state_ = state::init;
    call_.channel_initialized(result);
}

void h323_channel::initialized(const media_transport& own) {
    if (!local_.is_local() || close_requested_)
        return;
    local_.set_transport(own);
    const start_result result =
        own.failure || !own.rtp_port ? start_result::failed : start_result::ready;
    if (state_ == state::starting) {
        end_start(result);
        media_initialized();
    } else if (session_.where() == phase::restarting) {
        call_.channel_initialized(result);
        media_initialized();
        finish_local_restart();
    }
}

ip_addr h323_channel::query_local_addr(const ip_addr& destination) {
    if (serial* ip = ip_provider_.get())
        local_.fix_addr(ask(*ip, socket_event_get_local_addr{.remote_addr = destination}).addr);
    return local_.transport().addr;
}

// ---- Ending

void h323_channel::h245_end_session() {
    if (session_.uses_efc() || !session_.transport.send_end_session())
        call_.h245_ended();
}

void h323_channel::h245_close() {
    close_requested_ = true;
    unpause_ = {};
    session_.transport.close();
    deactivate_if_closed();
}

void h323_channel::cancel_close() {
    close_requested_ = false;
}

void h323_channel::deactivate_if_closed() {
    if (!close_requested_ || !user() || session_.transport.has_sockets())
        return;
    if (!media_close())
        return; // media_closed() will call this again
    send_bound(ph_event_deactivate{});
    unbind();
}

void h323_channel::media_closed() {
    pause_progress();
    deactivate_if_closed();
}

// ---- Events

void h323_channel::serial_event(serial* sender, event& e) {
    if (!user() || (sender && lending_event(*sender, e)) || media_event(e))
        return;
    if (!close_requested_ &&
        dispatch<&h323_channel::on_init, &h323_channel::on_dtmf, &h323_channel::on_message,
                 &h323_channel::pause, &h323_channel::unpause, &h323_channel::unpause_ack,
                 &h323_channel::unpause_start, &h323_channel::unpause_done>(*this, e))
        return;
    if (sender && e.is<channel_event_media_initialized>())
        return send(serial_ref(sender), channel_event_media_reject{});

    h245_transport::outcome outcome = session_.transport.socket_event(sender, e);
    switch (outcome.what) {
    case outcome.nothing:
        return;
    case outcome.connected:
        return h245_up();
    case outcome.received:
        return h245_arrived(std::vector{std::move(outcome.message)});
    case outcome.socket_gone:
        return deactivate_if_closed();
    }
}

// Handles events between the RTP channel and its user.
bool h323_channel::media_event(event& e) {
    if (auto* sound = e.as<ph_event_send>()) {
        bearer().ph_send(std::move(sound->data), sound->timestamp, sound->payload_type);
        send_bound(ph_event_send_result{});
    } else if (auto* fax = e.as<ph_event_fax_send>()) {
        bearer().ph_fax_send(fax->control, std::move(fax->data));
    } else if (const auto* dialled = e.as<ph_event_rtp_dtmf>()) {
        bearer().rtp_dtmf(dialled->digit);
    } else if (const auto* begun = e.as<ph_event_dtmf_near_start>()) {
        send_bound(ph_event_dtmf_start{.digit = begun->digit});
    } else if (const auto* heard = e.as<ph_event_dtmf_near>()) {
        send_bound(ph_event_dtmf{.digit = dtmf_digit(heard->digit)});
    } else if (const auto* failed = e.as<channel_event_media_config_failed>()) {
        const bool begins_again = failed->is_peer_silent() && running_.begin_again();
        if (!begins_again && !running_.peer_may_have_closed())
            call_.media_config_failed();
    } else if (const auto* report = e.as<channel_event_media_statistics>()) {
        running_.add_statistics(*report);
    } else if (auto* error = e.as<log_event_error>()) {
        report_error(std::move(*error));
    } else {
        return control_event(e);
    }
    return true;
}

void h323_channel::on_init(channel_event_init& e) {
    coder_config& wanted = e.config;
    if (!wanted.coder)
        return;
    if (wanted.coder == coder::t38tcp)
        wanted.coder = coder::t38udp;
    local_.store_dtmf_setting(wanted);
    if (!local_.is_local() || state_ <= state::starting)
        local_.store_settings(wanted);
    else if (session_.where() == phase::opened)
        session_.switch_coder(wanted);
    else if (session_.uses_efc())
        fast_connect_.switch_coder(wanted.coder);
}

void h323_channel::on_dtmf(ph_event_dtmf& e) {
    if (local_.is_local() && session_.media.selected().peer_dtmf_type)
        bearer().rtp_dtmf(e.digit);
    else if (session_.transport.is_up())
        session_.transport.send(
            h245_user_input{std::string(1, e.digit), session_.capabilities().peer_accepts_dtmf()});
}

// While media are being resumed, the other channel's messages are about its former media until its
// reference arrives. Our peer is still closing its channels, and would misunderstand them.
void h323_channel::on_message(channel_event_msg& e) {
    const bool is_joined = local_.mode() == media_mode::start && unpause_.peer_ref;
    if (local_.is_transit() || is_joined)
        session_.transit_filter(std::move(e.data));
    else if (local_.mode() == media_mode::none)
        early_messages_.add(std::move(e.data));
}

// ---- Callbacks of the RTP channel

void h323_channel::ph_recv(packet data, uint32_t timestamp, uint32_t payload_type) {
    send_bound(ph_event_recv_result{std::move(data), timestamp, payload_type});
}

void h323_channel::media_error(uint32_t code, const char* message, const char* source) {
    report_error({.code = code, .message = message, .source = source});
}

void h323_channel::report_error(log_event_error error) {
    const media_stream& audio = session_.media.selected().audio;
    error.details = media_error_details(audio.coder, audio.remote.ip, audio.remote.port,
                                        local_.signaling_addr(), local_.transport().rtp_port);
    send_bound(std::move(error));
}

text h323_channel::get_stun_server() {
    return call_.stun_server();
}

} // namespace tarv_os
