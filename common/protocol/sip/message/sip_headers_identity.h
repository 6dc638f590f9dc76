// Headers for the caller's identity, its privacy, and diversions.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

namespace tarv_os {

using SIP_P_Asserted_Identity = sip_text_header<sip_header::p_asserted_identity>;
using SIP_P_Preferred_Identity = sip_text_header<sip_header::p_preferred_identity>;

struct SIP_Remote_Party_ID : sip_header_in<sip_header::remote_party_id> {
    explicit SIP_Remote_Party_ID(const SIPMessage& message);
    std::string encode() const override;

    bool is_private() const;

    std::string address;
    std::string party;
    std::string screen;
    std::string privacy;
};

struct SIP_Privacy : sip_text_header<sip_header::privacy> {
    explicit SIP_Privacy(const SIPMessage& message); // "none" if there is no header
    explicit SIP_Privacy(str::view value) : sip_text_header(value) {}

    bool is_private() const;
};

struct SIP_Diversion : sip_header_in<sip_header::diversion> {
    // Reads the n-th diversion of the message. One header may list several.
    explicit SIP_Diversion(const SIPMessage& message, size_t n = 0);
    SIP_Diversion(str::view diverting, sip_diversion_reason why);
    std::string encode() const override;

    std::string address;
    sip_diversion_reason reason = sip_diversion_reason::unknown;
};

struct SIP_History_Info : sip_header_in<sip_header::history_info> {
    struct entry {
        std::string address; // in received headers, includes "?Reason=..." of the URI
        std::string index;
        unsigned reason = 0; // only written; one of `diversion_reason`
    };

    // Reads the first 2048 characters of all lines.
    explicit SIP_History_Info(const SIPMessage& message);
    SIP_History_Info(str::view address, unsigned reason, str::view index);
    std::string encode() const override; // writes the first entry only

    std::vector<entry> entries; // the first four entries, approximately sorted by index
};

// One name or number of a registration, sent between devices of the same vendor.
struct SIP_Private_Alias : sip_header_in<sip_header::p_alias> {
    enum alias_form : uint32_t { number = 0, escaped_name = 1, name = 2 }; // names are in UTF-8

    explicit SIP_Private_Alias(const SIPMessage& message, size_t n = 0);
    SIP_Private_Alias(alias_form form, str::view value);
    std::string encode() const override;

    static packet get_alias_list(const SIPMessage& message); // none if the message has no alias
    static std::vector<SIP_Private_Alias> from_alias_list(const packet& aliases);

    alias_form type = number; // peers may send other values, too
    uint32_t length = 0;      // length of the alias, as given by the peer
    std::string text;
};

} // namespace tarv_os
