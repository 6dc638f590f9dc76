// Two devices on one Ethernet, each with its own IP stack, resolver, SIP and H.323. The second one
// has the PBX. All modules are real; the test plays the cable and the name server.
//
//     two_devices rig(ip_version::ip4);
//     desk_phone anna = rig.add_phone(rig.first, phone_stack::sip, "anna", "hers"),
//                bob = rig.add_phone(rig.second, phone_stack::h323, "bob", "his");
#pragma once

#include "common/pbx/registrar/voip_interfaces.h"
#include "test/unit/hex.h"
#include "test/unit/rig/device_certificate.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/living_objects.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/system/desk_phone.h"
#include "test/unit/system/ethernet_cable.h"

namespace tarv_os {

// Answers every query with 198.51.100.2 as the address of the SIP server.
class pbx_name_server final : public serial {
public:
    explicit pbx_name_server(socket_provider& net) : serial("NAMES"), net_(net) {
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
        const bool tls = str::contains(message, "_sips");
        message.replace(2, 6, bytes("8180 0001 0001"));
        message += bytes(!asks_for_service ? "c00c 0001 0001 0000003c 0004 c6336402"
                         : tls             ? "c00c 0021 0001 0000003c 0008 0000 0000 13c5 c017"
                                           : "c00c 0021 0001 0000003c 0008 0000 0000 13c4 c016");
        send(socket_, socket_event_sendto{query->src_addr, query->src_port, packet(message)});
    }

    socket_provider& net_;
    serial_ref socket_;
};

enum class phone_stack : bool { sip, h323 };
enum class ip_version : bool { ip4, ip6 };

// A device at 198.51.100.NUMBER or 2001:db8::NUMBER. Other tests may have caused 192.0.2.1 to be
// blocked.
class networked_device {
public:
    // If `sip_options` begin with "TCP" or "TLS", SIP uses that. With "TLS", H.323 does, too.
    networked_device(ip_rig& rig, wired_port& port, int number, ip_version version,
                     const char* sip_options)
        : rig_(rig), port_(&port), number_(number), version_(version), sip_options_(sip_options),
          modules_(number) {
        start();
    }

    // Simulates a power failure: an identical device replaces the old one, which loses its cable.
    // So no peer is notified of the end of its calls and registrations.
    void restart(ethernet_cable& cable) {
        cable.pull();
        modules_ += 2;
        wired_port& fresh = rig_.start<wired_port>(
            "test_wired_port", lib_string("ETH%u", modules_ - 1).c_str(), port_->instance_name());
        cable.move(*port_, fresh);
        port_ = &fresh;
        start();
        cable.put_back();
    }

    bool uses_tls() const { return std::string_view(sip_options_).starts_with("TLS"); }
    std::string name(const char* kind) const { return lib_string("%s%u", kind, modules_); }
    socket_provider& net() const {
        return *modman::find_interface<socket_provider>(name("IP").c_str());
    }
    voip_provider& stack(phone_stack which) const {
        return *modman::find_interface<voip_provider>(
            name(which == phone_stack::sip ? "SIP" : "H323-").c_str());
    }

private:
    void start() {
        const std::string ip = name("IP"), certificate = name("CERT");
        const std::string tls = uses_tls() ? name("TLS") : "-";
        const std::string sip_net = uses_tls() ? tls : ip, h323_net = ip + " " + tls;
        std::string sip_sockets = sip_net + " -", h323_sockets = h323_net + " - -";
        if (version_ == ip_version::ip4) {
            rig_.start("ip", ip.c_str(), "0 LOG SNMP");
            rig_.attach(
                ip.c_str(), *port_,
                lib_string("/addr 198.51.100.%u /mask 255.255.255.0 /dns 198.51.100.2", number_));
        } else {
            rig_.start("ip6", ip.c_str(), "0 LOG");
            rig_.attach(ip.c_str(), *port_,
                        lib_string("/mode static /addr 2001:db8::%u/64", number_));
            sip_sockets = "- " + sip_net;
            h323_sockets = "- - " + h323_net;
        }
        rig_.start("test_device_certificate", certificate.c_str());
        if (uses_tls())
            rig_.start("tls", tls.c_str(), lib_string("0 %s %s", ip, certificate));
        rig_.start("dns", name("DNS").c_str(), "0 " + ip);
        rig_.start("sip", name("SIP").c_str(),
                   lib_string("0 %s LOG %s %s", sip_sockets, name("DNS"), sip_options_));
        rig_.start("h323", name("H323-").c_str(), lib_string("0 %s LOG -", h323_sockets));
    }

