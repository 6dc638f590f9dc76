// The whole SIP module between a fake network and a call layer that the test plays, in running
// time. For tables, measurements, and what no script can reach.
//
//     sip_rig rig;
//     rig.add_gateway();
//     rig.receive(rig.peer.request("INVITE", {.body = sdp_of_peer()}));
//     app_call& call = rig.accept();
//     call.tell(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
//     EXPECT_EQ(rig.sent(), "486");
//
// What the test makes happen has been handled when the call returns.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/voip/channels.h"
#include "common/voip/fty_event.h"
#include "common/voip/signaling.h"
#include "test/os/timer.h"
#include "test/unit/protocol/sip/fake_network.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/running_time.h"

#include <cstring>
#include <list>

namespace tarv_os {

// Answers what SIP asks of the kernel. Uptime follows the timers, from one second on.
class sip_kernel final : public no_script {
public:
    uint32_t random = 1000;
    uint32_t unique_id = 77;
    std::string debug; // what the module has written, a line a block

    script_element next_step_of(const char* object) override {
        if (strcmp(object, "kernel") && strcmp(object, "test_watch"))
            return {};
        const std::array values{random, unique_id, uptime()};
        if (values != std::exchange(values_, values))
            step_ = element_of(lib_string(
                "<chk><get_random ret='%u'/><box_unique_id ret='%u'/><get_uptime ret='%u'/>"
                "<get_timestamp ret='0'/><srtp_mips ret='0'/><sip_call_deleted/>"
                "<_media_initialize/></chk>",
                values[0], values[1], values[2]));
        return step_;
    }
    void debug_text(std::string_view text) override { (debug += text) += '\n'; }

private:
    uint32_t uptime() const { return 1 + (the_kernel().ticks() - started_) / ticks_per_second; }

    const uint32_t started_ = the_kernel().ticks();
    std::array<uint32_t, 3> values_{};
    script_element step_;
};

// Keeps the events that it gets, and sends those of the test to its partner.
template <class Serial = serial>
class event_recorder : public Serial {
public:
    explicit event_recorder(const char* name = "APP") : Serial(name) {}

    // The names of those since the last call: "SIG_ALERT SIG_FACILITY(FTY_REMOTE_HOLD)". It leaves
    // out SIG_MEDIA_INFO, which follows most exchanges.
    std::string heard() {
        std::string names;
        for (; told_ < events.size(); ++told_)
            if (!events[told_].template is<sig_event_media_info>())
                names += (names.empty() ? "" : " ") + described(events[told_]);
        return names;
    }
    template <class E>
    const E& last() const { // the newest of that class, also among facilities
        for (auto at = events.rbegin(); at != events.rend(); ++at) {
            if (const E* found = at->template as<E>())
                return *found;
            for (const packet& facility : facilities_of(*at))
                if (facility.held_event() && facility.held_event()->is<E>())
                    return *facility.held_event()->as<E>();
        }
        fail(lib_string("no %s came", E::type.name).c_str());
    }
    void forget() {
        events.clear();
        told_ = 0;
    }

    void tell(event e) {
        this->send(partner, std::move(e));
        serial_queue_run();
    }
    void tell_facility(event facility) {
        tell(sig_event_facility{.facilities = {{event_to_packet(std::move(facility))}}});
    }

    serial_ref partner;
    std::vector<event> events;

private:
    void serial_event(serial*, event& e) override { events.push_back(std::move(e)); }

    template <class... E>
    static const packet_list& facilities_among(const event& e) {
        static const packet_list none;
        const packet_list* found = &none;
        ((e.is<E>() ? found = &e.as<E>()->facilities : found), ...);
        return *found;
    }
    static const packet_list& facilities_of(const event& e) {
        return facilities_among<sig_event_setup, sig_event_progress, sig_event_alert,
                                sig_event_conn, sig_event_disc, sig_event_rel, sig_event_facility>(
            e);
    }
    static std::string described(const event& e) {
        std::string inner;
        for (const event& facility : fty_packets_to_events(facilities_of(e)))
            inner += (inner.empty() ? "(" : " ") + described(facility);
        return (e.type()->name ? e.type()->name : "?") + inner + (inner.empty() ? "" : ")");
    }

