// Settings of a SIP module and of its interfaces.
#pragma once

#include "common/protocol/sip/transport/sip_stack.h"
#include "common/voip/sip_option.h"

namespace tarv_os {

// Options of the module's start line that have an effect. Each member has the name of its option,
// which docs/scripts/sip.md explains.
struct sip_settings : sip_transport_settings {
    // Options for registrations
    bool reg_redirect_support = false;
    bool epid = false;
    bool fixed_contact_addr = false;
    bool keep_active_endpoints = false;
    bool accept_any_reg_interval = false;
    uint32_t register_interval = 0; // all intervals are in seconds
    uint32_t nat_keepalive_interval = 30;
    uint32_t options_interval = 0;
    text product_id;

    // Options for addresses and identities
    text uri_scheme = "sip";
    text phone_context;
    bool pai = false;
    bool prefer_pai = false;
    bool prefer_pai2 = false;
    bool prefer_tel_uri = false;
    bool get_cdpn_from_request_uri = false;
    bool remote_domain_in_from = false;
    bool no_user_param_in_from = false;
    bool no_user_param_in_to = false;
    bool anonymize_host = false;
    bool no_diverting_name = false;

    // Options for calls
    bool always_send_100_trying = false;
    bool cause_21_to_403 = false;
    bool cal_header = false;
    bool no_alert_info = false;
    bool no_app_rerouting = false;
    bool no_ms_acceptedby = false;
    bool no_hr_notify = false;
    bool hold_notify_as_inactive = false;
    uint32_t session_expires = 0;

    // Options for media
    bool ice_disabled = false;
    bool dtls_disabled = false;
    bool red = false;
    bool take_zero_addr_for_hold = false;
    bool take_sendonly_as_inactive = false;
    bool no_recvonly = false;
    bool rem_cn_capability = false;
    bool no_t38_in_initial_offer = false;
    bool c_line_at_session_level = false;
    bool separate_encryption = false;
    uint32_t t38_cap = 0;
    ip_addr fixed_media_addr;
};

enum class sip_voip_type : uint32_t {
    gateway = voip_type::gateway,
    registrar = voip_type::registrar,
    reg_endpoint = voip_type::reg_endpoint,
    reg_gateway = voip_type::reg_gateway,
    enum_gateway = voip_type::enum_gateway,
};

constexpr uint32_t sip_default_reg_ttl = 120; // requested duration of registrations, in seconds

// Upper limit in seconds for intervals that peers request. Longer ones would overflow when
// converted to ticks.
constexpr uint32_t sip_max_interval = 604800;

} // namespace tarv_os
