#include "common/pbx/legs/leg_owner.h"

#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"

namespace tarv_os {

void leg_owner::set(pbx_user& user, context_t registration) {
    leave();
    if (leg_.ended() || user.ending())
        return;
    user_ = &user;
    user.add_holder(*this);
    registration_ = registration;
    if (is_call_of_phone())
        leg_.pbx().registrations().call_began(registration_);
}

// Subscriptions don't count: a phone with lamps always has some.
bool leg_owner::is_call_of_phone() const {
    return registration_ && leg_.marks().has_media;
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
    const bool counts = is_call_of_phone();
    const context_t phone = std::exchange(registration_, 0);
    if (counts)
        leg_.pbx().registrations().call_ended(phone);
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
