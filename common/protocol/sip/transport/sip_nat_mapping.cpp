#include "common/protocol/sip/transport/sip_nat_mapping.h"

#include "common/media/stun_classic.h"
#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "common/protocol/sip/transport/sip_transport.h"

namespace tarv_os {

constexpr unsigned requests_per_stun_server = 3;
constexpr uint32_t mapping_answer_ticks = 1 * ticks_per_second;
constexpr uint32_t mapping_retry_ticks = 20 * ticks_per_second;
constexpr uint32_t mapping_refresh_ticks = 120 * ticks_per_second;

static bool is_stun_server(const sip_socket_addr& server) {
    return server.port && !ip_addr_is_any(server.addr);
}

static sip_socket_addr with_stun_port(const sip_socket_addr& server) {
    return {server.addr, server.port ? server.port : stun_default_port};
}

sip_nat_mapping::sip_nat_mapping(sip_transport& transport, context_t timer_context)
    : transport_(transport), timer_(transport, timer_context) {}

void sip_nat_mapping::set_stun_servers(const sip_socket_addr& first,
                                       const sip_socket_addr& second) {
    if (ip_addr_is_any(first.addr))
        return;
    servers_[0] = with_stun_port(first);
    if (!ip_addr_is_any(second.addr))
        servers_[1] = with_stun_port(second);
    start();
}

std::optional<sip_socket_addr> sip_nat_mapping::server() const {
    if (!is_stun_server(servers_[in_use_]))
        return {};
    return servers_[in_use_];
}

void sip_nat_mapping::start() {
    in_use_ = 0;
    const sip_socket_addr& local = transport_.local_ip4();
    if (transport_.reliable() || !local.port || !server() || timer_.running())
        return;
    transport_.note("sip_transport::get_nat_mapping(%s.%u) Get mapping for %#a:%u from %#a:%u ...",
                    transport_.name(), transport_.level(), local.addr, local.port, servers_[0].addr,
                    servers_[0].port);
    if (!request_)
        request_ = stun_classic_request();
    unanswered_ = 0;
    ask();
}

void sip_nat_mapping::ask() {
    ++unanswered_;
    transport_.send_datagram(servers_[in_use_], request_);
    timer_.start(mapping_answer_ticks);
}

void sip_nat_mapping::on_timeout() {
    // Scripts expect this old limit in the trace. The real limit is requests_per_stun_server.
    constexpr unsigned traced_limit = 5;
    transport_.note("sip_transport::serial_timeout(nat_timer) [%u/%u] ...", unanswered_,
                    traced_limit);
    if (!unanswered_)
        return start();
    if (unanswered_ >= requests_per_stun_server && in_use_ == 0 && is_stun_server(servers_[1])) {
        in_use_ = 1;
        unanswered_ = 0;
    }
    if (unanswered_ < requests_per_stun_server)
        return ask();
    debug::printf("SIP: No response from STUN server %#a:%u", servers_[in_use_].addr,
                  servers_[in_use_].port);
    failed_ = true;
    unanswered_ = 0;
    timer_.start(mapping_retry_ticks);
}

bool sip_nat_mapping::on_datagram(const sip_socket_addr& source, const packet& data) {
    if (server() != source)
        return false;
    if (!unanswered_)
        return true;
    unanswered_ = 0;
    failed_ = false;
    const stun_mapping answer = stun_read_mapped_address(data);
    mapped_ = {answer.address, answer.port};
    transport_.note("sip_transport::serial_event(SOCKET_RECVFROM_RESULT) Got port mapping: %#a:%u",
                    mapped_.addr, mapped_.port);
    timer_.start(mapping_refresh_ticks);
    return true;
}

} // namespace tarv_os
