// Call waiting (H.450.6), completion (H.450.9), offer (H.450.10) and intrusion (H.450.11).
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_busy.h"

namespace tarv_os::h450 {

namespace {

// ---- Waiting and offer

struct CallWaitingArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int8 nbOfAddWaitingCalls{optional(), "nbOfAddWaitingCalls"};
    ExtensionArgs extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const CallWaitingArg callWaitingArg{asn1_root, "callWaitingArg"};
const only_extensions coArg{asn1_root, "coArg"};

void map_waiting(fields& f, fty_event_call_waiting& e) {
    f(callWaitingArg.nbOfAddWaitingCalls, e.count);
}

// ---- Completion

struct CcRequestArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress numberA{this, "numberA"};
    EndpointAddress numberB{this, "numberB"};
    h225::CallIdentifier ccIdentifier{optional(), "ccIdentifier"};
    asn1_enumerated service{this, "service", 40, fixed, 5}; // 5 bits; the standard has 6
    asn1_boolean can_retain_service{this, "can_retain_service"};
    asn1_boolean retain_sig_connection{optional(), "retain_sig_connection"};
    ExtensionArgs extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CcRequestRes : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_boolean retain_service{this, "retain_service"};
    ExtensionArgs extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CcShortArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    h225::CallIdentifier ccIdentifier{optional(), "ccIdentifier"};
    ExtensionArgs extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CcLongArg : asn1_sequence { // the published type has three more members
    using asn1_sequence::asn1_sequence;
    EndpointAddress numberA{optional(), "numberA"};
    EndpointAddress numberB{optional(), "numberB"};
    asn1_extension_marker more{this};
};

struct CcArg : asn1_choice {
    using asn1_choice::asn1_choice;
    CcShortArg shortArg{this, "shortArg"};
    CcLongArg longAtg{this, "longAtg"};
    asn1_extension_marker more{this};
};

const CcRequestArg ccRequestArg{asn1_root, "ccRequestArg"};
const CcRequestRes ccRequestRes{asn1_root, "ccRequestRes"};
const CcArg ccArg{asn1_root, "ccArg"};
const CcShortArg ccShortArg{asn1_root, "ccShortArg"};

void map_completion_request(fields& f, fty_event_cc_request& e) {
    f(ccRequestArg.numberA, e.party_a);
    f(ccRequestArg.numberB, e.party_b);
    f(ccRequestArg.ccIdentifier, e.call_id);
    f.write_only(ccRequestArg.service, 0);
    f.write_only(ccRequestArg.can_retain_service, false);
    f(ccRequestArg.retain_sig_connection, e.retain_signalling);
}

// Completion on busy and completion on no reply are answered by the same event. It answers the
// request that was received, even if its own `no_reply` differs.
operation completion_request(int code, bool no_reply) {
    using request = fty_event_cc_request;
    using answer = fty_event_cc_request_result;
    operation row{
        code, awaited,
        where(&request::no_reply, no_reply, as<request>(&ccRequestArg, map_completion_request)),
        where(&answer::no_reply, no_reply, as<answer>(&ccRequestRes, [](fields& f, auto&) {
            f.write_only(ccRequestRes.retain_service, false);
        }))};
    row.result.fits = {};
    return row;
}

constexpr auto map_completion = [](fields& f, const CcArg& arg, auto& e) {
    if (f.reading())
        e.short_form = arg.is_chosen(f.context(), arg.shortArg);
    else
        arg.choose<asn1>(f.context(),
                         e.short_form ? static_cast<const asn1&>(arg.shortArg) : arg.longAtg);
    if (e.short_form)
        return f(arg.shortArg.ccIdentifier, e.call_id);
    f(arg.longAtg.numberA, e.party_a);
    f(arg.longAtg.numberB, e.party_b);
};

constexpr auto map_completion_id = [](fields& f, const CcShortArg& arg, auto& e) {
    f(arg.ccIdentifier, e.call_id);
    if (!e.call_id)
        f.result = fields::outcome::no_argument;
};

// ---- Intrusion. Levels are sent as in the events, though the published type counts from 1.

struct with_level : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int ciCapabilityLevel{this, "ciCapabilityLevel", 2};
};

struct CiRequestArg : with_level {
    using with_level::with_level;
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CiSilentArg : with_level {
    using with_level::with_level;
    h225::CallIdentifier specificCall{optional(), "specificCall"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CiNotificationArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_choice ciStatusInformation{this, "ciStatusInformation", 6, extensible};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CiGetCIPLRes : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    asn1_int ciProtectionLevel{this, "ciProtectionLevel", 2};
    asn1_null silentMonitoringPermitted{optional(), "silentMonitoringPermitted"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const CiRequestArg ciRequestArg{asn1_root, "ciRequestArg"}, ciFrcRelArg{asn1_root, "ciFrcRelArg"};
const CiSilentArg ciSilentArg{asn1_root, "ciSilentArg"};
const CiNotificationArg ciNotificationArg{asn1_root, "ciNotificationArg"},
    ciRequestRes{asn1_root, "ciRequestRes"};
const CiGetCIPLRes ciGetCIPLRes{asn1_root, "ciGetCIPLRes"};
const SeqOfH450MixedExtension ciDummy{asn1_root, "ciDummy"};

constexpr auto map_level = [](fields& f, const with_level& arg, fty_event_ci_request& e) {
    f(arg.ciCapabilityLevel, e.level);
};

constexpr auto map_nothing = [](fields& f, auto&) { f.result = fields::outcome::no_value; };

void map_intrusion_result(fields& f, fty_event_ci_result&) {
    f.write_only(ciRequestRes.ciStatusInformation, 0); // the intrusion is impending
}

void map_intrusion_notice(fields& f, fty_event_ci_notify& e) {
    f(ciNotificationArg.ciStatusInformation, e.status);
}

enum intrusion_kind : uint32_t { intrude, force_release, monitor_silently, wait_on_busy, isolate };

operation intrusion(int code, intrusion_kind kind, message request,
                    message result = as<fty_event_ci_result>(&ciDummy)) {
    return {code, awaited, where(&fty_event_ci_request::kind, kind, std::move(request)),
            where(&fty_event_ci_result::kind, kind, std::move(result))};
}

} // namespace

operations busy_operations() {
    using request = fty_event_ci_request;
    constexpr bool on_busy = false, on_no_reply = true;
    return {
        {105, notification, as<fty_event_call_waiting>(&callWaitingArg, map_waiting)},

        completion_request(40, on_busy),
        completion_request(27, on_no_reply),
        {28, notification, as<fty_event_cc_cancel>(ccArg, map_completion)},
        {29, notification, as<fty_event_cc_exec_possible>(ccArg, map_completion)},
        {31, notification, as<fty_event_cc_ringout>(ccShortArg, map_completion_id)},
        {32, notification, as<fty_event_cc_suspend>(ccShortArg, map_completion_id)},
        {33, notification, as<fty_event_cc_resume>(ccArg, map_completion)},

        {34, notification, as<fty_event_co_request>(&coArg)},
        {49, notification, as<fty_event_co_cfb_override>(&coArg)},
        {115, notification, as<fty_event_co_alerting>(&coArg)},

        intrusion(43, intrude, as<request>(ciRequestArg, map_level),
                  as<fty_event_ci_result>(&ciRequestRes, map_intrusion_result)),
        intrusion(46, force_release, as<request>(ciFrcRelArg, map_level)),
        intrusion(116, monitor_silently, as<request>(ciSilentArg, map_level)),
        intrusion(47, wait_on_busy, as<request>(&ciDummy, map_nothing)),
        intrusion(45, isolate, as<request>(&ciDummy, map_nothing)),
        {44, awaited, as<fty_event_ci_get_pl_request>(&ciDummy, map_nothing),
         as<fty_event_ci_get_pl_result>(&ciGetCIPLRes)},
        {117, numbered, as<fty_event_ci_notify>(&ciNotificationArg, map_intrusion_notice)},
    };
}

} // namespace tarv_os::h450
