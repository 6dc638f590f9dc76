// The types of H.225.0 (version 5) that call signalling, RAS and H.450 share: addresses,
// non-standard data and the description of an endpoint. Types and components have their published
// names.
#pragma once

#include "common/lib/asn1/descriptors.h"
#include "common/protocol/h323/h225/endpoint_description.h"
#include "common/protocol/h323/transport_address.h"

#include <optional>

namespace tarv_os::h225 {

// ---- Addresses

template <uint16_t Octets>
struct address_and_port : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_array ip{this, "ip", Octets};
    asn1_int16 port{this, "port"};
};
using IpAddress = address_and_port<4>;
// The published type has an extension bit, which our devices in the field neither send nor expect.
// Where this shifts the address by an octet, devices of other vendors can't read the address.
using Ip6Address = address_and_port<16>;

struct TransportAddress : asn1_choice {
    using asn1_choice::asn1_choice;
    IpAddress ipAddress{this, "ipAddress"};
    asn1_unknown source_route_and_ipx{this, 2};
    Ip6Address ip6Address{this, "ip6Address"};
    asn1_unknown other_networks{this, 3};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const transport_address& address) const;
    transport_address get(const asn1_context& context) const; // unspecified if not an IP address
};

struct NumberDigits : asn1_ia5_string {
    static constexpr const char* characters = "#*,0123456789";
    NumberDigits(asn1_place place, const char* name)
        : asn1_ia5_string(place, name, 1, 128, 7, 4, characters) {}

    static bool can_hold(std::string_view digits);
};

struct PublicPartyNumber : asn1_sequence {
    enum type_of_number { unknown, international, national, network, subscriber, abbreviated };
    using asn1_sequence::asn1_sequence;
    asn1_choice publicTypeOfNumber{this, "publicTypeOfNumber", 6, extensible};
    NumberDigits publicNumberDigits{this, "publicNumberDigits"};
};

struct PrivatePartyNumber : asn1_sequence {
    enum type_of_number { unknown, level2, level1, pisn_specific, local, abbreviated };
    using asn1_sequence::asn1_sequence;
    asn1_choice privateTypeOfNumber{this, "privateTypeOfNumber", 6, extensible};
    NumberDigits privateNumberDigits{this, "privateNumberDigits"};
};

struct PartyNumber : asn1_choice {
    using asn1_choice::asn1_choice;
    PublicPartyNumber e164Number{this, "e164Number"};
    NumberDigits dataPartyNumber{this, "dataPartyNumber"};
    NumberDigits telexPartyNumber{this, "telexPartyNumber"};
    PrivatePartyNumber privateNumber{this, "privateNumber"};
    NumberDigits nationalStandardPartyNumber{this, "nationalStandardPartyNumber"};
    asn1_extension_marker more{this};
};

struct AliasAddress : asn1_choice {
    using asn1_choice::asn1_choice;
    NumberDigits e164{this, "e164"};
    asn1_word_string h323_ID{this, "h323_ID", 1, 256, 9};
    asn1_extension_marker more{this};
    asn1_ia5_string url_ID{this, "url_ID", 1, 512, 16};
    TransportAddress transportID{this, "transportID"};
    asn1_ia5_string email_ID{this, "email_ID", 1, 512, 16};
    PartyNumber partyNumber{this, "partyNumber"};

    // These functions return an empty text if the alias is of another kind.
    std::string_view get_digits(const asn1_context& context) const;
    std::u16string_view get_name(const asn1_context& context) const; // without a trailing zero
};

struct SeqOfAliasAddress : asn1_list<AliasAddress> {
    SeqOfAliasAddress(asn1_place place, const char* name, const char* item_name = "aliasAddress")
        : asn1_list(place, name, item_name) {}

    // Converts to and from an alias list (voip/alias_list.h), which has only digits and names.
    // Aliases that don't fit are left out. An optional list that would be empty isn't written.
    void put_aliases(asn1_context& context, const packet& aliases) const;
    packet get_aliases(asn1_context& context) const;
};

// ---- Non-standard data

struct H221NonStandard : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 t35CountryCode{this, "t35CountryCode"};
    asn1_int8 t35Extension{this, "t35Extension"};
    asn1_int16 manufacturerCode{this, "manufacturerCode"};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const h221_identity& maker) const;
    h221_identity get(const asn1_context& context) const; // zeros when absent
};

