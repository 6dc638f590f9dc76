// The user-user information of H.225.0 call signalling (version 5). The encoding contains the
// number of a type's extension additions, so those that we don't use are declared, too.
#pragma once

#include "common/protocol/h323/h225/feature_types.h"
#include "common/protocol/h323/h225/security_types.h"

namespace tarv_os::h225 {

// Messages of another protocol, each encoded on its own.
using OctetStrings = asn1_list<asn1_octet_string>;

struct FastStart : OctetStrings {
    explicit FastStart(asn1_place place) : OctetStrings(place, "fastStart", "openLogicalChannel") {}
};

struct PresentationIndicator : asn1_choice {
    enum { presentationAllowed, presentationRestricted, addressNotAvailable };
    explicit PresentationIndicator(asn1_place place)
        : asn1_choice(place, "presentationIndicator", 3, extensible) {}
};

struct ScreeningIndicator : asn1_enumerated {
    explicit ScreeningIndicator(asn1_place place)
        : asn1_enumerated(place, "screeningIndicator", 4, extensible) {}
};

struct Setup_UUIE : asn1_sequence {
    enum goal { create, callIndependentSupplementaryService = 4 };
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    TransportAddress h245Address{optional(), "h245Address"};
    SeqOfAliasAddress sourceAddress{optional(), "sourceAddress"};
    EndpointType sourceInfo{this, "sourceInfo"};
    SeqOfAliasAddress destinationAddress{optional(), "destinationAddress"};
    TransportAddress destCallSignalAddress{optional(), "destCallSignalAddress"};
    SeqOfAliasAddress destExtraCallInfo{optional(), "destExtraCallInfo"};
    asn1_list<asn1_int16> destExtraCRV{optional(), "destExtraCRV", "callReferenceValue"};
    asn1_boolean activeMC{this, "activeMC"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_choice conferenceGoal{this, "conferenceGoal", 3, extensible};
    QseriesOptions callService{optional(), "callService"};
    CallType callType{this};
    asn1_extension_marker more{this};
    TransportAddress sourceCallSignalAddress{this, "sourceCallSignalAddress"};
    AliasAddress remoteExtensionAddress{this, "remoteExtensionAddress"};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown h245_security_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    FastStart fastStart{this};
    asn1_boolean mediaWaitForConnect{this, "mediaWaitForConnect"};
    asn1_boolean canOverlapSend{this, "canOverlapSend"};
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    asn1_boolean multipleCalls{this, "multipleCalls"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
    asn1_unknown connection_parameters_and_language{this, 2};
    PresentationIndicator presentationIndicator{this};
    ScreeningIndicator screeningIndicator{this};
    asn1_unknown serviceControl{this};
    asn1_null symmetricOperationRequired{this, "symmetricOperationRequired"};
    asn1_unknown capacity_circuit_and_protocols{this, 3};
    SeqOfGenericData neededFeatures{this, "neededFeatures"};
    SeqOfGenericData desiredFeatures{this, "desiredFeatures"};
    SeqOfGenericData supportedFeatures{this, "supportedFeatures"};
    OctetStrings parallelH245Control{this, "parallelH245Control"};
    asn1_unknown additionalSourceAddresses{this};
    asn1_int hopCount{this, "hopCount", 5};
};

// The common beginning of CALL PROCEEDING and ALERTING.
struct Answer_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    EndpointType destinationInfo{this, "destinationInfo"};
    TransportAddress h245Address{optional(), "h245Address"};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown h245_security_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    FastStart fastStart{this};
    asn1_boolean multipleCalls{this, "multipleCalls"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
};

struct CallProceeding_UUIE : Answer_UUIE {
    using Answer_UUIE::Answer_UUIE;
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
    FeatureSet featureSet{this, "featureSet"};
};

struct Alerting_UUIE : Answer_UUIE {
    using Answer_UUIE::Answer_UUIE;
    SeqOfAliasAddress alertingAddress{this, "alertingAddress"};
    PresentationIndicator presentationIndicator{this};
    ScreeningIndicator screeningIndicator{this};
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
    asn1_unknown service_control_and_capacity{this, 2};
    FeatureSet featureSet{this, "featureSet"};
};

struct Connect_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    TransportAddress h245Address{optional(), "h245Address"};
    EndpointType destinationInfo{this, "destinationInfo"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown h245_security_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    FastStart fastStart{this};
    asn1_boolean multipleCalls{this, "multipleCalls"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
    asn1_unknown language{this};
    SeqOfAliasAddress connectedAddress{this, "connectedAddress"};
    PresentationIndicator presentationIndicator{this};
    ScreeningIndicator screeningIndicator{this};
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
    asn1_unknown service_control_and_capacity{this, 2};
    FeatureSet featureSet{this, "featureSet"};
};

struct Information_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    FastStart fastStart{this};
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
    asn1_unknown circuitInfo{this};
};

struct ReleaseComplete_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    asn1_choice reason{optional(), "reason", 12, extensible};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    SeqOfAliasAddress busyAddress{this, "busyAddress"};
    PresentationIndicator presentationIndicator{this};
    ScreeningIndicator screeningIndicator{this};
    asn1_unknown capacity_service_control_and_features{this, 3};
};

struct Facility_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    TransportAddress alternativeAddress{optional(), "alternativeAddress"};
    SeqOfAliasAddress alternativeAliasAddress{optional(), "alternativeAliasAddress",
                                              "alternativeAliasAddress"};
    asn1_octet_array conferenceID{optional(), "conferenceID", 16};
    asn1_choice reason{this, "reason", 4, extensible};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown extra_addresses_and_tokens{this, 3};
    CryptoTokens cryptoTokens{this};
    asn1_unknown conferences{this};
    TransportAddress startedH245Address{this, "h245Address"}; // read, but never written
    FastStart fastStart{this};
    asn1_boolean multipleCalls{this, "multipleCalls"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
    asn1_unknown service_control_and_circuit{this, 2};
    FeatureSet featureSet{this, "featureSet"};
    asn1_unknown destination_and_h245_security{this, 2};
};

struct SecurityServiceMode : asn1_choice {
    using asn1_choice::asn1_choice;
    NonStandardParameter nonStandard{this, "nonStandard"};
    asn1_unknown none_and_default{this, 2};
    asn1_extension_marker more{this};
};

struct SecurityCapabilities : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandard{optional(), "nonStandard"};
    SecurityServiceMode encryption{this, "encryption"};
    SecurityServiceMode authentication{this, "authentication"};
    SecurityServiceMode integrity{this, "integrity"};
    asn1_extension_marker more{this};
};

struct H245Security : asn1_choice {
    using asn1_choice::asn1_choice;
    NonStandardParameter nonStandard{this, "nonStandard"};
    asn1_unknown noSecurity{this};
    SecurityCapabilities tls{this, "tls"};
    SecurityCapabilities ipsec{this, "ipsec"};
    asn1_extension_marker more{this};
};

struct Progress_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    EndpointType destinationInfo{this, "destinationInfo"};
    TransportAddress h245Address{optional(), "h245Address"};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    H245Security h245SecurityMode{optional(), "h245SecurityMode"};
    asn1_list<ClearToken> tokens{optional(), "tokens", "Tokens"};
    CryptoTokens cryptoTokens{optional()};
    FastStart fastStart{optional()};
    asn1_extension_marker more{this};
    asn1_boolean multipleCalls{this, "multipleCalls"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
    asn1_null fastConnectRefused{this, "fastConnectRefused"};
};

// Also the layout of StatusInquiry_UUIE and SetupAcknowledge_UUIE.
struct Status_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_list<ClearToken> tokens{optional(), "tokens", "Tokens"};
    CryptoTokens cryptoTokens{optional()};
    asn1_extension_marker more{this};
};

