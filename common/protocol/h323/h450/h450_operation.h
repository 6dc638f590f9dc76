// The operations of H.450 as one table, used by the open types, the reader and the writer. Each
// service's file has its rows, its types, and their mapping to events.
#pragma once

#include "common/protocol/h323/h450/h450_fields.h"

#include <functional>

namespace tarv_os::h450 {

// Event members that the frame of an APDU carries, if the event has members of these names.
struct common_members {
    uint16_t error = 0; // code of a returnError plus one; 0: success
    uint16_t procedure = 0;
};

// The invoke of an operation, or its answer.
struct message {
    const asn1* type = nullptr;             // type of the argument or result
    const event_type* event_kind = nullptr; // null: never sent, and ignored on receipt
    std::function<event(common_members)> make;
    std::function<bool(const event&)> fits; // selects the operation if several share the event type
    std::function<void(fields&, event&)> map;
    common_members (*members_of)(const event&) = nullptr;
    bool has_error = false;
};

struct operation {
    enum class invoke_id : uint8_t {
        zero,    // 0: a notification has no answer
        next,    // the next invoke id; the answer is ignored
        awaited, // the next invoke id; the answer becomes an event
    };
    enum class result_form : uint8_t {
        full,
        bare,         // doesn't name the operation
        unidentified, // has invoke id 0, as devices of the same vendor send it
    };
    int code; // number of the operation, as in the type Code
    invoke_id id;
    message invoke;
    message result;
    result_form form = result_form::full;
};

const operation* find_operation(std::optional<int> code); // null if unknown

// A message as which an event can be sent, and its operation. operations_for() returns all of them,
// in the order of the table.
struct operation_use {
    const operation* row;
    const message* as;
};
std::vector<operation_use> operations_for(const event& e);

// ---- Helpers for the rows

inline constexpr auto notification = operation::invoke_id::zero;
inline constexpr auto numbered = operation::invoke_id::next;
inline constexpr auto awaited = operation::invoke_id::awaited;
inline constexpr auto bare = operation::result_form::bare;
inline constexpr auto unidentified = operation::result_form::unidentified;

template <class E>
concept with_error = requires(E e) {
    e.error;
};
template <class E>
concept with_procedure = requires(E e) {
    e.procedure;
};

template <class E>
event event_with(common_members members) {
    E e;
    if constexpr (with_error<E>)
        e.error = static_cast<decltype(e.error)>(members.error);
    if constexpr (with_procedure<E>)
        e.procedure = members.procedure;
    return event(std::move(e));
}

template <class E>
common_members common_members_of(const event& e) {
    common_members members;
    if constexpr (with_error<E>)
        members.error = e.as<E>()->error;
    if constexpr (with_procedure<E>)
        members.procedure = e.as<E>()->procedure;
    return members;
}

// A message whose value is paired with the event by `map`. Without `map` no value is sent.
template <class E>
message as(const asn1* type = nullptr,
           std::type_identity_t<std::function<void(fields&, E&)>> map = {}) {
    message made{.type = type,
                 .event_kind = &E::type,
                 .make = event_with<E>,
                 .members_of = common_members_of<E>,
                 .has_error = with_error<E>};
    if (map)
        made.map = [map](fields& f, event& e) { map(f, *e.as<E>()); };
    return made;
}

// A message whose `map` serves several ASN.1 types, and so is also given the type.
template <class E, std::derived_from<asn1> Type, class Map>
message as(const Type& type, Map map) {
    return as<E>(&type, [&type, map](fields& f, E& e) { map(f, type, e); });
}

// One of several messages as which an event can be sent: the one for this value of the member.
template <class E, class T>
message where(T E::*member, std::type_identity_t<T> value, message general) {
    general.fits = [=](const event& e) { return e.as<E>()->*member == value; };
    general.make = [=, make = general.make](common_members members) {
        event e = make(members);
        e.as<E>()->*member = value;
        return e;
    };
    return general;
}

using operations = std::vector<operation>;
operations transfer_operations();
operations diversion_operations();
operations hold_and_park_operations();
operations busy_operations();
operations message_and_name_operations();
operations vendor_operations();

} // namespace tarv_os::h450
