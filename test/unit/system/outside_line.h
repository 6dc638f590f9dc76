// A gateway in the first device, between a SIP carrier and a trunk of the PBX.
//
//     two_devices rig(ip_version::ip4);
//     outside_line line(rig);
//     desk_phone carl = line.add_phone(); // 030 from the PBX; calls its users without the 0
#pragma once

#include "test/unit/rig/relay_rig.h"
#include "test/unit/system/two_devices.h"

namespace tarv_os {

class outside_line {
public:
    explicit outside_line(two_devices& rig) : rig_(rig) {
        start();
        pbx_admin_client(rig.pbx()).command("<add><user cn='Line' h323='line' e164='0'>"
                                            "<pseudo type='trunk'/></user></add>");
        run_for(10 * ticks_per_second);
    }

    // Adds the carrier's only phone, which runs in the second device.
    desk_phone add_phone() const {
        return desk_phone(rig_.second.stack(phone_stack::sip),
                          {.addr = ip_addr::v4(198, 51, 100, 1),
                           .port = carrier_port,
                           .options = voip_option::send_facilities});
    }

    // Starts the gateway, also after a restart of its device.
    void start() {
        relays_.emplace_back(
            std::vector<std::string>{
                lib_string("relay_voip VOIP %s", rig_.first.name("H323-")),
                lib_string("gateway OUT - /prot SIP /proxy 198.51.100.2:%u /port 5060",
                           carrier_port),
                "gateway LINE - /prot H323 /type gk-gw /addr 198.51.100.2 "
                "/gk-id pbx.example /alias :line",
                "route RT0 /from OUT /to LINE ->,,,,LINE,i",
                "route RT1 /from LINE /to OUT ->,,,,OUT,i"},
            started_relay::start{.voip = rig_.first.name("SIP"),
                                 .name = lib_string("R%u", relays_.size())});
    }

    void forget_records() { // records of its calls
        relays_.back().recorded();
        relays_.back().logged();
    }

private:
    static constexpr uint16_t carrier_port = 5070;

    two_devices& rig_;
    std::list<started_relay> relays_; // one for each start; only the last one is connected
};

} // namespace tarv_os
