// Headers of subscriptions and referrals.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

struct SIP_Event : sip_header_in<sip_header::event> {
    explicit SIP_Event(const SIPMessage& message);
    explicit SIP_Event(sip_event_package event_package, str::view event_id = {});
    std::string encode() const override; // writes package and id

    sip_event_package package = sip_event_package::unknown;
    std::string id;
    std::string purpose;
    std::string call_id; // the Call-ID without quotes
    std::string local_tag;
    std::string remote_tag;
};

struct SIP_Allow_Events : sip_header_in<sip_header::allow_events> {
    explicit SIP_Allow_Events(const SIPMessage& message);
    std::string encode() const override { return text; }

    // Searches the whole text, so "reg" is also found within "registration".
    bool contains(std::string_view name) const { return str::contains(text, name); }
    sip_event_package_set get_mask() const;

    std::string text; // the first ten lines, joined with "," and in lower case
};

struct SIP_Subscription_State : sip_header_in<sip_header::subscription_state> {
    explicit SIP_Subscription_State(const SIPMessage& message);
    explicit SIP_Subscription_State(str::view state_text, str::view reason_text = {},
                                    str::view expires_text = {});
    std::string encode() const override;

    bool is_terminated() const { return str::equal_nocase(state, "terminated"); }
    std::optional<uint32_t> get_expires() const { return sip_parse_number(expires); }

    std::string state;
    std::string reason;
    std::string expires;
};

struct SIP_Refer_To : sip_header_in<sip_header::refer_to> {
    explicit SIP_Refer_To(const SIPMessage& message);
    explicit SIP_Refer_To(str::view target, str::view replaced_dialog = {});
    std::string encode() const override;

    std::string address;  // in received headers, includes "?Replaces=..." of the URI
    std::string replaces; // only written: value of a Replaces header, before escaping
};

struct SIP_Referred_By : sip_header_in<sip_header::referred_by> {
    explicit SIP_Referred_By(const SIPMessage& message);
    explicit SIP_Referred_By(str::view referrer, str::view content_id = {});
    std::string encode() const override;

    std::string address;
    std::string cid; // the parameter "cid" without quotes
};

} // namespace tarv_os
