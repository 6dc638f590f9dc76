// A single SIP transport with a fake stack above it and a fake network below it.
#pragma once

#include "common/os/log_events.h"
#include "common/protocol/sip/transaction/sip_transaction_user.h"
#include "common/protocol/sip/transport/sip_transport.h"
#include "test/unit/kernel_answers.h"
#include "test/unit/protocol/sip/sip_peer.h"
#include "test/unit/rig/fake_network.h"
#include "test/unit/rig/running_time.h"

namespace tarv_os {

// The transport has the address 10.0.0.1:5060. Declare the owners of transactions after this
// object, unless they must outlive it.
class sip_wire final : public sip_stack {
public:
    static constexpr sip_socket_addr peer{ip_addr::v4(10, 0, 0, 9), 5060};

    explicit sip_wire(sip_protocol protocol = sip_protocol::udp)
        : sip_wire({.port = sip_default_port(), .protocol = protocol}) {}
    explicit sip_wire(const sip_transport_config& config, const sip_transport_settings& with = {},
                      fake_network* ip6 = nullptr)
        : settings(with) {
        ip4_provider = &net;
        ip6_provider = ip6;
        log_provider = &log_;
        transport_ = std::make_unique<port>(*this, config);
        serial_queue_run();
    }
    ~sip_wire() { serial_queue_run(); }

    kernel_answers kernel;
    running_time time;
    fake_network net{"NET"};
    sip_transport_settings settings;
    // Aliases by host name, and domains by the name of their proxy.
    std::map<std::string, std::string, std::less<>> aliases, domains;

    sip_transaction_user* owner = nullptr; // owner of all new requests
    bool used = true;
    std::string known_call; // Call-ID of an active call
    // Events that were reported to the stack, the log and the users of the transport.
    std::string reports;

    sip_transport& transport() const { return *transport_; }
    bool transport_gone() const { return !transport_; }

    // Plays a message from the peer. On TCP and TLS it arrives on the newest connection, or on a
    // new one if there is none.
    void receive(std::string_view bytes, const sip_socket_addr& from = peer) {
        const uint16_t own_port = transport_->local_port();
        if (!transport_->reliable())
            return net.datagram(from, bytes, {.port = own_port});
        if (!net.newest || net.newest == net.port_socket(own_port))
            net.connect(from, own_port);
        net.newest->receive(bytes);
    }

    std::vector<std::string> sent() { // messages sent since the last call
        std::vector<std::string> texts;
        for (auto& message : net.take_sent())
            texts.push_back(std::move(message.data));
        return texts;
    }
    std::string sent_lines() { // first line and destination of each message
        std::string lines;
        for (const auto& [to, from_port, data, socket] : net.take_sent())
            lines += lib_string("%s > %a:%u\n", sip_sent{data}.line(), to.addr, to.port);
        return lines;
    }

    void pass(uint32_t ticks) {
        serial_queue_run();
        time.pass(ticks);
    }
    void set_uptime(uint32_t seconds) {
        kernel.moments = lib_string("<get_uptime ret='%u'/>", seconds);
    }

    serial& stack_serial() override { return serial_; }
    const char* stack_name() const override { return "SIP0"; }
    const sip_transport_settings& transport_settings() const override { return settings; }
    text default_tls_name() const override { return "own.example"; }
    std::string host_alias(std::string_view name) const override {
        const auto found = aliases.find(name);
        return found == aliases.end() ? "" : found->second;
    }
    bool is_local_addr(const ip_addr& addr) override { return addr == net.own_addr; }
    void retire_transport(sip_transport&) override { reports += "retired "; }
    void delete_transport(sip_transport&) override { transport_.reset(); }

    struct request_seen {
        sip_socket_addr reply;
        bool behind_nat = false;
        text cert_name;
    } last_request; // last request for which the transport has searched an owner

private:
    struct port final : sip_transport {
        port(sip_wire& wire, const sip_transport_config& config)
            : sip_transport(wire, config), wire(wire) {}

        sip_transaction_user* find_owner(const sip_new_request& request) override {
            wire.last_request = {request.reply, request.behind_nat, request.cert_name};
            return wire.owner;
        }
        bool is_follow_up(const SIPMessage& request) const override {
            return request.call_id() == wire.known_call;
        }
        bool in_use() const override { return wire.used; }
        void drop_endpoints() override { wire.reports += "dropped "; }
        void update_users() override { wire.reports += "updated "; }
        void connection_lost(tsip_conn_ref) override { wire.reports += "lost "; }
        std::optional<proxy_domain> domain_of_proxy(std::string_view name) const override {
            const auto found = wire.domains.find(name);
            if (found == wire.domains.end())
                return {};
            return proxy_domain{.proxy = found->first, .domain = found->second};
        }

        sip_wire& wire;
    };

    struct log final : serial {
        explicit log(std::string& reports) : serial("LOG"), reports(reports) {}
        void serial_event(serial*, event& e) override {
            if (auto* alarm = e.as<log_event_alarm>())
                reports += lib_string("alarm %x %s %s %s ", alarm->code, alarm->message,
                                      alarm->source, alarm->details.str());
            else if (auto* clear = e.as<log_event_clear_alarm>())
                reports += lib_string("clear %x %s ", clear->code, clear->source);
        }
        std::string& reports;
    };

    serial serial_{"SIP"};
    log log_{reports};
    std::unique_ptr<port> transport_;
};

} // namespace tarv_os
