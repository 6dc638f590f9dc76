// H.323 channels on calls that only carry their media, with RTP channels that only record their
// settings.
//
//     leg& a = rig.add(), &b = rig.add();   // at 192.0.2.1 and 192.0.2.2
//     rig.connect(a, b);                    // a calls, b answers, both with their own media
//     EXPECT_EQ(a.sends_to(), b.receives_at());
#pragma once

#include "common/protocol/h323/channel/h323_channel.h"
#include "common/voip/ph_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/stack_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Plays an RTP channel, which gets its ports a moment after its creation.
struct remembering_rtp final : serial, media_channel {
    static inline std::vector<std::unique_ptr<remembering_rtp>> all;
    static media_channel* make(media_user&, const rtp_channel_config& config,
                               const media_services&) {
        return all.emplace_back(new remembering_rtp(config)).get();
    }

    // While an object of this type exists, this class replaces the real RTP channels.
    struct in_use {
        ~in_use() {
            all.clear();
            rtp_channels = real;
        }
        const rtp_channel_factory real = std::exchange(rtp_channels, make);
    };

    explicit remembering_rtp(const rtp_channel_config& config) : serial("RTP"), owner(config.user) {
        const auto port = static_cast<uint16_t>(16384 + 4 * all.size());
        own = {config.addr, port, static_cast<uint16_t>(port + 1), static_cast<uint16_t>(port + 2)};
        if (!(config.flags & channels::no_dtls))
            own.audio.fingerprint = {config.addr.bytes[15]};
        send(*this, ph_event_activate{});
    }
    void serial_event(serial*, event&) override {
        if (reports_to)
            reports_to->initialized(own);
    }

    void media_config(const struct media_config& given) override { remote = given; }
    void rtp_dtmf(char digit) override { digits += digit; }
    void close() override {
        closed = true;
        reports_to = nullptr;
    }
    void activate() override { send(*this, ph_event_activate{}); }
    bool bind(serial&) override { return false; }
    void media_unbind(serial&) override {}
    void local_config(const srtp_key&, const candidate_section&,
                      const candidate_section&) override {
        ++credentials_drawn;
    }
    void sendrecv() override {}
    void recvonly() override {}
    void sendonly() override {}
    void inactive() override {}
    void t38_pass_through(bool) override {}
    void ph_send(packet, uint32_t, uint32_t) override {}
    void ph_fax_send(uint16_t, packet) override {}
    void recording(bool) override {}

    const serial* const owner;
    media_transport own;
    struct media_config remote;
    std::string digits;
    int credentials_drawn = 0; // sets of ICE credentials, one for each negotiation
    bool closed = false;
};

inline packet descriptor_of(channels_type type, std::vector<uint16_t> coders,
                            transport_address at = {}) {
    channels made{.type = type};
    const uint16_t time = type == channels_type::local ? 0 : 20;
    for (const uint16_t number : coders)
        made.add_coder({.coder = number,
                        .xmit = time,
                        .recv = time,
                        .addr = at.ip,
                        .port = at.port,
                        .pt = coder_payload_type(number, 8000)});
    return made.encode();
}

// One end of a call. Plays the call user, the call and the call layer for a channel.
class leg final : public serial, public channel_owner {
public:
    enum kind : uint8_t { setup, progress, alerting, connect, facility, channels_facility };
    struct wire_event {
        static constexpr event_type type{0x21f0, "WIRE"};
        kind what;
        h323_media_message media;
    };
    struct order_event { // an order from the call layer
        static constexpr event_type type{0x21f1, "ORDER"};
        kind what;
        call_media media;
    };
    struct ready_event {
        static constexpr event_type type{0x21f2, "READY"};
    };

    leg(memory_host& host, std::optional<des_block> h235_key)
        : serial("LEG"), host_(host), h235_key_(h235_key),
          channel(new h323_channel(*this, {.name = "CH", .h235_key = h235_key})) {
        channel->bind(*this, 0);
    }

    // ---- Test interface

    void tell(event e) { send(*channel, std::move(e)); }
    void order(kind what, call_media media) { send(*this, order_event{what, std::move(media)}); }
    void receive_h245(packet message) {
        send(*this,
             wire_event{facility, {.tunneling = true, .h245 = std::vector{std::move(message)}}});
        serial_queue_run();
    }

