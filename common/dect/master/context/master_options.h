// The options on the command line of a DECT master.
#pragma once

#include "common/dect/master_state.h"
#include "common/os/config.h"
#include "common/voip/cause.h"

namespace tarv_os {

enum class master_mode : uint32_t { off, active, standby, deployment, mirror };
enum class pbx_protocol : uint32_t { h323, sip, tsip, sips, skinny, plenvar };
enum class sip_hold_offer : uint32_t { inactive, sendonly, sendonly_noaddr };
enum class rejected_call : uint32_t { busy, rejected, no_response };

// A text that forms never show. Submitting "********" keeps the stored one.
class config_secret final : public config_value<text> {
public:
    config_secret(config_context* context, const char* name)
        : config_value(context, name, "", nullptr) {}
    const char* c_str() const { return value().c_str(); }

    void print(arguments group, config_lines& lines) override;

private:
    std::optional<text> read(const char* word) const override;
    text alone() const override { return value(); }
    void write(xml_io& form, xml_io::index element, const char* attribute,
               const text& value) const override;
};

struct master_options {
    explicit master_options(config_context* of) : context_(of) {}

private:
    config_context* context_;

public:
    config_choice<master_mode> mode{context_,
                                    "mode",
                                    {{"OFF", "Off"},
                                     {"ACTIVE", "Active"},
                                     {"STANDBY", "Standby"},
                                     {"DEPLOY", "Deployment"},
                                     {"MIRROR", "Mirror"}}};
    config_ip pri_ip{context_, "pri-ip"}; // address of the primary or of the other mirror

    // ---- Connection to the PBX
    config_ip gk{context_, "gk"};
    config_ip alt_gk{context_, "alt-gk"};
    config_text gk_id{context_, "gk-id", nullptr};
    config_text proxy{context_, "proxy", nullptr};
    config_text alt_proxy{context_, "alt-proxy", nullptr};
    config_text alt_proxy2{context_, "alt-proxy2", nullptr};
    config_text alt_proxy3{context_, "alt-proxy3", nullptr};
    config_choice<pbx_protocol> prot{context_,
                                     "prot",
                                     {{"H323", "H.323"},
                                      {"SIP"},
                                      {"TSIP"},
                                      {"SIPS"},
                                      {"SKINNY", "Skinny"},
                                      {"PLENVAR", "H.323/Plenvar"}}};
    config_choice<uint32_t> pbx{context_, "pbx", {{"ZUK"}, {"WEX"}}};
    config_unsigned reg_ttl{context_, "reg-ttl"};
    config_text stun_server{context_, "stun-srv", nullptr};
    config_choice<sip_hold_offer> sip_hold{
        context_,
        "sip-hold",
        {{"inactive"}, {"sendonly"}, {"sendonly_noaddr", "sendonly with 0.0.0.0"}}};
    config_bool direct_sig{context_, "direct-sig"};
    config_bool hold_before_xfer{context_, "hold-before-xfer"};

    config_bool log{context_, "log"};
    config_bool trace{context_, "trace"};
    config_text trace_mask{context_, "trace-mask", "d"};
    config_bool nopwd{context_, "nopwd"}; // radios register without authentication

    config_bool no_h245_tunneling{context_, "no-h245-tunneling"};
    config_bool no_faststart{context_, "no-faststart"};
    config_bool h245_after_conn{context_, "h245-after-conn"};
    config_bool no_efc{context_, "no-efc"};
    config_bool h245_facility_only{context_, "h245-facility-only"};

    config_bool no_broadcast_delay{context_, "no-broadcast-delay"};
    config_unsigned int_num_len{context_, "int-num-len"};
    config_bool auth_name{context_, "auth-name"};
    config_bool sip_kpml{context_, "sip-kpml"};
    config_bool redir_with_gk_id{context_, "redir-with-gk-id"};
    config_bool sip_aor_as_id{context_, "sip-aor-as-id"};

