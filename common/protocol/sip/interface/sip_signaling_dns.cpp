// An interface looks up its proxies and its STUN server (RFC 3263), and again when the answers have
// aged.
#include "common/protocol/sip/interface/sip_signaling.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

constexpr uint32_t host_lookup_alarm = 0x70006;

sip_host& sip_signaling::host_at(unsigned index) {
    return index == stun_index ? stun_host : proxy_hosts.at(index);
}

uint16_t sip_signaling::default_port_of(unsigned index) const {
    return index == stun_index ? stun_default_port : provider.default_port();
}

// ---- Configuration

void sip_signaling::set_host(unsigned index, str::view configured) {
    lookups_[index] = {.number = lookups_[index].number + 1};
    sip_host& host = host_at(index);
    host.set_text(configured);
    if (const std::optional<ip_addr> literal = dns_ip_literal(host.name))
        host.add_addr({*literal, default_port_of(index)});
}

void sip_signaling::set_default_proxy() {
    if (ip_addr_is_any(config.addr))
        return set_host(0, config.domain);
    set_host(0, {});
    proxy_hosts[0].name = lib_string("%a", config.addr);
    for (const ip_addr& addr : {config.addr, config.alt_addr})
        proxy_hosts[0].add_addr({addr, provider.default_port()});
}

void sip_signaling::set_proxy(const std::array<str::view, 4>& names) {
    note("sip_signaling::set_proxy(%s.%u) proxy='%s' alt1='%s' alt2='%s' alt3='%s' mask=%a ...",
         name(), level(), names[0], names[1], names[2], names[3],
         registers() ? ip_addr() : config.mask);
    for (unsigned index = 0; index < names.size(); ++index)
        set_host(index, names[index]);
    if (names[0].empty())
        set_default_proxy();
    if (start_state_ < start_state::resolving)
        return;
    look_up_hosts();
    use_addresses();
}

void sip_signaling::set_stun_server(str::view server_name) {
    set_host(stun_index, server_name);
    if (start_state_ < start_state::resolving)
        return;
    look_up_hosts();
    if (start_state_ > start_state::resolving && stun_host.addr_count())
        ask_stun_server();
}

// ---- Queries

void sip_signaling::look_up_hosts() {
    const bool has_names =
        stun_host.has_dns_name() || std::ranges::any_of(proxy_hosts, &sip_host::has_dns_name);
    if (has_names && !std::exchange(refreshes_hosts_, true))
        dns_timer_.start(dns_check_ticks);
    refresh_hosts();
}

void sip_signaling::refresh_hosts() {
    for (unsigned index = 0; index <= stun_index; ++index)
        if (host_at(index).lookup_due())
            query_dns(index);
}

void sip_signaling::query_dns(unsigned index) {
    sip_host& host = host_at(index);
    if (start_state_ == start_state::resolving)
        note("sip_signaling::start(%s.%u) Start DNS resolving of '%s' ...", name(), level(),
             host.name);
    host.begin_lookup();
    lookups_[index] = {.number = lookups_[index].number + 1};
    const char* service = index == stun_index ? "_stun._udp." : provider.srv_prefix();
    send_query({.name = host.fixed_port ? host.name : service + host.name,
                .qtype = host.fixed_port ? dns_type::a : dns_type::srv,
                .port = host.fixed_port ? host.fixed_port : default_port_of(index),
                .host_index = index});
}

void sip_signaling::send_query(sip_dns_query_context query) {
    query.owner = this;
    query.request_num = lookups_[query.host_index].number;
    ++lookups_[query.host_index].open_queries;
    if (!provider.queue_dns_event(query.name, query))
        dns_result({.result = dns_result::local_error}, query);
}

// ---- Answers

// Without the service and the protocol of an SRV query.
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
        found.targets.push_back({.addr = dns_rr_get_a(record), .port = query.port});
        sip_host_cache::instance().add(query.name, found.targets.back().addr, query.port);
    }
    return found;
}

