#include "common/pbx/legs/leg_owner.h"

#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"

namespace tarv_os {

void leg_owner::set(pbx_user& user) {
    leave();
    if (leg_.ended() || user.ending())
        return;
    user_ = &user;
    user.add_holder(*this);
}

void leg_owner::add_call(const leg_start& start) {
    if (user_)
        user_->calls().add_leg(leg_, start);
}

void leg_owner::user_ends(pbx_user&) {
    leg_.release();
    leave();
}

void leg_owner::leave() {
    if (!user_ || std::exchange(leaving_, true))
        return;
    stop_observing();
    set_counted(false);
    user_->calls().remove_leg(leg_);
    user_ = nullptr;
    leaving_ = false;
    leg_.pbx().registrations().call_ended(leg_.parties().registration);
}

// Subscriptions don't count: a phone with lamps always has some. The call may belong to another
// user than the phone, which may have been assigned to its user during the call.
bool registrar::has_call(context_t reference) const {
    return std::ranges::any_of(pbx_.legs().all(), [&](const pbx_connector_api* leg) {
        return leg->user() && leg->marks().has_media && leg->parties().registration == reference;
    });
}

// ---- Counts of busy and alerting calls

void leg_owner::set_counted(bool on) {
    counted_ = on && user_;
    if (on)
        return;
    count_alerting(false);
    count_busy(false);
}

void leg_owner::count(call_message message) {
    using enum call_message;
    if (message == x_setup || message == x_conn)
        count_busy(counted_);
    if (message == x_alert)
        count_alerting(counted_);
    if (message == x_conn || message == r_disc || message == x_disc)
        count_alerting(false);
}

void leg_owner::count_busy(bool on) {
    if (std::exchange(counted_busy_, on) != on && user_)
        user_->calls().count_busy(on ? 1 : -1);
}

void leg_owner::count_alerting(bool on) {
    if (std::exchange(counted_alerting_, on) != on && user_)
        user_->calls().count_alerting(on ? 1 : -1);
}

} // namespace tarv_os
