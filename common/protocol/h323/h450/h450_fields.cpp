#include "common/protocol/h323/h450/h450_fields.h"

#include "common/lib/str.h"

#include <functional>

namespace tarv_os::h450 {

void fields::write_only(const asn1& type, int32_t value) {
    if (!reading())
        type.put_int(context_, value);
}

bool fields::presence(const asn1_sequence& type, bool present) {
    if (reading())
        return type.is_present(context_);
    if (present)
        type.put(context_);
    return present;
}

// ---- Strings

// A short length field may not be able to express the upper bound.
static size_t room_in(const asn1_string& type) {
    const size_t upper = type.upper ? type.upper : SIZE_MAX;
    const bool in_bits = type.length_form >= 1 && type.length_form <= 8;
    return in_bits ? std::min<size_t>(upper, type.lower + (1u << type.length_form) - 1) : upper;
}

static std::u16string_view fitting(const asn1_word_string& type, std::u16string_view name) {
    if (name.size() <= room_in(type))
        return name;
    name = name.substr(0, room_in(type));
    const bool half_a_pair = (name.back() & 0xfc00) == 0xd800;
    return name.substr(0, name.size() - half_a_pair);
}

void fields::operator()(const asn1_word_string& type, ucs2_text& value) {
    if (reading())
        value = type.get(context_);
    else if (value)
        type.put(context_, fitting(type, value));
}

void fields::operator()(const asn1_word_string& type, text& value) {
    ucs2_text units = ucs2_text::from_utf8(value);
    (*this)(type, units);
    if (reading() && units)
        value = up_to_zero(units.utf8());
}

void fields::operator()(const asn1_octet_string& type, octets& value) {
    if (!reading() && value.size() > room_in(type))
        result = outcome::refused;
    else if (!reading())
        type.put(context_, value);
    else if (const byte_view received = type.get(context_); !received.empty())
        value = octets(received);
}

void fields::operator()(const asn1_octet_string& type, packet& value) {
    octets whole(value.str());
    (*this)(type, whole);
    if (reading())
        value = whole.empty() ? packet::empty_packet() : packet(whole);
}

void fields::operator()(const asn1_octet_string& type, text& value, zero end) {
    if (reading()) {
        const std::string_view received = type.get(context_).characters();
        if (!received.empty() && (end != zero::required || !received.back()))
            value = up_to_zero(received);
    } else if (value) {
        const size_t zeros = end != zero::none, room = room_in(type) - zeros;
        std::string sent(value.size() > room ? str::copy_utf8(value.view(), room) : value.view());
        type.put(context_, sent.append(zeros, '\0'));
    } else if (!type.is_optional()) {
        type.put(context_, {});
    }
}

// ---- Parties

static party_number number_of(const asn1_context& context, const h225::AliasAddress& alias) {
    const auto& typed = alias.partyNumber.e164Number;
    if (const auto digits = alias.get_digits(context); !digits.empty())
        return {party_number::unknown, digits};
    if (const auto digits = typed.publicNumberDigits.get(context); !digits.empty()) {
        const int type = typed.publicTypeOfNumber.get_int(context) & 7;
        return {static_cast<uint8_t>(party_number::unknown | type << 4), digits};
    }
    const auto digits = alias.partyNumber.privateNumber.privateNumberDigits.get(context);
    return digits.empty() ? party_number() : party_number(party_number::private_plan, digits);
}

static void get_alias(const asn1_context& context, const h225::AliasAddress& alias, aliases& all) {
    if (!all.number && alias.e164.is_present(context))
        all.number = number_of(context, alias);
    if (!all.typed_number)
        all.typed_number = number_of(context, alias);
    if (all.private_digits.empty())
        all.private_digits = alias.partyNumber.privateNumber.privateNumberDigits.get(context);
    if (!all.name)
        all.name = alias.get_name(context);
    if (!all.url && alias.url_ID.is_present(context))
        all.url = up_to_zero(alias.url_ID.get(context));
    if (const auto& address = alias.transportID.ipAddress;
        !all.port && byte_reader(address.ip.get(context)).copy(all.ip))
        all.port = static_cast<uint16_t>(address.port.get_int(context));
}

static void put_number(asn1_context& context, const h225::AliasAddress& alias,
                       std::string_view digits, int type) {
    using types = h225::PublicPartyNumber;
    if (type != types::international && type != types::national && type != types::subscriber)
        return alias.choose(context, alias.e164).put(context, digits);
    const auto& number = alias.choose(context, alias.partyNumber);
    number.choose(context, number.e164Number).publicTypeOfNumber.put_int(context, type);
    number.e164Number.publicNumberDigits.put(context, digits);
}

static void put_aliases(asn1_context& context, const EndpointAddress& type, const aliases& all) {
    const h225::AliasAddress& alias = type.destinationAddress.item;
    const std::string_view digits = (all.number ? all.number : all.typed_number).digits();
    std::vector<std::function<void()>> puts; // the list begins with its length, so count first
    if (h225::NumberDigits::can_hold(digits))
        puts.push_back(
            [&] { put_number(context, alias, digits, all.typed_number.octet3() >> 4 & 7); });
    if (h225::NumberDigits::can_hold(all.private_digits))
        puts.push_back([&] {
            const auto& number = alias.choose(context, alias.partyNumber);
            const auto& chosen = number.choose(context, number.privateNumber);
            chosen.privateTypeOfNumber.put_int(context, h225::PrivatePartyNumber::unknown);
            chosen.privateNumberDigits.put(context, all.private_digits);
        });
    if (all.name)
        puts.push_back([&] {
            alias.choose(context, alias.h323_ID).put(context, fitting(alias.h323_ID, all.name));
        });
    if (!all.url.empty())
        puts.push_back([&] {
            alias.choose(context, alias.url_ID)
                .put(context, str::copy_utf8(all.url.view(), room_in(alias.url_ID)));
        });
    if (all.port)
        puts.push_back([&] {
            alias.choose(context, alias.transportID)
                .put(context, {ip_addr::v4(all.ip.data()), all.port});
        });
    if (puts.empty() && type.is_optional())
        return;
    type.put(context);
    type.destinationAddress.put_all(context, puts, [](auto&, auto& put) { put(); });
}

void fields::operator()(const EndpointAddress& type, aliases& value) {
    if (!reading())
        return put_aliases(context_, type, value);
    value = {};
    type.destinationAddress.get_all(context_,
                                    [&](auto& alias) { get_alias(context_, alias, value); });
}

void fields::operator()(const EndpointAddress& type, sig_party& party) {
    aliases all{.number = party.number, .name = party.name};
    (*this)(type, all);
    party = {all.number, all.name};
}

void fields::operator()(const EndpointAddress& type, fty_party& party) {
    aliases all{.typed_number = party.number, .name = party.name, .url = party.id};
    (*this)(type, all);
    party = {all.typed_number, all.name, all.url};
}

void fields::operator()(const h225::CallIdentifier& type, call_identifier& id) {
    if (!presence(type, true))
        return;
    if (reading())
        byte_reader(type.guid.get(context_)).copy(id);
    else
        type.guid.put(context_, id);
}

void fields::operator()(const h225::CallIdentifier& type, std::optional<call_identifier>& id) {
    if (reading() && type.is_present(context_))
        id.emplace();
    if (id)
        (*this)(type, *id);
}

} // namespace tarv_os::h450
