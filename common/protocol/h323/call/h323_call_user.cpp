#include "common/protocol/h323/call/h323_call_user.h"

#include "common/os/log_events.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

h323_call_user::h323_call_user(h323_signaling& signaling, uint32_t options, const char* name)
    : call(name, mem_stamp_of_block(this),
           signaling.provider().options().h225_trace || signaling.provider().options().pcap,
           signaling.owner()),
      signaling_(signaling), options_(options), generation_(signaling.generation()) {
    call_id = kernel::create_guid();
    conf_id = kernel::create_guid();
}

h323_call_user::~h323_call_user() {
    call_ = nullptr;
    channel_ = nullptr;
    channels_.clear();
}

void h323_call_user::close() {
    remove();
    refuse_offers();
    if (h323_call* left = call_.take())
        left->recipient().on_user_closed();
}

void h323_call_user::describe(const void* object, packet& into) {
    const auto& it = *static_cast<const h323_call_user*>(object);
    into.put_tail(lib_string("call=%x, h323_call=%x, h323_channel=%x, rx_rel=%x", it.level(),
                             it.call_ ? it.call_->level() : 0,
                             it.channel_ ? mem_stamp(it.channel_) : 0,
                             it.postponed_release_.has_value()));
}

void h323_call_user::serial_event(serial*, event& e) {
    using u = h323_call_user;
    signaling_.start(); // has an effect only for the first event
    if (dispatch<&u::on_listen, &u::on_listen_cancel, &u::on_accept, &u::on_close>(*this, e))
        return;
    signaling_.users().active().put_tail(*this);
    if (call_)
        call_->handle(std::move(e));
    else if (e.is<sig_event_setup>())
        place_call(std::move(e));
    else if (e.is<sig_event_disc, sig_event_rel>())
        release_without_call({});
}

// ---- Listening

void h323_call_user::on_listen(sig_event_listen&) {
    listening_ |= signaling_.users().listeners().put_tail(*this);
}

// When a signaling is used again, the call layer first cancels the old listener, and only then adds
// the new one. The signaling must continue to listen in between.
void h323_call_user::on_listen_cancel(sig_event_listen_cancel&) {
    if (std::exchange(listening_, false))
        remove();
    send_bound(sig_event_listen_cancel_complete{});
    refuse_offers();
    if (!signaling_.users().has_listeners() && generation_ == signaling_.generation())
        signaling_.stop_listening();
}

void h323_call_user::add_offer(h323_call& offered, sig_event_setup setup) {
    offers_.emplace_back(&offered);
    send_bound(std::move(setup));
}

void h323_call_user::refuse_offers() {
    while (!offers_.empty()) {
        sig_event_accept no;
        on_accept(no);
    }
}

void h323_call_user::on_accept(sig_event_accept& e) {
    h323_call_user* accepting = alive_as<h323_call_user>(e.taker);
    if (accepting && accepting->call_)
        accepting = nullptr;
    h323_call* offered = nullptr;
    if (!offers_.empty()) {
        offered = offers_.front();
        offers_.pop_front();
    }
    const bool answered = offered && offered->recipient().answer(*this, accepting, e);
    if (answered || !accepting)
        return;
    accepting->send_bound(sig_event_accept_complete{.cancelled = true});
    accepting->release_without_call({});
}

// ---- Calls

void h323_call_user::adopt(h323_call& offered) {
    call_ = &offered;
    offered.recipient().set_user(*this);
    signaling_.users().active().put_tail(*this);
    call_id = offered.data().call_id;
    conf_id = offered.data().conference_id;
    send_bound(sig_event_accept_complete{.reference = offered.data().endpoint});
}

void h323_call_user::place_call(event setup) {
    call_ = signaling_.calls().create_outgoing();
    if (!call_)
        return release_without_call(own_cause(cause_channel_unavailable));
    call_->recipient().set_user(*this);
    call_->data().call_id = call_id;
    call_->data().conference_id = conf_id;
    postponed_release_.reset();
    if (channel_)
        channel_->cancel_close();
    call_->handle(std::move(setup));
}

void h323_call_user::release_without_call(cause_ie cause) {
    close_channel();
    release({.cause = cause});
}

void h323_call_user::release(sig_event_rel how) {
    if (channel_) {
        if (!postponed_release_)
            postponed_release_ = std::move(how);
        return;
    }
    send_bound(std::move(how));
    unbind();
}