    // ---- Calls
    config_bool enbloc_send_key{context_, "enbloc-send-key"};
    config_bool inband_dtmf{context_, "inband-dtmf"};
    config_bool allow_rtp_dtmf{context_, "allow-rtp-dtmf"};
    config_bool dtmf_as_keypad{context_, "dtmf-as-keypad"};
    config_bool short_busy_tone{context_, "short-busy-tone"};
    config_bool enbloc{context_, "enbloc"};
    config_bool check_cdpn{context_, "check-cdpn"};
    config_bool discard_gk_display{context_, "discard-gk-display"};
    config_choice<rejected_call> rejected_mode{
        context_,
        "rejected-mode",
        {{"BUSY", "Busy"}, {"REJECTED", "Rejected"}, {"NO-RESPONSE", "No user responding"}}};

    // ---- The system
    config_text id{context_, "id", "0"};
    config_text region_code{context_, "region-code"};
    config_text record{context_, "record"};
    config_unsigned response_timeout{context_, "response-timeout"}; // in seconds
    config_unsigned users_per_sec{context_, "users-per-sec", 500};
    config_bool pari_active{context_, "pari-active"};
    config_bool resiliency_enabled{context_, "resiliency-enabled"};
    config_bool messaging{context_, "messaging"};
    config_bool ipdect_user_agent{context_, "ipdect-user-agent"};
    config_text mm_name{context_, "mm-name"}; // name of the mobility master
    config_ip mm_ip{context_, "mm-ip"};
    config_ip mm_alt_ip{context_, "mm-alt-ip"};
    config_text conf_unit_number{context_, "conf-unit-number"};
    config_text em_reg_name{context_, "em-reg-name"};
    config_text em_reg_number{context_, "em-reg-number"};
    config_bool verify_pbx_conn{context_, "verify-pbx-conn"};
    config_text prefix_ars{context_, "prefix-ars"};
    config_text prefix_int{context_, "prefix-int"};
    config_text prefix_nat{context_, "prefix-nat"};

    // ---- Trunks and the pace of registrations
    config_bool status_inq_enabled{context_, "status-inq-enabled"};
    config_unsigned status_inq_period{context_, "status-inq-period", 90};
    config_unsigned status_inq_down_delay{context_, "status-inq-down-delay", 180};
    config_bool prio_primary{context_, "prio-primary"};
    config_bool trunk_log{context_, "trunk-log"};
    config_unsigned supervision{context_, "supervision", 600};
    config_bool reg_fast_enable{context_, "reg-fast-enable"};
    config_unsigned reg_speed_slow{context_, "reg-speed-slow", 320}; // in milliseconds
    config_unsigned reg_speed_fast{context_, "reg-speed-fast", 20};
    config_unsigned reg_max_pending{context_, "reg-max-pending", 3};
    config_bool reg_system_password{context_, "reg-system-password"};

    // ---- Directory search on the radios, which get these options under the same names
    config_bool search_enable{context_, "search-enable"};
    config_text search_server{context_, "search-server"};
    config_text search_user{context_, "search-user"};
    config_secret search_pwd{context_, "search-pwd"};
    config_text search_base{context_, "search-base"};
    config_text search_name_attrs{context_, "search-name-attrs"};
    config_text search_num_attrs{context_, "search-num-attrs"};
    config_text dl_cc{context_, "dl-cc"};
    config_text dl_ac{context_, "dl-ac"};
    config_text dl_ntp{context_, "dl-ntp"};
    config_text dl_itp{context_, "dl-itp"};
    config_text dl_col{context_, "dl-col"};
    config_text dl_subscr{context_, "dl-subscr"};

    // ---- Derived values
    bool uses_sip() const;
    pbx_type pbx_kind() const { return pbx.value() ? pbx_type::wex : pbx_type::zuk; }
    cause_ie rejected_cause() const; // replaces the cause when a handset rejects a call
};

} // namespace tarv_os
