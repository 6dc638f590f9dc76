// The RAS messages of H.225.0 (version 5). The encoding contains the number of a type's extension
// additions, so those that we don't use are declared, too.
#pragma once

#include "common/protocol/h323/h225/security_types.h"

namespace tarv_os::h225 {

struct TransportAddresses : asn1_list<TransportAddress> {
    TransportAddresses(asn1_place place, const char* name)
        : asn1_list(place, name, "transportAddress") {}
};

// The common beginning of all messages but InfoRequestResponse.
struct Numbered : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 requestSeqNum{this, "requestSeqNum"};
};

// The common beginning of discovery and registration messages.
struct Versioned : Numbered {
    using Numbered::Numbered;
    ProtocolIdentifier protocolIdentifier{this};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
};

// ---- Discovery

struct AuthenticationMechanism : asn1_choice {
    enum { dhExch, pwdSymEnc, pwdHash };
    using asn1_choice::asn1_choice;
    asn1_unknown without_contents{this, 6};
    H235NonStandardParameter nonStandard{this, "nonStandard"};
    asn1_extension_marker more{this};
    asn1_unknown authenticationBES{this};
};

struct GatekeeperRequest : Versioned {
    using Versioned::Versioned;
    TransportAddress rasAddress{this, "rasAddress"};
    EndpointType endpointType{this, "endpointType"};
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    QseriesOptions callServices{optional(), "callServices"};
    SeqOfAliasAddress endpointAlias{optional(), "endpointAlias"};
    asn1_extension_marker more{this};
    asn1_unknown alternates_and_tokens{this, 3};
    asn1_list<AuthenticationMechanism> authenticationCapability{this, "authenticationCapability",
                                                                "authenticationMechanism"};
    asn1_list<asn1_object_identifier> algorithmOIDs{this, "algorithmOIDs", "OID"};
    asn1_unknown integrity{this, 2};
    asn1_null supportsAltGK{this, "supportsAltGK"};
};

struct GatekeeperConfirm : Versioned {
    using Versioned::Versioned;
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    TransportAddress rasAddress{this, "rasAddress"};
    asn1_extension_marker more{this};
    asn1_unknown alternateGatekeeper{this};
    AuthenticationMechanism authenticationMode{this, "authenticationMode"};
    asn1_unknown tokens{this, 2};
    asn1_object_identifier algorithmOID{this, "algorithmOID"};
    asn1_unknown integrity{this, 2};
};

struct AlternateGK : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    TransportAddress rasAddress{this, "rasAddress"};
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    asn1_boolean needToRegister{this, "needToRegister"};
    asn1_int priority{this, "priority", 7};
    asn1_extension_marker more{this};
};

struct AltGKInfo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_list<AlternateGK> alternateGatekeeper{this, "alternateGatekeeper"};
    asn1_boolean altGKisPermanent{this, "altGKisPermanent"};
    asn1_extension_marker more{this};
};

struct GatekeeperReject : Versioned {
    enum { resourceUnavailable };
    using Versioned::Versioned;
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    asn1_choice rejectReason{this, "rejectReason", 4, extensible};
    asn1_extension_marker more{this};
    AltGKInfo altGKInfo{this, "altGKInfo"};
    asn1_unknown tokens_and_integrity{this, 3};
};

// ---- Registration

struct RegistrationRequest : Versioned {
    using Versioned::Versioned;
    asn1_boolean discoveryComplete{this, "discoveryComplete"};
    TransportAddresses callSignalAddress{this, "callSignalAddress"};
    TransportAddresses rasAddress{this, "rasAddress"};
    EndpointType terminalType{this, "terminalType"};
    SeqOfAliasAddress terminalAlias{optional(), "terminalAlias"};
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    VendorIdentifier endpointVendor{this, "endpointVendor"};
    asn1_extension_marker more{this};
    asn1_unknown alternateEndpoints{this};
    asn1_int timeToLive{this, "timeToLive", 32};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_boolean keepAlive{this, "keepAlive"};
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    asn1_boolean willSupplyUUIEs{this, "willSupplyUUIEs"};
};