    memory_host& host() const { return host_; }
    remembering_rtp* rtp() const { // null if no RTP channel is open
        for (const auto& made : remembering_rtp::all)
            if (made->owner == channel.get() && !made->closed)
                return made.get();
        return nullptr;
    }
    transport_address receives_at() const { return {rtp()->own.addr, rtp()->own.rtp_port}; }
    transport_address sends_to() const { return {rtp()->remote.addr, rtp()->remote.rtp_port}; }

    h323_media_settings settings{.tunneling = true, .fast_start = true};
    leg* peer = nullptr;
    // Plays the call layer, which receives all events for this leg.
    std::function<void(event&)> logic;
    event_recorder<> heard;
    std::vector<h245_message> tunneled; // H.245 messages that this end has tunneled
    std::string alarms;
    bool ended = false;

private:
    memory_host& host_;
    const std::optional<des_block> h235_key_;
    h323_peer_media peer_media_;
    bool started_ = false, waits_ = false;
    std::vector<event> deferred_;
    packet_list* building_ = nullptr;

public:
    std::unique_ptr<h323_channel> channel;

private:
    void serial_event(serial*, event& e) override {
        if (e.is<ready_event>()) {
            waits_ = false;
            for (event& again : std::exchange(deferred_, {}))
                serial_event(nullptr, again);
            return;
        }
        if (!e.is<wire_event, order_event>())
            return record(e);
        auto* order = e.as<order_event>();
        if (order && !started_ && (order->media.channels || order->what != alerting)) {
            started_ = waits_ = true;
            channel->h245_start(order->media.channels, host_.addr(),
                                order->what == setup ? h323_channel::side::sends_setup
                                                     : h323_channel::side::answers);
        } else if (waits_ && order && order->what == channels_facility &&
                   channel->h245_user_channels(order->media)) {
            return;
        }
        if (waits_)
            return deferred_.push_back(std::move(e));
        channel->collect_messages();
        if (order)
            carry_out(*order);
        else
            receive(*e.as<wire_event>());
        channel->flush_messages();
    }

    void record(event& e) {
        if (e.is<channel_event_media_initialized>())
            return tell(channel_event_media_reject{});
        heard.events.push_back(e.clone());
        if (logic)
            logic(e);
    }

    void carry_out(order_event& order) {
        packet_list h245;
        building_ = &h245;
        h323_media_message message = order.what == setup ? channel->setup_faststart(order.media)
                                     : order.what == channels_facility
                                         ? channel->user_channels_command(order.media)
                                         : channel->local_channels(order.media);
        building_ = nullptr;
        message.h245 = std::move(h245);
        put_on_wire(std::min(order.what, facility), std::move(message));
    }

    void put_on_wire(kind what, h323_media_message message) {
        using carrier = h323_media_message::carrier;
        message.in = what == connect    ? carrier::connect
                     : what == facility ? carrier::facility
                                        : carrier::other;
        if (what == progress) // it has no list of features
            message.efc_features = 0;
        message.tunneling = settings.tunneling && (what == setup || peer_media_.tunneling);
        for (packet& h245 : message.h245)
            h245 = h245.bytes_only();
        if (peer)
            send(*peer, wire_event{what, std::move(message)});
    }

    void receive(wire_event& message) {
        if (message.what == setup) {
            peer_media_.offer =
                faststart_to_channels(message.media, {h235_key_, shared_secret()}, false);
            peer_media_.update(message.media);
            return deliver(heard_event{setup, peer_media_.offer});
        }
        call_media media = channel->message_received(std::move(message.media));
        if (message.what != facility)
            deliver(heard_event{message.what, std::move(media)});
        else if (media.channels)
            deliver(sig_event_channels{std::move(media)});
    }

