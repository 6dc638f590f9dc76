// The generic data of H.225.0, which announce and use features (H.460).
#pragma once

#include "common/protocol/h323/h225/common_types.h"

namespace tarv_os::h225 {

struct GenericIdentifier : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_inte standard{this, "standard", 12, 16383};
    asn1_object_identifier oid{this, "oid"};
    asn1_octet_array nonStandard{this, "nonStandard", 16};
    asn1_extension_marker more{this};
};

struct Content : asn1_choice {
    using asn1_choice::asn1_choice;
    asn1_octet_string raw{this, "raw"};
    asn1_ia5_string text{this, "text"};
    asn1_word_string unicode{this, "unicode"};
    asn1_boolean boolean{this, "bool"};
    asn1_int8 number8{this, "number8"};
    asn1_int16 number16{this, "number16"};
    asn1_int number32{this, "number32", 32};
    GenericIdentifier id{this, "id"};
    AliasAddress alias{this, "alias"};
    TransportAddress transport{this, "transport"};
    asn1_unknown compound_and_nested{this, 2};
    asn1_extension_marker more{this};
};

struct EnumeratedParameter : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    GenericIdentifier id{this, "id"};
    Content content{optional(), "content"};
    asn1_extension_marker more{this};
};

// Older firmware has a layout of its own: the parameters are mandatory and counted in one octet.
struct GenericData : asn1_sequence {
    enum layout : bool { older, published };
    GenericData(asn1_place place, const char* name, layout form)
        : asn1_sequence(place, name),
          parameters({this, form == published}, "parameters",
                     asn1_count{form == published ? uint8_t{16} : uint8_t{9}, 1}, "seq") {}

    GenericIdentifier id{this, "id"};
    asn1_list<EnumeratedParameter> parameters;
    asn1_extension_marker more{this};
};

// The published layout is used in contexts whose `user` isn't 0.
struct SeqOfGenericData : asn1_sequence_of {
    using asn1_sequence_of::asn1_sequence_of;
    GenericData seq{this, "seq", GenericData::older};
    GenericData seqx{this, "seqx", GenericData::published};

    // Extended fast connect (H.460.6): bit n is parameter n + 1. Without bits, no element is
    // written.
    void put_efc(asn1_context& context, uint8_t bits) const;
    uint8_t get_efc(asn1_context& context) const;

    // A RAS message (H.460.17); empty if there is none.
    void put_ras(asn1_context& context, const packet& message) const;
    packet get_ras(asn1_context& context) const;
};

struct FeatureSet : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean replacementFeatureSet{this, "replacementFeatureSet"};
    SeqOfGenericData neededFeatures{optional(), "neededFeatures"};
    SeqOfGenericData desiredFeatures{optional(), "desiredFeatures"};
    SeqOfGenericData supportedFeatures{optional(), "supportedFeatures"};
    asn1_extension_marker more{this};
};

} // namespace tarv_os::h225
