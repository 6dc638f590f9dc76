#include "common/protocol/h323/h450/h450_entity.h"

#include "common/lib/asn1/per.h"
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/voip/fty/fty_hold.h"
#include "common/voip/fty/fty_transfer.h"

namespace tarv_os {

using h450::h4501;
using h450_outcome = h450::fields::outcome;

static constexpr const auto& ros_apdus = h4501.serviceApdu.rosApdus;
static constexpr const h450::ROS& ros = ros_apdus.item;

static std::vector<int> invoked_operations(const packet& apdu) {
    auto context = asn1_context_per::for_message(apdu.length());
    context.decode(h4501, apdu);
    std::vector<int> codes;
    ros_apdus.for_each(context,
                       [&](int) { codes.push_back(ros.invoke.opcode.get(context).value_or(0)); });
    return codes;
}

int32_t h450_kind_of(const packet& apdu) {
    const bool own =
        std::ranges::any_of(invoked_operations(apdu), [](int code) { return code < 0; });
    return own ? h450_vendor_key : h450_standard_key;
}

std::optional<bool> h450_hold_by(const packet_list& apdus) {
    std::optional<bool> holds;
    for (const packet& apdu : apdus)
        for (const int code : invoked_operations(apdu)) {
            const h450::operation* row = h450::find_operation(code);
            const event_type* invoked = row ? row->invoke.event_kind : nullptr;
            if (invoked == &fty_event_hold_notify::type || invoked == &fty_event_remote_hold::type)
                holds = true;
            else if (invoked == &fty_event_retrieve_notify::type ||
                     invoked == &fty_event_remote_retrieve::type ||
                     invoked == &fty_event_ct_complete::type)
                holds = false; // the new party of a transfer doesn't hold the call
        }
    return holds;
}

h450_entity::h450_entity(serial& user, context_t context, uint16_t level, const char* name,
                         bool trace)
    : facility_entity(name, level, trace, user.owner()) {
    bind(user, context);
}

h450_entity::~h450_entity() = default;

bool h450_entity::accepts(int32_t key) {
    return key >= 0 && key <= h450_vendor_key;
}

// ---- Writing

static h450_outcome put_value(asn1_context& context, const h450::message& as, event& facility) {
    if (!as.map)
        return h450_outcome::no_argument;
    h450::fields pairs(context, h450::fields::way::write);
    as.map(pairs, facility);
    if (pairs.result == h450_outcome::value && as.type->type() == asn1_type::sequence)
        as.type->put_int(context, 0);
    return pairs.result;
}

static bool put_ros(asn1_context& context, const h450::operation_use& use, event& facility,
                    uint16_t invoke_id) {
    const h450::operation& row = *use.row;
    if (use.as == &row.invoke) {
        const h450::Invoke& invoke = ros.choose(context, ros.invoke);
        invoke.invokeId.put_int(context, invoke_id);
        invoke.opcode.put(context, row.code);
        const h450_outcome argument = put_value(context, row.invoke, facility);
        if (argument != h450_outcome::no_argument)
            invoke.h450Argument.put(context);
        return argument != h450_outcome::refused;
    }
    if (const uint16_t error = row.result.members_of(facility).error) {
        ros.choose(context, ros.returnError).invokeId.put_int(context, invoke_id);
        ros.returnError.errcode.put(context, error - 1);
        return true;
    }
    ros.choose(context, ros.result).invokeId.put_int(context, invoke_id);
    if (row.form == h450::bare)
        return true;
    ros.result.result.put(context);
    ros.result.result.opcode.put(context, row.code);
    return put_value(context, row.result, facility) != h450_outcome::refused;
}

static void put_envelope(asn1_context& context) {
    const auto& network = h4501.networkFacilityExtension;
    h4501.put(context);
    network.put(context);
    network.sourceEntity.put_int(context, network.endpoint);
    network.destinationEntity.put_int(context, network.endpoint);
    h4501.interpretationApdu.put_int(context, h4501.discardAnyUnrecognizedInvokePdu);
    h4501.serviceApdu.choose(context, ros_apdus).put(context, 1);
}

// Nearly all APDUs fit the smaller buffer. The larger one is the limit of an open type.
packet h450_entity::write(const h450::operation_use& use, const event& facility,
                          uint16_t invoke_id) {
    event values = facility.clone();
    for (const int room : {128, 16384}) {
        auto context = asn1_context_per::for_message(room, trace);
        bool complete = false;
        put_envelope(context);
        ros_apdus.for_each(context,
                           [&](int) { complete = put_ros(context, use, values, invoke_id); });
        if (!context.overflowed())
            return complete ? context.encode(h4501) : packet();
    }
    return {};
}

packet h450_entity::encode_invoke(const h450::operation_use& use, const event& facility) {
    const h450::operation& row = *use.row;
    const uint16_t id = row.id == h450::notification ? 0 : last_invoke_id_ + 1;
    packet apdu = write(use, facility, id);
    if (!apdu)
        return {};
    if (row.id != h450::notification)
        last_invoke_id_ = id;
    if (row.id == h450::awaited)
        own_ops_[id].reset(new h450_op{id, row.code, row.invoke.members_of(facility).procedure});
    apdu.set_sort_key(row.code < 0 ? h450_vendor_key : h450_standard_key);
    return apdu;
}

// If the event fits several operations, answers the first one that the peer has invoked. If the
// peer has invoked none of them, answers the last one, with invoke id 0.
packet h450_entity::encode_answer(const std::vector<h450::operation_use>& uses,
                                  const event& facility) {
    const auto invoked = std::find_if(uses.begin(), uses.end() - 1, [&](const auto& use) {
        return received_ops_.contains(use.row->code);
    });
    const auto waiting = received_ops_.find(invoked->row->code);
    const bool pending = waiting != received_ops_.end();
    packet apdu = write(*invoked, facility, pending ? waiting->second.front()->invoke_id : 0);
    if (pending) {
        waiting->second.pop_front();
        if (waiting->second.empty())
            received_ops_.erase(waiting);
    }
    if (apdu)
        apdu.set_sort_key(h450_standard_key);
    return apdu;
}

packet h450_entity::encode(const event& facility) {
    if (trace)
        debug::trace_event(*this, *this, facility);
    const auto uses = h450::operations_for(facility);
    if (uses.empty())
        return {};
    const bool invokes = uses.front().as == &uses.front().row->invoke;
    return invokes ? encode_invoke(uses.front(), facility) : encode_answer(uses, facility);
}

// ---- Reading

static event get_value(asn1_context& context, const h450::message& as,
                       h450::common_members members) {
    if (!as.event_kind)
        return {};
    event facility = as.make(members);
    h450::fields pairs(context, h450::fields::way::read);
    if (as.map)
        as.map(pairs, facility);
    return pairs.result == h450_outcome::refused ? event() : std::move(facility);
}

event h450_entity::decode_invoke(asn1_context& context) {
    const h450::operation* row = h450::find_operation(ros.invoke.opcode.get(context));
    if (!row)
        return {};
    event facility = get_value(context, row->invoke, {});
    const auto id = static_cast<uint16_t>(ros.invoke.invokeId.get_int(context));
    if (!facility || !id || !row->result.event_kind || row->form == h450::unidentified)
        return facility;
    constexpr size_t max_waiting = 100; // the oldest is unlikely to be answered
    auto& waiting = received_ops_[row->code];
    waiting.emplace_back(new h450_op{id, row->code});
    if (waiting.size() > max_waiting)
        waiting.pop_front();
    return facility;
}

// Older devices of the same vendor omit the leading zero octet, so the id arrives as a negative
// number.
const h450_op* h450_entity::find_own(int32_t invoke_id) const {
    if (invoke_id < INT16_MIN || invoke_id > UINT16_MAX)
        return nullptr;
    auto found = own_ops_.find(static_cast<uint16_t>(invoke_id));
    if (found == own_ops_.end() && invoke_id < 0 && invoke_id >= INT8_MIN)
        found = own_ops_.find(static_cast<uint8_t>(invoke_id));
    return found == own_ops_.end() ? nullptr : found->second.get();
}

event h450_entity::decode_result(asn1_context& context) {
    const h450_op* op = find_own(ros.result.invokeId.get_int(context));
    if (!op)
        return {};
    event facility =
        get_value(context, h450::find_operation(op->opcode)->result, {.procedure = op->procedure});
    own_ops_.erase(uint16_t{op->invoke_id});
    return facility;
}

// The invoke remains open: a result may still follow.
event h450_entity::decode_error(asn1_context& context) {
    constexpr int unknown_error = 0xffff;
    const h450_op* op = find_own(ros.returnError.invokeId.get_int(context));
    if (!op)
        return {};
    const h450::message& result = h450::find_operation(op->opcode)->result;
    const int code = ros.returnError.errcode.get(context).value_or(-1);
    const auto error =
        static_cast<uint16_t>(code < 0 || code >= unknown_error ? unknown_error : code + 1);
    return result.has_error ? result.make({error, op->procedure}) : event();
}

event h450_entity::decode(const packet& apdu) {
    if (apdu.sort_key() != h450_standard_key && apdu.sort_key() != h450_vendor_key)
        return {};
    auto context = asn1_context_per::for_message(apdu.length(), trace);
    if (context.decode(h4501, apdu) < 0) {
        debug::print("H.450 decode error");
        return {};
    }
    if (const int count = ros_apdus.get_count(context); count > 1)
        debug::printf("Warning: Apdus= %i", count);
    event facility;
    ros_apdus.for_each(context, [&](int i) {
        if (i == 0 && ros.is_chosen(context, ros.invoke))
            facility = decode_invoke(context);
        else if (i == 0 && ros.is_chosen(context, ros.result))
            facility = decode_result(context);
        else if (i == 0 && ros.is_chosen(context, ros.returnError))
            facility = decode_error(context);
    });
    if (facility && trace)
        debug::trace_event(*this, *this, facility);
    return facility;
}

} // namespace tarv_os
