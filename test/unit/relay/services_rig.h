// A relay with gateways, a port, ENUM and video, for tests of its services.
#pragma once

#include "common/media/rtpch.h"
#include "common/protocol/inet/dns_event.h"
#include "common/relay/media/media_relay.h"
#include "test/unit/rig/dect/fake_forwarder.h"
#include "test/unit/rig/relay_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Passes facilities on as events, without encoding them.
struct port_facilities final : facility_entity {
    using facility_entity::facility_entity;
    static inline bool fails = false;
    packet encode(const event& facility) override {
        return fails ? packet() : event_to_packet(facility.clone());
    }
    event decode(const packet& p) override {
        return p.held_event() ? p.held_event()->clone() : event();
    }
};

struct isdn_port : fake_signaling {
    using fake_signaling::fake_signaling;
    std::unique_ptr<facility_entity> create_facility_entity(serial& user, context_t context,
                                                            uint16_t, const char* name,
                                                            bool) override {
        auto made = std::make_unique<port_facilities>(name);
        made->bind(user, context);
        return made;
    }
    voip_protocol get_prot() override { return protocol; }
    voip_protocol protocol = voip_protocol::tsip;

    // Sends a facility outside calls, to the relay's second listener.
    void send_outside_calls(event facility) {
        listener().send(
            sig_event_cei_facility{.facilities = {{event_to_packet(std::move(facility))}}});
    }
    event received_outside_calls() const {
        return fty_packets_to_events(listener().last<sig_event_cei_facility>().facilities)
            .at(0)
            .clone();
    }
};
inline module_of<recording_module<isdn_port>> isdn_port_kind("test_isdn_port");
inline module_of<recording_module<event_recorder<dns_provider>>> asked_dns_kind("test_asked_dns");

struct video_port final : event_recorder<> {
    video_port(const char* name, uint16_t number) : event_recorder(name), number(number) {}
    const uint16_t number;

private:
    void serial_event(serial*, event& e) override {
        if (e.is<channel_event_rtpch_start>())
            send_bound(channel_event_rtpch_started{number});
        else if (e.is<channel_event_rtpch_stop>())
            send_bound(channel_event_rtpch_stopped{});
        events.push_back(std::move(e));
    }
};
struct video_ports : rtpch_if {
    using rtpch_if::rtpch_if;
    serial* create_rtp(serial& user, context_t context, const char* name, bool) override {
        const auto number = static_cast<uint16_t>(6000 + 2 * open.size());
        open.push_back(std::make_unique<video_port>(name, number));
        open.back()->bind(user, context);
        return open.back().get();
    }
    void serial_event(serial*, event& e) override {
        if (const auto* close = e.as<serial_event_close>())
            std::erase_if(open, [&](const auto& each) { return each.get() == close->closing; });
    }
    std::vector<std::unique_ptr<video_port>> open;
};
inline module_of<recording_module<video_ports>> video_ports_kind("test_video_ports");

// The first digit selects the destination: 1 to 3 a gateway, 4 the port, 5 ENUM and then GW3.
struct services_rig : relay_surroundings {
    explicit services_rig(const char* flags = "", const char* options_of_sources = "")
        : relay({lib_string("gateway GW1 - /addr 192.0.2.1 %s", options_of_sources),
                 "gateway GW2 - /addr 192.0.2.2 /cgpn-out 7->07", "gateway GW3 - /addr 192.0.2.3",
                 "gateway GW4 - /type enum /suffix enum.example",
                 lib_string("interface BRI1 - . - %s", options_of_sources),
                 lib_string("route RT0 /from GW1 GW2 GW3 BRI1 /to GW1 1->1 /to GW2 2->2,,,,GW2,%s "
                            "/to GW3 3->3 /to BRI1 4->4,,,,BRI1,%s /to GW4 5->5 /to GW3 5->9",
                            flags, flags)},
                {.dns = "DNS", .video = "VIDEO"}) {}
    ~services_rig() {
        hang_up_all();
        for (const char* kind : {"relay_entity", "relay_media_relay", "relay_moh_relay"})
            EXPECT_TRUE(mem_client_count_is(kind, 0)) << kind;
        EXPECT_TRUE(driver.open.empty() && video->open.empty());
    }

    void hang_up_all() {
        for (const auto& line : relay.stack().signalings)
            for (const fake_call_ptr& call : line->open_calls())
                call->hang_up();
        for (const fake_call_ptr& call : port->open_calls())
            call->hang_up();
    }
    fake_signaling& line(std::string_view id) { return id == "BRI1" ? *port : relay.line(id); }
    fake_call_ptr dial(const char* from, const char* number, event facility = {}) {
        serial_queue_run();
        return line(from).offer(relay.setup_to(number, facility ? event_list(std::move(facility))
                                                                : std::vector<event>()));
    }
    std::pair<fake_call_ptr, fake_call_ptr> connect(const char* from, const char* to,
                                                    const char* number) {
        const fake_call_ptr in = dial(from, number), out = line(to).take_call();
        out->answer();
        std::ignore = in->received();
        std::ignore = out->received();
        return {in, out};
    }
    // An ISDN phone with one party on hold and another connected.
    struct two_calls {
        fake_call_ptr held, first, active, second;
    };
    two_calls hold_and_connect(const char* to, const char* number) {
        const auto [held, first] = connect("BRI1", "GW2", "20");
        const auto [active, second] = connect("BRI1", to, number);
        held->send(sig_event_hold{});
        for (const fake_call_ptr& leg : {held, active})
            leg->send(sig_event_cei{.reference = 7});
        return {held, first, active, second};
    }

    fake_forwarder driver;
    std::unique_ptr<isdn_port> port = start_module<isdn_port>("test_isdn_port", "BRI1");
    std::unique_ptr<event_recorder<dns_provider>> dns =
        start_module<event_recorder<dns_provider>>("test_asked_dns", "DNS");
    std::unique_ptr<video_ports> video = start_module<video_ports>("test_video_ports", "VIDEO");
    started_relay relay;
};

} // namespace tarv_os
