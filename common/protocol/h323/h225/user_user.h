// The user-user element of a call's messages, as plain values.
#pragma once

#include "common/protocol/h323/h225/endpoint_description.h"
#include "common/protocol/h323/h225/h235_token.h"
#include "common/protocol/h323/h225/media_message.h"
#include "common/protocol/h323/transport_address.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// The bodies of a user-user element, in the order of their ASN.1 alternatives.
enum class h225_body : uint8_t {
    setup,
    call_proceeding,
    connect,
    alerting,
    information,
    release_complete,
    facility,
    progress,
    empty,
    status,
    status_inquiry,
    setup_acknowledge,
    notify,
    unknown,
};

namespace h225_reason {
// Reasons in a RELEASE COMPLETE, then those in a FACILITY.
enum : uint8_t { destination_rejection = 3, in_conference = 10, not_registered = 14 };
enum : uint8_t { undefined = 3, transported_information = 10 };
} // namespace h225_reason

// The aliases of one side of a call.
struct h225_party {
    std::string digits;
    ucs2_text name;
    text url; // or a received e-mail address
};

// How generic data are laid out: older firmware differs from the standard.
enum class generic_layout : bool { older, published };

// A body has fields for only some of these values. Empty values are left out.
struct user_user {
    h225_body body = h225_body::empty;
    uint8_t version = 0; // the sender's version of H.225.0
    std::optional<call_identifier> call_id;
    std::optional<call_identifier> conference_id;
    endpoint_description endpoint; // description of the sender
    h225_party source;
    h225_party destination; // in an answer: the alerting or connected party
    // Presentation and screening are coded as in octet 3a of a number.
    std::optional<uint8_t> presentation;
    std::optional<uint8_t> screening;
    std::optional<uint8_t> reason;

    std::optional<transport_address> source_address;
    std::optional<transport_address> destination_address;
    bool call_independent = false; // signalling without a call, according to the conference goal
    bool can_overlap_send = false;
    std::optional<uint8_t> hop_count; // 1 to 31

    bool has_media = false; // the message then has the field h245Tunneling
    h323_media_message media;

    packet_list h450;
    packet_list qsig;
    packet own_data; // our vendor's non-standard data
    packet ras;      // a RAS message (H.460.17)
    h235_tokens tokens;
    octets user_data; // the protocol discriminator, then the data
};

struct encoded_user_user {
    packet octets;          // empty if the element can't be written
    int hash_position = -1; // position of the token's hash, which covers the whole Q.931 message
};
encoded_user_user user_user_encode(const user_user& element, generic_layout layout,
                                   const h235_credentials& credentials = {}, bool trace = false);

// None if the element is malformed. The debug output reports this, and any trailing octets.
std::optional<user_user> user_user_decode(const packet& octets, generic_layout layout,
                                          bool trace = false);

} // namespace tarv_os
