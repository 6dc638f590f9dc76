#include "common/protocol/sip/message/sip_headers_event.h"

#include "common/protocol/sip/message/sip_header_fields.h"

namespace tarv_os {

// ---- Subscriptions

SIP_Event::SIP_Event(const SIPMessage& message) {
    // Peers put a Call-ID with an '@' into quotes, because it isn't a token (RFC 4730, section
    // 4.2).
    const std::string_view name =
        sip_read_fields(sip_read_header(message, row), {{"id=", id},
                                                        {"purpose=", purpose},
                                                        {"call-id=", call_id, sip_quotes::remove},
                                                        {"local-tag=", local_tag},
                                                        {"remote-tag=", remote_tag}});
    package = sip_event_package_id(name);
}

SIP_Event::SIP_Event(sip_event_package event_package, str::view event_id)
    : package(event_package), id(sip_text_budget().fit(event_id)) {}

std::string SIP_Event::encode() const {
    return sip_header_writer(sip_event_package_name(package)).optional(";id=", id).done();
}

constexpr size_t most_allow_events_lines = 10;

SIP_Allow_Events::SIP_Allow_Events(const SIPMessage& message)
    : text(str::to_lower(sip_join_lines(message, row, sip_header_limit, most_allow_events_lines))) {
}

sip_event_package_set SIP_Allow_Events::get_mask() const {
    sip_event_package_set packages;
    for (const std::string_view name : sip_tokens(text, ","))
        packages.add(sip_event_package_id(name));
    return packages;
}

SIP_Subscription_State::SIP_Subscription_State(const SIPMessage& message) {
    state = sip_read_fields(sip_read_header(message, row),
                            {{"reason=", reason}, {"expires=", expires}});
}

SIP_Subscription_State::SIP_Subscription_State(str::view state_text, str::view reason_text,
                                               str::view expires_text) {
    sip_text_budget budget;
    state = budget.fit(state_text);
    reason = budget.fit(reason_text);
    expires = budget.fit(expires_text);
}

std::string SIP_Subscription_State::encode() const {
    sip_header_writer out(state);
    return out.optional(";reason=", reason).optional(";expires=", expires).done();
}

// ---- Referrals

SIP_Refer_To::SIP_Refer_To(const SIPMessage& message)
    : address(sip_first_token(sip_read_header(message, row), ";")) {}

SIP_Refer_To::SIP_Refer_To(str::view target, str::view replaced_dialog) {
    sip_text_budget budget;
    address = budget.fit(target);
    replaces = budget.fit(replaced_dialog);
}

std::string SIP_Refer_To::encode() const {
    const auto parts = sip_split_name_addr(address);
    sip_header_writer out("<");
    out.add(parts ? parts->uri : std::string_view(address));
    return out.optional("?Replaces=", str::url_encode(replaces)).add(">").done();
}

SIP_Referred_By::SIP_Referred_By(const SIPMessage& message) {
    address = sip_read_fields(sip_read_header(message, row), {{"cid=", cid, sip_quotes::remove}});
}

SIP_Referred_By::SIP_Referred_By(str::view referrer, str::view content_id) {
    sip_text_budget budget;
    address = budget.fit(referrer);
    cid = budget.fit(content_id);
}

std::string SIP_Referred_By::encode() const {
    return sip_header_writer(sip_in_brackets(address)).optional_quoted(";cid=", cid).done();
}

} // namespace tarv_os