    size_t told_ = 0;
};

// The call layer's side of a call object, and of its channel.
struct app_call : event_recorder<> {
    event_recorder<> channel;
    serial_ref interface;

    void close() { // after SIG_REL
        tell(serial_event_close{.closing = channel.partner.get()});
        send(interface, serial_event_close{.closing = partner.get()});
        serial_queue_run();
    }
};

// A log or DNS provider.
template <class Serial>
struct recording_module final : event_recorder<Serial>, module_entity {
    explicit recording_module(arguments args)
        : event_recorder<Serial>(args[0]), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
};
inline module_of<recording_module<serial>> recording_log_kind("test_recording_log");
inline module_of<recording_module<dns_provider>> recording_dns_kind("test_recording_dns");

// G.711 A-law that ends somewhere else, at 10.0.0.2.
inline call_media app_media(channels_command command, uint16_t port = 4000,
                            channels_type type = channels_type::remote) {
    channels record{.type = type};
    record.add_coder({.coder = coder::g711a,
                      .xmit = 20,
                      .recv = 20,
                      .rate = 8000,
                      .addr = ip_addr::v4(10, 0, 0, 2),
                      .port = port,
                      .pt = 8});
    return {.channels = record.encode(), .command = command, .channel = -1};
}

class sip_rig {
protected:
    template <class Instance>
    static std::unique_ptr<Instance> start(const std::string& kind, const char* name,
                                           const std::string& rest = {}) {
        modman::start_cmdline((kind + " " + name + " " + rest).c_str());
        return std::unique_ptr<Instance>(dynamic_cast<Instance*>(modman::find(name)));
    }

public:
    // The module "SIP0" at 10.0.0.1, with those options; "TCP" among them chooses TCP.
    explicit sip_rig(const std::string& options = {}, sip_protocol protocol = sip_protocol::udp) {
        net.tls = protocol == sip_protocol::tls;
        module_ =
            start<module_entity>("sip", "SIP0",
                                 lib_string("0 NET - LOG DNS 1000000 %s %s",
                                            protocol == sip_protocol::tcp ? "TCP" : "", options));
        log.partner = dns.partner = admin.partner = &provider();
        serial_queue_run();
    }
    ~sip_rig() {
        module_.reset();
        serial_queue_run();
    }

    sip_kernel kernel;
    running_time time;

private:
    const std::unique_ptr<fake_network> net_ = start<fake_network>("test_fake_network", "NET");
    const std::unique_ptr<recording_module<serial>> log_ =
        start<recording_module<serial>>("test_recording_log", "LOG");
    const std::unique_ptr<recording_module<dns_provider>> dns_ =
        start<recording_module<dns_provider>>("test_recording_dns", "DNS");

public:
    fake_network& net = *net_;
    event_recorder<>& log = *log_;
    event_recorder<dns_provider>& dns = *dns_;
    event_recorder<> admin; // talks with the module
    event_recorder<> user;  // talks with the interface that was added last
    app_call listener;      // listens there
    sip_peer peer;
    std::vector<sip_sent> messages; // all that the module has sent, as far as sent() has told

    voip_provider& provider() const {
        return *get_interface<voip_provider>(*module_->get_serial());
    }
    void pass(uint32_t ticks) { // as in a device: the events of one timer run before the next
        const uint64_t until = the_kernel().timers.now() + ticks;
        for (serial_queue_run(); auto* due = the_kernel().timers.advance(until); serial_queue_run())
            static_cast<script_timer*>(due)->expire();
    }

    // ---- The call layer

