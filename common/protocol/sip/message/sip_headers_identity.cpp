#include "common/protocol/sip/message/sip_headers_identity.h"

#include "common/protocol/sip/message/sip_header_fields.h"
#include "common/voip/alias_list.h"

namespace tarv_os {

// ---- Privacy

SIP_Remote_Party_ID::SIP_Remote_Party_ID(const SIPMessage& message) {
    address = sip_read_fields(sip_read_header(message, row),
                              {{"party=", party}, {"screen=", screen}, {"privacy=", privacy}});
}

std::string SIP_Remote_Party_ID::encode() const {
    sip_header_writer out(address);
    out.optional(";party=", party).optional(";screen=", screen).optional(";privacy=", privacy);
    return out.done();
}

bool SIP_Remote_Party_ID::is_private() const {
    return !privacy.empty() && !str::equal_nocase(privacy, "off");
}

SIP_Privacy::SIP_Privacy(const SIPMessage& message)
    : sip_text_header(message.has_header(row) ? message.header(row) : "none") {}

bool SIP_Privacy::is_private() const {
    return !str::equal_nocase(text, "none") && !str::equal_nocase(text, "off");
}

// ---- Diversion

constexpr size_t diversions_text_limit = 2048; // for all Diversion or History-Info headers together

SIP_Diversion::SIP_Diversion(const SIPMessage& message, size_t n) {
    const auto diversions =
        sip_token_list(sip_join_lines(message, row, diversions_text_limit), ",", n + 1);
    std::string name;
    if (n < diversions.size())
        address = sip_read_fields(diversions[n], {{"reason=", name}});
    reason = sip_diversion_reason_id(name);
}

SIP_Diversion::SIP_Diversion(str::view diverting, sip_diversion_reason why)
    : address(sip_text_budget().fit(diverting)), reason(why) {}

std::string SIP_Diversion::encode() const {
    return sip_header_writer(address).add(";reason=").add(sip_diversion_reason_name(reason)).done();
}

// ---- History-Info

constexpr size_t most_history_entries = 4;

SIP_History_Info::SIP_History_Info(const SIPMessage& message) {
    const std::string lines = sip_join_lines(message, row, diversions_text_limit);
    for (const std::string& element : sip_token_list(lines, ",", most_history_entries)) {
        entry& added = entries.emplace_back();
        added.address = sip_read_fields(element, {{"index=", added.index}});
    }
    for (size_t i = 1; i < entries.size(); ++i)
        if (sip_number_or_zero(entries[i].index) < sip_number_or_zero(entries[i - 1].index))
            std::swap(entries[i], entries[i - 1]);
}

SIP_History_Info::SIP_History_Info(str::view address, unsigned reason, str::view index) {
    sip_text_budget budget;
    entries.push_back(
        {.address = budget.fit(address), .index = budget.fit(index), .reason = reason});
}

static const char* history_cause(unsigned redirect_reason) {
    const sip_diversion_reason reason = sip_redirect_reason_to_diversion(redirect_reason);
    if (reason == sip_diversion_reason::user_busy)
        return "486";
    return reason == sip_diversion_reason::no_answer ? "480" : "302";
}

std::string SIP_History_Info::encode() const {
    if (entries.empty())
        return {};
    const entry& first = entries.front();
    std::string address = first.address;
    if (const auto parts = sip_split_name_addr(first.address); parts && first.reason) {
        const size_t closing_bracket = address.size() - parts->parameters.size() - 1;
        address.insert(closing_bracket,
                       "?Reason=" + str::url_encode("SIP;cause=") + history_cause(first.reason));
    }
    return sip_header_writer(address).optional(";index=", first.index).done();
}

// ---- P-Alias

constexpr size_t most_alias_characters = 128;

SIP_Private_Alias::SIP_Private_Alias(const SIPMessage& message, size_t n) {
    std::string_view value = sip_read_header(message, row, n);
    type = alias_form{sip_number_or_zero(sip_next_token(value, ",").value_or(""))};
    length = sip_number_or_zero(sip_next_token(value, ",").value_or(""));
    // The text isn't split at commas, because names may contain them.
    text = sip_trim(value, str::white_space, sip_quotes::remove);
}

SIP_Private_Alias::SIP_Private_Alias(alias_form form, str::view value)
    : type(form), text(sip_text_budget().fit(value)) {
    length = static_cast<uint32_t>(text.size());
}

std::string SIP_Private_Alias::encode() const {
    if (text.empty())
        return {};
    return sip_header_writer(lib_string("%u,%u,", uint32_t{type}, length)).add(text).done();
}

packet SIP_Private_Alias::get_alias_list(const SIPMessage& message) {
    packet list;
    for (size_t n = 0; n < message.count_header(row); ++n) {
        const SIP_Private_Alias alias(message, n);
        if (alias.length == 0 || alias.text.empty())
            continue;
        if (alias.type == escaped_name)
            alias_list_put(list, alias_entry::of_name(
                                     sip_unescape_to_ucs2(alias.text, most_alias_characters)));
        else if (alias.type == name)
            alias_list_put(
                list, alias_entry::of_name(str::utf8_to_ucs2(alias.text, most_alias_characters)));
        else
            alias_list_put_e164(list, alias.text.substr(0, alias.length));
    }
    return list;
}

std::vector<SIP_Private_Alias> SIP_Private_Alias::from_alias_list(const packet& aliases) {
    std::vector<SIP_Private_Alias> headers;
    for (const alias_entry& entry : alias_list_entries(aliases)) {
        if (entry.value.empty())
            continue;
        if (entry.type == alias_type::h323)
            headers.emplace_back(name, str::ucs2_to_utf8(entry.name()));
        else if (entry.type == alias_type::e164)
            headers.emplace_back(number, entry.value);
    }
    return headers;
}

} // namespace tarv_os