    h323_media_settings media_settings() override { return settings; }
    h323_peer_media* peer_media() override { return &peer_media_; }
    socket_provider* h245_sockets() override { return &host_; }
    octets shared_secret() override { return octets("secret"); }
    int take_srtp_budget() override { return 0; }
    guid conference_id() override { return {}; }
    text stun_server() override { return {}; }
    bool check_local_addr(const ip_addr&) override { return false; }
    void deliver(event e) override { send(*this, std::move(e)); }
    void media_alarm(uint32_t, const char* message) override { alarms += message; }
    void media_config_failed() override { alarms += "config failed"; }
    void channel_initialized(start_result) override { send(*this, ready_event{}); }
    void mark_channel_initialized() override { waits_ = true; }
    void h245_ended() override { ended = true; }
    void efc_send(h323_media_message message) override {
        put_on_wire(facility, std::move(message));
    }
    void h245_tunnel_send(packet_list messages) override {
        for (const packet& message : messages) {
            tunneled.push_back(h245_decode(message).value());
            if (building_)
                building_->add(message);
        }
        if (!building_)
            put_on_wire(facility, {.h245 = std::move(messages)});
    }

public:
    struct heard_event {
        static constexpr event_type type{0x21f3, "MESSAGE"};
        kind what;
        call_media media;
    };
};

// Creates and connects legs. Its destructor closes all channels, and checks that no objects are
// left.
class channel_rig {
public:
    ~channel_rig() {
        for (const auto& end : legs_) {
            end->logic = {};
            end->heard.forget();
            end->channel->h245_end_session();
        }
        serial_queue_run();
        for (const auto& end : legs_) {
            EXPECT_TRUE(end->ended);
            end->channel->h245_close();
            serial_queue_run();
            EXPECT_HAS(end->heard.received(), "PH-DEACTIVATE");
            EXPECT_FALSE(end->rtp());
        }
        legs_.clear();
        for (const memory_host* host : hosts_)
            EXPECT_EQ(host->socket_count(), 0);
        EXPECT_TRUE(mem_client_count_is("h323_channel", 0));
    }

    static constexpr uint16_t usual_coders[] = {coder::g711a, coder::g711u, coder::g729a,
                                                coder::t38udp, coder::dtmf};
    static packet own_media(std::span<const uint16_t> coders = usual_coders) {
        return descriptor_of(channels_type::local, {coders.begin(), coders.end()});
    }

    leg& add(coder_config settings = {.coder = coder::g711a, .frame = 20, .fax = true},
             std::optional<des_block> h235_key = {}) {
        const auto number = static_cast<uint8_t>(legs_.size() + 1);
        hosts_.push_back(
            &net_.add_host(lib_string("NET%u", number).c_str(), ip_addr::v4(192, 0, 2, number)));
        leg& made = *legs_.emplace_back(new leg(*hosts_.back(), h235_key));
        made.tell(channel_event_init{std::move(settings)});
        serial_queue_run();
        return made;
    }
    static void wire(leg& a, leg& b) {
        a.peer = &b;
        b.peer = &a;
    }
    // Makes the phone ring without media, and then answer with `media`.
    static void answers_with(leg& phone, packet media) {
        phone.logic = [&phone, media](event& e) {
            if (const auto* offer = e.as<leg::heard_event>(); offer && offer->what == leg::setup) {
                phone.order(leg::alerting, {});
                phone.order(leg::connect, {media, channels_command::select});
            }
        };
    }
    void connect(leg& caller, leg& called, packet offered = own_media(),
                 packet answered = own_media()) {
        wire(caller, called);
        answers_with(called, answered);
        caller.order(leg::setup, {offered, channels_command::proposal});
        serial_queue_run();
    }

    const std::string& debug() const { return kernel_.debug; }
    memory_network& net() { return net_; }

private:
    // Returns a different random number and reference for each request.
    struct counting_kernel final : no_script {
        uint32_t calls = 0;
        std::string debug;
        script_element next_step_of(const char* object) override {
            if (strcmp(object, "kernel") && strcmp(object, "test_watch"))
                return {};
            ++calls;
            return element_of(lib_string("<chk><get_random ret='%u'/><box_unique_id ret='%u'/>"
                                         "<_media_initialize/></chk>",
                                         calls * 0x01234567, calls));
        }
        void debug_text(std::string_view text) override { debug += text; }
    } kernel_;
    running_time time_;
    memory_network net_;
    std::unique_ptr<module_entity> media_ = start_module<module_entity>("media", "MEDIA");
    const remembering_rtp::in_use rtp_;
    std::vector<memory_host*> hosts_;
    std::vector<std::unique_ptr<leg>> legs_;
};

} // namespace tarv_os
