// The common base of tests with H.323 calls and registrations.
#pragma once

#include "test/unit/hex.h"
#include "test/unit/rig/h323_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

inline party_number number(const char* text) {
    return party_number::from_text(text);
}

// Describes a voice call that needs no media channel.
inline sig_event_setup voice_to(const char* digits, context_t endpoint = 0) {
    return {.cdpn = number(digits), .reference = endpoint, .media = {.channel = any_channel}};
}

// After each test no object may be left, and no sockets except those of a gatekeeper.
class h323_story : public testing::Test, public h323_rig {
protected:
    explicit h323_story(const std::string& options = "/log") : h323_rig(options) {}
    void TearDown() override {
        loses = nullptr;
        close_all();
        run_for(30 * ticks_per_second);
        EXPECT_EQ(alive(), "");
    }

    signaling_config anna(const char* key = "", uint64_t options = 0) const {
        return {.addr = b.addr,
                .voip_type = voip_type::reg_endpoint,
                .alias = h323_aliases("anna", "12"),
                .key = octets(std::string_view(key)),
                .options = options | voip_option::send_facilities};
    }
    memory_host& add_unknown_host() { return net.add_host("STRANGER", ip_addr::v4(192, 0, 2, 66)); }
};

// A RAS peer of another vendor, played by the test.
class ras_peer {
public:
    ras_peer(memory_host& host, uint16_t port, const memory_endpoint& other)
        : here{host.addr(), port}, other(other), peer_(host) {
        peer_.bind_datagrams(port);
    }

    void send(uint16_t number, const ras_body& body, const h235_credentials& credentials = {}) {
        peer_.send_to(other, ras_encode(number, body, credentials).str());
    }
    // Returns the newest message received, and makes its sender the peer.
    ras_message take() {
        const memory_datagram came = peer_.take_datagrams().back();
        other = came.from;
        return ras_message::decode(came.data, ras_message::room::as_needed, false).value();
    }
    void answer(const ras_body& body) { send(take().number, body); }

    ras::gatekeeper_request grq(const char* name) const {
        return {.version = 4, .ras_address = here, .aliases = h323_aliases(name)};
    }
    ras::registration_request rrq(const char* name) const {
        return {.version = 4,
                .call_address = {here.ip, 1720},
                .ras_address = here,
                .aliases = h323_aliases(name)};
    }

    const transport_address here;
    memory_endpoint other;

private:
    memory_peer peer_;
};

} // namespace tarv_os