struct PreGrantedARQ : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean makeCall{this, "makeCall"};
    asn1_boolean useGKCallSignalAddressToMakeCall{this, "useGKCallSignalAddressToMakeCall"};
    asn1_boolean answerCall{this, "answerCall"};
    asn1_boolean useGKCallSignalAddressToAnswer{this, "useGKCallSignalAddressToAnswer"};
    asn1_extension_marker more{this};
};

struct RegistrationConfirm : Versioned {
    using Versioned::Versioned;
    TransportAddresses callSignalAddress{this, "callSignalAddress"};
    SeqOfAliasAddress terminalAlias{optional(), "terminalAlias"};
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    asn1_extension_marker more{this};
    asn1_unknown alternateGatekeeper{this};
    asn1_int timeToLive{this, "timeToLive", 32};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_boolean willRespondToIRR{this, "willRespondToIRR"};
    PreGrantedARQ preGrantedARQ{this, "preGrantedARQ"};
    asn1_boolean maintainConnection{this, "maintainConnection"};
};

struct RegistrationRejectReason : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown of_discovery_and_addresses{this, 4};
    SeqOfAliasAddress duplicateAlias{this, "duplicateAlias"};
    asn1_unknown of_type_and_transport{this, 3};
    asn1_extension_marker more{this};
};

