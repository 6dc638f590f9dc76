#include "common/protocol/h323/h225/common_types.h"

#include "common/voip/alias_list.h"

namespace tarv_os::h225 {

void TransportAddress::put(asn1_context& context, const transport_address& address) const {
    const auto put_as = [&](const auto& kind, byte_view octets) {
        choose(context, kind).ip.put(context, octets);
        kind.port.put_int(context, address.port);
    };
    if (ip_addr_is_v4_mapped(address.ip))
        return put_as(ipAddress, {address.ip.v4_bytes(), 4});
    put_as(ip6Address, address.ip.bytes);
}

transport_address TransportAddress::get(const asn1_context& context) const {
    transport_address address;
    if (const byte_view ip = ipAddress.ip.get(context); ip.size() == 4) {
        address.ip = ip_addr::v4(ip.data());
        address.port = static_cast<uint16_t>(ipAddress.port.get_int(context));
    } else if (byte_reader(ip6Address.ip.get(context)).copy(address.ip.bytes)) {
        address.port = static_cast<uint16_t>(ip6Address.port.get_int(context));
    }
    return address;
}

bool NumberDigits::can_hold(std::string_view digits) {
    return !digits.empty() && digits.size() <= 128 &&
           digits.find_first_not_of(characters) == digits.npos;
}

std::string_view AliasAddress::get_digits(const asn1_context& context) const {
    return e164.get(context);
}

std::u16string_view AliasAddress::get_name(const asn1_context& context) const {
    std::u16string_view name = h323_ID.get(context);
    if (name.ends_with(u'\0'))
        name.remove_suffix(1);
    return name;
}

void SeqOfAliasAddress::put_aliases(asn1_context& context, const packet& aliases) const {
    std::vector<alias_entry> entries = alias_list_entries(aliases);
    std::erase_if(entries, [](const alias_entry& entry) {
        if (entry.type == alias_type::e164)
            return !NumberDigits::can_hold(entry.value);
        return entry.type != alias_type::h323 || entry.name().empty();
    });
    if (entries.empty() && is_optional())
        return;
    put_all(context, entries, [&](const AliasAddress& alias, const alias_entry& entry) {
        if (entry.type == alias_type::e164)
            return alias.choose(context, alias.e164).put(context, entry.value);
        alias.choose(context, alias.h323_ID).put(context, entry.name().substr(0, 256));
    });
}

packet SeqOfAliasAddress::get_aliases(asn1_context& context) const {
    packet aliases = packet::empty_packet();
    get_all(context, [&](const AliasAddress& alias) {
        alias_list_put_e164(aliases, alias.get_digits(context));
        if (const std::u16string_view name = alias.get_name(context); !name.empty())
            alias_list_put(aliases, alias_entry::of_name(name));
    });
    return aliases;
}

void H221NonStandard::put(asn1_context& context, const h221_identity& maker) const {
    asn1_sequence::put(context);
    t35CountryCode.put_int(context, maker.country);
    t35Extension.put_int(context, maker.extension);
    manufacturerCode.put_int(context, maker.manufacturer);
}

h221_identity H221NonStandard::get(const asn1_context& context) const {
    return {static_cast<uint8_t>(t35CountryCode.get_int(context)),
            static_cast<uint8_t>(t35Extension.get_int(context)),
            static_cast<uint16_t>(manufacturerCode.get_int(context))};
}

void NonStandardParameter::put_own(asn1_context& context, const packet& octets) const {
    put(context);
    nonStandardIdentifier.choose(context, nonStandardIdentifier.h221NonStandard)
        .put(context, own_h221_identity);
    data.put_packet(context, octets);
}

h221_identity NonStandardParameter::get_maker(const asn1_context& context) const {
    return nonStandardIdentifier.h221NonStandard.get(context);
}

} // namespace tarv_os::h225
