// Hold (H.450.4), park and pickup (H.450.5).
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_hold.h"

namespace tarv_os::h450 {

namespace {

struct HoldArgs : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    ExtensionArgs extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const HoldArgs holdArgs{asn1_root, "holdArgs"};

void map_position(fields& f, const asn1_int16& type, uint32_t& position) {
    constexpr uint32_t anywhere = 0xffffffff;
    f.when(position <= 0xffff, type, position, anywhere);
}

// ---- Parking

struct CpRequestArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress parkingNumber{this, "parkingNumber"};
    EndpointAddress parkedNumber{this, "parkedNumber"};
    EndpointAddress parkedToNumber{this, "parkedToNumber"};
    asn1_int16 parkedToPosition{optional(), "parkedToPosition"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CpRequestRes : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress parkedToNumber{this, "parkedToNumber"};
    asn1_int16 parkedToPosition{optional(), "parkedToPosition"};
    // Our devices send 4 bits; the standard has 3.
    asn1_enumerated parkCondition{this, "parkCondition", 2, extensible, 4};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct CpNotifyArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress picking_upNumber{optional(), "picking-upNumber"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const CpRequestArg cpRequestArg{asn1_root, "cpRequestArg"}, cpSetupArg{asn1_root, "cpSetupArg"};
const CpRequestRes cpRequestRes{asn1_root, "cpRequestRes"}, cpSetupRes{asn1_root, "cpSetupRes"};
const CpNotifyArg cpNotifyArg{asn1_root, "cpNotifyArg"},
    cpickupNotifyArg{asn1_root, "cpickupNotifyArg"};

constexpr auto map_park = [](fields& f, const CpRequestArg& arg, auto& e) {
    f(arg.parkingNumber, e.parking);
    f(arg.parkedNumber, e.parked);
    f(arg.parkedToNumber, e.parked_to);
    map_position(f, arg.parkedToPosition, e.park_position);
};

constexpr auto map_parked = [](fields& f, const CpRequestRes& res, auto& e) {
    f(res.parkedToNumber, e.parked_to);
    map_position(f, res.parkedToPosition, e.park_position);
    f(res.parkCondition, e.park_condition);
};

constexpr auto map_park_notice = [](fields& f, const CpNotifyArg& arg, auto& e) {
    f(arg.picking_upNumber, e.party);
};

// ---- Groups

struct about_pickup : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    h225::CallIdentifier callPickupId{this, "callPickupId"};
};

struct GroupIndicationOnArg : about_pickup {
    using about_pickup::about_pickup;
    EndpointAddress groupMemberUserNumber{this, "groupMemberUserNumber"};
    asn1_enumerated retrieveCallType{this, "retrieveCallType", 2, extensible};
    EndpointAddress partyToRetrieve{this, "partyToRetrieve"};
    EndpointAddress retrieveAddress{this, "retrieveAddress"};
    asn1_int16 parkPosition{optional(), "parkPosition"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct GroupIndicationOffArg : about_pickup {
    using about_pickup::about_pickup;
    EndpointAddress groupMemberUserNumber{this, "groupMemberUserNumber"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const GroupIndicationOnArg groupIndicationOnArg{asn1_root, "groupIndicationOnArg"};
const GroupIndicationOffArg groupIndicationOffArg{asn1_root, "groupIndicationOffArg"};
const only_extensions groupIndicationOnRes{asn1_root, "groupIndicationOnRes"},
    groupIndicationOffRes{asn1_root, "groupIndicationOffRes"};

void map_extension_number(fields& f, const h225::AliasAddress& alias, party_number& number) {
    if (f.reading())
        number = party_number(party_number::unknown, alias.get_digits(f.context())).if_digits();
    else if (h225::NumberDigits::can_hold(number.digits()))
        alias.choose(f.context(), alias.e164).put(f.context(), number.digits());
}

void map_call_details(fields& f, const H450MixedExtension& extension,
                      fty_event_cp_group_indication_on& e) {
    const auto& details = tarvelonicsH450Ext.groupIndicationOnExt;
    if (!f.reading()) {
        extension.choose_own(f.context());
        tarvelonicsH450Ext.choose(f.context(), details);
    }
    if (!details.is_present(f.context()))
        return;
    f(details.inbound, e.inbound_call);
    f(details.sigState, e.sig_call_state);
    f(details.duration, e.duration);
    f(details.toRetrieveName, e.to_retrieve_name, fields::zero::none);
    f(details.retrieveName, e.retrieve_name, fields::zero::none);
}

void map_indication_on(fields& f, fty_event_cp_group_indication_on& e) {
    const auto& arg = groupIndicationOnArg;
    f(arg.callPickupId, e.call_id);
    f(arg.groupMemberUserNumber, e.member);
    f(arg.retrieveCallType, e.call_type);
    f(arg.partyToRetrieve, e.parked_calling);
    f(arg.retrieveAddress, e.parked_to_alerting);
    map_extension_number(f, arg.retrieveAddress.remoteExtensionAddress,
                         e.parked_to_alerting_ext.number);
    map_position(f, arg.parkPosition, e.park_position);
    if (!f.reading())
        arg.extensionArgs.put(f.context(), 1);
    arg.extensionArgs.get_all(f.context(), [&](auto& item) { map_call_details(f, item, e); });
}

void map_indication_off(fields& f, fty_event_cp_group_indication_off& e) {
    f(groupIndicationOffArg.callPickupId, e.call_id);
    f(groupIndicationOffArg.groupMemberUserNumber, e.member);
}

// ---- Picking up

struct PickuprequArg : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    EndpointAddress picking_upNumber{this, "picking-upNumber"};
    h225::CallIdentifier callPickupId{optional(), "callPickupId"};
    EndpointAddress partyToRetrieve{optional(), "partyToRetrieve"};
    EndpointAddress retrieveAddress{this, "retrieveAddress"};
    asn1_int16 parkPosition{optional(), "parkPosition"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct PickuprequRes : asn1_sequence {
    using asn1_sequence::asn1_sequence;
    h225::CallIdentifier callPickupId{optional(), "callPickupId"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct PickupArg : about_pickup {
    using about_pickup::about_pickup;
    EndpointAddress picking_upNumber{this, "picking-upNumber"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

struct PickExeArg : about_pickup {
    using about_pickup::about_pickup;
    EndpointAddress picking_upNumber{this, "picking-upNumber"};
    EndpointAddress partyToRetrieve{this, "partyToRetrieve"};
    SeqOfH450MixedExtension extensionArgs{optional(), "extensionArgs"};
    asn1_extension_marker more{this};
};

const PickuprequArg pickuprequArg{asn1_root, "pickuprequArg"};
const PickuprequRes pickuprequRes{asn1_root, "pickuprequRes"};
const PickupArg pickupArg{asn1_root, "pickupArg"};
const PickExeArg pickExeArg{asn1_root, "pickExeArg"};
const only_extensions pickupRes{asn1_root, "pickupRes"}, pickExeRes{asn1_root, "pickExeRes"};

void map_pick_request(fields& f, fty_event_cp_pick_req& e) {
    f(pickuprequArg.picking_upNumber, e.picking_up);
    f(pickuprequArg.callPickupId, e.call_id);
    f(pickuprequArg.partyToRetrieve, e.party_to_retrieve);
    f(pickuprequArg.retrieveAddress, e.retrieve_address);
    map_position(f, pickuprequArg.parkPosition, e.park_position);
}

void map_pick_execution(fields& f, fty_event_cp_pick_exe& e) {
    f(pickExeArg.callPickupId, e.call_id);
    f(pickExeArg.picking_upNumber, e.picking_up);
    f(pickExeArg.partyToRetrieve, e.party_to_retrieve);
}

} // namespace

operations hold_and_park_operations() {
    return {
        {101, notification, as<fty_event_hold_notify>(&holdArgs), {&holdArgs}},
        {102, notification, as<fty_event_retrieve_notify>(&holdArgs), {&holdArgs}},
        {103, awaited, as<fty_event_remote_hold>(&holdArgs),
         as<fty_event_remote_hold_result>(&holdArgs), bare},
        {104, awaited, as<fty_event_remote_retrieve>(&holdArgs),
         as<fty_event_remote_retrieve_result>(&holdArgs), bare},

        {106, awaited, as<fty_event_cp_park>(cpRequestArg, map_park),
         as<fty_event_cp_park_result>(cpRequestRes, map_parked)},
        {107, numbered, as<fty_event_cp_setup>(cpSetupArg, map_park),
         as<fty_event_cp_setup_result>(cpSetupRes, map_parked)},
        {108,
         numbered,
         as<fty_event_cp_group_indication_on>(&groupIndicationOnArg, map_indication_on),
         {&groupIndicationOnRes}},
        {109,
         numbered,
         as<fty_event_cp_group_indication_off>(&groupIndicationOffArg, map_indication_off),
         {&groupIndicationOffRes}},
        {110, numbered, as<fty_event_cp_pick_req>(&pickuprequArg, map_pick_request),
         as<fty_event_cp_pick_req_result>(&pickuprequRes), unidentified},
        {111, numbered, {&pickupArg}, {&pickupRes}},
        {112, numbered, as<fty_event_cp_pick_exe>(&pickExeArg, map_pick_execution),
         as<fty_event_cp_pick_exe_result>(&pickExeRes), unidentified},
        {113, numbered, as<fty_event_cp_park_notify>(cpNotifyArg, map_park_notice)},
        {114, numbered, as<fty_event_cp_pick_notify>(cpickupNotifyArg, map_park_notice)},
    };
}

} // namespace tarv_os::h450
