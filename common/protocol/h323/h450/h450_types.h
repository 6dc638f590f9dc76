// The envelope of H.450.1 and the types that the services share. Each service has its own types in
// its file. Where they differ from the published ones, they match our devices in the field.
#pragma once

#include "common/protocol/h323/h225/common_types.h"

namespace tarv_os::h450 {

// ---- Remote operations

// Standard operations are numbered from 0. Our vendor's operations are object identifiers, numbered
// down from -1.
struct Code : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_int local{this, "local"};
    asn1_object_identifier global{this, "global"};

    void put(asn1_context& context, int code) const;
    std::optional<int> get(const asn1_context& context) const; // none if it is from another vendor
};

// The argument or result of the operation with this code.
struct operation_value final : asn1_any {
    enum role { argument, result };
    operation_value(asn1_place place, const char* name, const Code& code, role is)
        : asn1_any(place, name), code(code), is(is) {}
    const asn1* get_type(const asn1_context& context) const override;
    const Code& code;
    const role is;
};

struct H450Error final : asn1_any {
    using asn1_any::asn1_any;
};

struct Invoke : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int16 invokeId{this, "invokeId"};
    asn1_int linkId{optional(), "linkId"};
    Code opcode{this, "opcode"};
    operation_value h450Argument{optional(), "h450Argument", opcode, operation_value::argument};
};

struct ReturnResult : asn1_sequence {
    struct Result : asn1_sequence {
        using asn1_sequence::asn1_sequence;
        Code opcode{this, "opcode"};
        operation_value h450Result{this, "h450Result", opcode, operation_value::result};
    };
    using asn1_sequence::asn1_sequence;
    asn1_ints invokeId{this, "invokeId"};
    Result result{optional(), "result"};
};

struct ReturnError : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_ints invokeId{this, "invokeId"};
    Code errcode{this, "errcode"};
    H450Error h450Error{optional(), "h450Error"};
};

struct Reject : asn1_sequence {
    struct Problem : asn1_choice {
        using asn1_choice::asn1_choice;
        asn1_int general{this, "general"};
        asn1_int invoke{this, "invoke"};
        asn1_int returnResult{this, "returnResult"};
        asn1_int returnError{this, "returnError"};
    };
    using asn1_sequence::asn1_sequence;
    asn1_int invokeId{this, "invokeId"};
    Problem problem{this, "problem"};
};

struct ROS : asn1_choice {
    using asn1_choice::asn1_choice;
    Invoke invoke{this, "invoke"};
    ReturnResult result{this, "result"};
    ReturnError returnError{this, "returnError"};
    Reject reject{this, "reject"};
};

struct NetworkFacilityExtension : asn1_sequence {
    enum entity { endpoint, anyEntity };
    using asn1_sequence::asn1_sequence;
    asn1_choice sourceEntity{this, "sourceEntity", 2, extensible};
    h225::AliasAddress sourceEntityAddress{optional(), "sourceEntityAddress"};
    asn1_choice destinationEntity{this, "destinationEntity", 2, extensible};
    h225::AliasAddress destinationEntityAddress{optional(), "destinationEntityAddress"};
    asn1_extension_marker more{this};
};

struct ServiceApdu : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_list<ROS> rosApdus{this, "rosApdus", "h4501"};
    asn1_extension_marker more{this};
};

struct H4501SupplementaryService : asn1_sequence {
    enum interpretation { discardAnyUnrecognizedInvokePdu };
    using asn1_sequence::asn1_sequence;
    NetworkFacilityExtension networkFacilityExtension{optional(), "networkFacilityExtension"};
    asn1_choice interpretationApdu{optional(), "interpretationApdu", 3, extensible};
    ServiceApdu serviceApdu{this, "serviceApdu"};
    asn1_extension_marker more{this};
};

extern const H4501SupplementaryService h4501;

// ---- Common parts of arguments

struct EndpointAddress : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    h225::SeqOfAliasAddress destinationAddress{this, "destinationAddress"};
    h225::AliasAddress remoteExtensionAddress{optional(), "remoteExtensionAddress"};
    asn1_extension_marker more{this};
};

struct DisplayInfo : asn1_word_string {
    DisplayInfo(asn1_place place, const char* name) : asn1_word_string(place, name, 1, 128, 7) {}
};

inline constexpr const char* numeric_characters = " 012345678901234";

// ---- Extensions. A standard one, "extensionSeq", has contents that can't be read.

struct H450Extension : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_null extensionSeq{this, "extensionSeq"};
    h225::NonStandardParameter nonStandardData{this, "nonStandardData"};
};

struct TarvelonicsGroupIndicationOnExt : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean inbound{this, "inbound"};
    asn1_int sigState{this, "sigState"};
    asn1_int duration{this, "duration"};
    asn1_extension_marker more{this};
    asn1_octet_string memberName{this, "memberName"};
    asn1_octet_string toRetrieveName{this, "toRetrieveName"};
    asn1_octet_string retrieveName{this, "retrieveName"};
};

struct TarvelonicsH450Ext : asn1_choice {
    using asn1_choice::asn1_choice;
    TarvelonicsGroupIndicationOnExt groupIndicationOnExt{this, "groupIndicationOnExt"};
    asn1_extension_marker more{this};
};
extern const TarvelonicsH450Ext tarvelonicsH450Ext;

struct TarvelonicsH450Data final : asn1_any {
    using asn1_any::asn1_any;
    const asn1* get_type(const asn1_context& context) const override;
};

struct NonStandardParameter_h450 : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    h225::NonStandardIdentifier nonStandardIdentifier{this, "nonStandardIdentifier"};
    TarvelonicsH450Data data{this, "data"};
};
extern const NonStandardParameter_h450 tarvelonicsParameter;

struct H450MixedExtension : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_null extensionSeq{this, "extensionSeq"};
    asn1_shared own{this, tarvelonicsParameter};

    // Chooses `own`, which contains tarvelonicsH450Ext.
    void choose_own(asn1_context& context) const;
};
using SeqOfH450MixedExtension = asn1_list<H450MixedExtension>;

// The list of extensions for hold, waiting and completion. Traces show another name for its
// elements.
struct ExtensionArgs : SeqOfH450MixedExtension {
    ExtensionArgs(asn1_place place, const char* name)
        : SeqOfH450MixedExtension(place, name, "destinationAddress") {}
};

// An argument or result that has only extensions.
struct only_extensions : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

extern const H450Extension dummy;

} // namespace tarv_os::h450
