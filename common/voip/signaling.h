// How a protocol stack offers itself to the call logic: the stack as a provider, one configured
// interface or registration of it as a signaling, and one call on a signaling.
//
// Each owns what it creates: the provider its signalings, a signaling its calls, a call its
// channels. They live until their user sends SERIAL_CLOSE to the one that made them.
//
// The map of this folder:
//     sig_event.h      what calls and signalings say; cause.h, party.h and element.h are in it
//     fty_event.h      the supplementary services that travel in it, a header a family in fty/
//     ras_event.h      registrations, with the names and numbers of alias_list.h
//     ph_event.h       tones, digits, raw and fax data; channel_event.h media paths
//     dect_event.h     between a DECT master, its radios and the handsets
//     media/           what media a side offers or has chosen (channels.h), coders and keys
//     call_end.h       the call logic's end of a call, which closes everything in the right order
//     voip_options.h   the kinds of signalings and calls
#pragma once

#include "common/os/event.h"
#include "common/os/module.h"
#include "common/voip/sig_event.h"

#include <memory>

namespace tarv_os {

class signaling;

enum class voip_protocol : uint8_t {
    h323 = 0,
    sip = 1,
    tsip = 2, // over TCP
    sips = 3, // over TLS
    none = 7,
    internal = 10
};

// What the call logic wants of a new signaling.
struct signaling_config {
    signaling* existing = nullptr; // taken again when it fits
    ip_addr addr;
    ip_addr mask;
    uint16_t port = 0;
    uint32_t voip_type = 0;
    text gk_id;
    ip_addr alt_gk;
    packet alias; // an alias list
    text authorization_name;
    octets key;
    uint64_t options = 0; // of voip_option, and from bit 32 on the stack's own
    serial* user = nullptr;
    context_t context = 0;
    const char* name = "";
    bool trace = false;
};

enum class connection_policy : uint8_t {
    close, // an outgoing call has a connection of its own
    keep,
    keep_outgoing, // all are kept, but new calls use only those that this side has made
};

// What only H.323 knows of a signaling. Members that are not set leave it as it is.
struct signaling_tuning {
    std::optional<ip_addr> signaling_address; // that the peer is told; none: the own one
    std::optional<uint32_t> fix;              // of generic data, see the stack's option
    std::optional<text> product;              // none: the device's own
    std::optional<uint16_t> remote_port;      // 0: the usual one
    std::optional<connection_policy> connections;
    std::optional<uint8_t> terminal_type;       // of H.245
    bool round_trip_delay = false;              // is measured
    std::optional<uint16_t> registration_delay; // in periods of a request

    // Its gatekeeper is told.
    bool allow_tls = false;             // it can have call signalling over TLS
    bool enciphered_data = false;       // and vendor data enciphered
    std::optional<uint32_t> user_flags; // those of RAS_REGISTRATION
};

// A started protocol stack, found by this interface on its module's instance.
class voip_provider : public serial {
public:
    static constexpr interface_id id = interface_id::voip_provider;
    using serial::serial;

    virtual voip_protocol get_protocol() = 0;
    virtual signaling* create_voip_signaling(const signaling_config& config) = 0;
    virtual serial* create_gatekeeper(const char* id, serial& user, context_t context,
                                      const char* second_id) = 0;

    // Settings of one of its signalings. A stack ignores those that mean nothing to its protocol.
    virtual void set_proxy(signaling&, const char* /*proxy*/, const char* /*alt1*/,
                           const char* /*alt2*/, const char* /*alt3*/) {}
    virtual void set_stun_server(signaling&, const char* /*server*/) {}
    virtual void set_local_domain(signaling&, const char* /*domain*/) {}
    virtual void set_user_agent(signaling&, const char* /*product*/) {}
    virtual void set_reg_ttl(signaling&, uint32_t /*seconds*/) {}
    virtual void set_voip_options(signaling&, uint64_t /*as in signaling_config*/) {}
    virtual void set_peer_name(signaling&, const char* /*in its certificate*/) {}
    virtual void set_password(signaling&, const char* /*of its media keys*/) {}
    virtual void set_tone_set(signaling&, int) {}
    virtual void tune(signaling&, const signaling_tuning&) {}

    // The form in which the stack keeps a password; empty when it keeps none.
    virtual octets protect_password(const char*) { return {}; }
    virtual bool check_private_addr(const ip_addr&) { return false; }
    virtual bool check_local_addr(const ip_addr&) { return false; }

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// One call. Its user hears the signalling events of the call.
class call : public serial {
public:
    using serial::serial;

    // A new media channel, bound to the user: a medialib object.
    virtual serial* create_channel(int kind, serial& user, context_t context, const char* name,
                                   uint32_t options) = 0;
    virtual bool generates_tones() { return false; }
    virtual ip_addr local_media_addr(const ip_addr&) { return {}; }

    call_identifier call_id{}; // zero until the stack sets it
    call_identifier conf_id{};
};

// Converts between facility events and the encoding of a stack.
class facility_entity : public serial {
public:
    using serial::serial;

    virtual bool accepts(int32_t) { return true; }    // packets of that sort key
    virtual packet encode(const event& facility) = 0; // none when it has no encoding
    virtual event decode(const packet& p) = 0;        // none when it holds no facility

    packet_list encode_list(const std::vector<event>& facilities);
    std::vector<event> decode_list(const packet_list& packets);
};

constexpr int32_t facility_event_key = 4; // the sort key of packets that hold a facility event

// Keeps facility events as they are.
class local_facility_entity final : public facility_entity {
public:
    MEM_CLASS(local_facility_entity, "local_facilities")
    using facility_entity::facility_entity;

    bool accepts(int32_t key) override { return key == facility_event_key; }
    packet encode(const event& facility) override;
    event decode(const packet& p) override;
};

// A trunk or a registration. Its user hears the registration events.
class signaling : public serial {
public:
    static constexpr interface_id id = interface_id::signaling;
    using serial::serial;

    virtual voip_protocol get_prot() = 0;
    // A new call that is bound to the user.
    virtual call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                              bool trace) = 0;
    virtual std::unique_ptr<facility_entity> create_facility_entity(serial& user, context_t context,
                                                                    uint16_t level,
                                                                    const char* name, bool trace);

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// ---- Facility lists

std::vector<event> event_list(event only);
packet event_to_packet(event facility); // of sort key facility_event_key
packet_list event_to_packet(std::vector<event> facilities);
event fty_packet_get_event(const packet& p); // a copy; none of another packet
std::vector<event> fty_packets_to_events(const packet_list& packets); // others are passed over
// From the encoding of one entity to that of another; what one of them doesn't know is dropped.
packet_list fty_list_convert(const packet_list& packets, facility_entity& from,
                             facility_entity& to);

} // namespace tarv_os
