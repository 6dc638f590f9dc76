// The types of H.245 (version 10) that describe what a terminal can do and what a channel carries.
// Types and components have their published names.
#pragma once

#include "common/lib/asn1/descriptors.h"

namespace tarv_os::h245 {

// Most lists have 1 to 256 elements.
inline constexpr asn1_count one_to_256{9, 1};

struct H221NonStandard_h245 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 t35CountryCode{this, "t35CountryCode"};
    asn1_int8 t35Extension{this, "t35Extension"};
    asn1_int16 manufacturerCode{this, "manufacturerCode"};
};

struct NonStandardIdentifier_h245 : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_object_identifier object{this, "object"};
    H221NonStandard_h245 h221NonStandard{this, "h221NonStandard"};
};

struct NonStandardParameter_h245 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardIdentifier_h245 nonStandardIdentifier{this, "nonStandardIdentifier"};
    asn1_octet_string data{this, "data"};

    void put_own(asn1_context& context, byte_view octets) const;
    byte_view get_own(const asn1_context& context) const; // empty if it is from another vendor
};
using NonStandardSeq_h245 = asn1_list<NonStandardParameter_h245>;

// A CHOICE that begins with "nonStandard".
struct choice_or_non_standard : asn1_choice {
    using asn1_choice::asn1_choice;
    NonStandardParameter_h245 nonStandard{this, "nonStandard"};
};

// ---- Generic capabilities and data

struct CapabilityIdentifier : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_object_identifier standard{this, "standard"};
    H221NonStandard_h245 h221NonStandard{this, "h221NonStandard"};
    asn1_octet_string uuid{this, "uuid", 16, 16};
    asn1_ia5_string domainBased{this, "domainBased", 1, 64, 6};
    asn1_extension_marker more{this};
};

struct DataProtocolCapability : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_unknown modem_protocols{this, 6};
    asn1_extension_marker more{this};
    asn1_unknown later_protocols{this, 5};
    asn1_null tcp{this, "tcp"};
    asn1_null udp{this, "udp"};
};

// The two lists of parameters of a GenericCapability aren't declared, so they are not read.
struct GenericCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    CapabilityIdentifier capabilityIdentifier{this, "capabilityIdentifier"};
    asn1_int maxBitRate{optional(), "maxBitRate", 32};
    asn1_null collapsing{optional(), "collapsing"};
    asn1_null nonCollapsing{optional(), "nonCollapsing"};
    asn1_octet_string nonCollapsingRaw{optional(), "nonCollapsingRaw"};
    DataProtocolCapability transport{optional(), "transport"};
    asn1_extension_marker more{this};
};

struct T38FaxUdpOptions : asn1_sequence {
    enum error_correction { t38UDPFEC, t38UDPRedundancy };
    using asn1_sequence::asn1_sequence;
    asn1_ints t38FaxMaxBuffer{optional(), "t38FaxMaxBuffer"};
    asn1_int t38FaxMaxDatagram{optional(), "t38FaxMaxDatagram"};
    asn1_choice t38FaxUdpEC{this, "t38FaxUdpEC", 2, extensible};
};

struct T38FaxProfile : asn1_sequence {
    enum rate_management { localTCF, transferredTCF };
    using asn1_sequence::asn1_sequence;
    asn1_boolean fillBitRemoval{this, "fillBitRemoval"};
    asn1_boolean transcodingJBIG{this, "transcodingJBIG"};
    asn1_boolean transcodingMMR{this, "transcodingMMR"};
    asn1_extension_marker more{this};
    asn1_int8 version{this, "version"};
    asn1_choice t38FaxRateManagement{this, "t38FaxRateManagement", 2, extensible};
    T38FaxUdpOptions t38FaxUdpOptions{this, "t38FaxUdpOptions"};
};

struct T38fax : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    DataProtocolCapability t38FaxProtocol{this, "t38FaxProtocol"};
    T38FaxProfile t38FaxProfile{this, "t38FaxProfile"};
};

struct Application : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    DataProtocolCapability t120{this, "t120"};
    DataProtocolCapability dsm_cc{this, "dsm-cc"};
    DataProtocolCapability userData{this, "userData"};
    asn1_unknown t84{this};
    DataProtocolCapability t434{this, "t434"};
    DataProtocolCapability h224{this, "h224"};
    asn1_unknown nlpid{this};
    asn1_null dsvdControl{this, "dsvdControl"};
    DataProtocolCapability h222DataPartitioning{this, "h222DataPartitioning"};
    asn1_extension_marker more{this};
    asn1_unknown t30fax_and_t140{this, 2};
    T38fax t38fax{this, "t38fax"};
    asn1_unknown genericDataCapability{this};
};

struct DataApplicationCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Application application{this, "application"};
    asn1_int maxBitRate{this, "maxBitRate", 32};
    asn1_extension_marker more{this};
};

// ---- Video and audio

