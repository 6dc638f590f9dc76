#include "common/pbx/client/chat/client_audioconf.h"

#include "common/pbx/client/calls/client_calls.h"
#include "common/pbx/client/chat/chat_meetings.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"

namespace tarv_os {

void client_audioconf::dial(const std::string& hw, const std::string& room) {
    state_ = state::ordered;
    room_ = session_.phone_settings().party(room, {}).number;
    session_.user().calls().add_connector_info(*this);
    pbx_connector_api* order = session_.calls().initiate(hw, room, {});
    if (!order || order->ended())
        return stop();
    if (state_ != state::ordered)
        return;
    if (order->marks().is_ordinary) // a mobile places no call of its own: this leg is the call
        state_ = state::dialled;
    observe_leg(*order);
}

void client_audioconf::stop() {
    state_ = state::idle;
    stop_observing();
    leave_leg();
}

void client_audioconf::connector_added(pbx_connector_api& leg, const leg_start& start) {
    const bool calls_room = start.setup && start.setup->cdpn.digits() == room_.digits();
    const bool is_room = leg.parties().own.number.digits() == room_.digits();
    if (state_ != state::ordered || !leg.marks().is_ordinary || !(calls_room || is_room))
        return;
    state_ = state::dialled;
    observe_leg(leg);
}

void client_audioconf::new_state(uint16_t flags) {
    if (state_ != state::dialled || call_state_in(flags) != call_state::connected)
        return;
    const party_number number = leg()->parties().remote.number;
    stop();
    meetings_.conference_connected(number);
}

} // namespace tarv_os
