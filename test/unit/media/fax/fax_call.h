// A call between a fax channel of the system and an independent fax terminal.
#pragma once

#include "test/unit/hex.h"
#include "test/unit/media/fax/far_fax.h"
#include "test/unit/rig/media_rig.h"
#include "test/unit/rig/memory/memory_files.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline const ip_addr fax_device_addr = ip_addr::v4(192, 0, 2, 1),
                     far_fax_addr = ip_addr::v4(192, 0, 2, 2);

// A call that lends its RTP channel to a fax channel, and plays the call layer of both.
class fax_call final : public serial, public medialib {
public:
    explicit fax_call(int channel_type = 16)
        : serial("CALL"), medialib(static_cast<serial&>(*this)) {
        far_port.bind_datagrams(5000);
        channel = modman::create_channel(channel_type, *this, 0, "FAX", nullptr);
    }
    ~fax_call() override {
        hang_up();
        media_close();
        serial_queue_run();
        for (const char* name :
             {"webfax_ch", "t30", "facsimile_g3", "facsimile_ECM", "rtp_channel"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
        EXPECT_EQ(drive->handle_count(), 0u);
        EXPECT_EQ(the_kernel().mips, mips_before_);
    }

    void connect(uint16_t coder, uint16_t packet_ms = 20) {
        serial::bind(*channel.get(), 0); // the channel then offers its media to this object
        media_initialize({.flags = channels::no_ice, .addr = fax_device_addr, .t38 = true});
        serial_queue_run();
        bearer().media_config({channel_coder_to_media_coder(coder), far_fax_addr, 5000});
        media_initialized();
        send_event(channel_event_init{{.coder = coder, .frame = packet_ms}});
        send_event(channel_event_connect{});
    }
    void send_event(event e) {
        send(channel, std::move(e));
        serial_queue_run();
    }
    void order(const std::string& text, uint8_t type = 3) {
        send_event(channel_event_control::of(ie_from_text(text.c_str(), type, 255)));
    }
    void hang_up() { send_event(channel_event_disconnect{}); }

    using tampering = std::function<void(std::string& ifp)>;
    // Exchanges the packets of one tick. `tamper` may change each packet; an empty packet is lost.
    void exchange(far::fax& peer, const tampering& tamper) {
        run_for(1);
        for (const memory_datagram& d : far_port.take_datagrams()) {
            const std::string udptl = d.data.str();
            std::string ifp = udptl.substr(3, udptl[2]);
            tamper(ifp);
            if (!ifp.empty())
                peer.receive(uint8_t(udptl[0]) << 8 | uint8_t(udptl[1]), ifp);
        }
        peer.tick();
        for (std::string& ifp : std::exchange(peer.sent, {})) {
            const std::string number = lib_string("%04x", packets_++);
            tamper(ifp);
            const std::string length = ifp.size() < 128 ? lib_string("%02x", ifp.size())
                                                        : lib_string("%04x", 0x8000 + ifp.size());
            if (!ifp.empty())
                far_port.send_to({fax_device_addr, t38_port_},
                                 bytes(number + length) + ifp + bytes("0000"));
        }
    }
    void talk_to(far::fax& peer, const tampering& tamper) { // runs until both sides have ended
        for (int tick = 0; tick < 200 * 50 && !(peer.ended() && str::contains(received, "DISC"));
             ++tick)
            exchange(peer, tamper);
        hang_up();
    }

    stack_kernel kernel;
    running_time time;
    memory_network net;
    const media_device device{net, "NET", fax_device_addr};
    memory_peer far_port{net.add_host("FAR", far_fax_addr)};
    const std::unique_ptr<memory_files> drive = memory_files::start("FILES");
    const std::unique_ptr<module_entity> module =
        start_module<module_entity>("webfax", "WEBFAX", "0 FILES 1");
    serial_ref channel;
    std::string received; // one line for each message or other event from the channel

private:
    void initialized(const media_transport& own) override { t38_port_ = own.t38_port; }
    void serial_event(serial* sender, event& e) override {
        if (const auto* control = e.as<channel_event_control>())
            received += control->control.str().substr(2) + "\n";
        else if (e.is<ph_event_deactivate>())
            send(modman::manager(), serial_event_close{sender});
        else if (!lending_event(*sender, e) && !e.is<channel_event_control_ack>())
            received += std::string(e.type()->name) + "\n";
    }

    const int mips_before_ = the_kernel().mips;
    uint16_t t38_port_ = 0, packets_ = 0;
};

} // namespace tarv_os
