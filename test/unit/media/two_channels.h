// Two media channels connected to each other, for tests of their packets on the wire.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "test/unit/hex.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/media_rig.h"
#include "test/unit/rig/memory/memory_files.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline module_of<recording_module<event_recorder<dns_provider>>>
    stun_resolver_kind("test_stun_resolver");

inline const ip_addr anna_addr = ip_addr::v4(192, 0, 2, 1), bob_addr = ip_addr::v4(192, 0, 2, 2),
                     outside_addr = ip_addr::v4(203, 0, 113, 7),
                     third_sender_addr = ip_addr::v4(192, 0, 2, 66);
constexpr uint32_t no_ice_or_dtls = channels::no_ice | channels::no_dtls;

inline srtp_key key_of(char material, uint16_t suite = srtp_suite::aes128_80) {
    srtp_key key{.tag = 1, .suite = suite};
    key.material.fill(material);
    return key;
}

// Anna and Bob with one device each, and a third sender with a plain UDP port.
struct two_channels {
    explicit two_channels(rtp_channel_config config = {.flags = no_ice_or_dtls}) {
        kernel.random_step = 0x01030507;
        kernel.srtp_mips = 3;
        net.fate = [this](memory_datagram& d) { return carry(d); };
        devices[0].emplace(net, "A", anna_addr, "FILES CERT-A RSA DNS");
        config.addr = anna_addr;
        anna->open(config);
        devices[1].emplace(net, "B", bob_addr, "- CERT-B RSA");
        config.addr = bob_addr;
        bob->open(config);
        third_sender.bind_datagrams(7000);
    }
    ~two_channels() {
        anna.reset();
        bob.reset();
        for (const char* name : {"rtp_channel", "ice_check"})
            EXPECT_TRUE(mem_client_count_is(name, 0)) << name;
        EXPECT_EQ(devices[0]->host.socket_count() + devices[1]->host.socket_count(), 0u);
        EXPECT_EQ(the_kernel().mips, mips_before);
    }

    // Anna's NAT keeps her port numbers.
    datagram_fate carry(memory_datagram& d) {
        if (nat && d.to.addr == anna_addr)
            return datagram_fate::lost;
        if (nat && d.from.addr == anna_addr)
            d.from.addr = outside_addr;
        if (nat && d.to.addr == outside_addr)
            d.to.addr = anna_addr;
        wire.push_back(d);
        return datagram_fate::arrives;
    }
    // Returns the configurations of Anna's and Bob's channel after an offer and an answer that
    // describe ICE and DTLS.
    std::array<media_config, 2> negotiated() const {
        std::array both{anna->way_to(*bob), bob->way_to(*anna)};
        both[0].peer_ice = bob->own.audio;
        both[1].peer_ice = anna->own.audio;
        return both;
    }
    void connect() {
        anna->bearer().media_config(anna->way_to(*bob));
        bob->bearer().media_config(bob->way_to(*anna));
        serial_queue_run();
    }
    // Sends a packet to Bob that seems to come from Anna.
    void to_bob(const std::string& datagram, uint16_t port_offset = 0,
                const ip_addr& from = anna_addr) {
        net.deliver({{from, 7000},
                     {bob_addr, uint16_t(bob->own.rtp_port + port_offset)},
                     packet(datagram)});
        serial_queue_run();
    }
    static std::string rtp(int sequence, const char* payload, int type = 8, int ssrc = 5) {
        return bytes(lib_string("80 %02x %04x %08x %08x", type, sequence, 160 * sequence, ssrc)) +
               payload;
    }
    std::string sent_data() const {
        std::string all;
        for (const memory_datagram& d : wire)
            all += d.data.str();
        return all;
    }

    const int mips_before = the_kernel().mips;
    stack_kernel kernel;
    running_time time;
    memory_network net;
    const std::unique_ptr<memory_files> files = memory_files::start("FILES");
    const std::unique_ptr<module_entity> services[4] = {
        start_module<module_entity>("tls_provider", "CIPHERS"),
        start_module<module_entity>("test_device_certificate", "CERT-A"),
        start_module<module_entity>("test_device_certificate", "CERT-B"),
        start_module<module_entity>("rsa_crypt", "RSA")};
    const std::unique_ptr<recording_module<event_recorder<dns_provider>>> resolver =
        start_module<recording_module<event_recorder<dns_provider>>>("test_stun_resolver", "DNS");
    std::optional<media_device> devices[2];
    memory_peer third_sender{net.add_host("THIRD", third_sender_addr)};
    std::optional<media_party> anna{std::in_place}, bob{std::in_place};
    std::vector<memory_datagram> wire;
    bool nat = false;
};

} // namespace tarv_os
