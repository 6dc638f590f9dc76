// The vocabulary of SIP: headers, methods, response codes, body types, option tags and event
// packages as small numbers, and their texts. Returned names are zero-terminated constants.
#pragma once

#include "common/lib/str.h"

#include <initializer_list>

namespace tarv_os {

// A set of the values of one of the enums below.
template <class Id>
class sip_set {
public:
    constexpr sip_set() = default;
    constexpr sip_set(std::initializer_list<Id> ids) {
        for (const Id id : ids)
            add(id);
    }
    static constexpr sip_set from_mask(uint64_t mask) { // bit n stands for the value n
        sip_set set;
        set.mask_ = mask;
        return set;
    }

    constexpr uint64_t mask() const { return mask_; }
    constexpr bool empty() const { return mask_ == 0; }
    constexpr bool has(Id id) const { return mask_ & bit(id); }
    constexpr void add(Id id) { mask_ |= bit(id); }
    constexpr void remove(Id id) { mask_ &= ~bit(id); }

    constexpr sip_set& operator|=(sip_set other) { return *this = *this | other; }
    friend constexpr sip_set operator|(sip_set a, sip_set b) {
        return from_mask(a.mask_ | b.mask_);
    }
    friend constexpr sip_set operator&(sip_set a, sip_set b) {
        return from_mask(a.mask_ & b.mask_);
    }
    friend constexpr sip_set operator-(sip_set a, sip_set b) {
        return from_mask(a.mask_ & ~b.mask_);
    }
    friend constexpr bool operator==(sip_set, sip_set) = default;

private:
    static constexpr uint64_t bit(Id id) { return uint64_t{1} << static_cast<unsigned>(id); }