// Of an SRV answer without targets: the host's own addresses are then worth asking for.
static bool denies_the_service(dns_result result) {
    return result == dns_result::success || result == dns_result::nxdomain ||
           result == dns_result::refused;
}

void sip_signaling::dns_result(const dns_event_query_result& answer,
                               const sip_dns_query_context& query) {
    const unsigned index = query.host_index;
    const std::string host_name = queried_host(query);
    note("sip_signaling::dns_result(%s.%u) name=%s ntype=%u qtype=%u port=%u result=%u "
         "init_state=%u ...",
         name(), level(), host_name, index, query.qtype, query.port, answer.result, start_state_);
    if (query.request_num != lookups_[index].number)
        return;
    --lookups_[index].open_queries;

    const bool by_srv = query.qtype == dns_type::srv;
    sip_srv_targets found;
    if (answer.result == dns_result::success)
        found = by_srv ? sip_srv_order(answer, host_name) : addresses_in(answer, query);
    if (by_srv && found.targets.empty() && denies_the_service(answer.result))
        return send_query({.name = host_name, .port = query.port, .host_index = index});
    if (by_srv && !found.targets.empty() && ip_addr_is_any(found.targets.front().addr)) {
        for (const sip_srv_target& target : found.targets)
            send_query({.name = target.name, .port = target.port, .host_index = index});
        return;
    }

    if (found.targets.empty())
        on_lookup_failed(index, host_name, answer.result);
    else
        on_host_found(index, found);
    use_addresses();
}

void sip_signaling::on_host_found(unsigned index, const sip_srv_targets& found) {
    constexpr uint32_t one_day = 86400;
    sip_host& host = host_at(index);
    host.set_results(found.targets, default_port_of(index), found.ttl);
    if (std::exchange(dns_alarm_, false))
        provider.clear_alarm(*this, host_lookup_alarm);

    const sip_socket_addr first = host.get_addr(0), second = host.get_addr(1);
    if (trace)
        note("sip_signaling::dns_result(%s.%u) %s is at %#a:%u (%#a:%u) ttl=%u ...", name(),
             level(), index == stun_index ? "STUN server" : lib_string("SIP proxy[%u]", index),
             first.addr, first.port, second.addr, second.port, found.ttl ? found.ttl : one_day);
    if (index == stun_index && start_state_ > start_state::resolving)
        ask_stun_server();
}

void sip_signaling::on_lookup_failed(unsigned index, str::view host_name,
                                     tarv_os::dns_result result) {
    constexpr uint32_t retry_seconds = 10;
    if (result == dns_result::server_failure || result == dns_result::local_error)
        debug::print("SIP: DNS lookup failed - check DNS configuration!");
    const bool unanswered = result == dns_result::local_timeout;
    host_at(index).retry_lookup(unanswered ? 0 : retry_seconds);
    if (stopped())
        return;
    if (unanswered)
        dns_timer_.start(1 * ticks_per_second);

    if (!std::exchange(dns_alarm_, true))
        provider.raise_alarm(*this, host_lookup_alarm, "DNS lookup failed",
                             lib_string("<dns if='%s.%u' name='%s' result='%s' />",
                                        str::xml_escape(name()), level(),
                                        str::xml_escape(host_name), dns_result_name(result)));
    if (registers() && !reg_up_)
        fail_start("DNS lookup failed", "DNS lookup failed");
}

void sip_signaling::use_addresses() {
    if (stopped())
        return;
    take_proxy_address();
    if (start_state_ != start_state::started || servers_have_moved())
        send(*this, ras_event_start{});
}

void sip_signaling::take_proxy_address() {
    if (registers() || !proxy_hosts[0].addr_count())
        return;
    server = proxy_hosts[0].get_addr();
    proxy_addr = server.addr;
}

} // namespace tarv_os
