// The life of a registration: starting, starting again, and its several ends.
#include "common/protocol/h323/ras/ras_endpoint.h"

#include "common/os/command_events.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

ras_endpoint::ras_endpoint(h323_signaling& owner, p_timer& timer, p_timer& vendor_timer)
    : owner_(owner), timing_(owner.provider().options().ras), timer_(timer),
      vendor_(*this, vendor_timer) {}

ras_endpoint::status ras_endpoint::get_status() const {
    return {static_cast<uint8_t>(state_), static_cast<bool>(request_), link_.has_socket(),
            timer_runs_};
}

void ras_endpoint::start_timer(uint32_t ticks) {
    timer_runs_ = true;
    timer_.start(ticks);
}

void ras_endpoint::stop_timer() {
    timer_runs_ = false;
    timer_.stop();
}

void ras_endpoint::log(const char* what, std::string_view reason) {
    owner_.provider().log(
        {"EP", what, link_.gatekeeper(), owner_.settings().aliases, link_.gatekeeper_id(), reason});
}

void ras_endpoint::report_down(uint16_t reason, std::string_view why) {
    owner_.send_bound(ras_event_registration_down{.reason = reason});
    log("REGISTRATION-DN", why);
}

void ras_endpoint::report_again() {
    if (is_registered())
        owner_.send_bound(registration_);
}

// ---- Starting

void ras_endpoint::start() {
    delay_ = std::max(delay_, owner_.settings().registration_delay);
    link_.aim_at(owner_.settings().address);
    link_.open();
    state_ = state::starting;
    link_.ask_local_address();
    link_.bind();
}

// The two configured gatekeepers take turns, unless the one for this attempt is chosen already.
void ras_endpoint::restart() {
    owner_.forget_old_key();
    const h323_settings& settings = owner_.settings();
    if (state_ != state::waiting)
        uses_alternate_ = !uses_alternate_ && !ip_addr_is_any(settings.alt_address);
    link_.aim_at(uses_alternate_ ? settings.alt_address : settings.address);
    link_.learned_gatekeeper_id = {};
    state_ = state::starting;
    redirections_ = 0;
    if (settings.registration_delay)
        delay_ = settings.registration_delay;
    link_.ask_local_address();
    link_.bind();
    vendor_.drop_unsent();
    owner_.connections().shut_down_all();
}

// A password is agreed on in the discovery.
void ras_endpoint::on_link_ready() {
    const h323_settings& settings = owner_.settings();
    if (state_ != state::starting)
        return;
    if (link_.is_searching() || !settings.key.empty() || !settings.registers()) {
        state_ = state::discovering;
        send_grq();
    } else {
        state_ = state::registering;
        send_rrq();
    }
}

void ras_endpoint::on_event(serial* sender, event& e) {
    if (e.is<ras_event_link_ready>())
        return on_link_ready();
    if (auto* output = e.as<cmd_event_read_result>())
        return commands_.on_output(sender, *output);
    if (!link_.is_socket(sender))
        return;
    if (const auto* datagram = e.as<socket_event_recvfrom_result>()) {
        link_.receive_next();
        receive(datagram->data, datagram->src_addr == link_.gatekeeper().ip);
    } else if (e.is<socket_event_connect_complete>()) {
        link_.receive_next();
        on_link_ready();
    } else if (e.is<socket_event_shutdown>()) {
        link_.release_socket();
        if (!is_leaving())
            owner_.finish_unregister();
    }
}

// ---- Silence

void ras_endpoint::on_timeout() {
    timer_runs_ = false;
    if (request_ && retries_)
        repeat_request();
    else if (request_)
        give_up_request();
    else if (state_ == state::starting || state_ == state::waiting)
        restart();
    else if (is_registered())
        send_rrq();
}

void ras_endpoint::give_up_request() {
    request_ = {};
    if (state_ == state::stopping || is_leaving())
        return unregistered();
    if (state_ == state::unregistering) {
        state_ = state::unregistered;
        restart();
        start_timer(timing_.restart_timeout);
        state_ = state::waiting;
        return;
    }
    if (owner_.settings().registers())
        report_down(no_answer, "Keep-Alive Failed");
    if (is_registered()) {
        state_ = state::waiting;
        uses_alternate_ = false;
        start_timer(timing_.request_timeout);
        return restart();
    }
    start_timer(timing_.restart_timeout);
    restart();
    state_ = state::waiting;
}

void ras_endpoint::refresh() {
    if (is_registered() && !request_)
        send_rrq();
}

void ras_endpoint::outgoing_connections_lost() {
    if (!is_registered() || !registration_.keep_connection)
        return;
    report_down(no_answer, {});
    state_ = state::unregistering;
    send_urq();
}

// ---- Ending

void ras_endpoint::stop() {
    if (leaving_)
        return;
    if (state_ == state::registering && request_)
        abandoned_rrq_ = request_number_;
    request_ = {};
    if (state_ == state::starting)
        state_ = state::stopped;
    if (state_ == state::stopping || state_ == state::stopped)
        return;
    if (link_.endpoint_id)
        send_urq();
    state_ = state::stopping;
}

void ras_endpoint::resume() {
    if (leaving_ || (state_ != state::stopping && state_ != state::stopped))
        return;
    request_ = {};
    uses_alternate_ = false;
    state_ = state::waiting;
    restart();
}

bool ras_endpoint::unregister(std::string_view reason) {
    leaving_ = true;
    if (!is_registered() || !owner_.settings().aliases) {
        request_ = {};
        state_ = state::stopped;
        return false;
    }
    log("REGISTRATION-DN", reason);
    state_ = state::unregistering;
    send_urq();
    return true;
}

void ras_endpoint::device_stops() {
    if (!is_registered() || !link_.has_socket())
        return;
    owner_.unbind();
    state_ = state::unregistering;
    send_urq();
}

// Our unregistration request has come to its end.
void ras_endpoint::unregistered() {
    if (state_ == state::stopping) {
        owner_.send_bound(ras_event_registration_down{.reason = by_gatekeeper});
        state_ = state::stopped;
    } else if (leaving_) {
        state_ = state::stopped;
        owner_.finish_unregister();
    } else {
        report_down(by_us, "Registration Canceled");
        state_ = state::starting;
        start_timer(timing_.restart_timeout);
    }
}

bool ras_endpoint::close_socket() {
    return link_.shut_down();
}

// ---- For calls

transport_address ras_endpoint::call_destination() const {
    if (ip_addr_is_any(call_address_.ip) || !call_address_.port)
        return {link_.gatekeeper().ip, h323_call_port};
    return call_address_;
}

h235_credentials ras_endpoint::call_credentials() const {
    return {octets(owner_.key().view()), link_.endpoint_id, link_.gatekeeper_id()};
}

// ---- Vendor data

void ras_endpoint::send_vendor_data(uint8_t command, packet block) {
    if (is_registered())
        vendor_.send(command, std::move(block));
}

void ras_endpoint::on_vendor_timeout() {
    if (is_registered())
        vendor_.send_head();
}

packet ras_endpoint::encode_vendor_message(uint16_t number, packet data) {
    return link_.encode(number, ras::vendor_message{vendor_channel::with_identifier(
                                    link_.endpoint_id, std::move(data))});
}

void ras_endpoint::block_received(uint8_t command, packet block) {
    owner_.send_bound(ras_event_tarvelonics_data{.data = std::move(block), .cmd = command});
}

byte_view ras_endpoint::cipher_key() {
    return granted_features_ & ras_feature::enciphered_data ? owner_.key().view() : byte_view();
}

} // namespace tarv_os