struct Notify_UUIE : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ProtocolIdentifier protocolIdentifier{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown tokens{optional()};
    CryptoTokens cryptoTokens{optional()};
    asn1_extension_marker more{this};
};

struct H323_MESSAGE_BODY : asn1_choice {
    using asn1_choice::asn1_choice;
    Setup_UUIE setup{this, "setup"};
    CallProceeding_UUIE callProceeding{this, "callProceeding"};
    Connect_UUIE connect{this, "connect"};
    Alerting_UUIE alerting{this, "alerting"};
    Information_UUIE information{this, "information"};
    ReleaseComplete_UUIE releaseComplete{this, "releaseComplete"};
    Facility_UUIE facility{this, "facility"};
    asn1_extension_marker more{this};
    Progress_UUIE progress{this, "progress"};
    asn1_null empty{this, "empty"};
    Status_UUIE status{this, "status"};
    Status_UUIE statusInquiry{this, "statusInquiry"};
    Status_UUIE setupAcknowledge{this, "setupAcknowledge"};
    Notify_UUIE notify{this, "notify"};
};

struct TunnelledProtocolAlternateID : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_ia5_string protocolType{this, "protocolType", 1, 64, 6};
    asn1_ia5_string protocolVariant{optional(), "protocolVariant", 1, 64, 6};
    asn1_extension_marker more{this};
};

struct TunnelledProtocol : asn1_sequence {
    struct Id : asn1_choice {
        using asn1_choice::asn1_choice;
        asn1_object_identifier tunnelledProtocolObjectID{this, "tunnelledProtocolObjectID"};
        TunnelledProtocolAlternateID tunnelledProtocolAlternateID{this,
                                                                  "tunnelledProtocolAlternateID"};
        asn1_extension_marker more{this};
    };
    using asn1_sequence::asn1_sequence;
    Id id{this, "id"};
    asn1_ia5_string subIdentifier{optional(), "subIdentifier", 1, 64, 6};
    asn1_extension_marker more{this};
};

struct TunnelledSignallingMessage : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    TunnelledProtocol tunnelledProtocolID{this, "tunnelledProtocolID"};
    OctetStrings messageContent{this, "messageContent"};
    asn1_null tunnellingRequired{optional(), "tunnellingRequired"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
};

struct H323_UU_PDU : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    H323_MESSAGE_BODY h323_message_body{this, "h323_message_body"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    OctetStrings h4501SupplementaryService{this, "h4501SupplementaryService"};
    asn1_boolean h245Tunneling{this, "h245Tunneling"};
    OctetStrings h245Control{this, "h245Control"};
    asn1_unknown non_standard_control_and_linkage{this, 2};
    TunnelledSignallingMessage tunnelledSignallingMessage{this, "tunnelledSignallingMessage"};
    asn1_null provisionalRespToH245Tunneling{this, "provisionalRespToH245Tunneling"};
    asn1_unknown stimulusControl{this};
    SeqOfGenericData seqOfGenericData{this, "seqOfGenericData"};
};

struct USER_DATA : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 protocol_discriminator{this, "protocol_discriminator"};
    asn1_octet_string user_information{this, "user_information", 1, 131, 8};
    asn1_extension_marker more{this};
};

struct H323_UserInformation : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    H323_UU_PDU h323_uu_pdu{this, "h323_uu_pdu"};
    USER_DATA user_data{optional(), "user_data"};
    asn1_extension_marker more{this};
};

extern const H323_UserInformation h323_UserInformation;

} // namespace tarv_os::h225
