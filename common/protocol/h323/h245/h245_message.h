// H.245 messages as plain values, and the map of this folder. Only this folder handles their
// encoding:
//
//     capability_types, message_types   the ASN.1 types
//     h245_data_type                    codecs as capabilities, data types and modes
//     h245_message                      whole messages, and the elements of fast start
//     media_key, ice_description        contents that are encoded as octets
//
// Numbers of channels and table entries are one less than in the standard.
#pragma once

#include "common/lib/packet.h"
#include "common/os/kernel.h"
#include "common/protocol/h323/transport_address.h"

#include <optional>
#include <variant>

namespace tarv_os {

// ---- Contents of a channel

struct h245_media {
    uint16_t coder = 0;
    uint16_t packet_time = 0; // in milliseconds; 0 where the codec's form has none
    bool silence = false;     // silence suppression; only G.723.1 signals it here
    uint8_t payload_type = 0; // payload type of a codec that has no standard form
    uint8_t h235_suite = 0;   // SRTP suite, if protected by H.235
    uint32_t switch_id = 0;   // channel on the PCM switch of `switch_device`
    guid switch_device{};
    friend bool operator==(const h245_media&, const h245_media&) = default;
};

// Between devices of the same vendor, fast start also has elements that open no channel, but carry
// data: an SDES key, ICE data, or an item of the call layer.
struct h245_sdes_key {
    uint8_t suite = 0;
    octets material;
};

struct h245_ice_data {
    uint8_t section = 0; // 0: audio, 1: video, 2: collaboration, 3: T.38
    octets description;
};

struct h245_wrapped_item {
    static constexpr size_t max_size = 2044;
    uint16_t tag = 0;
    octets content;
};

using h245_data_type =
    std::variant<std::monostate, h245_media, h245_sdes_key, h245_ice_data, h245_wrapped_item>;

// ---- Capabilities

struct h245_capability {
    enum class kind : uint8_t { other, media, security, strings, dtmf };
    uint16_t number = 0;
    kind what = kind::other;
    h245_media media;      // a security entry has only the suite
    uint16_t secured = 0;  // the entry that a security entry protects
    uint32_t bit_rate = 0; // bit rate of received fax
};

// An empty table pauses the receiver's media.
struct h245_capability_set {
    uint8_t sequence = 0;
    std::vector<h245_capability> table;
    // The alternative sets of all capability descriptors, in order.
    std::vector<std::vector<uint16_t>> alternatives;
};

struct h245_capability_ack {
    uint8_t sequence = 0;
};

struct h245_capability_request {};

// Whether a capability set can name the codec.
bool h245_has_capability(uint16_t coder);

// ---- Master and slave

struct h245_determination {
    uint8_t terminal_type = 0;
    uint32_t number = 0;
};

struct h245_determination_ack {
    bool receiver_is_master = false;
};

struct h245_determination_reject {};

// ---- Logical channels

struct h245_rtp_parameters {
    uint8_t session = 1;
    std::optional<transport_address> media;
    std::optional<bool> media_guaranteed;
    std::optional<transport_address> control;
    std::optional<bool> control_guaranteed;
    std::optional<bool> silence;
    uint16_t payload_type = 0; // sent only if it is dynamic
};

struct h245_open_channel {
    uint16_t number = 0;
    bool reverse = false; // true: the channel carries media to the sender of the message
    h245_data_type data;
    std::optional<h245_rtp_parameters> rtp;
    octets h235_key;

    const h245_media* media() const { return std::get_if<h245_media>(&data); }
};

struct h245_open_ack {
    uint16_t number = 0;
    uint8_t session = 1;
    std::optional<transport_address> media;
    std::optional<transport_address> control;
};

struct h245_open_reject {
    enum cause_id : uint8_t { data_type_not_supported = 2, master_slave_conflict = 10 };
    uint16_t number = 0;
    uint8_t cause = 0;
};

struct h245_close_channel {
    uint16_t number = 0;
};

struct h245_close_ack {
    uint16_t number = 0;
};

struct h245_close_request {
    uint16_t number = 0;
};

struct h245_close_request_ack {
    uint16_t number = 0;
};

// ---- Other messages

struct h245_mode_request {
    uint8_t sequence = 0;
    uint16_t coder = 0; // codec of the most preferred mode; 0 if we don't know it
};

struct h245_mode_ack {
    uint8_t sequence = 0;
};

struct h245_delay_request {
    uint8_t sequence = 0;
};

struct h245_delay_response {
    uint8_t sequence = 0;
};

struct h245_end_command {};

struct h245_user_input {
    std::string digits;
    bool as_signal = false; // true: a single digit
};

struct h245_not_supported {
    octets returned; // the message that was not understood
};

struct h245_other {}; // well-formed, but ignored

using h245_message =
    std::variant<h245_other, h245_capability_set, h245_capability_ack, h245_capability_request,
                 h245_determination, h245_determination_ack, h245_determination_reject,
                 h245_open_channel, h245_open_ack, h245_open_reject, h245_close_channel,
                 h245_close_ack, h245_close_request, h245_close_request_ack, h245_mode_request,
                 h245_mode_ack, h245_delay_request, h245_delay_response, h245_end_command,
                 h245_user_input, h245_not_supported>;

// Empty if the message can't be encoded, such as a channel or mode for a codec that H.245 can't
// name.
packet h245_encode(const h245_message& message, bool trace = false);
std::optional<h245_message> h245_decode(const packet& encoded, bool trace = false);

packet fast_start_encode(const h245_open_channel& element, bool trace = false);
std::optional<h245_open_channel> fast_start_decode(const packet& encoded, bool trace = false);

constexpr bool is_dynamic_payload_type(uint16_t type) {
    return type >= 96 && type <= 127;
}

} // namespace tarv_os