    uint64_t mask_ = 0;
};

// ---- Headers

// The rows of a message, in the order in which they are sent. The first five are the fields of the
// start line.
enum class sip_header : uint8_t {
    request_method,
    request_uri,
    protocol_version,
    response_code,
    response_comment,
    via,
    from,
    to,
    call_id,
    cseq,
    contact,
    accept,
    accept_encoding,
    accept_language,
    alert_info,
    allow,
    authentication_info,
    authorization,
    call_info,
    content_disposition,
    content_encoding,
    content_language,
    content_length,
    content_type,
    date,
    error_info,
    expires,
    in_reply_to,
    max_forwards,
    mime_version,
    min_expires,
    organization,
    priority,
    proxy_authenticate,
    proxy_authorization,
    proxy_authentication_info,
    proxy_require,
    reply_to,
    require,
    retry_after,
    record_route,
    route,
    server,
    subject,
    supported,
    timestamp,
    unsupported,
    user_agent,
    warning,
    www_authenticate,
    refer_to,
    referred_by,
    target_dialog,
    refer_sub,
    event,
    allow_events,
    subscription_state,
    replaces,
    reason,
    p_asserted_identity,
    p_preferred_identity,
    privacy,
    history_info,
    diversion,
    remote_party_id,
    min_se,
    session_expires,
    rseq,
    rack,
    security_client,
    security_server,
    security_verify,
    sip_etag,
    sip_if_match,
    p_early_media,
    p_associated_uri,
    p_called_party_id,
    p_charging_vector,
    accept_contact,
    reject_contact,
    request_disposition,
    path,
    flow_timer,
    answer_mode,
    priv_answer_mode,
    user_to_user,
    info_package,
    recv_info,
    p_service_indication,
    feature_caps,
    content_id,
    resource_priority,
    accept_resource_priority,
    geolocation,
    geolocation_routing,
    geolocation_error,
    max_breadth,
    confidential_access_level,
    presence_state,
    ms_keep_alive,
    ms_call_source,
    ms_call_info,
    ms_conversation_id,
    ms_correlation_id,
    ms_sender,
    ms_subnet,
    ms_device_info,
    ms_focus_uri,
    ms_forking,
    ms_sensitivity,
    ms_diagnostics,
    ms_diagnostics_public,
    ms_piggyback_cseq,
    ms_endpoint_location_data,
    p_preferred_registrar,
    p_dialog_recovery_action,
    p_agent_on_behalf_of,
    message_id,
    x_siemens_call_type,
    p_alias,
    p_sig_options,
    aoc,
    p_aoc,
    p_login,
    unknown, // all other headers: they can be read, but are never sent
};
constexpr size_t sip_header_count = static_cast<size_t>(sip_header::unknown) + 1;

uint32_t sip_header_hash(str::view name);
// Accepts long names in any case, and compact names in lower case.
sip_header sip_header_index(str::view name);
const char* sip_header_name(sip_header row, bool compact = false);

// ---- Methods and schemes

enum class sip_method : uint8_t {
    none,
    register_,
    options,
    invite,
    ack,
    bye,
    cancel,
    prack,
    publish,
    subscribe,
    notify,
    refer,
    info,
    update,
    message,
    service,
    benotify,
};

sip_method sip_method_id(str::view token); // compares only the letters that distinguish the methods
const char* sip_method_name(sip_method method); // null for `none`

enum class sip_scheme : uint8_t { none, sip, sips, tel, fax, modem, cid, other };

// ---- Response codes

// Returns null for a code that the system doesn't know. No response can be built for such a code.
const char* sip_reason_phrase(unsigned code);

// ---- Bodies

enum class sip_content_type : uint8_t {
    sdp,
    isup,
    qsig,
    cpim_pidf,
    pidf,
    xpidf,
    adrl,
    watcherinfo,
    rlmi,
    im_iscomposing,
    reginfo,
    dialog_info,
    media_control,
    simple_message_summary,
    call_completion,
    kpml_request,
    kpml_response,
    conference_info,
    resource_lists,
    rls_services,
    soap,
    dtmf_relay,
    dtmf,
    octet_stream,
    xml,
    pkcs7_mime,
    cisco_remotecc_request,
    cisco_remotecc_response,
    cisco_remotecc_cm,
    vnd_cirpack_isdn_ext,
    vnd_microsoft_roaming_acls,
    vnd_microsoft_roaming_contacts,
    vnd_microsoft_roaming_provisioning_v2,
    vnd_microsoft_roaming_self,
    msrtc_category_publish,
    msrtc_event_categories,
    msrtc_adrl_categorylist,
    ms_conversation_context,
    ms_call_park,
    xml_conversationinfo,
    mihotdesk,
    text_plain,
    text_html,
    text_xml,
    text_registration_event,
    text_xml_msrtc_wpending,
    text_xml_msrtc_pidf,
    message_sip,
    message_sipfrag,
    message_cpim,
    own_ct_complete,
    own_data,
    own_mcid,
    multipart_mixed,
    multipart_related,
    multipart_alternative,
    none, // no content type, or an unknown one
};
using sip_content_type_set = sip_set<sip_content_type>;

// `text` is a type without parameters. Ignores case, except for the first letter of standard types.
sip_content_type sip_content_type_id(str::view text);
const char* sip_content_type_name(sip_content_type type); // an empty text for `none`

// ---- Option tags

enum class sip_option_tag : uint8_t {
    rel100,
    precondition,
    replaces,
    privacy,
    sec_agree,
    join,
    timer,
    eventlist,
    from_change,
    histinfo,
    tdialog,
    resource_priority,
    norefersub,
    path,
    recipient_list_message,
    recipient_list_subscribe,
    answermode,
    gruu,
    gruu_10,
    geolocation,
    adhoclist,
    categorylist,
    remotecc,
    extended_refer,
    refer_response,
    x_cisco_callinfo,
    x_cisco_srtp_fallback,
    x_cisco_sis_3_0_0,
    x_cisco_serviceuri,
    ms_early_media,
    ms_safe_transfer,
    ms_dialog_route_set_update,
    ms_sender,
    ms_benotify,
    ms_piggyback_first_notify,
    ms_userservices_state_notification,
    ms_cluster_failover,
    ms_conf_invite,
    msrtc_event_categories,
    com_microsoft_msrtc_presence,
    com_microsoft_autoextend,
    none,
};
using sip_option_tag_set = sip_set<sip_option_tag>;

sip_option_tag sip_option_tag_id(str::view text);    // ignores case, except for the first letter
const char* sip_option_tag_name(sip_option_tag tag); // an empty text for `none`

// ---- Event packages

enum class sip_event_package : uint8_t {
    presence,
    presence_winfo,
    refer,
    kpml,
    reg,
    dialog,
    message_summary,
    eventlist,
    call_completion,
    keep_alive,
    telephone_event,
    registration,
    registration_notify,
    talk,
    hold,
    conference,
    mihotdesk,
    gin,
    presence_wpending,
    vnd_microsoft_provisioning,
    vnd_microsoft_roaming_contacts,
    vnd_microsoft_roaming_acl,
    vnd_microsoft_roaming_self,
    vnd_microsoft_provisioning_v2,
    unknown,
};
using sip_event_package_set = sip_set<sip_event_package>;

sip_event_package sip_event_package_id(str::view text);
const char* sip_event_package_name(sip_event_package package);

// ---- Values of single headers

enum class sip_diversion_reason : uint8_t {
    unknown,
    user_busy,
    no_answer,
    unavailable,
    unconditional,
    time_of_day,
    do_not_disturb,
    deflection,
    follow_me,
    out_of_service,
    away,
};

sip_diversion_reason sip_diversion_reason_id(str::view text);
const char* sip_diversion_reason_name(sip_diversion_reason reason);

// Convert from and to the reasons in facilities, which `diversion_reason` lists.
unsigned sip_diversion_to_redirect_reason(sip_diversion_reason reason);
sip_diversion_reason sip_redirect_reason_to_diversion(unsigned reason);

enum class sip_reason_protocol : uint8_t { sip, q850, redirection, preemption };

const char* sip_reason_protocol_name(sip_reason_protocol protocol);
// Returns the text for a cause in a Reason header, or none if the protocol doesn't define the
// cause.
std::optional<std::string> sip_cause_text(sip_reason_protocol protocol, unsigned cause);

enum class sip_priority : uint8_t { none, non_urgent, normal, urgent, emergency };
const char* sip_priority_name(sip_priority priority); // null for `none`

enum class sip_sig_option : uint8_t { overlap_dialing, sending_complete };
const char* sip_sig_option_name(sip_sig_option option);

} // namespace tarv_os
