// The messages of H.245 (version 10). Channel numbers, like all integers, are stored less their
// lower bound.
#pragma once

#include "common/protocol/h323/h245/capability_types.h"
#include "common/protocol/h323/transport_address.h"

#include <optional>

namespace tarv_os::h245 {

// ---- Addresses

// The published types have an extension bit. Without it, the encoding differs only if the address
// starts at an octet boundary. It doesn't in any of our messages.
template <uint16_t Octets>
struct network_and_port : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_octet_array network{this, "network", Octets};
    asn1_int16 tsapIdentifier{this, "tsapIdentifier"};
};
using IPAddress_h245 = network_and_port<4>;
using IP6Address_h245 = network_and_port<16>;

struct UnicastAddress : asn1_choice {
    using asn1_choice::asn1_choice;
    IPAddress_h245 iPAddress{this, "iPAddress"};
    asn1_unknown iPXAddress{this};
    IP6Address_h245 iP6Address{this, "iP6Address"};
    asn1_unknown other_networks{this, 2};
    asn1_extension_marker more{this};
};

struct MulticastAddress : asn1_choice {
    using asn1_choice::asn1_choice;
    IPAddress_h245 iPAddress{this, "iPAddress"};
    asn1_unknown iP6Address{this};
    asn1_extension_marker more{this};
};

struct TransportAddress_h245 : asn1_choice {
    using asn1_choice::asn1_choice;
    UnicastAddress unicastAddress{this, "unicastAddress"};
    MulticastAddress multicastAddress{this, "multicastAddress"};
    asn1_extension_marker more{this};

    void put(asn1_context& context, const std::optional<transport_address>& address) const;
    std::optional<transport_address> get(const asn1_context& context) const; // only IP addresses
};

// ---- Logical channels

struct TerminalLabel : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 mcuNumber{this, "mcuNumber"};
    asn1_int8 terminalNumber{this, "terminalNumber"};
    asn1_extension_marker more{this};
};

struct H2250LogicalChannelParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardSeq_h245 nonStandard{optional(), "nonStandard", "nonStandardParameter"};
    asn1_int8 sessionID{this, "sessionID"};
    asn1_int8 associatedSessionID{optional(), "associatedSessionID"};
    TransportAddress_h245 mediaChannel{optional(), "mediaChannel"};
    asn1_boolean mediaGuaranteedDelivery{optional(), "mediaGuaranteedDelivery"};
    TransportAddress_h245 mediaControlChannel{optional(), "mediaControlChannel"};
    asn1_boolean mediaControlGuaranteedDelivery{optional(), "mediaControlGuaranteedDelivery"};
    asn1_boolean silenceSuppression{optional(), "silenceSuppression"};
    TerminalLabel destination{optional(), "destination"};
    asn1_int dynamicRTPPayloadType{optional(), "dynamicRTPPayloadType", 5};
    asn1_choice mediaPacketization{optional(), "mediaPacketization", 1, extensible};
    asn1_extension_marker more{this};
};

template <int OtherMultiplexes>
struct MultiplexParameters : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown other_multiplexes{this, OtherMultiplexes};
    asn1_extension_marker more{this};
    H2250LogicalChannelParameters h2250LogicalChannelParameters{this,
                                                                "h2250LogicalChannelParameters"};
};

struct MultiplexParameters_1 : MultiplexParameters<3> {
    using MultiplexParameters::MultiplexParameters;
    asn1_null none{this, "none"};
};

struct ForwardLogicalChannelParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 portNumber{optional(), "portNumber"};
    DataType dataType{this, "dataType"};
    MultiplexParameters_1 multiplexParameters{this, "multiplexParameters"};
    asn1_extension_marker more{this};
};

struct ReverseLogicalChannelParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    DataType dataType{this, "dataType"};
    MultiplexParameters<2> multiplexParameters{optional(), "multiplexParameters"};
    asn1_extension_marker more{this};
};

struct EncryptionSync : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter_h245 nonStandard{optional(), "nonStandard"};
    asn1_int8 syncFlag{this, "syncFlag"};
    asn1_octet_string h235Key{this, "h235Key", 1, 65535, 16};
    asn1_null escrowentry{optional(), "escrowentry"}; // a list that is not read
    asn1_extension_marker more{this};
};

// The common beginning of most messages about a channel.
struct about_channel : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 forwardLogicalChannelNumber{this, "forwardLogicalChannelNumber"};
};

struct only_channel : about_channel {
    using about_channel::about_channel;
    asn1_extension_marker more{this};
};

struct OpenLogicalChannel : about_channel {
    using about_channel::about_channel;
    ForwardLogicalChannelParameters forwardLogicalChannelParameters{
        this, "forwardLogicalChannelParameters"};
    ReverseLogicalChannelParameters reverseLogicalChannelParameters{
        optional(), "reverseLogicalChannelParameters"};
    asn1_extension_marker more{this};
    asn1_unknown separateStack{this};
    EncryptionSync encryptionSync{this, "encryptionSync"};
    asn1_unknown genericInformation{this};
};

struct ReverseLogicalChannelAckParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 reverseLogicalChannelNumber{this, "reverseLogicalChannelNumber"};
    asn1_int16 portNumber{optional(), "portNumber"};
    MultiplexParameters<1> multiplexParameters{optional(), "multiplexParameters"};
    asn1_extension_marker more{this};
};

struct H2250LogicalChannelAckParameters : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardSeq_h245 nonStandard{optional(), "nonStandard", "nonStandardParameter"};
    asn1_int sessionID{optional(), "sessionID", 8};
    TransportAddress_h245 mediaChannel{optional(), "mediaChannel"};
    TransportAddress_h245 mediaControlChannel{optional(), "mediaControlChannel"};
    asn1_int dynamicRTPPayloadType{optional(), "dynamicRTPPayloadType", 5};
    asn1_extension_marker more{this};
    asn1_boolean flowControlToZero{this, "flowControlToZero"};
};

struct ForwardMultiplexAckParameters : asn1_choice {
    using asn1_choice::asn1_choice;
    H2250LogicalChannelAckParameters h2250LogicalChannelAckParameters{
        this, "h2250LogicalChannelAckParameters"};
    asn1_extension_marker more{this};
};

struct OpenLogicalChannelAck : about_channel {
    using about_channel::about_channel;
    ReverseLogicalChannelAckParameters reverseLogicalChannelParameters{
        optional(), "reverseLogicalChannelParameters"};
    asn1_extension_marker more{this};
    asn1_unknown separateStack{this};
    ForwardMultiplexAckParameters forwardMultiplexAckParameters{this,
                                                                "forwardMultiplexAckParameters"};
    asn1_unknown encryptionSync{this};
};

struct OpenLogicalChannelReject : about_channel {
    using about_channel::about_channel;
    asn1_choice cause{this, "cause", 6, extensible};
    asn1_extension_marker more{this};
};

struct CloseLogicalChannel : about_channel {
    enum source_of_close { user, lcse };
    enum reason_of_close { unknown, reopen, reservationFailure };
    using about_channel::about_channel;
    asn1_choice source{this, "source", 2};
    asn1_extension_marker more{this};
    asn1_choice reason{this, "reason", 3, extensible};
};

struct RequestChannelClose : only_channel {
    using only_channel::only_channel;
    asn1_unknown qosCapability{this};
    asn1_choice reason{this, "reason", 3, extensible};
};

// ---- Other requests and responses

struct numbered : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 sequenceNumber{this, "sequenceNumber"};
};

struct only_numbered : numbered {
    using numbered::numbered;
    asn1_extension_marker more{this};
};

struct MasterSlaveDetermination : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 terminalType{this, "terminalType"};
    asn1_int statusDeterminationNumber{this, "statusDeterminationNumber", 24};
    asn1_extension_marker more{this};
};

struct MasterSlaveDeterminationAck : asn1_sequence {
    enum role { master, slave };
    using asn1_sequence::asn1_sequence;
    asn1_choice decision{this, "decision", 2};
    asn1_extension_marker more{this};
};

struct MasterSlaveDeterminationReject : asn1_sequence {
    enum cause_of_reject { identicalNumbers };
    using asn1_sequence::asn1_sequence;
    asn1_choice cause{this, "cause", 1, extensible};
    asn1_extension_marker more{this};
};

struct ModeElement : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Type type{this, "type"};
    asn1_boolean h223ModeParameters{optional(), "h223ModeParameters"}; // a structure, not read
    asn1_extension_marker more{this};
};

struct ModeDescription : asn1_list<ModeElement> {
    ModeDescription(asn1_place place, const char* name)
        : asn1_list(place, name, one_to_256, "modeElement") {}
};

struct RequestMode : numbered {
    using numbered::numbered;
    asn1_list<ModeDescription> requestModes{this, "requestModes", one_to_256, "modeDescription"};
    asn1_extension_marker more{this};
};

struct RequestModeAck : numbered {
    enum answer { willTransmitMostPreferredMode, willTransmitLessPreferredMode };
    using numbered::numbered;
    asn1_choice response{this, "response", 2, extensible};
    asn1_extension_marker more{this};
};

struct RequestModeReject : numbered {
    using numbered::numbered;
    asn1_choice cause{this, "cause", 3, extensible};
    asn1_extension_marker more{this};
};

struct RequestMessage : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown nonStandard{this};
    MasterSlaveDetermination masterSlaveDetermination{this, "masterSlaveDetermination"};
    TerminalCapabilitySet terminalCapabilitySet{this, "terminalCapabilitySet"};
    OpenLogicalChannel openLogicalChannel{this, "openLogicalChannel"};
    CloseLogicalChannel closeLogicalChannel{this, "closeLogicalChannel"};
    RequestChannelClose requestChannelClose{this, "requestChannelClose"};
    asn1_unknown multiplex_entries{this, 2};
    RequestMode requestMode{this, "requestMode"};
    only_numbered roundTripDelayRequest{this, "roundTripDelayRequest"};
    asn1_unknown maintenanceLoopRequest{this};
    asn1_extension_marker more{this};
};

