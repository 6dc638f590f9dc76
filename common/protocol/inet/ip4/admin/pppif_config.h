// The configuration of a point-to-point link: over ISDN, PPPoE or PPTP.
#pragma once

#include "common/protocol/inet/ip4/admin/option_table.h"

namespace tarv_os {

// One end of the link. As text, its fields are separated by commas, in this order.
struct ppp_link_end {
    std::string number_dial;
    std::string user;
    std::string password; // kept in the variable store, never written to a configuration line
    ip4_addr addr;
    std::string number_orig;
    bool multilink = false;
    std::string number_dial2;
    std::string number_orig2;
    bool shortseqno = true;
    uint16_t fraglen = 576;

    static ppp_link_end read(str::view text);
    std::string str() const;
    void set_field(str::view name, const std::string& value); // ignores an invalid value
    std::string xml(const char* element) const;
};

enum class ppp_port_kind : uint8_t { isdn, pppoe, pptp };

// The instances over which a link can run.
class ppp_ports {
public:
    struct port {
        const char* name;
        ppp_port_kind kind;
    };

    ppp_ports(); // finds the running instances
    const port* find(str::view name) const;
    std::vector<const char*> names_of(ppp_port_kind kind) const;
    std::string xml() const;

private:
    std::vector<port> ports_;
};

// The ports of a link, such as "BRI1:b1,BRI2". Only ISDN allows several.
struct ppp_port_list {
    struct entry {
        const char* name; // name of the instance
        int channel = 0;  // B channel 1 or 2; 0: either
    };
    ppp_port_kind kind = ppp_port_kind::isdn;
    std::vector<entry> entries;

    static ppp_port_list read(str::view text, const ppp_ports& ports);
    void add(str::view name, int channel, const ppp_ports& ports);
    std::string str() const;
};

// The encryption of a link, such as "mppe,stateless,key-128" (RFC 3078).
struct ppp_compression {
    bool mppe = false;
    bool stateless = false;
    bool key_40 = false;
    bool key_128 = false;

    static ppp_compression read(str::view text);
    std::string str() const;
    void set_option(str::view name, bool on);
    std::vector<const char*> options() const; // names of the enabled options
};

struct pppif_config : option_record {
    bool xtrace = false, trace = false, disable = false, listen = false, autodial = false;
    bool cisco = false, no_nat = false, no_dns = false, no_iphc = false, keep_route = false;
    text local, remote, port, ac_name, pptp_addr, pptp_if, ccp;
    uint32_t bandwidth = 0, drain = 0, mtu = 0, multicast = 0;
    text rt, dyndns_arg, restart, name;

    // The values parsed from the texts above.
    ppp_link_end local_link, remote_link;
    ppp_port_list ports;
    ppp_compression compression;

    // Reads the passwords from the stored variables. A password that isn't stored yet is taken from
    // the interface's first line, and stored.
    void fetch_passwords(const char* interface, bool is_first_line);
};

extern const option_table<pppif_config> pppif_options;
pppif_config read_pppif_config(arguments options, const ppp_ports& ports);

constexpr char ppp_local_key[] = "LOCAL-AUTH";
constexpr char ppp_remote_key[] = "REMOTE-AUTH";
void store_ppp_password(const char* interface, const char* key, const std::string& password);

} // namespace tarv_os
