// Headers that identify a dialog, number its requests and limit its lifetime.
#pragma once

#include "common/protocol/sip/message/sip_header_forms.h"

#include <ctime>

namespace tarv_os {

using SIP_Response_Code = sip_number_header<sip_header::response_code>;
using SIP_Expires = sip_number_header<sip_header::expires>;
using SIP_Min_Expires = sip_number_header<sip_header::min_expires>;
using SIP_Retry_After = sip_number_header<sip_header::retry_after>;
using SIP_RSeq = sip_number_header<sip_header::rseq>;

using SIP_Call_ID = sip_text_header<sip_header::call_id, str::no_limit>;

struct SIP_Request_Method : sip_header_in<sip_header::request_method> {
    explicit SIP_Request_Method(const SIPMessage& message);
    explicit SIP_Request_Method(sip_method id) : method(id) {}
    std::string encode() const override;

    sip_method method = sip_method::none;
};

// The fields that From and To have in common. All other parameters are ignored.
struct sip_dialog_party {
    std::string address; // includes the display name: "Al" <sip:al@host;user=phone>
    std::string user;    // parameter "user" of the header, not the user part of the URI
    std::string tag;
    std::string epid;

protected:
    explicit sip_dialog_party(str::view text);
};

struct SIP_From : sip_header_in<sip_header::from>, sip_dialog_party {
    explicit SIP_From(const SIPMessage& message) : SIP_From(message.header(row)) {}
    explicit SIP_From(str::view text) : sip_dialog_party(text) {}
    std::string encode() const override;
};

struct SIP_To : sip_header_in<sip_header::to>, sip_dialog_party {
    explicit SIP_To(const SIPMessage& message) : SIP_To(message.header(row)) {}
    explicit SIP_To(str::view text) : sip_dialog_party(text) {}
    std::string encode() const override;
};

struct SIP_CSeq : sip_header_in<sip_header::cseq> {
    explicit SIP_CSeq(const SIPMessage& message);
    SIP_CSeq(uint32_t sequence, sip_method id) : number(sequence), method(id) {}
    std::string encode() const override;

    // The header value as received, at most 63 characters. If present, it is written instead of the
    // other fields.
    std::string text;
    uint32_t number = 0;
    sip_method method = sip_method::none;
};

struct SIP_RAck : sip_header_in<sip_header::rack> {
    explicit SIP_RAck(const SIPMessage& message);
    SIP_RAck(uint32_t response_number, uint32_t request_number, sip_method id)
        : rseq(response_number), cseq(request_number), method(id) {}
    std::string encode() const override;

    // The header value as received; if present, written instead of the other fields.
    std::string text;
    uint32_t rseq = 0;
    uint32_t cseq = 0;
    sip_method method = sip_method::none;
};

struct SIP_Session_Expires : sip_header_in<sip_header::session_expires> {
    explicit SIP_Session_Expires(const SIPMessage& message);
    SIP_Session_Expires(uint32_t seconds, str::view refreshing_side);
    std::string encode() const override;

    uint32_t interval = 0;
    std::string refresher; // "uac" or "uas"
};

struct SIP_Replaces : sip_header_in<sip_header::replaces> {
    explicit SIP_Replaces(const SIPMessage& message) : SIP_Replaces(message.header(row)) {}
    explicit SIP_Replaces(str::view text);
    SIP_Replaces(str::view id, str::view to, str::view from);
    std::string encode() const override;

    std::string call_id;
    std::string to_tag;
    std::string from_tag;
    bool early_only = false; // read, but never written
};

struct SIP_Target_Dialog : sip_header_in<sip_header::target_dialog> {
    explicit SIP_Target_Dialog(const SIPMessage& message);
    SIP_Target_Dialog(str::view id, str::view local, str::view remote);
    std::string encode() const override;

    std::string call_id;
    std::string local_tag;
    std::string remote_tag;
};

struct SIP_Date : sip_header_in<sip_header::date> {
    explicit SIP_Date(const SIPMessage& message);
    explicit SIP_Date(const std::tm& date) : time(date), present(true) {}
    std::string encode() const override;

    std::tm time{}; // unknown names give weekday 7 or month 12
    bool present = false;
};

} // namespace tarv_os
