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

void VendorIdentifier::put(asn1_context& context, const vendor_description& description) const {
    const auto put_text = [&](const asn1_octet_string& field, std::string_view text) {
        if (!text.empty())
            field.put(context, text.substr(0, field.upper));
    };
    asn1_sequence::put(context);
    vendor.put(context, description.maker);
    put_text(productId, description.product);
    put_text(versionId, description.version);
}

vendor_description VendorIdentifier::get(const asn1_context& context) const {
    return {vendor.get(context), std::string(productId.get(context).characters()),
            std::string(versionId.get(context).characters())};
}

static void put_prefixes(asn1_context& context, const GatewayInfo& gateway,
                         std::vector<std::string> prefixes) {
    std::erase_if(prefixes, [](auto& digits) { return !NumberDigits::can_hold(digits); });
    if (prefixes.empty())
        return;
    gateway.protocol.put(context, 1);
    gateway.protocol.for_each(context, [&](int) {
        const SupportedProtocols& protocol = gateway.protocol.item;
        protocol.choose(context, protocol.voice)
            .supportedPrefixes.put_all(context, prefixes, [&](auto& supported, auto& digits) {
                supported.put(context);
                supported.prefix.choose(context, supported.prefix.e164).put(context, digits);
            });
    });
}

void EndpointType::put(asn1_context& context, const endpoint_description& description) const {
    asn1_sequence::put(context);
    vendor.put(context, description.vendor);
    if (description.gateway) {
        gateway.put(context);
        put_prefixes(context, gateway, description.prefixes);
    } else {
        terminal.put(context);
    }
    mc.put(context, false);
    undefinedNode.put(context, false);
}

endpoint_description EndpointType::get(asn1_context& context) const {
    endpoint_description description{gateway.is_present(context), vendor.get(context)};
    gateway.protocol.for_each(context, [&](int i) {
        if (i > 0)
            return;
        gateway.protocol.item.voice.supportedPrefixes.get_all(context, [&](auto& supported) {
            if (const auto digits = supported.prefix.get_digits(context); !digits.empty())
                description.prefixes.emplace_back(digits);
        });
    });
    return description;
}

void CallIdentifier::put(asn1_context& context, const std::array<uint8_t, 16>& id) const {
    asn1_sequence::put(context);
    guid.put(context, id);
}

void ProtocolIdentifier::put_version(asn1_context& context, uint8_t version) const {
    put(context, oid_make(0, 0, 8, 2250, 0, version));
}

uint8_t ProtocolIdentifier::get_version(const asn1_context& context) const {
    const oid identifier = get(context);
    return identifier.length ? identifier.view().back() : 0;
}

std::optional<std::array<uint8_t, 16>> get_guid(const asn1_octet_array& guid,
                                                const asn1_context& context) {
    std::array<uint8_t, 16> octets;
    if (!byte_reader(guid.get(context)).copy(octets))
        return {};
    return octets;
}

} // namespace tarv_os::h225
