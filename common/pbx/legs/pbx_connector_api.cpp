#include "common/pbx/legs/pbx_connector_api.h"

#include "common/os/kernel.h"
#include "common/pbx/legs/call_record.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/voip/fty/fty_busy.h"
#include "common/voip/ph_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

pbx_connector_api::pbx_connector_api(pbx_api& pbx)
    : pbx_(pbx), id_(pbx.legs().new_id()), start_time_(kernel::get_uptime()) {}

pbx_connector_api::~pbx_connector_api() = default;

void pbx_connector_api::begin_record(std::unique_ptr<call_record> record) {
    record_ = std::move(record);
}

void pbx_connector_api::set_call_id(const call_identifier& id) {
    if (!ended_)
        pbx_.legs().index(*this, id);
    call_id_ = id;
}

void pbx_connector_api::set_conference_id(const call_identifier& id) {
    if (std::exchange(conference_id_, id) != id)
        intercepts_.tell(&pbx_intercept::conf_changed);
}

// ---- Its life

void pbx_connector_api::set_user(pbx_user& user) {
    leave_user();
    if (ended_ || user.ending())
        return;
    user_ = &user;
    user.add_holder(*this);
}

void pbx_connector_api::add_to_user(const leg_start& start) {
    if (user_)
        user_->calls().add_leg(*this, start);
}

void pbx_connector_api::user_ends(pbx_user&) {
    release();
    leave_user();
}

void pbx_connector_api::leave_user() {
    if (!user_ || std::exchange(leaving_user_, true))
        return;
    stop_observing();
    set_counted(false);
    user_->calls().remove_leg(*this);
    user_ = nullptr;
    leaving_user_ = false;
}

void pbx_connector_api::release(const cause_ie& cause) {
    xmit(sig_event_rel{.cause = cause});
}

void pbx_connector_api::release_peers(const cause_ie& cause, const pbx_connector_api* only) {
    pass_release(*this, sig_event_rel{.cause = cause}, only);
}

void pbx_connector_api::end() {
    if (std::exchange(ended_, true))
        return;
    released_ = true;
    release_peers();
    links_.leave_all();
    media_.leave();
    intercepts_.end();
    leave_user();
    if (record_)
        record_->send(*this);
    on_end();
    intercepts_.end(); // those that were added meanwhile
    retire(pbx_.legs().take(*this));
}

// ---- Events

void pbx_connector_api::xmit(event e) {
    if (released_ || !intercepts_.intercept_xmit(e) || released_)
        return;
    released_ = e.is<sig_event_rel>();
    on_xmit(e);
}

void pbx_connector_api::on_xmit(event& e) {
    note(e, message_to_endpoint(e));
    if (!ended_)
        send(std::move(e));
}

void pbx_connector_api::xmit_fty(event facility) {
    sig_event_facility carrier;
    carrier.facilities.add(event_to_packet(std::move(facility)));
    xmit(std::move(carrier));
}

void pbx_connector_api::xmit_facilities(std::vector<event> facilities) {
    xmit(sig_event_facility{.facilities = event_to_packet(std::move(facilities))});
}

void pbx_connector_api::send(event e) {
    if (e.is<sig_event_rel>())
        end();
}

void pbx_connector_api::recv(event e) {
    if (ended_)
        return;
    const bool last = e.is<sig_event_rel>();
    const bool crossed = released_ && !last; // with the release that is on its way
    released_ |= last;
    if (!crossed && intercepts_.intercept_recv(e) && !ended_) {
        note(e, message_from_endpoint(e));
        if (!ended_ && (last || !released_))
            pass_received(*this, e);
    }
    if (last)
        end();
}

void pbx_connector_api::hold_setup(sig_event_setup setup) {
    held_setup_ = std::make_unique<sig_event_setup>(std::move(setup));
}

void pbx_connector_api::media_peer_xmit(event e) {
    if (pbx_connector_api* source = media_.partner())
        source->xmit(std::move(e));
}

void pbx_connector_api::send_dtmf(char digit) {
    media_.end().channel_xmit(ph_event_dtmf{.digit = digit});
}

void pbx_connector_api::receive_dtmf(char digit) {
    event key = ph_event_dtmf{.digit = digit};
    media_.pass_on(key);
}

// ---- Its state

static cause_ie cause_in(const event& e) {
    if (const auto* disc = e.as<sig_event_disc>())
        return disc->cause;
    const auto* rel = e.as<sig_event_rel>();
    return rel ? rel->cause : cause_ie();
}

static bool says_call_waits(const event& e) {
    const auto* alert = e.as<sig_event_alert>();
    return alert && find_facility<fty_event_call_waiting>(fty_packets_to_events(alert->facilities));
}

void pbx_connector_api::note(const event& e, std::optional<call_message> message) {
    if (marks_.cause.empty())
        marks_.cause = cause_in(e);
    if (message == call_message::r_alert && says_call_waits(e))
        state_.set_flag(call_flag::waiting, true);
    if (message && !e.is<sig_event_info>())
        set_call_state(*message);
}

void pbx_connector_api::set_call_state(call_message message, const char* text, bool repeat) {
    state_.note(message);
    count(message);
    report_state(text ? text : call_message_name(message), repeat);
}

void pbx_connector_api::report_state(const char* text, bool repeat) {
    intercepts_.tell(&pbx_intercept::new_state, state_.call_flags(), text, repeat);
}

void pbx_connector_api::set_flag(uint16_t call_flag, bool on) {
    if (state_.has(call_flag) == on)
        return;
    state_.set_flag(call_flag, on);
    report_state();
}

void pbx_connector_api::set_parked() {
    state_.set_parked();
    report_state();
}

void pbx_connector_api::count(call_message message) {
    using enum call_message;
    if (message == r_conn)
        state_.set_flag(call_flag::waiting, false);
    if (message == x_setup || message == x_conn)
        count_busy(counted_);
    if (message == x_alert)
        count_alerting(counted_);
    if (message == x_conn || message == r_disc || message == x_disc)
        count_alerting(false);
}

void pbx_connector_api::set_counted(bool on) {
    counted_ = on && user_;
    if (on)
        return;
    count_alerting(false);
    count_busy(false);
}

void pbx_connector_api::count_busy(bool on) {
    if (std::exchange(counted_busy_, on) != on && user_)
        user_->calls().count_busy(on ? 1 : -1);
}

void pbx_connector_api::count_alerting(bool on) {
    if (std::exchange(counted_alerting_, on) != on && user_)
        user_->calls().count_alerting(on ? 1 : -1);
}

// ---- Requests

void pbx_connector_api::hold_request() {
    if (hold(*this))
        media_.pause();
}

void pbx_connector_api::retrieve_request() {
    retrieve(*this);
}

bool pbx_connector_api::reroute(pbx_user& by, const sig_party& to, std::vector<event> facilities) {
    return redirect(*this, by, to, std::move(facilities));
}

} // namespace tarv_os
