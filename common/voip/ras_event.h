// Events for the registration of endpoints, between a protocol stack or gatekeeper and the call
// layer. The terms are those of H.225.0 RAS.
#pragma once

#include "common/lib/ip_addr.h"
#include "common/lib/packet.h"
#include "common/os/event.h"
#include "common/voip/alias_list.h"
#include "common/voip/party.h"

#include <optional>

namespace tarv_os {

class signaling;

using security_id = std::array<uint8_t, 16>;

// How an endpoint has proved its identity.
namespace ras_proof {
enum kind : uint32_t { none, by_password, by_certificate };
}

// Makes a signaling register, or a gatekeeper accept registrations.
struct ras_event_start {
    static constexpr event_type type{0x600, "RAS_START"};
    octets data;
};

struct ras_event_stop {
    static constexpr event_type type{0x601, "RAS_STOP"};
};

struct ras_event_stop_complete {
    static constexpr event_type type{0x602, "RAS_STOP_COMPLETE"};
};

struct ras_event_set_gk_id {
    static constexpr event_type type{0x603, "RAS_SET_GK_ID"};
    text gk_id;
};

struct ras_event_discovery {
    static constexpr event_type type{0x604, "RAS_DISCOVERY"};
    context_t context = 0;
    ip_addr addr;
    uint16_t port = 0;
    bool own_id = false; // the requested gatekeeper id is ours
    bool second_id = false;
    packet alias;
    static constexpr auto dumped = &ras_event_discovery::alias;
    ucs2_text name; // the requested gatekeeper id
    void trace(trace_text& out) const;
};

struct ras_event_discovery_confirm {
    static constexpr event_type type{0x605, "RAS_DISCOVERY_CONFIRM"};
    context_t context = 0;
    ip_addr addr;
    uint16_t port = 0;
    octets password;
    // The signaling whose own password counts, as a number: its address, for find_signaling().
    context_t password_holder = 0;
    std::optional<security_id> id;
};

struct ras_event_discovery_reject {
    static constexpr event_type type{0x606, "RAS_DISCOVERY_REJECT"};
    context_t context = 0;
    ip_addr addr;
    ucs2_text name;
    text info;
    context_t connection = 0;
};

struct ras_event_registration {
    static constexpr event_type type{0x607, "RAS_REGISTRATION"};
    context_t context = 0;
    ip_addr addr;
    uint16_t port = 0;
    packet alias;
    static constexpr auto dumped = &ras_event_registration::alias;
    bool gateway = false;
    octets product;
    bool verify = false; // refreshes an existing registration
    uint32_t authenticated = ras_proof::none;
    context_t refreshed = 0; // reference of the refreshed registration
    octets version;
    octets parameter; // vendor data
    bool id_matched = false;
    ucs2_text name;  // the requested gatekeeper id
    bool v6 = false; // the endpoint is from the same vendor, with current firmware
    uint32_t flags = 0;
    void trace(trace_text& out) const;
};

struct ras_event_registration_confirm {
    static constexpr event_type type{0x608, "RAS_REGISTRATION_CONFIRM"};
    context_t context = 0;
    context_t reference = 0;
    signaling* sig = nullptr; // the signaling that confirms
    packet alias;
    static constexpr auto dumped = &ras_event_registration_confirm::alias;
    bool verify = false; // the alias has changed
    octets data;
    ucs2_text name; // the gatekeeper id
    void trace(trace_text& out) const;
};

struct ras_event_registration_reject {
    static constexpr event_type type{0x609, "RAS_REGISTRATION_REJECT"};
    context_t context = 0;
    ip_addr addr; // address of an alternate gatekeeper
    ucs2_text name;
    bool verify = false; // ends the registration
    bool silent = false;
    uint16_t reason = 0;
    text info;
    context_t connection = 0;
    bool other_role = false; // we don't know the endpoint, but another gatekeeper may
    void trace(trace_text& out) const;
};

struct ras_event_registration_verify {
    static constexpr event_type type{0x60a, "RAS_REGISTRATION_VERIFY"};
    ip_addr addr;
    uint16_t port = 0;
    bool unregister = false;
    bool poll_now = false;
    text info;
};

struct ras_event_unregistration {
    static constexpr event_type type{0x60b, "RAS_UNREGISTRATION"};
    ip_addr addr;
    uint16_t port = 0;
    uint32_t flags = 0;
    context_t reference = 0;
    void trace(trace_text& out) const;
};

struct ras_event_update {
    static constexpr event_type type{0x60c, "RAS_UPDATE"};
    context_t context = 0;
    octets data;
};

struct ras_event_security_denial {
    static constexpr event_type type{0x60d, "RAS_SECURITY_DENIAL"};
    security_id id{};
};

struct ras_event_update_key {
    static constexpr event_type type{0x60e, "RAS_UPDATE_KEY"};
    bounded_octets<32> key;
};

struct ras_event_registration_up {
    static constexpr event_type type{0x60f, "RAS_REGISTRATION_UP"};
    ip_addr addr;
    packet alias;
    static constexpr auto dumped = &ras_event_registration_up::alias;
    ucs2_text name;        // the gatekeeper id or domain
    bool own_peer = false; // the server is from the same vendor
    bool v6 = false;       // like `own_peer`, but only for current firmware
    bool standby = false;  // the endpoint has registered at the alternate gatekeeper
    octets data;           // vendor data
    bool keep_connection = false;
    text diversion; // the reason for a diversion or an absence, to be displayed
    bool hot_desk = false;
    ip_addr public_addr;
    uint32_t kind = 0;
    void trace(trace_text& out) const;
};

struct ras_event_registration_down {
    static constexpr event_type type{0x610, "RAS_REGISTRATION_DOWN"};
    uint16_t reason = 0;
    packet info;
    void trace(trace_text& out) const;
};

struct ras_event_unregister {
    static constexpr event_type type{0x611, "RAS_UNREGISTER"};
    text info;
};

struct ras_event_unregister_confirm {
    static constexpr event_type type{0x612, "RAS_UNREGISTER_CONFIRM"};
};

struct ras_event_registration_update {
    static constexpr event_type type{0x613, "RAS_REGISTRATION_UPDATE"};
    text info;
};

struct ras_event_non_standard_info {
    static constexpr event_type type{0x614, "RAS_NON_STANDARD_INFO"};
    context_t context = 0;
    octets data;
};

// A packet with keys and passwords, which traces don't dump.
struct secret_packet : packet {
    secret_packet() = default;
    secret_packet(packet bytes) : packet(std::move(bytes)) {}
};

// One message of the control protocol between a DECT master and its radios.
struct ras_event_tarvelonics_data {
    static constexpr event_type type{0x615, "RAS_TARVELONICS_DATA"};
    context_t reference = 0;
    secret_packet data;
    uint8_t cmd = 0;
};

} // namespace tarv_os
