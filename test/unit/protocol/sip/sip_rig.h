// The whole SIP module between a fake network and a call layer that the test plays, in running
// time. For table tests, measurements, and cases that no script can reach.
//
//     sip_gateway_rig rig;
//     rig.request("INVITE", {.body = sdp_of_peer()});
//     app_call& call = rig.accept();
//     call.send(sig_event_rel{.cause = cause_ie::of(cause_user_busy)});
//     EXPECT_EQ(rig.sent(), "486");
//
// Each call returns after everything it caused has been handled. A sip_rig has no interface yet;
// sip_gateway_rig, sip_registrant and sip_registrar_rig each add one of their kind.
#pragma once

#include "common/protocol/inet/dns_event.h"
#include "common/protocol/sip/provider/sip_settings.h"
#include "common/voip/ras_event.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/fake_network.h"
#include "test/unit/rig/stack_rig.h"

#include <list>
#include <stdexcept>

namespace tarv_os {

// Plays the DNS resolver of the module.
class name_server : public event_recorder<dns_provider> {
public:
    using event_recorder::event_recorder;

    std::string asked() { // queries since the last call, as "SRV name, A name"
        serial_queue_run();
        std::string queries;
        for (const event& e : news()) {
            const dns_event_query& query = *e.as<dns_event_query>();
            queries += lib_string("%s%s %s", queries.empty() ? "" : ", ",
                                  dns_type_name(query.qtype), query.name);
        }
        return queries;
    }

    // These functions answer the last query, or the last query for this name. The answer contains
    // records, or only a result.
    void answer(const dns_data& record) { answer(last<dns_event_query>().name, {record}); }
    void answer(dns_result result) { answer(last<dns_event_query>().name, result); }
    void answer(const text& name, std::initializer_list<dns_data> records) {
        dns_event_query_result reply = reply_for(name, dns_result::success);
        for (const dns_data& record : records)
            reply.answer_rrs.add(dns_rr_make(name, 60, record));
        send(std::move(reply));
    }
    void answer(const text& name, dns_result result) { send(reply_for(name, result)); }

private:
    dns_event_query_result reply_for(const text& name, dns_result result) const {
        for (auto at = events.rbegin(); at != events.rend(); ++at)
            if (const auto* query = at->as<dns_event_query>(); query->name == name)
                return {.name = name, .context = query->context, .result = result};
        throw std::logic_error(lib_string("nobody has asked for %s", name));
    }
};

inline module_of<recording_module<name_server>> recording_dns_kind("test_recording_dns");

// Values for signaling_config, whose members are plain numbers. The default type is a gateway.
constexpr auto as_registrar = static_cast<uint32_t>(sip_voip_type::registrar);
constexpr auto as_endpoint = static_cast<uint32_t>(sip_voip_type::reg_endpoint);
constexpr auto as_reg_gateway = static_cast<uint32_t>(sip_voip_type::reg_gateway);
constexpr auto as_enum_gateway = static_cast<uint32_t>(sip_voip_type::enum_gateway);

class sip_rig {
public:
    // Starts the module "SIP0" at 10.0.0.1 with these options.
    explicit sip_rig(const std::string& options = {}, sip_protocol protocol = sip_protocol::udp) {
        net.tls = protocol == sip_protocol::tls;
        module_ = start_module<module_entity>("sip", "SIP0",
                                              lib_string("0 NET - LOG DNS 1000000 %s %s",
                                                         protocol == sip_protocol::tcp ? "TCP" : "",
                                                         options));
        log.partner = dns.partner = admin.partner = &provider();
        serial_queue_run();
    }
    ~sip_rig() {
        module_.reset();
        serial_queue_run();
    }

    stack_kernel kernel;
    running_time time;

private:
    const std::unique_ptr<fake_network> net_ =
        start_module<fake_network>("test_fake_network", "NET");
    const std::unique_ptr<recording_module<event_recorder<>>> log_ =
        start_module<recording_module<event_recorder<>>>("test_recording_log", "LOG");
    const std::unique_ptr<recording_module<name_server>> dns_ =
        start_module<recording_module<name_server>>("test_recording_dns", "DNS");

public:
    fake_network& net = *net_;
    event_recorder<>& log = *log_;
    name_server& dns = *dns_;
    event_recorder<> admin; // sends commands to the module
    event_recorder<> user;  // plays the call layer for the last added interface
    app_call listener;      // listens for calls at that interface
    sip_peer peer;
    std::vector<sip_sent> messages; // all messages that sent() has counted

    voip_provider& provider() const { return provider_in(*module_); }
    void pass(uint32_t ticks) { run_for(ticks); }
    void reconfigure(const std::string& options) { // changes the options of the running module
        std::string line = lib_string("SIP0 0 NET - LOG DNS 1000000 %s", options);
        module::find("sip")->update(lib_tokenize(line.data(), 1024).words, *module_);
        serial_queue_run();
    }

    // ---- The call layer

