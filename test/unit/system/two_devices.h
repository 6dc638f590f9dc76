// Two devices on one Ethernet, each with an IP stack, a resolver, SIP and H.323 of its own. The
// second has the PBX. All modules are real; the test plays the cable and the name server's records.
#pragma once

#include "common/pbx/registrar/voip_interfaces.h"
#include "test/unit/hex.h"
#include "test/unit/protocol/inet/ip_rig.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/system/desk_phone.h"

namespace tarv_os {

// Knows the PBX by its name.
class pbx_name_server final : public serial {
public:
    pbx_name_server(socket_provider& net, const ip_addr& pbx)
        : serial("NAMES"), net_(net), pbx_(reinterpret_cast<const char*>(pbx.v4_bytes()), 4) {
        socket_ = net.create_socket(socket_type::datagram, socket_option::auto_recv, *this, 0,
                                    "NAMES", false);
        send(socket_, socket_event_bind{.port = 53});
    }
    ~pbx_name_server() override { send(net_, serial_event_close{.closing = socket_.get()}); }

private:
    void serial_event(serial*, event& e) override {
        const auto* query = e.as<socket_event_recvfrom_result>();
        if (!query)
            return;
        std::string message = query->data.str();
        const bool asks_for_service = message.at(message.size() - 3) == 33;
        message.replace(2, 6, bytes("8180 0001 0001"));
        message += asks_for_service
                       ? bytes("c00c 0021 0001 0000003c 0008 0000 0000 13c4 c016") // port 5060
                       : bytes("c00c 0001 0001 0000003c 0004") + pbx_;
        send(socket_, socket_event_sendto{query->src_addr, query->src_port, packet(message)});
    }

    socket_provider& net_;
    const std::string pbx_;
    serial_ref socket_;
};

enum class phone_stack : bool { sip, h323 };

class two_devices : public ip_rig {
public:
    struct device {
        device(ip_rig& rig, const char* number, wired_port& port, const char* port_options)
            : number(number) {
            rig.start("ip", name("IP").c_str(), "0 LOG SNMP");
            rig.attach(name("IP").c_str(), port, port_options);
            rig.start("dns", name("DNS").c_str(), "0 " + name("IP"));
            rig.start("sip", name("SIP").c_str(),
                      lib_string("0 %s - LOG %s", name("IP"), name("DNS")));
            rig.start("h323", name("H323-").c_str(), lib_string("0 %s - - - LOG -", name("IP")));
        }
        std::string name(const char* kind) const { return std::string(kind) + number; }
        socket_provider& net() const {
            return *modman::find_interface<socket_provider>(name("IP").c_str());
        }
        voip_provider& stack(phone_stack which) const {
            return *modman::find_interface<voip_provider>(
                name(which == phone_stack::sip ? "SIP" : "H323-").c_str());
        }
        const char* const number;
    };

    two_devices() {
        eth0.wire = [this](const std::string& frame) { carry(frame, eth1); };
        eth1.wire = [this](const std::string& frame) { carry(frame, eth0); };
        kernel.random_step = kernel.unique_id_step = 1;
        net_of_second = &second.net();
        pbx.pbx().interfaces().add(second.stack(phone_stack::sip));
        pbx_admin_client admin(pbx);
        admin.command("<add><admin pwd='master'/></add>");
        for (const char* user : {"cn='Anna' h323='anna' e164='10' pwd='hers'",
                                 "cn='Bob' h323='bob' e164='20' pwd='his'",
                                 "cn='Carl' h323='carl' e164='30' pwd='own'"})
            admin.command(lib_string("<add><user %s/></add>", user));
    }
    ~two_devices() { rtp_channels = make_rtp_channel; }

    // In the first device it finds the PBX by its name (SIP) or by a search (H.323).
    desk_phone add_phone(const device& in, phone_stack which, const char* name,
                         const char* password) const {
        voip_provider& stack = in.stack(which);
        return desk_phone(stack, {.addr = &in == &first ? ip_addr() : addr_of("127.0.0.1"),
                                  .voip_type = voip_type::reg_endpoint,
                                  .gk_id = "pbx.example",
                                  .alias = h323_aliases(name),
                                  .key = stack.protect_password(password),
                                  .options = voip_option::send_facilities});
    }

    // What lives in all memory classes, once all that ends by time has ended.
    std::string alive() {
        run_for(600 * ticks_per_second);
        kernel.debug.clear();
        mem_clients_dump();
        std::string all;
        std::istringstream lines(std::exchange(kernel.debug, {}));
        for (std::string line; std::getline(lines, line);)
            if (!line.ends_with(" 0") && !line.ends_with(":"))
                all += line + "\n";
        return all;
    }

    device first{*this, "1", eth0, "/addr 192.0.2.1 /mask 255.255.255.0 /dns 192.0.2.2"};
    device second{*this, "2", eth1, "/addr 192.0.2.2 /mask 255.255.255.0"};

private:
    // The channels of both devices are made by the one media module of this process.
    static inline socket_provider* net_of_second = nullptr;
    static media_channel* make_in_its_device(medialib& user, const rtp_channel_config& config,
                                             const media_services& services) {
        media_services own = services;
        const module_entity* stack = user.media_owner().owner();
        if (stack && std::string_view(stack->instance_name()).ends_with('2'))
            own.ipv4 = net_of_second;
        return make_rtp_channel(user, config, own);
    }

    void carry(const std::string& frame, wired_port& to) {
        ethernet_header header;
        byte_reader in(frame);
        header.read(in);
        if (header.dst == to.mac() || header.dst == mac_broadcast || to.groups.contains(header.dst))
            to.arrive(frame);
    }

    module_entity& media_ = start("media", "MEDIA", "0 IP1 -");
    const pbx_name_server names_{second.net(), addr_of("192.0.2.2")};

public:
    started_pbx pbx{"PBX0", "/mode master /gk-id pbx.example", "", "H323-2"};
};

} // namespace tarv_os
