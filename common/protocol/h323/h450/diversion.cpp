// Call diversion (H.450.3).
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_diversion.h"

namespace tarv_os::h450 {

namespace {

template <uint8_t Values>
struct one_of : asn1_enumerated {
    one_of(asn1_place place, const char* name) : asn1_enumerated(place, name, Values, extensible) {}
};
using Procedure = one_of<4>;
using DiversionReason = one_of<4>;
using SubscriptionOption = one_of<3>;
using DivertedService = one_of<1>;
constexpr int all_services = 0;

// ---- Settings

struct ActivateDiversionQArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Procedure procedure{this, "procedure"};
    DivertedService basicService{this, "basicService"};
    EndpointAddress divertedToAddress{this, "divertedToAddress"};
    EndpointAddress servedUserNr{this, "servedUserNr"};
    EndpointAddress activatingUserNr{this, "activatingUserNr"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct DeactivateDiversionQArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Procedure procedure{this, "procedure"};
    DivertedService basicService{this, "basicService"};
    EndpointAddress servedUserNr{this, "servedUserNr"};
    EndpointAddress deactivatingUserNr{this, "deactivatingUserNr"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct InterrogateDiversionQArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    Procedure procedure{this, "procedure"};
    DivertedService basicService{optional(), "basicService"};
    EndpointAddress servedUserNr{this, "servedUserNr"};
    EndpointAddress interrogatingUserNr{this, "interrogatingUserNr"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct IntResult : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress servedUserNr{this, "servedUserNr"};
    DivertedService basicService{this, "basicService"};
    Procedure procedure{this, "procedure"};
    EndpointAddress divertedToAddress{this, "divertedToAddress"};
    asn1_boolean remoteEnabled{optional(), "remoteEnabled"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct CheckRestrictionArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress servedUserNr{this, "servedUserNr"};
    DivertedService basicService{this, "basicService"};
    EndpointAddress divertedToNr{this, "divertedToNr"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

const ActivateDiversionQArgs activateDiversionQ{asn1_root, "activateDiversionQ"};
const DeactivateDiversionQArgs deactivateDiversionQ{asn1_root, "deactivateDiversionQ"};
const InterrogateDiversionQArgs interrogateDiversionQ{asn1_root, "interrogateDiversionQ"};
const asn1_list<IntResult> intResultList{asn1_root, "intResultList", asn1_count{5, 0}, "intResult"};
const CheckRestrictionArgs checkRestrictionArgs{asn1_root, "checkRestrictionArgs"};

// All operations of this service require their argument.
template <class Type>
const Type& required(fields& f, const Type& argument) {
    if (f.reading() && !argument.is_present(f.context()))
        f.result = fields::outcome::refused;
    return argument;
}

void map_activate(fields& f, fty_event_diversion_activate& e) {
    const auto& arg = required(f, activateDiversionQ);
    f(arg.procedure, e.procedure);
    f.write_only(arg.basicService, all_services);
    f(arg.divertedToAddress, e.diverted_to);
    f(arg.servedUserNr, e.served);
    f(arg.activatingUserNr, e.activating);
}

void map_deactivate(fields& f, fty_event_diversion_deactivate& e) {
    const auto& arg = required(f, deactivateDiversionQ);
    f(arg.procedure, e.procedure);
    f.write_only(arg.basicService, all_services);
    f(arg.servedUserNr, e.served);
    f(arg.deactivatingUserNr, e.deactivating);
}

void map_interrogate(fields& f, fty_event_diversion_interrogate& e) {
    const auto& arg = required(f, interrogateDiversionQ);
    f(arg.procedure, e.procedure);
    f(arg.servedUserNr, e.served);
    f(arg.interrogatingUserNr, e.interrogating);
}

void map_diversions(fields& f, fty_event_diversion_interrogate_result& e) {
    f.list(intResultList, e.entries, e.max_entries, [&](const IntResult& res, auto& entry) {
        f(res.servedUserNr, entry.served);
        f.write_only(res.basicService, all_services);
        f(res.procedure, entry.procedure);
        f(res.divertedToAddress, entry.diverted_to);
        f(res.remoteEnabled, entry.remote_enabled);
    });
}

void map_check(fields& f, fty_event_diversion_checkrestriction& e) {
    const auto& arg = required(f, checkRestrictionArgs);
    f(arg.servedUserNr, e.served);
    f.write_only(arg.basicService, all_services);
    f(arg.divertedToNr, e.diverted_to);
}

void map_check_result(fields& f, fty_event_diversion_checkrestriction_result&) {
    if (!f.reading())
        dummy.choose(f.context(), dummy.extensionSeq);
}

// ---- Diverted calls

struct PartySubaddress : asn1_choice {
    struct UserSpecificSubaddress : asn1_sequence {
        using asn1_sequence::asn1_sequence;
        asn1_octet_string subaddressInformation{this, "subaddressInformation", 1, 20, 5};
        asn1_boolean oddCountIndicator{optional(), "oddCountIndicator"};
        asn1_extension_marker more{this};
    };
    using asn1_choice::asn1_choice;
    UserSpecificSubaddress userSpecificSubaddress{this, "userSpecificSubaddress"};
    asn1_octet_string nsapSubaddress{this, "nsapSubaddress", 1, 20, 5};
    asn1_extension_marker more{this};
};

struct CallReroutingArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    DiversionReason reroutingReason{this, "reroutingReason"};
    DiversionReason originalReroutingReason{optional(), "originalReroutingReason"};
    EndpointAddress calledAddress{this, "calledAddress"};
    asn1_int diversionCounter{this, "diversionCounter", 4};
    asn1_octet_string h225InfoElement{this, "h225InfoElement"};
    EndpointAddress lastReroutingNr{this, "lastReroutingNr"};
    SubscriptionOption subscriptionOption{this, "subscriptionOption"};
    PartySubaddress callingPartySubaddress{optional(), "callingPartySubaddress"};
    EndpointAddress callingNumber{this, "callingNumber"};
    DisplayInfo callingInfo{optional(), "callingInfo"};
    EndpointAddress originalCalledNr{optional(), "originalCalledNr"};
    DisplayInfo redirectingInfo{optional(), "redirectingInfo"};
    DisplayInfo originalCalledInfo{optional(), "originalCalledInfo"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

// The redirecting party is optional in leg 1, and mandatory in leg 4.
template <int Leg>
struct nominating_leg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    DiversionReason diversionReason{this, "diversionReason"};
    SubscriptionOption subscriptionOption{this, "subscriptionOption"};
    EndpointAddress nominatedNr{this, Leg == 1 ? "nominatedNr" : "nominatzedNr"};
    DisplayInfo nominatedInfo{optional(), "nominatedInfo"};
    EndpointAddress redirectingNr{{this, Leg == 1}, "redirectingNr"};
    DisplayInfo redirectingInfo{optional(), "redirectingInfo"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct DivertingLegInformation2Args : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int diversionCounter{this, "diversionCounter", 4};
    DiversionReason diversionReason{this, "diversionReason"};
    DiversionReason originalDiversionReason{optional(), "originalDiversionReason"};
    EndpointAddress divertingNr{optional(), "divertingNr"};
    EndpointAddress originalCalledNr{optional(), "originalCalledNr"};
    DisplayInfo redirectingInfo{optional(), "redirectingInfo"};
    DisplayInfo originalCalledInfo{optional(), "originalCalledInfo"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

struct DivertingLegInformation3Args : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean presentationAllowedIndicator{this, "presentationAllowedIndicator"};
    EndpointAddress redirectionNr{optional(), "redirectionNr"};
    DisplayInfo redirectionInfo{optional(), "redirectionInfo"};
    H450Extension extension{optional(), "extension"};
    asn1_extension_marker more{this};
};

const CallReroutingArgs callReroutingArgs{asn1_root, "callReroutingArgs"};
const nominating_leg<1> divertingLegInformation1{asn1_root, "divertingLegInformation1"};
const DivertingLegInformation2Args divertingLegInformation2{asn1_root, "divertingLegInformation2"};
const DivertingLegInformation3Args divertingLegInformation3{asn1_root, "divertingLegInformation3"};
const nominating_leg<4> divertingLegInformation4{asn1_root, "divertingLegInformation4"};

// The counter is sent as in the event, though the published type counts from 1.
template <class T>
void map_counter(fields& f, const asn1_int& type, T& counter) {
    counter = std::min<T>(counter, 15);
    f(type, counter);
}

void map_reroute(fields& f, fty_event_diversion_callreroute& e) {
    const auto& arg = required(f, callReroutingArgs);
    octets no_elements;
    f(arg.reroutingReason, e.reason);
    f(arg.calledAddress, e.called);
    map_counter(f, arg.diversionCounter, e.counter);
    f(arg.h225InfoElement, no_elements);
    f(arg.lastReroutingNr, e.last_rerouting);
    f(arg.subscriptionOption, e.subscription_option);
    f(arg.callingNumber, e.calling);
    f(arg.originalCalledNr, e.original_called);
}

// A successful rerouting has no answer: the call is released. The event for a failure has no
// details.
message reroute_result() {
    message result = as<fty_event_diversion_callreroute_result>(nullptr, [](fields& f, auto&) {
        f.result = f.reading() ? fields::outcome::refused : fields::outcome::no_value;
    });
    result.make = [](common_members members) {
        return event(fty_event_diversion_callreroute_result{members.error != 0});
    };
    return result;
}

constexpr auto map_nominating_leg = [](fields& f, const auto& type, auto& e) {
    const auto& arg = required(f, type);
    f(arg.diversionReason, e.reason);
    f(arg.subscriptionOption, e.subscription_option);
    f(arg.nominatedNr, e.nominated);
    f(arg.redirectingNr, e.redirecting);
};

void map_leg2(fields& f, fty_event_diverting_leg2& e) {
    const auto& arg = required(f, divertingLegInformation2);
    map_counter(f, arg.diversionCounter, e.counter);
    f(arg.diversionReason, e.reason);
    f(arg.originalDiversionReason, e.original_reason);
    f(arg.divertingNr, e.diverting);
    f(arg.originalCalledNr, e.original_called);
    f(arg.redirectingInfo, e.redirecting_info);
    f(arg.originalCalledInfo, e.original_called_info);
}

void map_leg3(fields& f, fty_event_diverting_leg3& e) {
    const auto& arg = required(f, divertingLegInformation3);
    f(arg.presentationAllowedIndicator, e.presentation_allowed);
    f(arg.redirectionNr, e.redirection);
}

} // namespace

operations diversion_operations() {
    return {
        {15, awaited, as<fty_event_diversion_activate>(&activateDiversionQ, map_activate),
         as<fty_event_diversion_activate_result>(), bare},
        {16, awaited, as<fty_event_diversion_deactivate>(&deactivateDiversionQ, map_deactivate),
         as<fty_event_diversion_deactivate_result>(), bare},
        {17, awaited, as<fty_event_diversion_interrogate>(&interrogateDiversionQ, map_interrogate),
         as<fty_event_diversion_interrogate_result>(&intResultList, map_diversions)},
        {18, awaited, as<fty_event_diversion_checkrestriction>(&checkRestrictionArgs, map_check),
         as<fty_event_diversion_checkrestriction_result>(&dummy, map_check_result)},
        {19, awaited, as<fty_event_diversion_callreroute>(&callReroutingArgs, map_reroute),
         reroute_result()},
        {20, notification,
         as<fty_event_diverting_leg1>(divertingLegInformation1, map_nominating_leg)},
        {21, notification, as<fty_event_diverting_leg2>(&divertingLegInformation2, map_leg2)},
        {22, notification, as<fty_event_diverting_leg3>(&divertingLegInformation3, map_leg3)},
        {100, notification,
         as<fty_event_diverting_leg4>(divertingLegInformation4, map_nominating_leg)},
    };
}

} // namespace tarv_os::h450
