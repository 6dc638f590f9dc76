#include "common/protocol/sip/message/sip_uri.h"

#include "common/os/debug.h"
#include "common/protocol/sip/message/sip_header_fields.h"

namespace tarv_os {

constexpr size_t max_uri_headers = 4;

namespace {

// The texts before and after the first separator in a part of a URI.
struct uri_halves {
    uri_halves(std::string_view text, char separator)
        : before(text.substr(0, text.find(separator))) {
        if (before.size() < text.size())
            after = text.substr(before.size() + 1);
    }

    std::string_view before, after;
};

} // namespace

static sip_scheme scheme_named(std::string_view name) {
    static constexpr std::pair<std::string_view, sip_scheme> schemes[] = {
        {"sip", sip_scheme::sip}, {"sips", sip_scheme::sips},   {"tel", sip_scheme::tel},
        {"fax", sip_scheme::fax}, {"modem", sip_scheme::modem}, {"cid", sip_scheme::cid},
    };
    for (const auto& [known, scheme] : schemes)
        if (str::equal_nocase(name, known))
            return scheme;
    return sip_scheme::other;
}

// ---- SIP_URI

bool SIP_URI::parse(str::view text) {
    SIP_URI parsed; // the text may be one of our members
    const bool sound = parsed.read(text);
    *this = std::move(parsed);
    return sound;
}

bool SIP_URI::read(std::string_view text) {
    text = up_to_zero(text).substr(0, sip_header_limit);
    std::string_view rest = text;
    if (const auto parts = sip_split_name_addr(rest)) {
        display_name = sip_trim(parts->display_name, " \t", sip_quotes::remove);
        rest = parts->uri;
    }
    if (text.empty())
        return false;
    const std::string_view first = sip_next_token(rest, ":").value_or("");
    scheme = rest.empty() ? sip_scheme::none : scheme_named(first);
    if (rest.empty())
        rest = first;
    if (rest.empty())
        return false;

    const uri_halves at_headers(rest, '?');
    const uri_halves at_host(at_headers.before, '@');
    // Both sides may have parameters: sip:12;isub=3@host;lr.
    if (is_sip() && !at_host.after.empty()) {
        read_user(read_parameters(at_host.before));
        read_host(read_parameters(at_host.after));
    } else {
        read_address(read_parameters(at_headers.before));
    }
    for (const std::string_view header : sip_tokens(at_headers.after, "&"))
        read_header(header);
    if (str::equal_nocase(display_name, "Anonymous")) {
        anonymous = true;
        display_name.clear();
    }
    return true;
}

std::string_view SIP_URI::read_parameters(std::string_view part) {
    const uri_halves halves(part, ';');
    for (const std::string_view parameter : sip_tokens(halves.after, ";"))
        read_parameter(parameter);
    return halves.before;
}

void SIP_URI::read_parameter(std::string_view parameter) {
    if (const auto value = str::after_prefix(parameter, "cause="))
        cause = sip_number_or_zero(*value);
    if (str::after_prefix(parameter, "lr"))
        loose_routing = true;
    sip_read_field(parameter, {{"method=", method},
                               {"maddr=", maddr},
                               {"orbit=", orbit},
                               {"phone-context=", phone_context},
                               {"transport=", transport},
                               {"ttl=", ttl},
                               {"target=", target},
                               {"user=", user_param}});
}

void SIP_URI::read_header(std::string_view header) {
    const std::string decoded = sip_unescape(header);
    sip_read_field(decoded, {{"reason=", reason}, {"replaces=", replaces}});
    if (headers.size() < max_uri_headers)
        headers.push_back(decoded);
}

void SIP_URI::read_address(std::string_view address) {
    if (str::contains(address, "@")) {
        const uri_halves halves(address, '@');
        read_user(halves.before);
        read_host(halves.after);
    } else if (scheme != sip_scheme::tel && !is_phone() && phone_context.empty()) {
        read_host(address);
    } else {
        read_user(address);
    }
}

void SIP_URI::read_user(std::string_view part) {
    const uri_halves halves(part, ':');
    anonymous = str::equal_nocase(halves.before, "anonymous");
    if (!anonymous)
        user = sip_unescape(halves.before);
    password = halves.after;
}

void SIP_URI::read_host(std::string_view part) {
    size_t colon = part.find(':');
    if (part.starts_with('[')) {
        const size_t bracket = part.find(']');
        colon = bracket != part.npos && part.substr(bracket).starts_with("]:") ? bracket + 1
                                                                               : part.npos;
    }
    host = part.substr(0, colon);
    if (colon != part.npos)
        port = part.substr(colon + 1);
}

bool SIP_URI::is_phone() const {
    return str::equal_nocase(user_param, "phone");
}

std::string SIP_URI::get_display_name(size_t limit) const {
    return sip_remove_backslashes(str::copy(display_name, limit));
}

sig_party SIP_URI::get_number(sip_number_options options) const {
    if (options.anonymous)
        return {.number = sip_digits_to_q931_presentation("", true)};
    if (sip_is_number(user))
        return {.number = sip_digits_to_q931(user, options.size)};
    std::u16string name = str::utf8_to_ucs2(user, options.name_limit);
    for (char16_t& character : name)
        if (character > 0xff80) // a Latin-1 byte that was sign-extended by its sender
            character -= 0xff00;
    return {.name = ucs2_text(name)};
}

sig_party SIP_URI::get_party() const {
    sig_party party = get_number();
    party.number = party.number.if_digits();
    return party;
}

ip_addr SIP_URI::get_host_addr() const {
    return str::to_ip(host).address;
}

uint16_t SIP_URI::get_port(uint16_t default_port) const {
    return port.empty() ? default_port : static_cast<uint16_t>(sip_number_or_zero(port));
}

// ---- SIP_Tel_URI

void SIP_Tel_URI::parse(str::view text) {
    const std::string copy = str::copy(up_to_zero(text), sip_header_limit);
    *this = {};
    std::string_view rest = uri_halves(copy, ':').after;
    number = sip_next_token(rest, ";").value_or("");
    for (const std::string_view parameter : sip_tokens(rest, ";"))
        sip_read_field(parameter, {{"ext=", ext},
                                   {"isub=", isub},
                                   {"phone-context=", phone_context},
                                   {"postd=", postd},
                                   {"tsp=", tsp},
                                   {"tgrp=", tgrp},
                                   {"trunk-context=", trunk_context}});
}

party_number SIP_Tel_URI::get_number(size_t size) const {
    return number.empty() ? party_number() : sip_text_to_q931(number, size);
}

octets SIP_Tel_URI::get_subaddress(size_t size) const {
    constexpr uint8_t user_specified = 0xa0;
    return isub.empty() ? octets() : ie_from_text(isub.c_str(), user_specified, size);
}

// ---- Names that are URIs

bool sip_is_sip_uri(std::u16string_view text) {
    return sip_is_sip_uri_utf8(str::ucs2_to_utf8(text, sip_header_limit));
}

bool sip_is_sip_uri_utf8(str::view text) {
    const SIP_URI uri(text);
    return uri.is_sip() && !uri.host.empty();
}

bool sip_has_domain_part(str::view text) {
    const std::string_view domain = uri_halves(text, '@').after;
    return str::contains(domain, ".") && domain.find_first_of(",;@") == domain.npos;
}

std::string sip_uri_from_ucs2(std::u16string_view text, size_t limit) {
    const size_t colon = text.find(':');
    const size_t user = colon == text.npos ? text.size() : colon + 1;
    const size_t host = std::min(text.find('@', user), text.size());
    const std::string uri = str::ucs2_to_latin1(text.substr(0, user)) +
                            sip_escape_user(str::ucs2_to_utf8(text.substr(user, host - user))) +
                            str::ucs2_to_latin1(text.substr(host));
    if (uri.size() > limit)
        debug::printf("Buffer too small");
    return str::copy(uri, limit);
}

} // namespace tarv_os
