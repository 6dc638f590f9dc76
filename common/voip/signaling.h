// The interface between protocol stacks and the call layer. A provider is a stack, a signaling one
// of its configured interfaces or registrations, and a call one call on a signaling.
//
// Each owns what it creates: the provider its signalings, a signaling its calls, a call its
// channels. An object lives until its user sends SERIAL_CLOSE to its creator.
//
// Contents of this folder:
//     sig_event.h      events of calls and signalings; includes cause.h, party.h and element.h
//     fty_event.h      the supplementary services in these events, one header per family in fty/
//     ras_event.h      registrations, with the names and numbers of alias_list.h
//     ph_event.h       tones, digits, raw and fax data; channel_event.h is for media paths
//     dect_event.h     events between a DECT master, its radios and the handsets
//     media/           offered and selected media (channels.h), codecs and keys
//     call_handle.h    the call layer's handle for a call, which closes all in the right order
//     voip_options.h   the kinds of signalings and calls; sip_option.h is for SIP alone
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

// The call layer's settings for a new signaling.
struct signaling_config {
    signaling* existing = nullptr; // reused if it is suitable
    ip_addr addr;
    ip_addr mask;
    uint16_t port = 0;
    uint32_t voip_type = 0;
    text gk_id;
    ip_addr alt_gk;
    packet alias; // an alias list
    text authorization_name;
    octets key;
    uint64_t options = 0; // bits of voip_option and, for SIP, of sip_option
    serial* user = nullptr;
    context_t context = 0;
    const char* name = "";
    bool trace = false;
};

enum class connection_policy : uint8_t {
    close, // closed after the call, so each outgoing call opens a new one
    keep,
    keep_outgoing, // kept, but new calls use only connections that we have opened
};

// Settings that only H.323 signalings have. Members that aren't set change nothing.
struct signaling_tuning {
    std::optional<ip_addr> signaling_address; // sent to the peer; if unspecified, our own address
    std::optional<uint32_t> fix;              // layout of generic data, see the stack's option
    std::optional<text> product;              // null: the device's name
    std::optional<uint16_t> remote_port;      // 0: the default
    std::optional<connection_policy> connections;
    std::optional<uint8_t> terminal_type; // terminal type for H.245
    bool round_trip_delay = false;
    std::optional<uint16_t> registration_delay; // before the first request, in request intervals

    // Capabilities and flags that are reported to the gatekeeper.
    bool allow_tls = false;             // can use TLS for call signalling
    bool enciphered_data = false;       // can encrypt vendor data
    std::optional<uint32_t> user_flags; // the flags in RAS_REGISTRATION
};

// A running protocol stack. Modules find it as an interface of the stack's instance.
class voip_provider : public serial {
public:
    static constexpr interface_id id = interface_id::voip_provider;
    using serial::serial;

    virtual voip_protocol get_protocol() = 0;
    virtual signaling* create_voip_signaling(const signaling_config& config) = 0;
    virtual serial* create_gatekeeper(const char* id, serial& user, context_t context,
                                      const char* second_id) = 0;

    // These functions change settings of one signaling. A stack ignores settings that its protocol
    // doesn't have.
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

    // The form in which the stack stores a password; empty if it stores none.
    virtual octets protect_password(const char*) { return {}; }
    virtual bool check_private_addr(const ip_addr&) { return false; }
    virtual bool check_local_addr(const ip_addr&) { return false; }

    void* get_interface(interface_id wanted) override { return wanted == id ? this : nullptr; }
};

// One call. Its user receives the signalling events.
class call : public serial {
public:
    using serial::serial;

    // Creates a media channel, a medialib object, that is bound to the user.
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

    // Tells whether this entity can decode packets with that sort key.
    virtual bool accepts(int32_t) { return true; }
    virtual packet encode(const event& facility) = 0; // none if it can't be encoded
    virtual event decode(const packet& p) = 0;        // none if the packet isn't a facility

    packet_list encode_list(const std::vector<event>& facilities);
    std::vector<event> decode_list(const packet_list& packets);
};

constexpr int32_t facility_event_key = 4; // the sort key of packets that hold a facility event

// Puts facility events into packets without encoding them.
class local_facility_entity final : public facility_entity {
public:
    MEM_CLASS(local_facility_entity, "local_facilities")
    using facility_entity::facility_entity;

    bool accepts(int32_t key) override { return key == facility_event_key; }
    packet encode(const event& facility) override;
    event decode(const packet& p) override;
};

// A trunk or a registration. Its user receives the registration events.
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
packet event_to_packet(event facility); // the packet has the sort key facility_event_key
packet_list event_to_packet(std::vector<event> facilities);
// A copy of the event; none if the packet holds no event.
event fty_packet_get_event(const packet& p);
// Skips packets that hold no event.
std::vector<event> fty_packets_to_events(const packet_list& packets);
// Converts facilities from one entity's encoding to the other's. Drops those that one of them
// doesn't know.
packet_list fty_list_convert(const packet_list& packets, facility_entity& from,
                             facility_entity& to);

} // namespace tarv_os
