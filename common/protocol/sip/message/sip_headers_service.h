// Headers that control how a call rings and is answered, and that tell why it ends.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

// If there are several reasons, the first one with protocol Q.850 counts, otherwise the last one.
struct SIP_Reason : sip_header_in<sip_header::reason> {
    explicit SIP_Reason(const SIPMessage& message) : SIP_Reason(message.header(row)) {}
    explicit SIP_Reason(str::view text);
    SIP_Reason(sip_reason_protocol cause_protocol, uint32_t value, str::view parameter = {});
    std::string encode() const override;

    uint32_t get_q850_cause() const { return protocol == sip_reason_protocol::q850 ? cause : 0; }
    uint32_t get_sip_cause() const { return protocol == sip_reason_protocol::sip ? cause : 0; }

    sip_reason_protocol protocol = sip_reason_protocol::sip;
    uint32_t cause = 0;
    std::string accepted_by; // value of "ms-acceptedby" without quotes; never written
    std::string extra;       // a complete parameter; written, but never read
};

struct SIP_Priority : sip_header_in<sip_header::priority> {
    explicit SIP_Priority(const SIPMessage& message);
    explicit SIP_Priority(sip_priority priority) : value(priority) {}
    std::string encode() const override;

    sip_priority value = sip_priority::none;
};

struct SIP_Alert_Info : sip_header_in<sip_header::alert_info> {
    explicit SIP_Alert_Info(const SIPMessage& message);
    std::string encode() const override;

    std::string uri;
    std::string service; // part of the URI after "urn:alert:service:"; may end with '>'
    std::string call_type;
    std::string info;
};

struct SIP_Call_Info : sip_header_in<sip_header::call_info> {
    explicit SIP_Call_Info(const SIPMessage& message, size_t n = 0);
    std::string encode() const override;

    // The URI, then each parameter as written, such as "purpose=icon". At most eight parts.
    std::vector<std::string> parts;
};

struct SIP_Answer_Mode : sip_header_in<sip_header::answer_mode> {
    enum answer_mode : uint8_t { manual, automatic };

    explicit SIP_Answer_Mode(const SIPMessage& message);
    explicit SIP_Answer_Mode(answer_mode mode) : value(mode) {}
    std::string encode() const override { return value == automatic ? "Auto" : "Manual"; }

    answer_mode value = manual;
};

// The data are passed without a length octet.
struct SIP_User_To_User : sip_header_in<sip_header::user_to_user> {
    explicit SIP_User_To_User(const SIPMessage& message);
    explicit SIP_User_To_User(byte_view data); // uses the first 249 bytes
    std::string encode() const override { return text; }

    octets get_data(size_t limit = str::no_limit) const; // returns none if the header has no value

    std::string text;
};

struct SIP_Sig_Options : sip_header_in<sip_header::p_sig_options> {
    explicit SIP_Sig_Options(const SIPMessage& message);
    explicit SIP_Sig_Options(sip_sig_option option) : value(option), present(true) {}
    std::string encode() const override { return sip_sig_option_name(value); }

    sip_sig_option value = sip_sig_option::sending_complete; // default for a missing header
    bool present = false;
};

struct SIP_Call_Source : sip_header_in<sip_header::ms_call_source> {
    enum call_source : uint8_t { non_ms_rtc, ms_rtc };

    explicit SIP_Call_Source(call_source source) : value(source) {}
    std::string encode() const override { return value == ms_rtc ? "ms-rtc" : "non-ms-rtc"; }

    call_source value = non_ms_rtc;
};

struct SIP_Confidential_Access_Level : sip_header_in<sip_header::confidential_access_level> {
    enum level_mode : uint8_t { variable, fixed };

    explicit SIP_Confidential_Access_Level(const SIPMessage& message);
    SIP_Confidential_Access_Level(uint32_t own_level, level_mode own_mode, uint32_t reflected_level,
                                  level_mode reflected_mode, str::view parameter = {});
    std::string encode() const override;

    uint32_t level = 0;
    level_mode mode = variable;
    uint32_t ref = 0;
    level_mode rmode = variable;
    std::string extra;
};

} // namespace tarv_os