    // Creates an interface with a listener. The interface begins to start.
    signaling& add_interface(signaling_config config) {
        config.user = config.user ? config.user : &user;
        config.name = "SIG";
        signaling& made = *provider().create_voip_signaling(config);
        user.partner = listener.interface = &made;
        listener.partner = made.create_call(listener, 0, 0, "LISTEN", false);
        listener.send(sig_event_listen{});
        pass(1);
        return made;
    }
    // Creates an interface, and waits until it can handle calls or register.
    signaling& add_started(const signaling_config& config) {
        signaling& made = add_interface(config);
        pass(ticks_per_second);
        return made;
    }
    // An interface that sends its calls to the peer, without registering.
    signaling& add_gateway(sip_option option = {}) {
        return add_started({.addr = peer.addr.addr, .options = option_bits(option)});
    }
    // Registers at the peer for one hour, and returns the Contact.
    std::string add_registered(signaling_config config) {
        config.addr = peer.addr.addr;
        add_started(config);
        pass(1);
        const std::string contact = last("REGISTER").header("Contact");
        respond("REGISTER", 200, {"Contact: " + contact + "\r\nExpires: 3600\r\n"});
        std::ignore = sent();
        return contact;
    }
    void add_registrar(event_recorder<>& its_user, const char* domain) {
        its_user.partner = provider().create_gatekeeper(domain, its_user, 0, nullptr);
        its_user.send(ras_event_start{});
    }

    app_call& new_control_call() { // a call without a channel on the last added interface
        app_call& app = calls.emplace_back();
        app.interface = user.partner;
        app.partner =
            static_cast<signaling*>(user.partner.get())->create_call(app, 0, 0, "CALL", false);
        return app;
    }
    app_call& new_call() { // a call with a channel on the last added interface
        app_call& app = new_control_call();
        app.channel.partner = app.its_call()->create_channel(1, app.channel, 0, "CHANNEL", 0);
        return app;
    }
    app_call& accept() { return accept_at(listener); }
    app_call& accept_at(app_call& offered_to) {
        app_call& app = new_call();
        offered_to.send(sig_event_accept{.taker = app.its_call()});
        return app;
    }
    app_call& dial(sig_event_setup setup = {.cgpn = party_number::from_text("200"),
                                            .cdpn = party_number::from_text("100"),
                                            .media = app_media(channels_command::proposal)}) {
        app_call& app = new_call();
        app.send(std::move(setup));
        return app;
    }
    std::list<app_call> calls;

    // ---- The network

    // Plays a message from the peer. On TCP and TLS it arrives on the newest connection, or on a
    // new one if there is none.
    void receive(const std::string& message, uint16_t port = 0) {
        port = port ? port : sip_default_port(net.tls ? sip_protocol::tls : sip_protocol::udp);
        if (provider().get_protocol() == voip_protocol::sip)
            return net.datagram(peer.addr, message, {.port = port});
        if (!net.newest || !net.newest->remote_port)
            net.connect(peer.addr, port);
        if (net.newest) // without a connection, the port isn't open
            net.newest->receive(message);
    }
    // A request in the dialog of the peer.
    void request(const std::string& method, const sip_extra& extra = {}) {
        receive(peer.request(method, extra));
    }
    // Answers the last request of this method. The response goes to the port that has sent the
    // request.
    void respond(const std::string& method, unsigned code, const sip_extra& extra = {}) {
        const std::string response = peer.response(last(method), code, extra);
        receive(response, from_port_);
    }
    // The peer changes its media in a call: `direction` is "sendonly", "inactive" and so on, or
    // empty for both directions.
    void peer_offers(const std::string& direction = {}, unsigned port = 6000) {
        request("INVITE", peer.changed_media(direction, port));
    }
    void peer_answers(const std::string& direction = {}, unsigned port = 6000) {
        respond("INVITE", 200, peer.changed_media(direction, port));
    }

    std::string sent() { // messages since the last call, as "100 180 BYE"
        std::string kinds;
        for (collect(); told_ < messages.size(); ++told_)
            kinds += (kinds.empty() ? "" : " ") + messages[told_].kind();
        return kinds;
    }
    sip_sent last(const std::string& kind) { // `kind` is a method or a response code
        collect();
        for (auto at = messages.rbegin(); at != messages.rend(); ++at)
            if (at->kind() == kind)
                return *at;
        throw std::logic_error("no " + kind + " was sent"); // fails only this test
    }

    // ---- Both sides: sets up a call, and forgets all messages and events

    app_call& connect_incoming(const std::string& headers = {}) {
        return connect_incoming({headers, sdp_of_peer()}, app_media(channels_command::select));
    }
    app_call& connect_incoming(const sip_extra& offer, call_media answer) {
        request("INVITE", offer);
        app_call& app = accept();
        app.send(sig_event_conn{.media = std::move(answer)});
        peer.join(last("200"));
        request("ACK");
        return settled(app);
    }
    app_call& connect_outgoing(const std::string& headers = {}) {
        return connect_outgoing(app_media(channels_command::proposal), {headers, sdp_of_peer()});
    }
    app_call& connect_outgoing(call_media offer, const sip_extra& answer) {
        app_call& app = dial({.cgpn = party_number::from_text("200"),
                              .cdpn = party_number::from_text("100"),
                              .media = std::move(offer)});
        peer.join(last("INVITE"));
        respond("INVITE", 200, answer);
        return settled(app);
    }

    void forget() { // forgets everything recorded so far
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
        std::ignore = sent();
        std::ignore = listener.received();
        std::ignore = app.received();
        std::ignore = app.channel.received();
        return app;
    }

    size_t told_ = 0;
    uint16_t from_port_ = 0;
    std::unique_ptr<module_entity> module_;
};

struct sip_gateway_rig : sip_rig {
    explicit sip_gateway_rig(const std::string& options = {}, sip_option option = {},
                             sip_protocol protocol = sip_protocol::udp)
        : sip_rig(options, protocol), gateway(add_gateway(option)) {}

    signaling& gateway;
};

} // namespace tarv_os
