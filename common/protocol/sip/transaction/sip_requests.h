// Parameters of the request builders. If a text or set is empty, or a number is 0, its header is
// omitted.
#pragma once

#include "common/protocol/sip/message/sip_body.h"
#include "common/protocol/sip/transaction/sip_dialog.h"

namespace tarv_os {

enum class sip_refresher : uint8_t { none, uac, uas };

// A party that a call was diverted away from.
struct sip_diverting_party {
    text address;        // the address with angle brackets
    unsigned reason = 0; // one of `diversion_reason`
};

// Call data for an INVITE or for the response to one.
struct sip_call_options {
    // Headers of the INVITE and of its response
    text identity;                  // identity for P-Preferred-Identity
    bool identity_asserted = false; // sends the identity in P-Asserted-Identity instead
    uint32_t session_expires = 0;   // in seconds
    sip_refresher refresher = sip_refresher::none;
    sip_option_tag_set supported, require;
    bool kpml = false; // offer key-press subscriptions (Allow-Events)
    text call_type;    // value of X-Siemens-Call-Type
    text sdp;

    // Headers of the response only
    uint32_t rseq = 0;
    text content_id;

    // Headers of the INVITE only
    unsigned max_forwards = 0;        // 0: the default of 70
    sip_diverting_party diverting;    // for Diversion and History-Info
    sip_diverting_party first_called; // listed before `diverting` in History-Info
    text referred_by, replaces;
    bool anonymous = false; // add "Privacy: id"
    std::optional<sip_sig_option> sig_option;
    // Asks for an automatic answer. The lower 15 bits are "rc" in Call-Info.
    std::optional<uint16_t> remote_control;
    bool ms_call_source = false;
    octets user_user; // data without a length octet
    text call_info, alert_info;
    sip_priority priority = sip_priority::none;
    text raw_headers; // complete header lines
    text geolocation;
};

struct sip_ack_request {
    text request_uri; // empty: the Request-URI of the INVITE
    sip_route_set route_set;
    text sdp;
    text call_type;
};

struct sip_bye_request {
    unsigned cause = 0; // Q.850 cause
    octets user_user;
};

struct sip_cancel_request {
    unsigned code = 0; // code for the Reason header: 200 if another phone has answered
    text accepted_by;  // ignored if `code` is 0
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
    std::optional<uint32_t> expires; // none: the server decides; 0: withdraw the publication
    SIP_Body body;
};

struct sip_refer_request {
    text refer_to;
    text replaces; // value of a Replaces header, sent as part of the Refer-To
    text referred_by;
    text content_id;
    sip_option_tag_set require;
    SIP_Body body;
};

struct sip_register_request {
    uint32_t expires = 0; // the header is sent even if this is 0
    text instance_id, model;
    sip_option_tag_set supported;
    sip_content_type_set accept;
};

struct sip_subscribe_request {
    sip_event_package event = sip_event_package::unknown;
    bool eventlist = false; // accept a list of resources (RFC 4662)
    uint32_t expires = 0;   // the header is sent even if this is 0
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
