// Call transfer (H.450.2).
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_transfer.h"

namespace tarv_os::h450 {

namespace {

struct with_identity : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_ia5_string callIdentity{this, "callIdentity", 0, 4, 3, 4, numeric_characters};
};

struct CTInitiateArg : with_identity {
    using with_identity::with_identity;
    EndpointAddress reroutingNumber{this, "reroutingNumber"};
    H450Extension argumentExtension{optional(), "argumentExtension"};
    asn1_extension_marker more{this};
};
using CTIdentifyRes = CTInitiateArg;

struct CTSetupArg : with_identity {
    using with_identity::with_identity;
    EndpointAddress transferringNumber{optional(), "transferringNumber"};
    H450Extension argumentExtension{optional(), "argumentExtension"};
    asn1_extension_marker more{this};
};

struct CTCompleteArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_enumerated endDesignation{this, "endDesignation", 2, extensible};
    EndpointAddress redirectionNumber{this, "redirectionNumber"};
    asn1_octet_string basicCallInfoElements{optional(), "basicCallInfoElements"};
    DisplayInfo redirectionInfo{optional(), "redirectionInfo"};
    asn1_enumerated callStatus{optional(), "callStatus", 2, extensible};
    H450Extension argumentExtension{optional(), "argumentExtension"};
    asn1_extension_marker more{this};
};

const CTIdentifyRes ctIdentifyRes{asn1_root, "ctIdentifyRes"};
const CTInitiateArg ctInitiateArg{asn1_root, "ctInitiateArg"};
const CTSetupArg ctSetupArg{asn1_root, "ctSetupArg"};
const CTCompleteArg ctCompleteArg{asn1_root, "ctCompleteArg"};

// The first character of an identity is in its lowest byte.
uint32_t identity_from(std::string_view characters) {
    uint32_t identity = 0;
    little_endian_reader(characters).number(std::min<size_t>(characters.size(), 4), identity);
    return identity;
}

void map_identity(fields& f, const with_identity& type, uint32_t& identity) {
    if (f.reading()) {
        identity = identity_from(type.callIdentity.get(f.context()));
        return;
    }
    std::vector<uint8_t> characters;
    little_endian_writer(characters).u32(identity);
    type.callIdentity.put(f.context(), text_in(characters));
}

// The event has the IPv4 address in the first four octets of `addr`.
constexpr auto map_rerouting = [](fields& f, const CTInitiateArg& type, auto& e) {
    aliases target{.number = e.rerouting, .name = e.name, .port = e.port};
    std::copy_n(e.addr.bytes.begin(), target.ip.size(), target.ip.begin());
    map_identity(f, type, e.id);
    f(type.reroutingNumber, target);
    e.rerouting = target.number;
    e.name = target.name;
    e.port = target.port;
    std::ranges::copy(target.ip, e.addr.bytes.begin());
};

void map_identify_result(fields& f, fty_event_ct_identify_result& e) {
    static uint16_t next_identity = 0;
    if (!f.reading() && !e.id)
        e.id = identity_from(
            std::to_string(std::exchange(next_identity, (next_identity + 1) % 10000)));
    map_rerouting(f, ctIdentifyRes, e);
}

void map_transfer_setup(fields& f, fty_event_ct_setup& e) {
    sig_party transferring{e.transferring, e.name};
    map_identity(f, ctSetupArg, e.id);
    f(ctSetupArg.transferringNumber, transferring);
    e.transferring = transferring.number;
    e.name = transferring.name;
}

// A private number is sent in two components: the plain number, and a private number that only
// marks the first one as private.
void map_transfer_complete(fields& f, fty_event_ct_complete& e) {
    fty_party& party = e.redirection;
    aliases all{.number = party.number, .name = party.name, .url = party.id};
    if (party.number.is_private())
        all.private_digits = party.number.digits().empty() ? "#" : party.number.digits();
    f(ctCompleteArg.endDesignation, e.end_designation);
    f(ctCompleteArg.redirectionNumber, all);
    f(ctCompleteArg.redirectionInfo, e.redirection_info);
    f.write_only(ctCompleteArg.callStatus, e.call_status);
    party = {all.number, all.name, all.url};
    if (!all.private_digits.empty())
        party.number = {party_number::private_plan, all.number.digits()};
}

} // namespace

operations transfer_operations() {
    return {
        {7, awaited, as<fty_event_ct_identify>(&dummy),
         as<fty_event_ct_identify_result>(&ctIdentifyRes, map_identify_result)},
        {8, notification, {&dummy}, {&dummy}}, // abandon
        {9, awaited, as<fty_event_ct_initiate>(ctInitiateArg, map_rerouting),
         as<fty_event_ct_initiate_result>(&dummy), bare},
        {10, awaited, as<fty_event_ct_setup>(&ctSetupArg, map_transfer_setup),
         as<fty_event_ct_setup_result>(&dummy), bare},
        {12, notification, as<fty_event_ct_complete>(&ctCompleteArg, map_transfer_complete)},
    };
}

} // namespace tarv_os::h450
