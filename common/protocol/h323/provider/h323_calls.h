// The calls of one signaling, and the dispatch of received messages to them.
#pragma once

#include "common/lib/identifiers.h"
#include "common/lib/list.h"
#include "common/lib/packet.h"
#include "common/os/serial_ptr.h"
#include "common/protocol/h323/h323_forward.h"

#include <deque>
#include <optional>
#include <set>

namespace tarv_os {

class q931_message;
struct q931_reference;

// Owns each call until it has ended and has no call user.
class h323_calls {
public:
    explicit h323_calls(h323_signaling& owner);
    ~h323_calls();

    h323_call* create_outgoing();       // null if all reference values are in use
    h323_call* create_status_enquiry(); // null if all reference values are in use
    h323_call& create_facility();       // a FACILITY outside calls
    void receive(h323_socket& connection, const packet& octets);

    void ended(h323_call& call);
    void remove(h323_call& call);

    std::pair<size_t, size_t> in_progress() const { return {incoming_, outgoing_}; }

    // ---- Called when the gatekeeper has ended the registration, or a call

    void unregistered();
    void disengage(const guid& conference_id);

private:
    std::vector<serial_ptr<h323_call>> all() const;
    std::optional<q931_reference> free_reference();
    h323_call& add(std::unique_ptr<h323_call> call);
    h323_signaling* successor_for(const h323_socket& connection) const;
    void receive_without_call(h323_socket& connection, const q931_message& facility);

    h323_signaling& owner_;
    owning_list<h323_call> calls_;
    size_t incoming_ = 0; // number of incoming calls that haven't ended
    size_t outgoing_ = 0;
    std::set<uint16_t> outgoing_references_;
    std::deque<serial_ptr<h323_call>> enquiries_; // the newest status enquiries, answered or not
};

} // namespace tarv_os
