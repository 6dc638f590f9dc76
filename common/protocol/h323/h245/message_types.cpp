#include "common/protocol/h323/h245/message_types.h"

#include "common/protocol/h323/h323_vendor.h"

namespace tarv_os::h245 {

const MultimediaSystemControlMessage control_message{asn1_root, "MultimediaSystemControlMessage"};

void NonStandardParameter_h245::put_own(asn1_context& context, byte_view octets) const {
    const auto& maker =
        nonStandardIdentifier.choose(context, nonStandardIdentifier.h221NonStandard);
    maker.t35CountryCode.put_int(context, own_h221_identity.country);
    maker.t35Extension.put_int(context, own_h221_identity.extension);
    maker.manufacturerCode.put_int(context, own_h221_identity.manufacturer);
    data.put(context, octets);
}

byte_view NonStandardParameter_h245::get_own(const asn1_context& context) const {
    const auto& maker = nonStandardIdentifier.h221NonStandard;
    const bool own =
        is_same_vendor({static_cast<uint8_t>(maker.t35CountryCode.get_int(context)),
                        static_cast<uint8_t>(maker.t35Extension.get_int(context)),
                        static_cast<uint16_t>(maker.manufacturerCode.get_int(context))});
    return own ? data.get(context) : byte_view();
}

void TransportAddress_h245::put(asn1_context& context,
                                const std::optional<transport_address>& address) const {
    if (!address)
        return;
    const auto put_as = [&](const auto& family) {
        choose(context, unicastAddress).choose(context, family);
        family.network.put(context, std::span(address->ip.bytes).last(family.network.size));
        family.tsapIdentifier.put_int(context, address->port);
    };
    if (ip_addr_is_v4_mapped(address->ip))
        put_as(unicastAddress.iPAddress);
    else
        put_as(unicastAddress.iP6Address);
}

std::optional<transport_address> TransportAddress_h245::get(const asn1_context& context) const {
    std::optional<transport_address> address;
    const auto get_as = [&](const auto& family) {
        const byte_view network = family.network.get(context);
        if (network.empty())
            return;
        address = {ip_addr::v4(0, 0, 0, 0),
                   static_cast<uint16_t>(family.tsapIdentifier.get_int(context))};
        std::ranges::copy_backward(network, address->ip.bytes.end());
    };
    get_as(unicastAddress.iPAddress);
    get_as(unicastAddress.iP6Address);
    get_as(multicastAddress.iPAddress);
    return address;
}

} // namespace tarv_os::h245