    // It has a listener, and has begun its start.
    signaling& add_interface(signaling_config config) {
        config.user = config.user ? config.user : &user;
        config.name = "SIG";
        signaling& made = *provider().create_voip_signaling(config);
        user.partner = listener.interface = &made;
        listener.partner = made.create_call(listener, 0, 0, "LISTEN", false);
        listener.tell(sig_event_listen{});
        pass(1);
        return made;
    }
    signaling& add_gateway(uint64_t options = 0) { // to the peer, ready for calls
        signaling& made = add_interface({.addr = peer.addr.addr, .options = options});
        pass(ticks_per_second);
        return made;
    }

    app_call& new_call() { // a call object with a channel, on that interface
        app_call& app = calls.emplace_back();
        app.interface = user.partner;
        call* made =
            static_cast<signaling*>(user.partner.get())->create_call(app, 0, 0, "CALL", false);
        app.partner = made;
        app.channel.partner = made->create_channel(1, app.channel, 0, "CHANNEL", 0);
        return app;
    }
    app_call& accept() { // the call that the listener has been offered
        app_call& app = new_call();
        listener.tell(sig_event_accept{.taker = static_cast<call*>(app.partner.get())});
        return app;
    }
    app_call& dial(sig_event_setup setup = {.cgpn = party_number::from_text("200"),
                                            .cdpn = party_number::from_text("100"),
                                            .media = app_media(channels_command::proposal)}) {
        app_call& app = new_call();
        app.tell(std::move(setup));
        return app;
    }
    std::list<app_call> calls;

    // ---- The network

    // From the peer: a datagram, or bytes on the newest connection, which it opens if there is
    // none.
    void receive(const std::string& message, uint16_t port = 0) {
        port = port ? port : sip_default_port(net.tls ? sip_protocol::tls : sip_protocol::udp);
        if (provider().get_protocol() == voip_protocol::sip)
            return net.datagram(peer.addr, message, {.port = port});
        if (!net.newest || !net.newest->remote_port)
            net.connect(peer.addr, port);
        net.newest->receive(message);
    }
    // The peer answers the newest request of that method, at the port from which it came.
    void respond(const std::string& method, unsigned code, const sip_extra& extra = {}) {
        const std::string response = peer.response(last(method), code, extra);
        receive(response, from_port_);
    }

    std::string sent() { // since the last call: "100 180 BYE"
        std::string kinds;
        for (collect(); told_ < messages.size(); ++told_)
            kinds += (kinds.empty() ? "" : " ") + messages[told_].kind();
        return kinds;
    }
    sip_sent last(const std::string& kind) { // the newest "INVITE" or "200"
        collect();
        for (auto at = messages.rbegin(); at != messages.rend(); ++at)
            if (at->kind() == kind)
                return *at;
        fail(("no " + kind + " was sent").c_str());
    }

    // ---- Both: a call that is up, of which all has been heard and told

    app_call& connect_incoming(const std::string& headers = {}) {
        receive(peer.request("INVITE", {headers, sdp_of_peer()}));
        app_call& app = accept();
        app.tell(sig_event_conn{.media = app_media(channels_command::select)});
        peer.join(last("200"));
        receive(peer.request("ACK"));
        return settled(app);
    }
    app_call& connect_outgoing(const std::string& headers = {}) {
        app_call& app = dial();
        peer.join(last("INVITE"));
        respond("INVITE", 200, {headers, sdp_of_peer()});
        return settled(app);
    }

    void forget() { // what was recorded so far
        collect();
        messages.clear();
        told_ = 0;
        listener.forget();
        kernel.debug.clear();
    }

private:
    void collect() {
        for (fake_network::message& message : net.take_sent()) {
            messages.push_back({std::move(message.data), message.to});
            from_port_ = message.from_port;
        }
    }
    app_call& settled(app_call& app) {
        sent();
        listener.heard();
        app.heard();
        app.channel.heard();
        return app;
    }

    size_t told_ = 0;
    uint16_t from_port_ = 0;
    std::unique_ptr<module_entity> module_;
};

} // namespace tarv_os
