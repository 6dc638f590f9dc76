// The lifetime of a registration: start, restart and end.
#include "common/protocol/h323/ras/ras_endpoint.h"

#include "common/os/command_events.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

ras_endpoint::ras_endpoint(h323_signaling& owner, p_timer& timer, p_timer& vendor_timer,
                           uint16_t delay)
    : owner_(owner), timing_(owner.provider().options().ras), request_(link_, timer, timing_),
      vendor_(owner, link_, vendor_timer), first_delay_(delay) {}

ras_endpoint::status ras_endpoint::get_status() const {
    return {static_cast<uint8_t>(state_), request_.is_open(), link_.has_socket(),
            request_.timer_runs()};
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
    request_.delay(std::max(first_delay_, owner_.settings().registration_delay));
    link_.set_gatekeeper(owner_.settings().address);
    link_.open();
    state_ = state::starting;
    link_.ask_local_address();
    link_.bind();
}

void ras_endpoint::switch_gatekeeper() {
    uses_alternate_ = !uses_alternate_ && !ip_addr_is_any(owner_.settings().alt_address);
}

void ras_endpoint::restart() {
    owner_.forget_old_key();
    const h323_settings& settings = owner_.settings();
    link_.set_gatekeeper(uses_alternate_ ? settings.alt_address : settings.address);
    link_.learned_gatekeeper_id = {};
    state_ = state::starting;
    redirections_ = 0;
    if (settings.registration_delay)
        request_.delay(settings.registration_delay);
    link_.ask_local_address();
    link_.bind();
    vendor_.channel().drop_unsent();
    owner_.connections().shut_down_all();
}

// With a password, the discovery must come first: the gatekeeper looks up the password then.
void ras_endpoint::on_link_ready() {
    const h323_settings& settings = owner_.settings();
    if (state_ != state::starting)
        return;
    if (link_.is_searching() || !settings.key.empty()) {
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

// ---- Timeouts

// After an outage of the gatekeeper, the random delay keeps its endpoints from registering all at
// once.
void ras_endpoint::on_timeout() {
    request_.timer_expired();
    if (request_.is_open()) {
        const bool spread = state_ == state::discovering || state_ == state::registering;
        if (!request_.repeat(spread))
            give_up_request();
    } else if (state_ == state::starting) {
        switch_gatekeeper();
        restart();
    } else if (state_ == state::waiting) {
        restart();
    } else if (is_registered()) {
        send_rrq();
    }
}

void ras_endpoint::give_up_request() {
    request_.drop();
    if (state_ == state::stopping || is_leaving())
        return unregistered();
    if (state_ == state::unregistering) {
        switch_gatekeeper();
        restart();
        request_.start_timer(timing_.restart_timeout);
        state_ = state::waiting;
        return;
    }
    if (owner_.settings().registers())
        report_down(no_answer, "Keep-Alive Failed");
    if (is_registered()) {
        uses_alternate_ = false;
        request_.start_timer(timing_.request_timeout);
        return restart();
    }
    request_.start_timer(timing_.restart_timeout);
    switch_gatekeeper();
    restart();
    state_ = state::waiting; // for the timer, not only for the socket
}

void ras_endpoint::refresh() {
    if (is_registered() && !request_.is_open())
        send_rrq();
}

void ras_endpoint::outgoing_connections_lost() {
    if (!is_registered() || !registration_.keep_connection ||
        !owner_.settings().keeps_connections())
        return;
    report_down(no_answer, {});
    state_ = state::unregistering;
    send_urq();
}

// ---- Ending

void ras_endpoint::stop() {
    if (leaving_)
        return;
    if (state_ == state::registering && request_.is_open())
        abandoned_rrq_ = request_.number();
    request_.drop();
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
    request_.drop();
    uses_alternate_ = false;
    restart();
}

bool ras_endpoint::unregister(std::string_view reason) {
    leaving_ = true;
    if (!is_registered() || !owner_.settings().aliases) {
        request_.drop();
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

// Our unregistration request was answered, or was given up.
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
        request_.start_timer(timing_.restart_timeout);
    }
}

// ---- For calls

transport_address ras_endpoint::call_destination() const {
    if (ip_addr_is_any(call_address_.ip) || !call_address_.port)
        return {link_.gatekeeper().ip, h323_call_port};
    return call_address_;
}

static bool is_private(const ip_addr& address) {
    const uint8_t* v4 = address.v4_bytes();
    return ip_addr_is_v4_mapped(address)
               ? v4[0] == 10 || (v4[0] == 172 && v4[1] / 16 == 1) || (v4[0] == 192 && v4[1] == 168)
               : (address.bytes[0] & 0xfe) == 0xfc;
}

// A host with several addresses calls from the address on its route to the callee. We may have sent
// our request to another of its addresses.
static bool may_be_one_host(const ip_addr& a, const ip_addr& b) {
    constexpr ip_addr ip6_net{{255, 255, 255, 255, 255, 255, 255, 255}};
    return (is_private(a) && is_private(b)) ||
           (!ip_addr_is_v4_mapped(a) && ip_addr_match_mask(a, b, ip6_net));
}

bool ras_endpoint::trusts(const h323_socket& connection) const {
    const h323_settings& settings = owner_.settings();
    const ip_addr &caller = connection.peer().ip, &gatekeeper = link_.gatekeeper().ip;
    return !settings.same_vendor || connection.is_kept() /* we have registered through it */ ||
           caller == connection.local_end().ip /* in this device */ || caller == gatekeeper ||
           caller == call_destination().ip || caller == settings.address ||
           caller == settings.alt_address ||
           (owner_.key().empty() && may_be_one_host(caller, gatekeeper));
}

bool ras_endpoint::accept_call(const h323_socket& connection, const std::string& proof) const {
    using enum replay_guard::shown;
    const bool is_new = !proof.empty() && owner_.provider().gatekeeper_proofs.record(
                                              proof, connection.peer().ip) == first;
    return is_new || trusts(connection);
}

h235_credentials ras_endpoint::call_credentials() const {
    return {octets(owner_.key().view()), link_.endpoint_id, link_.gatekeeper_id()};
}

} // namespace tarv_os
