#include "common/protocol/sip/message/sip_headers_dialog.h"

#include "common/lib/date.h"
#include "common/protocol/sip/message/sip_header_fields.h"

#include <algorithm>
#include <span>

namespace tarv_os {

SIP_Request_Method::SIP_Request_Method(const SIPMessage& message)
    : method(sip_method_id(message.header(row))) {}

std::string SIP_Request_Method::encode() const {
    return sip_header_writer(sip_method_name(method)).done();
}

// ---- From and To

sip_dialog_party::sip_dialog_party(str::view text) {
    address = sip_read_fields(text.substr(0, sip_header_limit),
                              {{"user=", user}, {"tag=", tag}, {"epid=", epid}});
}

std::string SIP_From::encode() const {
    sip_header_writer out(address);
    return out.optional(";user=", user).optional(";tag=", tag).optional(";epid=", epid).done();
}

std::string SIP_To::encode() const {
    sip_header_writer out(address);
    return out.optional(";user=", user).optional(";epid=", epid).optional(";tag=", tag).done();
}

// ---- Sequence numbers

constexpr size_t sequence_text_limit = 63;

SIP_CSeq::SIP_CSeq(const SIPMessage& message)
    : text(message.header(row).substr(0, sequence_text_limit)) {
    const auto [digits, name] = sip_leading_tokens<2>(sip_read_header(message, row), " \t");
    number = sip_number_or_zero(digits);
    method = sip_method_id(name);
}

std::string SIP_CSeq::encode() const {
    if (!text.empty())
        return text;
    return lib_string("%u %s", number, SIP_Request_Method(method).encode());
}

SIP_RAck::SIP_RAck(const SIPMessage& message)
    : text(message.header(row).substr(0, sequence_text_limit)) {
    const auto [response, request, name] =
        sip_leading_tokens<3>(sip_read_header(message, row), " \t");
    rseq = sip_number_or_zero(response);
    cseq = sip_number_or_zero(request);
    method = sip_method_id(name);
}

std::string SIP_RAck::encode() const {
    if (!text.empty())
        return text;
    return lib_string("%u %s", rseq, SIP_CSeq(cseq, method).encode());
}

// ---- Session-Expires

SIP_Session_Expires::SIP_Session_Expires(const SIPMessage& message) {
    const std::string_view value = sip_read_header(message, row);
    interval = sip_number_or_zero(sip_first_token(value, ";"));
    if (const auto pair = sip_split_pair(value, '='))
        refresher = pair->value;
}

SIP_Session_Expires::SIP_Session_Expires(uint32_t seconds, str::view refreshing_side)
    : interval(seconds), refresher(sip_text_budget().fit(refreshing_side)) {}

std::string SIP_Session_Expires::encode() const {
    return sip_header_writer(std::to_string(interval)).optional(";refresher=", refresher).done();
}

// ---- Other dialogs

SIP_Replaces::SIP_Replaces(str::view text) {
    const std::string_view value = text.substr(0, sip_header_limit);
    call_id = sip_read_fields(value, {{"to-tag=", to_tag}, {"from-tag=", from_tag}});
    early_only = sip_has_flag(value, "early-only");
}

SIP_Replaces::SIP_Replaces(str::view id, str::view to, str::view from) {
    sip_text_budget budget;
    call_id = budget.fit(id);
    to_tag = budget.fit(to);
    from_tag = budget.fit(from);
}

std::string SIP_Replaces::encode() const {
    sip_header_writer out(call_id);
    return out.optional(";to-tag=", to_tag).optional(";from-tag=", from_tag).done();
}

SIP_Target_Dialog::SIP_Target_Dialog(const SIPMessage& message) {
    call_id = sip_read_fields(sip_read_header(message, row),
                              {{"local-tag=", local_tag}, {"remote-tag=", remote_tag}});
}

SIP_Target_Dialog::SIP_Target_Dialog(str::view id, str::view local, str::view remote) {
    sip_text_budget budget;
    call_id = budget.fit(id);
    local_tag = budget.fit(local);
    remote_tag = budget.fit(remote);
}

std::string SIP_Target_Dialog::encode() const {
    sip_header_writer out(call_id);
    return out.optional(";local-tag=", local_tag).optional(";remote-tag=", remote_tag).done();
}

// ---- Date

using date_names = std::span<const char* const>;

static int date_name_index(date_names names, std::string_view text) {
    const auto found =
        std::ranges::find_if(names, [&](const char* name) { return text.starts_with(name); });
    return static_cast<int>(found - names.begin());
}

// Returns a limited number, so that calculations can't overflow.
static int date_number(std::string_view text) {
    return static_cast<int>(std::min(sip_number_or_zero(text), 9999u));
}

SIP_Date::SIP_Date(const SIPMessage& message) : present(message.has_header(row)) {
    if (!present)
        return;
    const auto [weekday, day, month, year, hour, minute, second] =
        sip_leading_tokens<7>(sip_read_header(message, row), " ,:");
    time.tm_wday = date_name_index(date_weekdays, weekday);
    time.tm_mday = date_number(day);
    time.tm_mon = date_name_index(date_months, month);
    time.tm_year = date_number(year) - 1900;
    time.tm_hour = date_number(hour);
    time.tm_min = date_number(minute);
    time.tm_sec = date_number(second);
}

std::string SIP_Date::encode() const {
    return date_text(time);
}

} // namespace tarv_os