    ip_rig& rig_;
    wired_port* port_;
    const int number_;
    const ip_version version_;
    const char* const sip_options_;
    int modules_; // number in the names of the modules
};

class two_devices : public ip_rig {
public:
    explicit two_devices(ip_version version, const char* sip_options = "")
        : version_(version), sip_options_(sip_options) {
        kernel.random_step = kernel.unique_id_step = 1;
        kernel.random = 0x01010101; // RSA padding skips random bytes that are 0
        kernel.srtp_mips = 1000;
        rtp_channels = make_in_its_device;
        start_pbx();
    }
    ~two_devices() { rtp_channels = make_rtp_channel; }

    desk_phone add_phone(const networked_device& in, phone_stack which, const char* name,
                         const char* password, uint8_t keying = srtp_keying::no_srtp,
                         uint32_t call_options = desk_phone::default_call_options) const {
        voip_provider& stack = in.stack(which);
        signaling_config account{.addr = address_of_pbx(in),
                                 .voip_type = voip_type::reg_endpoint,
                                 .gk_id = "pbx.example",
                                 .alias = h323_aliases(name),
                                 .key = stack.protect_password(password),
                                 .options = voip_option::send_facilities};
        if (which == phone_stack::h323 && in.uses_tls()) {
            account.options |= voip_option::ras_over_h225 | voip_option::h225_tls;
            if (ip_addr_is_any(account.addr)) // a search needs UDP
                account.addr = addr_of("198.51.100.2");
        }
        return desk_phone(stack, std::move(account), keying, call_options);
    }

    // Restarts a device. Phones in the old one get no more events.
    void restart(networked_device& device) {
        device.restart(cable);
        if (&device == &second)
            start_pbx();
    }

    started_pbx& pbx() { return all_pbx_.back(); }

    // Waits for all time-outs on a good cable, and then returns the objects that are still alive.
    std::string alive() {
        const auto faults = std::exchange(cable.fate, {});
        run_for(600 * ticks_per_second);
        cable.fate = faults;
        return living_objects(kernel);
    }

private:
    const ip_version version_;
    const char* const sip_options_;

public:
    ethernet_cable cable{eth0, eth1};
    networked_device first{*this, eth0, 1, version_, sip_options_};
    networked_device second{*this, eth1, 2, version_, sip_options_};

private:
    void start_pbx() {
        names_.emplace_back(second.net());
        started_pbx& started =
            all_pbx_.emplace_back(lib_string("PBX%u", all_pbx_.size()),
                                  "/mode master /gk-id pbx.example", "", second.name("H323-"));
        started.pbx().interfaces().add(second.stack(phone_stack::sip));
        pbx_admin_client admin(started);
        admin.command("<add><admin pwd='master'/></add>");
        for (const char* user : {"cn='Anna' h323='anna' e164='10' pwd='hers'",
                                 "cn='Bob' h323='bob' e164='20' pwd='his'",
                                 "cn='Carl' h323='carl' e164='30' pwd='own'"})
            admin.command(lib_string("<add><user %s/></add>", user));
    }

    // Returns no address if a phone must find the PBX itself: a SIP phone by name, an H.323 phone
    // by a search. IPv6 phones always need the address, because SIP finds no IPv6 addresses by
    // name, and the IPv6 stack has no loopback address.
    ip_addr address_of_pbx(const networked_device& from) const {
        if (version_ == ip_version::ip6)
            return addr_of("2001:db8::2");
        return &from == &second ? addr_of("127.0.0.1") : ip_addr();
    }

    // All devices share one media module, so this selects the IP stack of the user's device.
    static media_channel* make_in_its_device(media_user& user, const rtp_channel_config& config,
                                             const media_services& of_all) {
        media_services services = of_all;
        const module_entity* stack = user.media_owner().owner();
        const char number = stack ? std::string_view(stack->instance_name()).back() : '1';
        (services.ipv4 ? services.ipv4 : services.ipv6) =
            modman::find_interface<socket_provider>(lib_string("IP%c", number).c_str());
        services.certificates =
            modman::find_interface<certificate_manager>(lib_string("CERT%c", number).c_str());
        return make_rtp_channel(user, config, services);
    }

    module_entity* const media_[3] = {
        &start("tls_provider", "CIPHERS"), &start("rsa_crypt", "RSA"),
        &start("media", "MEDIA",
               version_ == ip_version::ip4 ? "0 IP1 - - - RSA" : "0 - IP1 - - RSA")};
    std::list<pbx_name_server> names_; // only the last one of each device is connected
    std::list<started_pbx> all_pbx_;
};

} // namespace tarv_os
