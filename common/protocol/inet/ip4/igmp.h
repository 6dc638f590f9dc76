// Tells the routers which multicast groups the device has joined (IGMP 2, RFC 2236).
#pragma once

#include "common/protocol/inet/ip4/output.h"

#include <set>

namespace tarv_os {

struct ip_group {
    MEM_CLASS(ip_group, "ip_group")
    int joins = 0;
    int reports = 0;
    int seconds_to_report = 0;
    std::set<int> in_filters; // interfaces whose drivers receive the group
};

// The multicast groups that the device has joined. Instead of answering queries of routers, the
// device reports its groups regularly.
class ip4_groups {
public:
    ip4_groups(const interface_table& interfaces, ip4_output& output)
        : interfaces_(interfaces), output_(output) {}

    void join(ip4_addr address);
    void leave(ip4_addr address); // leaves the group once leave() was called as often as join()
    void every_second();

private:
    enum class message : uint8_t { report = 0x16, leave = 0x17 };
    void report(ip4_addr address, ip_group& group);
    void send(message type, ip4_addr address, ip_group& group);

    const interface_table& interfaces_;
    ip4_output& output_;
    std::map<ip4_addr, std::unique_ptr<ip_group>> groups_;
};

} // namespace tarv_os