struct NonStandardIdentifier : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_object_identifier object{this, "object"};
    H221NonStandard h221NonStandard{this, "h221NonStandard"};
    asn1_extension_marker more{this};
};

struct NonStandardParameter : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardIdentifier nonStandardIdentifier{this, "nonStandardIdentifier"};
    asn1_octet_string data{this, "data"};

    void put_own(asn1_context& context, const packet& octets) const; // under our vendor's identity
    h221_identity get_maker(const asn1_context& context) const;
};

// ---- Description of an endpoint

struct VendorIdentifier : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    H221NonStandard vendor{this, "vendor"};
    asn1_octet_string productId{optional(), "productId", 1, 256, 9};
    asn1_octet_string versionId{optional(), "versionId", 1, 256, 9};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const vendor_description& description) const;
    vendor_description get(const asn1_context& context) const;
};

// The layout of GatekeeperInfo, McuInfo, TerminalInfo and the capabilities of most protocols.
struct NodeInfo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
};

struct SupportedPrefix : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    AliasAddress prefix{this, "prefix"};
    asn1_extension_marker more{this};
};

struct VoiceCaps : NodeInfo {
    using NodeInfo::NodeInfo;
    asn1_unknown dataRatesSupported{this};
    asn1_list<SupportedPrefix> supportedPrefixes{this, "supportedPrefixes"};
};

struct SupportedProtocols : asn1_choice {
    using asn1_choice::asn1_choice;
    NonStandardParameter nonStandardData{this, "nonStandardData"};
    NodeInfo h310{this, "h310"};
    NodeInfo h320{this, "h320"};
    NodeInfo h321{this, "h321"};
    NodeInfo h322{this, "h322"};
    NodeInfo h323{this, "h323"};
    NodeInfo h324{this, "h324"};
    VoiceCaps voice{this, "voice"};
    NodeInfo t120_only{this, "t120_only"};
    asn1_extension_marker more{this};
};

struct GatewayInfo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_list<SupportedProtocols> protocol{optional(), "protocol", "supportedProtocols"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
};

struct EndpointType : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    VendorIdentifier vendor{optional(), "vendor"};
    NodeInfo gatekeeper{optional(), "gatekeeper"};
    GatewayInfo gateway{optional(), "gateway"};
    NodeInfo mcu{optional(), "mcu"};
    NodeInfo terminal{optional(), "terminal"};
    asn1_boolean mc{this, "mc"};
    asn1_boolean undefinedNode{this, "undefinedNode"};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const endpoint_description& description) const;
    endpoint_description get(asn1_context& context) const;
};

// ---- Calls

struct Q954Details : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean conferenceCalling{this, "conferenceCalling"};
    asn1_boolean threePartyService{this, "threePartyService"};
    asn1_extension_marker more{this};
};

struct QseriesOptions : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean q932Full{this, "q932Full"};
    asn1_boolean q951Full{this, "q951Full"};
    asn1_boolean q952Full{this, "q952Full"};
    asn1_boolean q953Full{this, "q953Full"};
    asn1_boolean q955Full{this, "q955Full"};
    asn1_boolean q956Full{this, "q956Full"};
    asn1_boolean q957Full{this, "q957Full"};
    Q954Details q954Info{this, "q954Info"};
    asn1_extension_marker more{this};
};

struct CallIdentifier : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_array guid{this, "guid", 16};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const std::array<uint8_t, 16>& id) const;
};

struct CallType : asn1_choice {
    enum { pointToPoint };
    explicit CallType(asn1_place place) : asn1_choice(place, "callType", 4, extensible) {}
};

struct ProtocolIdentifier : asn1_object_identifier {
    explicit ProtocolIdentifier(asn1_place place)
        : asn1_object_identifier(place, "protocolIdentifier") {}

    void put_version(asn1_context& context, uint8_t version) const;
    uint8_t get_version(const asn1_context& context) const; // 0 when absent
};

std::optional<std::array<uint8_t, 16>> get_guid(const asn1_octet_array& guid,
                                                const asn1_context& context);

} // namespace tarv_os::h225