void h323_call_user::report_error(uint32_t code, std::string_view message) {
    if (channel_)
        send_bound(
            log_event_error{.code = code, .message = message, .source = "H323", .number = 1});
}

// ---- Media channel

serial* h323_call_user::create_channel(int, serial& user, context_t context, const char* name,
                                       uint32_t) {
    h323& provider = signaling_.provider();
    const h323_options& options = provider.options();
    const h323_settings& settings = signaling_.settings();
    const h323_channel_config config{.name = name,
                                     .level = signaling_.level(),
                                     .owner = &provider,
                                     .ip_provider =
                                         provider.sockets(h323_transport_to(settings.address)),
                                     .h235_key = settings.h235_key(),
                                     .pcap = options.pcap,
                                     .h245_trace = options.h245_trace,
                                     .t38_trace = options.t38_trace,
                                     .ice_trace = options.ice_trace,
                                     .dtls_trace = options.dtls_trace};
    channel_owner& as_its_call = *this;
    channel_ = channels_.emplace_back(std::make_unique<h323_channel>(as_its_call, config)).get();
    channel_->bind(user, context);
    return channel_;
}

ip_addr h323_call_user::local_media_addr(const ip_addr& destination) {
    return channel_ ? channel_->query_local_addr(destination) : ip_addr{};
}

void h323_call_user::close_channel() {
    if (channel_)
        channel_->h245_close();
}

void h323_call_user::on_close(serial_event_close& e) {
    const bool current = channel_ && channel_ == e.closing;
    if (current)
        channel_ = nullptr;
    std::erase_if(channels_, [&](const auto& channel) { return channel.get() == e.closing; });
    if (!current)
        return;
    if (postponed_release_)
        send_bound(*std::exchange(postponed_release_, {}));
    else if (call_)
        call_->channel().stop_waiting();
}

// ---- Requests of the media channel

h323_media_settings h323_call_user::media_settings() {
    const h323_settings& settings = signaling_.settings();
    const h323_options& options = signaling_.provider().options();
    return {.tunneling = has_option(call_option::h245_tunneling),
            .fast_start =
                has_option(call_option::faststart) && (!call_ || call_->data().peer_version > 1),
            .no_efc = has_option(call_option::no_efc),
            .plain_peer = has_option(call_option::h245_after_conn),
            .keep_master_slave = has_option(call_option::keep_master_slave),
            .terminal_type = settings.terminal_type,
            .user_input_as_dtmf = settings.has(voip_option::dtmf_no_transit),
            .round_trip_delay = settings.round_trip_delay,
            .ice_disabled = settings.has(voip_option::ice_off) || options.ice_disabled,
            .dtls_disabled = settings.has(voip_option::dtls_off) || options.dtls_disabled};
}

h323_peer_media* h323_call_user::peer_media() {
    return call_ ? &call_->channel().peer_media() : nullptr;
}

socket_provider* h323_call_user::h245_sockets() {
    return call_ ? call_->connection().sockets() : nullptr;
}

octets h323_call_user::shared_secret() {
    return call_ ? call_->data().credentials.key : octets();
}

int h323_call_user::take_srtp_budget() {
    return call_ ? call_->channel().take_srtp_budget() : 0;
}

guid h323_call_user::conference_id() {
    return call_ ? call_->data().conference_id : conf_id;
}

text h323_call_user::stun_server() {
    return signaling_.settings().stun_server;
}

bool h323_call_user::check_local_addr(const ip_addr& addr) {
    return signaling_.provider().check_local_addr(addr);
}

void h323_call_user::deliver(event e) {
    send_bound(std::move(e));
}

void h323_call_user::media_alarm(uint32_t code, const char* message) {
    report_error(code, message);
    media_config_failed();
}

void h323_call_user::media_config_failed() {
    send(*this, sig_event_rel{.cause = cause_ie::of(cause_no_circuit)});
}

void h323_call_user::channel_initialized(start_result result) {
    if (user())
        send(call_.get(), sig_event_channel_initialized{.failed = result == start_result::failed});
}

void h323_call_user::mark_channel_initialized() {
    if (call_)
        call_->channel().await();
}

void h323_call_user::h245_ended() {
    if (user())
        send(call_.get(), sig_event_end_session{});
}

void h323_call_user::h245_tunnel_send(packet_list messages) {
    if (call_)
        call_->messages().tunnel(std::move(messages));
}

void h323_call_user::efc_send(h323_media_message message) {
    if (call_)
        call_->messages().efc(std::move(message));
}

} // namespace tarv_os
