// An interface starts in steps: its port, the addresses of its servers, its public address, its
// registrations. Each step that has to wait sees to it that RAS_START comes again.
#include "common/protocol/sip/interface/sip_reg.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"
#include "common/protocol/sip/service/sip_subscription.h"

#include <algorithm>

namespace tarv_os {

constexpr uint32_t start_poll_ticks = 1 * ticks_per_second;

uint32_t sip_signaling::init_remaining() {
    return init_timer_.remaining();
}

void sip_signaling::on_start(ras_event_start&, serial* sender) {
    if (stopped() && sender == this) // it was on its way when the stop came
        return;
    stop_ = stop_kind::none;
    stop_postponed_ = false;
    start();
}

void sip_signaling::start() {
    note("sip_signaling::start(%s.%u) init_state=%u voip_type=%u dns_failed=%u/%u/%u/%u/%u ...",
         name(), level(), start_state_, config.voip_type, proxy_hosts[0].lookup_failed,
         proxy_hosts[1].lookup_failed, proxy_hosts[2].lookup_failed, proxy_hosts[3].lookup_failed,
         stun_host.lookup_failed);
    if (start_state_ == start_state::started)
        follow_servers();
    else if (await_transport() && await_addresses() && await_mapping())
        complete_start();
}

void sip_signaling::get_transport() {
    transport = &provider.get_port({.port = config.listen_port,
                                    .protocol = provider.protocol(),
                                    .mutual_tls = config.federation,
                                    .tls_name = config.local_domain});
    port()->interfaces.put_tail(*this);
}

// ---- The steps. Each tells whether the next can follow.

bool sip_signaling::await_transport() {
    if (!port())
        get_transport();
    if (port()->bound())
        return true;
    note("sip_signaling::start(%s.%u) Wait for transport to get ready ...", name(), level());
    start_state_ = start_state::binding;
    init_timer_.start(start_poll_ticks);
    return false;
}

// Only the DNS timer repeats a lookup: a resolver may fail at once, again and again.
bool sip_signaling::await_addresses() {
    if (start_state_ < start_state::resolving) {
        start_state_ = start_state::resolving;
        look_up_hosts();
    }
    if (stun_host.lookup_under_way() ||
        std::ranges::any_of(proxy_hosts, &sip_host::lookup_under_way))
        return false;
    return !registers() || proxy_hosts[0].addr_count() || proxy_hosts[1].addr_count();
}

void sip_signaling::ask_stun_server() {
    port()->set_stun_servers(stun_host.get_addr(0), stun_host.get_addr(1));
    provider.start_nat_discovery(stun_host.get_addr(0), stun_host.get_addr(1));
}

// Only a Contact over UDP shows the mapping.
bool sip_signaling::await_mapping() {
    constexpr unsigned patience = 7; // polls, by which both servers have been given up
    if (!stun_host.addr_count())
        return true;
    if (start_state_ < start_state::mapping) {
        start_state_ = start_state::mapping;
        mapping_polls_ = 0;
        ask_stun_server();
    }
    if (!registers() || port()->reliable() || port()->mapped().port)
        return true;

    if (mapping_polls_ < patience && (++mapping_polls_ == patience || port()->stun_failed())) {
        mapping_polls_ = patience;
        fail_start("STUN mapping failed", "Port mapping by STUN failed");
    }
    init_timer_.start(start_poll_ticks);
    return false;
}

void sip_signaling::complete_start() {
    start_state_ = start_state::started;
    init_timer_.stop();
    if (registers() && !primary_) {
        primary_ = std::make_unique<sip_reg>(*this, "SIP_REG_1");
        secondary_ = std::make_unique<sip_reg>(*this, "SIP_REG_2");
    }
    reg_up_ = false;
    for (sip_reg* reg : registrations())
        initialize(*reg);
    take_proxy_address();
    start_options_timer();
}

void sip_signaling::fail_start(const char* reason, const char* detail) {
    log_registration("REGISTRATION-DN", {local_addr_, get_local_port()}, reason);
    send(*this, ras_event_registration_down{.info = alarm_xml(detail)});
}

// ---- Stopping

void sip_signaling::on_stop(ras_event_stop&, serial* sender) {
    if (sender != this || stop_postponed_) // else a start has overtaken it
        stop(stop_ == stop_kind::unregister ? stop_ : stop_kind::stop); // a confirm stays due
}

void sip_signaling::on_unregister(ras_event_unregister&, serial* sender) {
    if (sender != this || stop_postponed_)
        stop(stop_kind::unregister);
}

// The server takes no SUBSCRIBE from a user who is no longer registered.
void sip_signaling::stop(stop_kind kind) {
    stop_ = kind;
    while (sip_subscription* subscription = subscriptions.first())
        end_subscription(*subscription);
    stop_postponed_ = !terminated_subscriptions.empty();
    if (stop_postponed_)
        return debug::printf("DEBUG postpone un-register until un-subscribe is done (%u)",
                             terminated_subscriptions.count());

    note("sip_signaling::stop(%s.%u) ...", name(), level());
    if (start_state_ != start_state::started)
        init_timer_.stop();
    if (std::exchange(refreshes_hosts_, false))
        dns_timer_.stop();
    if (start_state_ == start_state::started && provider.settings.options_interval)
        options_timer_.stop();
    keepalives_.clear();
    start_state_ = start_state::idle;
    const bool will_report = !std::ranges::all_of(registrations(), &sip_reg::idle);
    cancel_registrations();
    if (!will_report)
        confirm_unregister();
}

void sip_signaling::resume_stop() {
    if (!stop_postponed_ || !terminated_subscriptions.empty())
        return;
    if (stop_ == stop_kind::unregister)
        send(*this, ras_event_unregister{});
    else
        send(*this, ras_event_stop{});
}

// The call layer deletes the interface on this, so its RAS_REGISTRATION_DOWN must have gone before.
void sip_signaling::confirm_unregister() {
    if (stop_ != stop_kind::unregister || stop_postponed_ || reg_up_ ||
        !std::ranges::all_of(registrations(), &sip_reg::idle))
        return;
    stop_ = stop_kind::confirmed;
    send_bound(ras_event_unregister_confirm{});
}

} // namespace tarv_os
