#include "common/protocol/sip/message/sip_headers_service.h"

#include "common/protocol/sip/message/sip_header_fields.h"

#include <algorithm>

namespace tarv_os {

// Returns the value that has this name, ignoring case.
template <class Value>
static std::optional<Value> value_named(std::string_view name, const char* (*name_of)(Value),
                                        std::initializer_list<Value> values) {
    for (const Value value : values)
        if (str::equal_nocase(name, name_of(value)))
            return value;
    return std::nullopt;
}

// ---- Reason

SIP_Reason::SIP_Reason(str::view text) {
    using enum sip_reason_protocol;
    for (const std::string_view element : sip_tokens(text.substr(0, sip_header_limit), ",")) {
        std::string digits, acceptor;
        const std::string_view name = sip_read_fields(
            element, {{"cause=", digits}, {"ms-acceptedby=", acceptor, sip_quotes::remove}});
        if (digits.empty())
            continue;
        protocol = value_named(name, sip_reason_protocol_name, {sip, q850, redirection, preemption})
                       .value_or(protocol);
        cause = sip_number_or_zero(digits);
        accepted_by = acceptor;
        if (protocol == q850)
            return;
    }
}

SIP_Reason::SIP_Reason(sip_reason_protocol cause_protocol, uint32_t value, str::view parameter)
    : protocol(cause_protocol), cause(value), extra(sip_text_budget().fit(parameter)) {}

std::string SIP_Reason::encode() const {
    sip_header_writer out(lib_string("%s;cause=%u", sip_reason_protocol_name(protocol), cause));
    out.optional_quoted(";text=", sip_cause_text(protocol, cause).value_or(""));
    return out.optional(";", extra).done();
}

// ---- Ringing and answering

SIP_Priority::SIP_Priority(const SIPMessage& message) {
    using enum sip_priority;
    value =
        value_named(message.header(row), sip_priority_name, {non_urgent, normal, urgent, emergency})
            .value_or(none);
}

std::string SIP_Priority::encode() const {
    return sip_header_writer(sip_priority_name(value)).done();
}

SIP_Alert_Info::SIP_Alert_Info(const SIPMessage& message) {
    constexpr std::string_view service_urn = "urn:alert:service:";
    uri = sip_read_fields(sip_read_header(message, row),
                          {{"call-type=", call_type}, {"info=", info}}, ";,");
    if (const size_t at = uri.find(service_urn); at != uri.npos)
        service = uri.substr(at + service_urn.size());
}

std::string SIP_Alert_Info::encode() const {
    sip_header_writer out(uri);
    return out.optional(";call-type=", call_type).optional(";info=", info).done();
}

constexpr size_t most_call_info_parts = 8;

SIP_Call_Info::SIP_Call_Info(const SIPMessage& message, size_t n)
    : parts(sip_token_list(sip_read_header(message, row, n), ";", most_call_info_parts)) {}

std::string SIP_Call_Info::encode() const {
    return sip_join_list(parts, ";");
}

SIP_Answer_Mode::SIP_Answer_Mode(const SIPMessage& message) {
    if (str::equal_nocase(sip_first_token(sip_read_header(message, row), ";"), "Auto"))
        value = automatic;
}

SIP_Sig_Options::SIP_Sig_Options(const SIPMessage& message) : present(message.has_header(row)) {
    using enum sip_sig_option;
    for (const std::string_view name : sip_tokens(sip_read_header(message, row), ","))
        value = value_named(name, sip_sig_option_name, {overlap_dialing, sending_complete})
                    .value_or(value);
}

// ---- User-to-User

SIP_User_To_User::SIP_User_To_User(const SIPMessage& message) {
    const std::string_view value = sip_read_header(message, row);
    text = value.substr(0, value.find(';'));
}

SIP_User_To_User::SIP_User_To_User(byte_view data) {
    constexpr std::string_view encoding = ";encoding=hex";
    const size_t count = std::min(data.size(), (sip_header_limit - encoding.size()) / 2);
    text = lib_string("%.*H", count, data.data());
    text += encoding;
}

octets SIP_User_To_User::get_data(size_t limit) const {
    if (text.empty())
        return {};
    std::vector<uint8_t> bytes(std::min(limit, text.size() / 2));
    const size_t count = str::hex_to_bytes(text, bytes);
    return octets(bytes.data(), count);
}

// ---- Confidential-Access-Level

using access_level_header = SIP_Confidential_Access_Level;

static access_level_header::level_mode access_mode_of(std::string_view parameter,
                                                      std::string_view fixed_prefix) {
    return str::after_prefix(parameter, fixed_prefix) ? access_level_header::fixed
                                                      : access_level_header::variable;
}

static const char* access_mode_name(access_level_header::level_mode mode) {
    return mode == access_level_header::fixed ? "fixed" : "variable";
}

SIP_Confidential_Access_Level::SIP_Confidential_Access_Level(const SIPMessage& message) {
    const auto [own, own_mode, reflected, reflected_mode, rest] =
        sip_leading_tokens<5>(sip_read_header(message, row), ";");
    level = sip_number_or_zero(own);
    mode = access_mode_of(own_mode, "mode=f");
    ref = sip_number_or_zero(str::after_prefix(reflected, "ref=").value_or(""));
    rmode = access_mode_of(reflected_mode, "rmode=f");
    extra = rest;
}

SIP_Confidential_Access_Level::SIP_Confidential_Access_Level(uint32_t own_level,
                                                             level_mode own_mode,
                                                             uint32_t reflected_level,
                                                             level_mode reflected_mode,
                                                             str::view parameter)
    : level(own_level), mode(own_mode), ref(reflected_level), rmode(reflected_mode),
      extra(sip_text_budget().fit(parameter)) {}

std::string SIP_Confidential_Access_Level::encode() const {
    sip_header_writer out(lib_string("%u;mode=%s;ref=%u;rmode=%s", level, access_mode_name(mode),
                                     ref, access_mode_name(rmode)));
    return out.optional(";", extra).done();
}

} // namespace tarv_os
