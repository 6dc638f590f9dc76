#include "common/protocol/sip/interface/sip_hosts.h"

#include "common/protocol/sip/interface/sip_interface_lifecycle.h"
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

static constexpr uint32_t host_lookup_alarm = 0x70006;
static constexpr uint32_t refresh_ticks = 10 * ticks_per_second;

sip_hosts::sip_hosts(sip_signaling& sig_app, context_t timer)
    : sig_app_(sig_app), provider_(sig_app.provider), timer_(sig_app, timer) {}

sip_host& sip_hosts::host_at(unsigned index) {
    return index == stun_index ? stun_server_ : proxies_.at(index);
}

uint16_t sip_hosts::default_port_of(unsigned index) const {
    return index == stun_index ? stun_default_port : provider_.default_port();
}

// ---- Configuration

void sip_hosts::set_host(unsigned index, str::view configured) {
    lookups_[index] = {.number = lookups_[index].number + 1};
    sip_host& host = host_at(index);
    host.set_text(configured);
    if (const std::optional<ip_addr> literal = dns_ip_literal(host.name))
        host.add_addr({*literal, default_port_of(index)});
}

void sip_hosts::set_default_proxy() {
    const sip_interface_config& config = sig_app_.config;
    if (ip_addr_is_any(config.addr))
        return set_host(0, config.domain);
    set_host(0, {});
    proxies_[0].name = lib_string("%a", config.addr);
    for (const ip_addr& addr : {config.addr, config.alt_addr})
        proxies_[0].add_addr({addr, provider_.default_port()});
}

void sip_hosts::set_proxies(const std::array<str::view, 4>& names) {
    for (unsigned index = 0; index < names.size(); ++index)
        set_host(index, names[index]);
    if (names[0].empty())
        set_default_proxy();
}

void sip_hosts::set_stun_server(str::view name) {
    set_host(stun_index, name);
}

// ---- Queries

void sip_hosts::look_up() {
    const bool has_names =
        stun_server_.has_dns_name() || std::ranges::any_of(proxies_, &sip_host::has_dns_name);
    look_up_due();
    if (has_names && !refreshes_) {
        refreshes_ = true;
        timer_.start(refresh_ticks);
    }
}

void sip_hosts::refresh() {
    look_up_due();
    timer_.start(refresh_ticks);
}

void sip_hosts::stop() {
    if (std::exchange(refreshes_, false))
        timer_.stop();
}

void sip_hosts::look_up_due() {
    for (unsigned index = 0; index <= stun_index; ++index)
        if (host_at(index).lookup_due())
            query_dns(index);
}

void sip_hosts::query_dns(unsigned index) {
    sip_host& host = host_at(index);
    if (sig_app_.lifecycle.state() == sip_interface_lifecycle::state_id::resolving)
        sig_app_.note("sip_signaling::start(%s.%u) Start DNS resolving of '%s' ...",
                      sig_app_.name(), sig_app_.level(), host.name);
    host.begin_lookup();
    lookups_[index] = {.number = lookups_[index].number + 1};
    const char* service = index == stun_index ? "_stun._udp." : provider_.srv_prefix();
    send_query({.name = host.fixed_port ? host.name : service + host.name,
                .qtype = host.fixed_port ? dns_type::a : dns_type::srv,
                .port = host.fixed_port ? host.fixed_port : default_port_of(index),
                .host_index = index});
}

void sip_hosts::send_query(sip_dns_query_context query) {
    query.owner = &sig_app_;
    query.request_num = lookups_[query.host_index].number;
    ++lookups_[query.host_index].open_queries;
    if (!provider_.dns().ask(query.name, query))
        dns_result({.result = dns_result::local_error}, query);
}

bool sip_hosts::looking_up() const {
    return stun_server_.lookup_under_way() ||
           std::ranges::any_of(proxies_, &sip_host::lookup_under_way);
}

bool sip_hosts::looking_up_registrars() const {
    return lookups_[0].open_queries || lookups_[1].open_queries;
}

// ---- Answers

// Removes service and protocol from the name of an SRV query.
static std::string queried_host(const sip_dns_query_context& query) {
    if (query.qtype != dns_type::srv)
        return query.name;
    return query.name.substr(query.name.find('.', query.name.find('.') + 1) + 1);
}

static sip_srv_targets addresses_in(const dns_event_query_result& answer,
                                    const sip_dns_query_context& query) {
    sip_srv_targets found;
    for (const packet& record : answer.answer_rrs) {
        if (dns_rr_get_type(record) != dns_type::a)
            continue;
        found.ttl = dns_rr_get_ttl(answer.answer_rrs[0]);
        found.targets.push_back(
            {.addr = dns_rr_get_a(record), .port = query.port, .priority = query.priority});
        sip_host_cache::instance().add(query.name, found.targets.back().addr, query.port);
    }
    return found;
}

