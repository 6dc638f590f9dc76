// The cable between two Ethernet ports.
#pragma once

#include "test/unit/protocol/inet/ip_rig.h"

namespace tarv_os {

class ethernet_cable {
public:
    ethernet_cable(wired_port& one, wired_port& other) {
        one.wire = [this, &other](const std::string& frame) { carry(frame, other); };
        other.wire = [this, &one](const std::string& frame) { carry(frame, one); };
    }

    std::function<datagram_fate()> fate; // of each frame; without it all arrive

private:
    void carry(const std::string& frame, wired_port& to) {
        ethernet_header header;
        byte_reader in(frame);
        header.read(in);
        if (header.dst != to.mac() && header.dst != mac_broadcast &&
            !to.groups.contains(header.dst))
            return;
        switch (fate ? fate() : datagram_fate::arrives) {
        case datagram_fate::lost:
            return;
        case datagram_fate::overtaken:
            if (overtaken_.emplace(&to, frame).second)
                return;
            break;
        case datagram_fate::doubled:
            to.arrive(frame);
            break;
        case datagram_fate::arrives:
            break;
        }
        to.arrive(frame);
        if (const auto late = overtaken_.extract(&to))
            to.arrive(late.mapped());
    }

    std::map<wired_port*, std::string> overtaken_;
};

} // namespace tarv_os