struct RegistrationReject : Versioned {
    using Versioned::Versioned;
    RegistrationRejectReason rejectReason{this, "rejectReason"};
    Identifier gatekeeperIdentifier{optional(), "gatekeeperIdentifier"};
    asn1_extension_marker more{this};
    AltGKInfo altGKInfo{this, "altGKInfo"};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

struct UnregistrationRequest : Numbered {
    enum { reregistrationRequired };
    using Numbered::Numbered;
    TransportAddresses callSignalAddress{this, "callSignalAddress"};
    SeqOfAliasAddress endpointAlias{optional(), "endpointAlias"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    Identifier endpointIdentifier{optional(), "endpointIdentifier"};
    asn1_extension_marker more{this};
    asn1_unknown alternates_gatekeeper_and_tokens{this, 3};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_choice reason{this, "reason", 4, extensible};
};

// The layout of UnregistrationConfirm and DisengageConfirm.
struct Confirm : Numbered {
    using Numbered::Numbered;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

struct UnregistrationReject : Numbered {
    using Numbered::Numbered;
    asn1_choice rejectReason{this, "rejectReason", 3, extensible};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown alternates_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

// ---- Calls

struct CallModel : asn1_choice {
    enum { direct, gatekeeperRouted };
    explicit CallModel(asn1_place place) : asn1_choice(place, "callModel", 2, extensible) {}
};

struct AdmissionRequest : Numbered {
    using Numbered::Numbered;
    CallType callType{this};
    CallModel callModel{optional()};
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    SeqOfAliasAddress destinationInfo{optional(), "destinationInfo"};
    TransportAddress destCallSignalAddress{optional(), "destCallSignalAddress"};
    SeqOfAliasAddress destExtraCallInfo{optional(), "destExtraCallInfo"};
    SeqOfAliasAddress srcInfo{this, "srcInfo"};
    TransportAddress srcCallSignalAddress{optional(), "srcCallSignalAddress"};
    asn1_int bandWidth{this, "bandWidth", 32};
    asn1_int16 callReferenceValue{this, "callReferenceValue"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    QseriesOptions callServices{optional(), "callServices"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_boolean activeMC{this, "activeMC"};
    asn1_boolean answerCall{this, "answerCall"};
    asn1_extension_marker more{this};
    asn1_boolean canMapAlias{this, "canMapAlias"};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown alternatives_gatekeeper_and_tokens{this, 4};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrity_and_qos{this, 2};
    asn1_boolean willSupplyUUIEs{this, "willSupplyUUIEs"};
};

struct UUIEsRequested : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean setup{this, "setup"};
    asn1_boolean callProceeding{this, "callProceeding"};
    asn1_boolean connect{this, "connect"};
    asn1_boolean alerting{this, "alerting"};
    asn1_boolean information{this, "information"};
    asn1_boolean releaseComplete{this, "releaseComplete"};
    asn1_boolean facility{this, "facility"};
    asn1_boolean progress{this, "progress"};
    asn1_boolean empty{this, "empty"};
    asn1_extension_marker more{this};
    asn1_boolean status{this, "status"};
    asn1_boolean statusInquiry{this, "statusInquiry"};
    asn1_boolean setupAcknowledge{this, "setupAcknowledge"};
    asn1_boolean notify{this, "notify"};
};

struct AdmissionConfirm : Numbered {
    using Numbered::Numbered;
    asn1_int bandWidth{this, "bandWidth", 32};
    CallModel callModel{this};
    TransportAddress destCallSignalAddress{this, "destCallSignalAddress"};
    asn1_int16 irrFrequency{optional(), "irrFrequency"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown destinations_and_tokens{this, 6};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrity_and_qos{this, 2};
    asn1_boolean willRespondToIRR{this, "willRespondToIRR"};
    UUIEsRequested uuiesRequested{this, "uuiesRequested"};
    asn1_unknown later_additions{this, 9};
};

struct AdmissionReject : Numbered {
    using Numbered::Numbered;
    asn1_choice rejectReason{this, "rejectReason", 8, extensible};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown alternates_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    asn1_unknown later_additions{this, 4};
};

struct BandwidthRequest : Numbered {
    using Numbered::Numbered;
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_int16 callReferenceValue{this, "callReferenceValue"};
    CallType callType{optional()};
    asn1_int bandWidth{this, "bandWidth", 32};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown gatekeeper_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_boolean answeredCall{this, "answeredCall"};
};

struct BandwidthConfirm : Numbered {
    using Numbered::Numbered;
    asn1_int bandWidth{this, "bandWidth", 32};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

struct DisengageRequest : Numbered {
    enum { forcedDrop, normalDrop };
    using Numbered::Numbered;
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_int16 callReferenceValue{this, "callReferenceValue"};
    asn1_choice disengageReason{this, "disengageReason", 3, extensible};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown gatekeeper_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_boolean answeredCall{this, "answeredCall"};
};

// As published, nonStandardData is in the root. This stack neither writes nor reads it.
struct DisengageReject : Numbered {
    enum { notRegistered };
    using Numbered::Numbered;
    asn1_choice rejectReason{this, "rejectReason", 2, extensible};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown alternates_and_tokens{this, 2};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

// ---- Information

struct InfoRequest : Numbered {
    using Numbered::Numbered;
    asn1_int16 callReferenceValue{this, "callReferenceValue"};
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    TransportAddress replyAddress{optional(), "replyAddress"};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrity_and_uuies{this, 2};
};

struct TransportChannelInfo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    TransportAddress sendAddress{optional(), "sendAddress"};
    TransportAddress recvAddress{optional(), "recvAddress"};
    asn1_extension_marker more{this};
};

struct RTPSession : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    TransportChannelInfo rtpAddress{this, "rtpAddress"};
    TransportChannelInfo rtcpAddress{this, "rtcpAddress"};
    asn1_octet_string cname{this, "cname"};
    asn1_int ssrc{this, "ssrc", 32};
    asn1_int8 sessionId{this, "sessionId"};
    asn1_list<asn1_int8> associatedSessionIds{this, "associatedSessionIds"};
    asn1_extension_marker more{this};
};

struct CallInfo : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_int16 callReferenceValue{this, "callReferenceValue"};
    asn1_octet_array conferenceID{this, "conferenceID", 16};
    asn1_boolean originator{optional(), "originator"};
    asn1_list<RTPSession> audio{optional(), "audio"};
    asn1_list<RTPSession> video{optional(), "video"};
    asn1_list<TransportChannelInfo> data{optional(), "data"};
    TransportChannelInfo h245{this, "h245"};
    TransportChannelInfo callSignaling{this, "callSignaling"};
    CallType callType{this};
    asn1_int bandWidth{this, "bandWidth", 32};
    CallModel callModel{this};
    asn1_extension_marker more{this};
    CallIdentifier callIdentifier{this, "callIdentifier"};
    asn1_unknown tokens{this, 2};
    asn1_list<asn1_octet_array> substituteConfIDs{this, "substituteConfIDs", "seq", uint16_t{16}};
    asn1_unknown pdu{this};
};

struct InfoRequestResponse : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter nonStandardData{optional(), "nonStandardData"};
    asn1_int16 requestSeqNum{this, "requestSeqNum"};
    EndpointType endpointType{this, "endpointType"};
    Identifier endpointIdentifier{this, "endpointIdentifier"};
    TransportAddress rasAddress{this, "rasAddress"};
    TransportAddresses callSignalAddress{this, "callSignalAddress"};
    SeqOfAliasAddress endpointAlias{optional(), "endpointAlias"};
    asn1_list<CallInfo> perCallInfo{optional(), "perCallInfo", "CallInfo"};
    asn1_extension_marker more{this};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
    asn1_boolean needResponse{this, "needResponse"};
};

struct NonStandardMessage : Numbered {
    using Numbered::Numbered;
    NonStandardParameter nonStandardData{this, "nonStandardData"};
    asn1_extension_marker more{this};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
};

struct UnknownMessageResponse : Numbered {
    using Numbered::Numbered;
    asn1_extension_marker more{this};
    asn1_unknown tokens{this};
    CryptoTokens cryptoTokens{this};
    asn1_unknown integrityCheckValue{this};
};

struct RasMessageType : asn1_choice {
    using asn1_choice::asn1_choice;
    GatekeeperRequest gatekeeperRequest{this, "gatekeeperRequest"};
    GatekeeperConfirm gatekeeperConfirm{this, "gatekeeperConfirm"};
    GatekeeperReject gatekeeperReject{this, "gatekeeperReject"};
    RegistrationRequest registrationRequest{this, "registrationRequest"};
    RegistrationConfirm registrationConfirm{this, "registrationConfirm"};
    RegistrationReject registrationReject{this, "registrationReject"};
    UnregistrationRequest unregistrationRequest{this, "unregistrationRequest"};
    Confirm unregistrationConfirm{this, "unregistrationConfirm"};
    UnregistrationReject unregistrationReject{this, "unregistrationReject"};
    AdmissionRequest admissionRequest{this, "admissionRequest"};
    AdmissionConfirm admissionConfirm{this, "admissionConfirm"};
    AdmissionReject admissionReject{this, "admissionReject"};
    BandwidthRequest bandwidthRequest{this, "bandwidthRequest"};
    BandwidthConfirm bandwidthConfirm{this, "bandwidthConfirm"};
    asn1_unknown bandwidthReject{this};
    DisengageRequest disengageRequest{this, "disengageRequest"};
    Confirm disengageConfirm{this, "disengageConfirm"};
    DisengageReject disengageReject{this, "disengageReject"};
    asn1_unknown location{this, 3};
    InfoRequest infoRequest{this, "infoRequest"};
    InfoRequestResponse infoRequestResponse{this, "infoRequestResponse"};
    NonStandardMessage nonStandardMessage{this, "nonStandardMessage"};
    UnknownMessageResponse unknownMessageResponse{this, "unknownMessageResponse"};
    asn1_extension_marker more{this};
    asn1_unknown later_messages{this, 5};
};

extern const RasMessageType RasMessage;

} // namespace tarv_os::h225