struct H261VideoCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int qcifMPI{optional(), "qcifMPI", 2};
    asn1_int cifMPI{optional(), "cifMPI", 2};
    asn1_boolean temporalSpatialTradeOffCapability{this, "temporalSpatialTradeOffCapability"};
    asn1_int maxBitRate{this, "maxBitRate", 15};
    asn1_boolean stillimageTransmission{this, "stillimageTransmission"};
    asn1_extension_marker more{this};
};

struct H263VideoCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int sqcifMPI{optional(), "sqcifMPI", 5};
    asn1_int qcifMPI{optional(), "qcifMPI", 5};
    asn1_int cifMPI{optional(), "cifMPI", 5};
    asn1_int cif4MPI{optional(), "cif4MPI", 5};
    asn1_int cif16MPI{optional(), "cif16MPI", 5};
    asn1_int maxBitRate{this, "maxBitRate", 18};
    asn1_boolean unrestrictedVector{this, "unrestrictedVector"};
    asn1_boolean arithmeticCoding{this, "arithmeticCoding"};
    asn1_boolean advancedPrediction{this, "advancedPrediction"};
    asn1_boolean pbFrames{this, "pbFrames"};
    asn1_boolean temporalSpatialTradeOffCapability{this, "temporalSpatialTradeOffCapability"};
    asn1_int hrd_B{optional(), "hrd_B", 19};
    asn1_int bppMaxKb{optional(), "bppMaxKb", 16};
    asn1_extension_marker more{this};
};

struct VideoCapability : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    H261VideoCapability h261VideoCapability{this, "h261VideoCapability"};
    asn1_unknown h262VideoCapability{this};
    H263VideoCapability h263VideoCapability{this, "h263VideoCapability"};
    asn1_unknown is11172VideoCapability{this};
    asn1_extension_marker more{this};
    GenericCapability genericVideoCapability{this, "genericVideoCapability"};
};

struct G7231 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 maxAl_sduAudioFrames{this, "maxAl_sduAudioFrames"};
    asn1_boolean silenceSuppression{this, "silenceSuppression"};
};

// Each number is the largest number of frames in a packet, from 1 to 256.
struct AudioCapability : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_int8 g711Alaw64k{this, "g711Alaw64k"};
    asn1_int8 g711Alaw56k{this, "g711Alaw56k"};
    asn1_int8 g711Ulaw64k{this, "g711Ulaw64k"};
    asn1_int8 g711Ulaw56k{this, "g711Ulaw56k"};
    asn1_int8 g722_64k{this, "g722-64k"};
    asn1_int8 g722_56k{this, "g722-56k"};
    asn1_int8 g722_48k{this, "g722-48k"};
    G7231 g7231{this, "g7231"};
    asn1_int8 g728{this, "g728"};
    asn1_int8 g729{this, "g729"};
    asn1_int8 g729AnnexA{this, "g729AnnexA"};
    asn1_unknown mpeg{this, 2};
    asn1_extension_marker more{this};
    asn1_int8 g729wAnnexB{this, "g729wAnnexB"};
    asn1_int8 g729AnnexAwAnnexB{this, "g729AnnexAwAnnexB"};
};

// ---- Security

struct MediaEncryptionAlgorithm : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_object_identifier algorithm{this, "algorithm"};
    asn1_extension_marker more{this};
};

struct AuthenticationCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    NonStandardParameter_h245 nonStandard{optional(), "nonStandard"};
    asn1_extension_marker more{this};
};
using IntegrityCapability = AuthenticationCapability;

struct EncryptionAuthenticationAndIntegrity : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_list<MediaEncryptionAlgorithm> encryptionCapability{
        optional(), "encryptionCapability", one_to_256, "mediaEncryptionAlgorithm"};
    AuthenticationCapability authenticationCapability{optional(), "authenticationCapability"};
    IntegrityCapability integrityCapability{optional(), "integrityCapability"};
    asn1_extension_marker more{this};
    GenericCapability genericH235SecurityCapability{this, "genericH235SecurityCapability"};
};

struct H235SecurityCapability : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EncryptionAuthenticationAndIntegrity encryptionAuthenticationAndIntegrity{
        this, "encryptionAuthenticationAndIntegrity"};
    asn1_int16 mediaCapability{this, "mediaCapability"};
    asn1_extension_marker more{this};
};

// ---- The capability set

struct UserInputCapability : asn1_choice {
    enum alternative { basicString = 1, iA5String, generalString, dtmf, hookflash };
    using asn1_choice::asn1_choice;
    NonStandardSeq_h245 nonStandard{this, "nonStandard", asn1_count{4, 1}, "nonStandardParameter"};
    asn1_unknown strings_and_signals{this, 5};
    asn1_extension_marker more{this};
};