struct ResponseMessage : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown nonStandard{this};
    MasterSlaveDeterminationAck masterSlaveDeterminationAck{this, "masterSlaveDeterminationAck"};
    MasterSlaveDeterminationReject masterSlaveDeterminationReject{this,
                                                                  "masterSlaveDeterminationReject"};
    only_numbered terminalCapabilitySetAck{this, "terminalCapabilitySetAck"};
    asn1_unknown terminalCapabilitySetReject{this};
    OpenLogicalChannelAck openLogicalChannelAck{this, "openLogicalChannelAck"};
    OpenLogicalChannelReject openLogicalChannelReject{this, "openLogicalChannelReject"};
    only_channel closeLogicalChannelAck{this, "closeLogicalChannelAck"};
    only_channel requestChannelCloseAck{this, "requestChannelCloseAck"};
    asn1_unknown close_reject_and_multiplex_entries{this, 5};
    RequestModeAck requestModeAck{this, "requestModeAck"};
    RequestModeReject requestModeReject{this, "requestModeReject"};
    only_numbered roundTripDelayResponse{this, "roundTripDelayResponse"};
    asn1_unknown maintenance_loop{this, 2};
    asn1_extension_marker more{this};
};

// ---- Commands and indications

struct SpecificRequest : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean multiplexCapability{this, "multiplexCapability"};
    asn1_list<asn1_int16> capabilityTableEntryNumbers{
        optional(), "capabilityTableEntryNumbers", asn1_count{16, 1}, "capabilityTableEntryNumber"};
    asn1_list<asn1_int8> capabilityDescriptorNumbers{
        optional(), "capabilityDescriptorNumbers", asn1_count{16, 1}, "capabilityDescriptorNumber"};
    asn1_extension_marker more{this};
};

struct SendTerminalCapabilitySet : asn1_choice {
    using asn1_choice::asn1_choice;
    SpecificRequest specificRequest{this, "specificRequest"};
    asn1_null genericRequest{this, "genericRequest"};
    asn1_extension_marker more{this};
};

struct Scope : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int16 logicalChannelNumber{this, "logicalChannelNumber"};
    asn1_int16 resourceID{this, "resourceID"};
    asn1_null wholeMultiplex{this, "wholeMultiplex"};
};

struct Restriction : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int maximumBitRate{this, "maximumBitRate", 24};
    asn1_null noRestriction{this, "noRestriction"};
};

struct FlowControlCommand : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Scope scope{this, "scope"};
    Restriction restriction{this, "restriction"};
    asn1_extension_marker more{this};
};

struct EndSessionCommand : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_null disconnect{this, "disconnect"};
    asn1_choice gstnOptions{this, "gstnOptions", 5, extensible};
    asn1_extension_marker more{this};
};

struct CommandMessage : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown non_standard_and_loop{this, 2};
    SendTerminalCapabilitySet sendTerminalCapabilitySet{this, "sendTerminalCapabilitySet"};
    asn1_unknown encryptionCommand{this};
    FlowControlCommand flowControlCommand{this, "flowControlCommand"};
    EndSessionCommand endSessionCommand{this, "endSessionCommand"};
    asn1_unknown miscellaneousCommand{this};
    asn1_extension_marker more{this};
};

struct Rtp : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int timestamp{optional(), "timestamp", 32};
    asn1_int expirationTime{optional(), "expirationTime", 32};
    asn1_int16 logicalChannelNumber{this, "logicalChannelNumber"};
    asn1_extension_marker more{this};
};

struct Signal : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_ia5_string signalType{this, "signalType", 1, 1};
    asn1_int16 duration{optional(), "duration"};
    Rtp rtp{optional(), "rtp"};
    asn1_extension_marker more{this};
};

struct UserInputIndication : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_ia5_string alphanumeric{this, "alphanumeric"};
    asn1_extension_marker more{this};
    asn1_unknown userInputSupportIndication{this};
    Signal signal{this, "signal"};
    asn1_unknown signalUpdate{this};
};

struct FunctionNotSupported : asn1_sequence {
    enum cause_of_failure { syntaxError, semanticError, unknownFunction };
    using asn1_sequence::asn1_sequence;
    asn1_choice cause{this, "cause", 3, extensible};
    asn1_octet_string returnedFunction{optional(), "returnedFunction"};
    asn1_extension_marker more{this};
};

struct IndicationMessage : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown first_indications{this, 4};
    only_channel openLogicalChannelConfirm{this, "openLogicalChannelConfirm"};
    asn1_unknown further_indications{this, 8};
    UserInputIndication userInput{this, "userInput"};
    asn1_extension_marker more{this};
    asn1_unknown later_indications{this, 4};
    FunctionNotSupported functionNotSupported{this, "functionNotSupported"};
};

struct MultimediaSystemControlMessage : asn1_choice {
    using asn1_choice::asn1_choice;
    RequestMessage requestMessage{this, "requestMessage"};
    ResponseMessage responseMessage{this, "responseMessage"};
    CommandMessage commandMessage{this, "commandMessage"};
    IndicationMessage indicationMessage{this, "indicationMessage"};
    asn1_extension_marker more{this};
};

extern const MultimediaSystemControlMessage control_message;

} // namespace tarv_os::h245
