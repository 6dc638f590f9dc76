#include "common/protocol/h323/provider/h323_calls.h"

#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_incoming_call.h"
#include "common/protocol/h323/call/h323_outgoing_call.h"
#include "common/protocol/h323/call/independent_transaction.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

h323_calls::h323_calls(h323_signaling& owner) : owner_(owner) {}

h323_calls::~h323_calls() = default;

h323_call& h323_calls::add(std::unique_ptr<h323_call> call) {
    ++(call->is_incoming() ? incoming_ : outgoing_);
    return calls_.put_tail(std::move(call));
}

std::optional<q931_reference> h323_calls::free_reference() {
    if (outgoing_references_.size() == h323::max_call_reference)
        return {};
    uint16_t value = 0;
    do
        value = owner_.provider().next_call_reference();
    while (!outgoing_references_.insert(value).second);
    return q931_reference{.value = value};
}

h323_call* h323_calls::create_outgoing() {
    const auto reference = free_reference();
    return reference ? &add(std::make_unique<h323_outgoing_call>(owner_, *reference)) : nullptr;
}

// No timer ends an unanswered enquiry, so only the newest ones are kept.
h323_call* h323_calls::create_status_enquiry() {
    constexpr size_t max_unanswered = 10;
    if (enquiries_.size() == max_unanswered) {
        if (h323_call* oldest = enquiries_.front())
            oldest->handle(sig_event_rel{});
        enquiries_.pop_front();
    }
    const auto reference = free_reference();
    if (!reference)
        return nullptr;
    h323_call& made = add(std::make_unique<independent_transaction>(owner_, *reference));
    return enquiries_.emplace_back(&made);
}

h323_call& h323_calls::create_facility() {
    return add(std::make_unique<independent_transaction>(owner_, q931_dummy_reference));
}

void h323_calls::ended(h323_call& call) {
    if (!call.is_incoming())
        outgoing_references_.erase(call.reference().value);
    --(call.is_incoming() ? incoming_ : outgoing_);
    owner_.continue_close();
}

void h323_calls::remove(h323_call& call) {
    calls_.remove(call);
}

std::vector<serial_ptr<h323_call>> h323_calls::all() const {
    std::vector<serial_ptr<h323_call>> found;
    for (h323_call& call : calls_)
        found.emplace_back(&call);
    return found;
}

void h323_calls::unregistered() {
    for (h323_call* call : all())
        call->handle(sig_event_unreg{});
}

void h323_calls::disengage(const guid& conference_id) {
    for (h323_call* call : all())
        if (!call->has_ended() && call->data().conference_id == conference_id)
            return owner_.send(*call, sig_event_disc{});
}

// If a trunk is replaced during a call, the new trunk takes further calls on that connection.
h323_signaling* h323_calls::successor_for(const h323_socket& connection) const {
    const bool is_replaced = owner_.settings().type == voip_type::gateway &&
                             !owner_.users().has_listeners() &&
                             connection.made() == h323_socket::direction::in;
    return is_replaced ? owner_.provider().shared_port().signaling_for(connection.peer().ip)
                       : nullptr;
}

// Searches for a call only on its own connection: no other peer may answer or release it.
void h323_calls::receive(h323_socket& connection, const packet& octets) {
    std::optional<q931_message> message = q931_message::parse(octets);
    if (message && message->reference.length == 0 && message->type == q931_type::facility)
        return receive_without_call(connection, *message);
    if (!message || message->reference.length != 2)
        return;

    const auto [length, from_called_side, value] = message->reference;
    using enum h323_socket::direction;
    h323_call* call = connection.find_call({from_called_side ? out : in, value});
    if (!call && !from_called_side) {
        if (h323_signaling* successor = successor_for(connection)) {
            connection.move_to(*successor);
            return successor->calls().receive(connection, octets);
        }
        call = &add(std::make_unique<h323_incoming_call>(
            owner_, q931_reference{.length = length, .flag = true, .value = value}));
        call->connection().use(connection);
    }
    if (call)
        call->handle(sig_event_receive{std::move(*message)});
    else if (owner_.provider().options().h225_trace && message->type != q931_type::release_complete)
        debug::print("h323_signaling::invalid_cr - ignore");
}

void h323_calls::receive_without_call(h323_socket& connection, const q931_message& facility) {
    std::optional<user_user> element;
    if (const packet octets = facility.user_user())
        element = user_user_decode(octets, generic_layout::published,
                                   owner_.provider().options().h225_trace);
    owner_.deliver_facility(connection, call_independent_facility(facility));
    if (element && element->ras)
        owner_.receive_ras(connection, element->ras);
}

} // namespace tarv_os