struct Capability : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    VideoCapability receiveVideoCapability{this, "receiveVideoCapability"};
    VideoCapability transmitVideoCapability{this, "transmitVideoCapability"};
    VideoCapability receiveAndTransmitVideoCapability{this, "receiveAndTransmitVideoCapability"};
    AudioCapability receiveAudioCapability{this, "receiveAudioCapability"};
    AudioCapability transmitAudioCapability{this, "transmitAudioCapability"};
    AudioCapability receiveAndTransmitAudioCapability{this, "receiveAndTransmitAudioCapability"};
    DataApplicationCapability receiveDataApplicationCapability{this,
                                                               "receiveDataApplicationCapability"};
    DataApplicationCapability transmitDataApplicationCapability{
        this, "transmitDataApplicationCapability"};
    DataApplicationCapability receiveAndTransmitDataApplicationCapability{
        this, "receiveAndTransmitDataApplicationCapability"};
    asn1_unknown h233_encryption{this, 2};
    asn1_extension_marker more{this};
    asn1_unknown conferenceCapability{this};
    H235SecurityCapability h235SecurityCapability{this, "h235SecurityCapability"};
    asn1_unknown maxPendingReplacementFor{this};
    UserInputCapability receiveUserInputCapability{this, "receiveUserInputCapability"};
    UserInputCapability transmitUserInputCapability{this, "transmitUserInputCapability"};
    UserInputCapability receiveAndTransmitUserInputCapability{
        this, "receiveAndTransmitUserInputCapability"};
};

struct CapabilityTableEntry : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 capabilityTableEntryNumber{this, "capabilityTableEntryNumber"};
    Capability capability{optional(), "capability"};
};

struct AlternativeCapabilitySet : asn1_list<asn1_int16> {
    AlternativeCapabilitySet(asn1_place place, const char* name)
        : asn1_list(place, name, one_to_256, "capabilityTableEntryNumber") {}
};

struct CapabilityDescriptor : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 capabilityDescriptorNumber{this, "capabilityDescriptorNumber"};
    asn1_list<AlternativeCapabilitySet> simultaneousCapabilities{
        optional(), "simultaneousCapabilities", one_to_256, "alternativeCapabilitySet"};
};

struct MultiplexCapability : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_unknown other_multiplexes{this, 3};
    asn1_extension_marker more{this};
};

struct TerminalCapabilitySet : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 sequenceNumber{this, "sequenceNumber"};
    asn1_object_identifier protocolIdentifier{this, "protocolIdentifier"};
    MultiplexCapability multiplexCapability{optional(), "multiplexCapability"};
    asn1_list<CapabilityTableEntry> capabilityTable{optional(), "capabilityTable", one_to_256,
                                                    "capabilityTableEntry"};
    asn1_list<CapabilityDescriptor> capabilityDescriptors{optional(), "capabilityDescriptors",
                                                          one_to_256, "capabilityDescriptor"};
    asn1_extension_marker more{this};
};

// ---- Contents of a channel

struct MediaType : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    VideoCapability videoData{this, "videoData"};
    AudioCapability audioData{this, "audioData"};
    DataApplicationCapability data{this, "data"};
    asn1_extension_marker more{this};
};

struct H235Media : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EncryptionAuthenticationAndIntegrity encryptionAuthenticationAndIntegrity{
        this, "encryptionAuthenticationAndIntegrity"};
    MediaType mediaType{this, "mediaType"};
    asn1_extension_marker more{this};
};

struct DataType : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_unknown nonStandard{this};
    asn1_null nullData{this, "nullData"};
    VideoCapability videoData{this, "videoData"};
    AudioCapability audioData{this, "audioData"};
    DataApplicationCapability data{this, "data"};
    asn1_unknown encryptionData{this};
    asn1_extension_marker more{this};
    asn1_unknown h235Control{this};
    H235Media h235Media{this, "h235Media"};
};

// ---- Requested modes

struct AudioMode : choice_or_non_standard {
    enum alternative {
        g711Alaw64k = 1,
        g711Alaw56k,
        g711Ulaw64k,
        g711Ulaw56k,
        g722_64k,
        g729 = 9,
        g729AnnexA,
    };
    enum g7231_mode { silenceSuppressionLowRate = 2, silenceSuppressionHighRate };
    using choice_or_non_standard::choice_or_non_standard;
    asn1_unknown plain_modes{this, 10};
    asn1_choice g7231{this, "g7231", 4};
    asn1_unknown mpeg{this, 2};
    asn1_extension_marker more{this};
    asn1_int8 g729wAnnexB{this, "g729wAnnexB"};
    asn1_int8 g729AnnexAwAnnexB{this, "g729AnnexAwAnnexB"};
};

struct DataModeApplication : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_unknown other_applications{this, 9};
    asn1_extension_marker more{this};
    asn1_unknown t30fax_and_t140{this, 2};
    T38fax t38fax{this, "t38fax"};
    asn1_unknown genericDataMode{this};
};

struct DataMode : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    DataModeApplication application{this, "application"};
    asn1_int bitRate{this, "bitRate", 32};
    asn1_extension_marker more{this};
};

struct Type : choice_or_non_standard {
    using choice_or_non_standard::choice_or_non_standard;
    asn1_unknown videoMode{this};
    AudioMode audioMode{this, "audioMode"};
    DataMode dataMode{this, "dataMode"};
    asn1_unknown encryptionMode{this};
    asn1_extension_marker more{this};
};

} // namespace tarv_os::h245