// True if the result means that the service has no SRV record. Then the addresses of the host
// itself are looked up.
static bool denies_the_service(dns_result result) {
    return result == dns_result::success || result == dns_result::nxdomain ||
           result == dns_result::refused;
}

void sip_hosts::dns_result(const dns_event_query_result& answer,
                           const sip_dns_query_context& query) {
    const unsigned index = query.host_index;
    const std::string host_name = queried_host(query);
    sig_app_.note("sip_signaling::dns_result(%s.%u) name=%s ntype=%u qtype=%u port=%u result=%u "
                  "init_state=%u ...",
                  sig_app_.name(), sig_app_.level(), host_name, index, query.qtype, query.port,
                  answer.result, sig_app_.lifecycle.state());
    if (query.request_num != lookups_[index].number)
        return;
    --lookups_[index].open_queries;

    const bool by_srv = query.qtype == dns_type::srv;
    sip_srv_targets found;
    if (answer.result == dns_result::success)
        found = by_srv ? sip_srv_order(answer, host_name, sig_app_.registrations.servers_in_use())
                       : addresses_in(answer, query);
    if (by_srv && found.targets.empty() && denies_the_service(answer.result))
        return send_query({.name = host_name, .port = query.port, .host_index = index});
    if (by_srv && !found.targets.empty() && ip_addr_is_any(found.targets.front().addr)) {
        for (const sip_srv_target& target : found.targets)
            send_query({.name = target.name,
                        .port = target.port,
                        .priority = target.priority,
                        .host_index = index});
        return;
    }

    if (found.targets.empty())
        return on_failed(index, host_name, answer.result);
    sip_host_cache::instance().remove_outdated(host_name, found.targets);
    on_found(index, found);
}

void sip_hosts::on_found(unsigned index, const sip_srv_targets& found) {
    constexpr uint32_t one_day = 86400;
    const bool is_stun_server = index == stun_index;
    sip_host& host = host_at(index);
    host.set_results(found.targets, default_port_of(index), found.ttl);
    if (std::exchange(alarm_, false))
        provider_.clear_alarm(sig_app_, host_lookup_alarm);

    const sip_socket_addr first = host.get_addr(0), second = host.get_addr(1);
    if (sig_app_.trace)
        sig_app_.note(
            "sip_signaling::dns_result(%s.%u) %s is at %#a:%u (%#a:%u) ttl=%u ...", sig_app_.name(),
            sig_app_.level(), is_stun_server ? "STUN server" : lib_string("SIP proxy[%u]", index),
            first.addr, first.port, second.addr, second.port, found.ttl ? found.ttl : one_day);
    if (is_stun_server)
        sig_app_.lifecycle.stun_server_found();
    sig_app_.lifecycle.use_addresses();
}

void sip_hosts::on_failed(unsigned index, str::view host_name, tarv_os::dns_result result) {
    constexpr uint32_t retry_seconds = 10;
    if (result == dns_result::server_failure || result == dns_result::local_error)
        debug::print("SIP: DNS lookup failed - check DNS configuration!");
    const bool unanswered = result == dns_result::local_timeout;
    const bool has_none = result == dns_result::success || result == dns_result::nxdomain;
    if (has_none)
        host_at(index).forget_outdated();
    host_at(index).retry_lookup(unanswered ? 0 : retry_seconds);
    if (sig_app_.lifecycle.stopped())
        return;
    if (unanswered)
        timer_.start(1 * ticks_per_second);

    if (!std::exchange(alarm_, true))
        provider_.raise_alarm(sig_app_, host_lookup_alarm, "DNS lookup failed",
                              lib_string("<dns if='%s.%u' name='%s' result='%s' />",
                                         str::xml_escape(sig_app_.name()), sig_app_.level(),
                                         str::xml_escape(host_name), dns_result_name(result)));
    sig_app_.lifecycle.lookup_failed();
    sig_app_.lifecycle.use_addresses();
}

// ---- Known addresses

bool sip_hosts::has_proxy_at(const ip_addr& addr) const {
    return std::ranges::any_of(proxies_, [&](const sip_host& proxy) {
        return std::ranges::count(proxy.addrs(), addr, &sip_socket_addr::addr);
    });
}

void sip_hosts::set_failed(const sip_socket_addr& addr, bool failed) {
    for (sip_host& proxy : proxies_)
        proxy.set_failed(addr, failed);
}

} // namespace tarv_os
