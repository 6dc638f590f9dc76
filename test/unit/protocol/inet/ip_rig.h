// The IPv4 and IPv6 stacks with the real TCP and UDP, on Ethernet ports whose wires the test
// controls. Timers run.
//
//     ip_rig rig;
//     rig.start_ip4();                  // 192.0.2.1/24 on ETH0
//     rig.eth0.wire = [](const std::string& frame) { ... };
//     rig.eth0.receive(frame);
//     socket_end server(rig.ip4(), socket_type::stream);
//
// Each call returns after everything it caused has been handled.
#pragma once

#include "common/protocol/inet/core/ethernet.h"
#include "common/protocol/inet/core/ip_user.h"
#include "common/voip/ph_event.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/stack_rig.h"

#include <functional>
#include <list>
#include <set>

namespace tarv_os {

inline ip_addr addr_of(const char* text) {
    return str::to_ip(text).address;
}

// Plays an Ethernet driver. "ETHn" has the address 02:00:00:00:00:(n + 1), unless the start line
// names another port whose address it shares.
class wired_port final : public serial, public module_entity, ethernet_if {
public:
    explicit wired_port(arguments args) : serial("PORT"), module_entity(args[0]) {
        mac_ = {2, 0, 0, 0, 0, static_cast<uint8_t>(args.back()[3] - '0' + 1)};
    }

    std::function<void(const std::string& frame)> wire; // if not set, sent frames wait for take()
    std::set<mac_addr> groups; // multicast groups that the port must receive

    const mac_addr& mac() const { return mac_; }
    std::vector<std::string> take() { return std::exchange(sent_, {}); }

    void arrive(std::string_view frame) { // passes a frame to the protocol of its type
        byte_reader in(frame);
        ethernet_header header;
        header.read(in);
        for (const access& protocol : accesses_)
            if (protocol.types.contains(header.type))
                send(protocol.user, ph_event_recv_result{.data = packet(frame)});
    }
    void receive(std::string_view frame) {
        arrive(frame);
        serial_queue_run();
    }
    void tell(const event& e) { // notifies all protocols
        for (const access& protocol : accesses_)
            send(protocol.user, e.clone());
        serial_queue_run();
    }

    serial* get_serial() override { return this; }
    void* get_interface(interface_id wanted) override {
        return wanted == id ? static_cast<ethernet_if*>(this) : nullptr;
    }

private:
    struct access final : ethernet_prot_if {
        access(wired_port& port, serial& user) : port(port), user(&user) {}
        void attach() override {}
        void recv_ready() override {}
        mac_addr get_mac_addr() override { return port.mac_; }
        void set_multicast(const mac_addr& group, bool receive) override {
            receive ? void(port.groups.insert(group)) : void(port.groups.erase(group));
        }
        void xmit_data(packet frame, uint32_t) override {
            port.wire ? port.wire(frame.str()) : port.sent_.push_back(frame.str());
        }

        wired_port& port;
        serial_ref user;
        std::set<uint16_t> types;
    };

    ethernet_prot_if* create_prot_if(std::span<const filter> types, serial& user,
                                     const char*) override {
        access& made = accesses_.emplace_back(*this, user);
        for (const filter& one : types)
            made.types.insert(one.type);
        return &made;
    }

    std::list<access> accesses_;
    std::vector<std::string> sent_;
};
inline module_of<wired_port> wired_port_kind("test_wired_port");

// The user of a socket. Its destructor closes the socket, and resets the connection if necessary.
class socket_end : public event_recorder<> {
public:
    socket_end(socket_provider& provider, socket_type type, uint32_t options = 0)
        : provider_(&provider) {
        partner = provider.create_socket(type, options, *this, 0, "END", false);
    }
    socket_end(socket_provider& provider, decltype(&socket_provider::create_icmp_socket) create)
        : provider_(&provider) {
        partner = (provider.*create)(*this, 0, "END", false);
    }
    ~socket_end() override {
        send(socket_event_shutdown{.abort = true});
        release();
    }

    socket& its_socket() const { return static_cast<socket&>(*partner.get()); }
    uint16_t bind(uint16_t port, const ip_addr& addr = {}) {
        send(socket_event_bind{.addr = addr, .port = port});
        std::ignore = news();
        return last<socket_event_bind_result>().local_port;
    }
    void listen(uint16_t port) {
        bind(port);
        send(socket_event_listen{});
    }
    void release() {
        send(provider_, serial_event_close{std::exchange(partner, {}).get()});
        serial_queue_run();
    }

private:
    serial_ref provider_;
};

class ip_rig {
    using recorder = recording_module<event_recorder<>>;

public:
    ip_rig() : scripted_layers_(std::exchange(the_ip4_layers, {})) {}
    ~ip_rig() {
        for (; !modules_.empty();
             serial_queue_run()) // closes the sockets that their users have left
            modules_.pop_back();
        the_ip4_layers = scripted_layers_;
    }

    stack_kernel kernel;
    running_time time;
    memory_vars vars;

private:
    const ip_layer_factories scripted_layers_;
    std::vector<std::unique_ptr<module_entity>> modules_;

public:
    template <class Instance = module_entity>
    Instance& start(const char* kind, const char* name, const std::string& rest = {}) {
        Instance* started = start_module<Instance>(kind, name, rest).release();
        modules_.emplace_back(started);
        serial_queue_run();
        return *started;
    }

    wired_port& eth0 = start<wired_port>("test_wired_port", "ETH0");
    wired_port& eth1 = start<wired_port>("test_wired_port", "ETH1");
    event_recorder<>& log = start<recorder>("test_recording_log", "LOG");
    event_recorder<>& snmp = start<recorder>("test_recording_log", "SNMP");
    event_recorder<> admin;

    // Start "IP0" and "IP6", each with ETH0 up and ready.
    void start_ip4(const std::string& eth0_options = "/addr 192.0.2.1 /mask 255.255.255.0",
                   const std::string& options = {}) {
        start("ip", "IP0", "0 LOG SNMP " + options);
        attach("IP0", eth0, eth0_options);
    }
    void start_ip6(const std::string& eth0_options = "/mode static /addr 2001:db8::1/64") {
        start("ip6", "IP6", "0 LOG");
        attach("IP6", eth0, eth0_options);
        run_for(2 * ticks_per_second);
        eth0.take();
    }
    void attach(const char* stack, wired_port& port, const std::string& options) {
        line(lib_string("%s ethif %s %s", stack, port.instance_name(), options));
        port.tell(ph_event_link_info{.link_up = true});
    }
    static socket_provider& ip4() { return *modman::find_interface<socket_provider>("IP0"); }
    static socket_provider& ip6() { return *modman::find_interface<socket_provider>("IP6"); }

    static bool line(const std::string& of_configuration) {
        const bool taken = modman::cmd_cmdline(of_configuration.c_str());
        serial_queue_run();
        return taken;
    }
    void tell(const char* instance, event e) {
        admin.partner = modman::find_serial(instance);
        admin.send(std::move(e));
    }

    // Sends a command to a module, and returns the answer. Configuration lines that the module
    // stores before it answers are in `stored`, each with a line end.
    std::string command(const char* instance, const std::string& text) {
        admin.forget();
        stored.clear();
        tell(instance, module_event_cmd{.data = packet(text)});
        for (size_t i = 0; i < admin.events.size(); ++i) {
            if (const auto* result = admin.events[i].as<module_event_cmd_result>())
                return result->data.str();
            stored += admin.events[i].as<module_event_config>()->data.str() + "\n";
            admin.send(module_event_config_result{});
        }
        return "(no answer)";
    }
    std::string stored;
};

} // namespace tarv_os
