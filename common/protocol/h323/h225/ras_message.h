// The messages between an endpoint and its gatekeeper, as plain values. Aliases are alias lists
// (voip/alias_list.h). `own_data` is our vendor's non-standard data.
#pragma once

#include "common/os/kernel.h"
#include "common/protocol/h323/h225/endpoint_description.h"
#include "common/protocol/h323/h225/h235_token.h"
#include "common/protocol/h323/transport_address.h"

#include <variant>

namespace tarv_os {

struct alternate_gatekeeper {
    transport_address address;
    ucs2_text id;
};

namespace ras {

struct gatekeeper_request {
    uint8_t version = 0; // version of H.225.0
    transport_address ras_address;
    endpoint_description endpoint;
    ucs2_text gatekeeper_id;
    packet aliases;
    bool has_password = false;
};

struct gatekeeper_confirm {
    uint8_t version = 0;
    ucs2_text gatekeeper_id;
    transport_address ras_address;
    bool wants_password = false;
};

struct gatekeeper_reject {
    uint8_t version = 0;
    std::optional<alternate_gatekeeper> alternate;
};

struct registration_request {
    uint8_t version = 0;
    packet own_data;
    transport_address call_address;
    transport_address ras_address;
    endpoint_description endpoint;
    packet aliases;
    ucs2_text gatekeeper_id;
    vendor_description vendor;
    uint32_t time_to_live = 0; // in seconds
    bool keep_alive = false;
    ucs2_text endpoint_id;
};

struct registration_confirm {
    uint8_t version = 0;
    packet own_data;
    h221_identity maker; // vendor of the received non-standard data
    transport_address call_address;
    packet aliases;
    ucs2_text gatekeeper_id;
    ucs2_text endpoint_id;
    std::optional<uint32_t> time_to_live;
    bool pregranted = false; // calls need no admission
    bool maintain_connection = false;
};

struct registration_reject {
    enum : uint8_t { undefined = 6, security_denial = 11, feature_not_supported = 16 };
    uint8_t version = 0;
    uint8_t reason = undefined; // up to 71; reasons outside the standard are sent as extensions
    std::optional<alternate_gatekeeper> alternate;
};

struct unregistration_request {
    transport_address call_address;
    ucs2_text endpoint_id;
    bool register_again = false;
};

struct unregistration_confirm {};

// An endpoint's identification of one of its calls.
struct call_names {
    ucs2_text endpoint_id;
    uint16_t reference = 0;
    guid conference_id{};
    guid call_id{}; // the conference identifier if the endpoint sends no call identifier
    bool answered = false;
};

struct admission_request {
    call_names call;
    packet destination;
    packet source;
    uint32_t bandwidth = 0;
};

struct admission_confirm {
    uint32_t bandwidth = 0;
    transport_address destination;
};

struct admission_reject {
    enum : uint8_t { caller_not_registered = 4, incomplete_address = 10 };
    uint8_t reason = 0;
};

struct bandwidth_request {
    call_names call;
    uint32_t bandwidth = 0;
};

struct bandwidth_confirm {
    uint32_t bandwidth = 0;
};

struct disengage_request {
    call_names call;
};

struct disengage_confirm {};

struct disengage_reject {};

struct info_request {
    packet own_data;
    transport_address reply_address;
};

struct info_response {
    packet own_data;
    endpoint_description endpoint;
    ucs2_text endpoint_id;
    transport_address ras_address;
    transport_address call_address;
};

struct vendor_message {
    packet own_data;
};

} // namespace ras

using ras_body =
    std::variant<ras::gatekeeper_request, ras::gatekeeper_confirm, ras::gatekeeper_reject,
                 ras::registration_request, ras::registration_confirm, ras::registration_reject,
                 ras::unregistration_request, ras::unregistration_confirm, ras::admission_request,
                 ras::admission_confirm, ras::admission_reject, ras::bandwidth_request,
                 ras::bandwidth_confirm, ras::disengage_request, ras::disengage_confirm,
                 ras::disengage_reject, ras::info_request, ras::info_response, ras::vendor_message>;

// Number of the next request. Numbers are one less than in the standard, so 65534 is the highest.
constexpr uint16_t next_ras_number(uint16_t last) {
    return last % 65534 + 1;
}

// Signs the message, unless it belongs to the discovery, which has no tokens. Empty if the message
// can't be encoded.
packet ras_encode(uint16_t number, const ras_body& body, const h235_credentials& credentials = {},
                  bool trace = false);

// A received message.
struct ras_message {
    // Unauthenticated senders can reach a gatekeeper, so it limits the memory for decoding a
    // message.
    enum class room : uint8_t { as_needed, limited };

    // None if this kind of message isn't handled. Also none if the message is malformed or has
    // trailing octets, which the debug output reports.
    static std::optional<ras_message> decode(const packet& octets, room for_values, bool trace);

    bool proves(byte_view key) const { return tokens.prove(octets, key); }
    std::string proof(byte_view key) const { return tokens.proof(octets, key); }

    uint16_t number = 0;
    ras_body body;
    h235_tokens tokens;
    packet octets;
};

} // namespace tarv_os
