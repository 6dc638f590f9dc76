// Alarms for datagrams without a usable route, one a minute for each destination.
#pragma once

#include "common/protocol/inet/ip4/interface_table.h"
#include "common/protocol/inet/ip4/ip4_header.h"

namespace tarv_os {

struct ip_route_error {
    MEM_CLASS(ip_route_error, "ip_route_error")
    ip4_addr destination;
    int if_num = 0;
    uint32_t quiet_until = 0;
};

class route_errors {
public:
    route_errors(const interface_table& interfaces, ip_log& log)
        : interfaces_(interfaces), log_(log) {}

    // `if_num` is the interface that the sender requested.
    void report(ip_alarm cause, int if_num, const ip4_header& header, const packet& data);
    void every_second() { ++seconds_; }

private:
    bool note_if_new(ip4_addr destination, int if_num);

    const interface_table& interfaces_;
    ip_log& log_;
    std::vector<std::unique_ptr<ip_route_error>> recent_; // recent alarms, the oldest first
    uint32_t seconds_ = 0;
};

} // namespace tarv_os
