// Parameters of the request builders. Empty texts and sets, and numbers of 0, omit their header.
#pragma once

#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/transaction/sip_dialog.h"

namespace tarv_os {

enum class sip_refresher : uint8_t { none, uac, uas };

// A party that a call was diverted away from.
struct sip_diverting_party {
    text address;        // with angle brackets
    unsigned reason = 0; // as in facilities: 1 unconditional, 2 busy, 3 no reply
};

// A call's data for an INVITE, or for the response to one.
struct sip_call_options {
    // In both
    text identity;                  // P-Preferred-Identity
    bool identity_asserted = false; // P-Asserted-Identity in its place
    uint32_t session_expires = 0;   // seconds
    sip_refresher refresher = sip_refresher::none;
    sip_option_tag_set supported, require;
    bool kpml = false; // Allow-Events
    text call_type;    // X-Siemens-Call-Type
    text sdp;

    // Only in the answer
    uint32_t rseq = 0;
    text content_id;

    // Only in the INVITE
    unsigned max_forwards = 0;        // 0 stands for 70
    sip_diverting_party diverting;    // Diversion and History-Info
    sip_diverting_party first_called; // before that one in History-Info
    text referred_by, replaces;
    bool anonymous = false; // Privacy
    std::optional<sip_sig_option> sig_option;
    std::optional<uint16_t> answer_mode; // asks for an automatic answer; 15 bits for Call-Info
    bool ms_call_source = false;
    octets user_user; // without a length octet
    text call_info, alert_info;
    sip_priority priority = sip_priority::none;
    text raw_headers; // whole lines
    text geolocation;
};

struct sip_ack_request {
    text request_uri; // that of the INVITE when empty
    sip_route_set route_set;
    text sdp;
    text call_type;
};

struct sip_bye_request {
    unsigned cause = 0; // Q.850
    octets user_user;
};

struct sip_cancel_request {
    unsigned code = 0; // a response code for the Reason: 200 when another has answered
    text accepted_by;  // only with a code
};

struct sip_info_request {
    SIP_Body body;
    octets user_user;
};

struct sip_message_request {
    SIP_Body body;
    sip_priority priority = sip_priority::none;
    bool anonymous = false;
};

struct sip_notify_request {
    sip_event_package event = sip_event_package::unknown;
    text subscription_state;
    SIP_Body body;
};

struct sip_prack_request {
    uint32_t rseq = 0;
    uint32_t invite_cseq = 0;
    text sdp;
};

struct sip_publish_request {
    sip_event_package event = sip_event_package::unknown;
    std::optional<uint32_t> expires; // none: as long as the server likes; 0 withdraws it
    SIP_Body body;
};

struct sip_refer_request {
    text refer_to;
    text replaces; // goes into the Refer-To
    text referred_by;
    text content_id;
    sip_option_tag_set require;
    SIP_Body body;
};

struct sip_register_request {
    uint32_t expires = 0; // 0 is sent too
    text instance_id, model;
    sip_option_tag_set supported;
    sip_content_type_set accept;
};

struct sip_subscribe_request {
    sip_event_package event = sip_event_package::unknown;
    bool eventlist = false; // a list of resources is welcome (RFC 4662)
    uint32_t expires = 0;   // 0 is sent too
    sip_option_tag_set require, supported;
    SIP_Body body;
};

struct sip_update_request {
    bool anonymous = false;
    uint32_t session_expires = 0;
    sip_option_tag_set supported;
    text call_type;
    text sdp;
};

} // namespace tarv_os
