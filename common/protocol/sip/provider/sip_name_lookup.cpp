#include "common/protocol/sip/provider/sip_name_lookup.h"

#include "common/protocol/sip/provider/sip_host.h"
#include "common/protocol/sip/provider/sip_settings.h"

namespace tarv_os {

namespace {

// Decides what follows after a DNS answer.
struct name_lookup_step {
    using outcome = std::optional<sip_socket_addr>;
    static constexpr sip_socket_addr failed{};

    outcome after(const dns_event_query_result& answer) {
        if (next.qtype != dns_type::srv)
            return answer.result == dns_result::success ? on_addresses(answer) : failed;
        switch (answer.result) {
        case dns_result::success:
            return on_servers(answer);
        case dns_result::nxdomain:
        case dns_result::server_failure:
        case dns_result::refused:
        case dns_result::local_timeout:
        case dns_result::local_error:
            return try_other_names(answer.result);
        case dns_result::format_error:
        case dns_result::not_implemented:
            break;
        }
        return failed;
    }

    // Returns the uptime at which the cache entry expires. Interfaces repeat their lookups, but a
    // lookup for a call isn't repeated.
    static uint32_t end_of(const dns_event_query_result& answer) {
        const uint32_t ttl = answer.answer_rrs.empty() ? 0 : dns_rr_get_ttl(answer.answer_rrs[0]);
        return kernel::get_uptime() + std::min(ttl, sip_max_interval) + 1;
    }

    outcome on_addresses(const dns_event_query_result& answer) const {
        const uint16_t port = next.port ? next.port : provider.default_port();
        for (const packet& record : answer.answer_rrs) {
            if (const ip_addr addr = dns_rr_get_a(record); !ip_addr_is_any(addr)) {
                sip_host_cache::instance().add(next.name, addr, port, end_of(answer));
                return sip_socket_addr{addr, port};
            }
        }
        return failed;
    }

    outcome on_servers(const dns_event_query_result& answer) {
        const std::vector<sip_srv_target> servers =
            sip_srv_order(answer, next.name, {}, end_of(answer)).targets;
        if (servers.empty())
            return try_other_names(answer.result);
        const sip_srv_target& first = servers.front();
        sip_host_cache::instance().add_srv(next.name, first.name, first.port);
        if (!ip_addr_is_any(first.addr))
            return sip_socket_addr{first.addr, first.port};
        next.port = first.port;
        return ask(first.name, dns_type::a);
    }

    outcome try_other_names(dns_result result) {
        const bool second_wanted =
            result == dns_result::nxdomain ||
            rules.second == sip_lookup_rules::second_service::after_any_failure;
        if (!second_wanted || next.request_num > 0 || provider.protocol() == sip_protocol::udp)
            return ask(next.name, dns_type::a);
        ++next.request_num;
        const char* tls_prefix =
            rules.federation ? "_sipfederationtls._tcp." : "_sipinternaltls._tcp.";
        return ask((provider.is_tls() ? tls_prefix : "_sipinternal._tcp.") + next.name,
                   dns_type::srv);
    }

    outcome ask(const std::string& name, dns_type qtype) {
        next.qtype = qtype;
        return provider.dns().ask(name, next, rules.recursion) ? outcome() : failed;
    }

    sip_provider& provider;
    const sip_lookup_rules& rules;
    sip_dns_query_context next;
};

} // namespace

bool sip_begin_lookup(sip_provider& provider, serial& owner, str::view host, bool recursion) {
    const sip_dns_query_context query{
        .owner = &owner, .name = std::string(host), .qtype = dns_type::srv};
    return provider.dns().ask(provider.srv_prefix() + query.name, query, recursion);
}

std::optional<sip_socket_addr> sip_continue_lookup(sip_provider& provider,
                                                   const dns_event_query_result& answer,
                                                   const sip_dns_query_context& query,
                                                   const sip_lookup_rules& rules) {
    return name_lookup_step{provider, rules, query}.after(answer);
}

} // namespace tarv_os
