#include "common/protocol/h323/call/independent_transaction.h"

#include "common/protocol/h323/call/call_route.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

h323_call::verdict independent_transaction::step(call_input& in) {
    using enum h323_call_state;
    using t = independent_transaction;
    static constexpr state_row<t> rows[] = {
        {null, &t::in_null},
        {independent_connecting, &t::in_connecting},
        {independent_connected, &t::in_connected},
        {independent_waiting, &t::in_waiting},
    };
    return in.is<sig_event_rel>() ? end() : look_up(rows, in);
}

h323_call::verdict independent_transaction::in_null(call_input& in) {
    const std::optional<call_route> route = call_route::direct(signaling(), {}, 0, data());
    if (!route)
        return h323_call_state::null;
    connection().use(*route);
    if (connection().connect_out())
        return defer(in, h323_call_state::independent_connecting);
    return connection().get() ? defer(in, h323_call_state::independent_connected) : end();
}

// The loss of the connection is reported only for a FACILITY, which has no call reference.
h323_call_state independent_transaction::end() {
    if (!reference().length)
        signaling().send_bound(sig_event_cei_disconnect{});
    return h323_call_state::null;
}

h323_call::verdict independent_transaction::in_connecting(call_input& in) {
    if (in.is<sig_event_facility, sig_event_status_inq>())
        return defer(in);
    if (in.is<sig_event_ll_conn>())
        return h323_call_state::independent_connected;
    return in.is<sig_event_ll_disc>() ? end() : verdict();
}

h323_call::verdict independent_transaction::in_connected(call_input& in) {
    if (in.is<sig_event_status_inq>()) {
        messages().status_enquiry();
        return h323_call_state::independent_waiting;
    }
    if (!in.is<sig_event_facility>())
        return in.is<sig_event_ll_disc>() ? end() : verdict();
    messages().call_independent_facility(in.e);
    if (settings().keeps_connections())
        return h323_call_state::null;
    connection().get()->shut_down();
    return h323_call_state::independent_waiting;
}

h323_call::verdict independent_transaction::in_waiting(call_input& in) {
    if (in.is(q931_type::release_complete)) {
        signaling().send_bound(in.message->rel());
        return h323_call_state::null;
    }
    if (!in.is(q931_type::facility))
        return in.is<sig_event_ll_disc>() ? end() : verdict();
    signaling().send_bound(in.message->facility());
    return state();
}

} // namespace tarv_os
