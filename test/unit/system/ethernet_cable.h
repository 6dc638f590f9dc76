// The cable between two Ethernet ports.
#pragma once

#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/rig/memory/memory_network.h"

namespace tarv_os {

class ethernet_cable {
public:
    ethernet_cable(wired_port& one, wired_port& other) : ends_{&one, &other} { put_back(); }
    ethernet_cable(const ethernet_cable&) = delete;
    ~ethernet_cable() { cut(); } // the devices may still send messages after this

    std::function<datagram_fate()> fate; // what happens to each frame; by default it arrives
    uint32_t delay = 0;                  // ticks until a frame arrives

    void pull() {
        cut();
        for (wired_port* end : ends_)
            end->tell(ph_event_link_info{.link_up = false});
    }
    void put_back() {
        for (size_t i : {0, 1}) {
            ends_[i]->wire = [this, &to = *ends_[1 - i]](const std::string& frame) {
                carry(frame, to);
            };
            ends_[i]->tell(ph_event_link_info{.link_up = true});
        }
    }
    void move(const wired_port& from, wired_port& to) { // only for an unplugged cable
        (ends_[0] == &from ? ends_[0] : ends_[1]) = &to;
    }

private:
    void cut() {
        for (wired_port* end : ends_)
            end->wire = [](const std::string&) {};
    }
    void carry(const std::string& frame, wired_port& to) {
        ethernet_header header;
        byte_reader in(frame);
        header.read(in);
        if (header.dst != to.mac() && header.dst != mac_broadcast &&
            !to.groups.contains(header.dst))
            return;
        const auto send = [this, &to](const std::string& sent) {
            under_way_.after(delay, [&to, sent] { to.arrive(sent); });
        };
        switch (fate ? fate() : datagram_fate::arrives) {
        case datagram_fate::lost:
            return;
        case datagram_fate::reordered:
            if (overtaken_.emplace(&to, frame).second)
                return;
            break;
        case datagram_fate::duplicated:
            send(frame);
            break;
        case datagram_fate::arrives:
            break;
        }
        send(frame);
        if (const auto late = overtaken_.extract(&to))
            send(late.mapped());
    }

    wired_port* ends_[2];
    std::map<wired_port*, std::string> overtaken_;
    delayed_arrivals under_way_;
};

} // namespace tarv_os
