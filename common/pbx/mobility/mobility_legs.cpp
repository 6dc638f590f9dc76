#include "common/pbx/mobility/mobility_legs.h"

#include "common/os/kernel.h"
#include "common/pbx/mobility/mobility_call.h"
#include "common/pbx/routing/call_attempt.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/hold.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

pbx_mobility_local::pbx_mobility_local(pbx_mobility_call& call, pbx_user& of, std::string device)
    : pbx_connector_api(of.pbx()), call_(&call), answer_timer_(of.pbx(), [this] { no_reply(); }) {
    owner().set(of);
    parties().own = of.address();
    parties().device = std::move(device);
    marks().has_media = marks().is_ordinary = true;
}

void pbx_mobility_local::begin(direction way, const call_identifier& conference) {
    if (!user())
        return end();
    const bool to_user = way == direction::to_user;
    set_ids({.call = kernel::create_guid(),
             .conference = conference == call_identifier{} ? kernel::create_guid() : conference});
    owner().set_counted(true);
    record_.emplace(*user(), parties().own.number,
                    to_user ? call_record::direction::to : call_record::direction::from);
    record(to_user ? "setup-to" : "setup-from");
    owner().add_call({.to_endpoint = to_user});
    if (!ended())
        state().set_call_state(to_user ? call_message::r_setup : call_message::x_setup);
}

void pbx_mobility_local::begin_for(pbx_connector_api& caller, const sig_event_setup& setup) {
    known_.user_user = setup.user_user;
    known_.hops = setup.hops;
    known_.routed = known_.clears_mobile = true;
    parties().remote = address_seen_by(caller, user());
    links().set_calling_leg(&caller);
    begin(direction::to_user, caller.ids().conference);
}

void pbx_mobility_local::await_answer(uint32_t ticks) {
    if (ticks && !ended())
        answer_timer_.start(ticks);
}

void pbx_mobility_local::move_to(pbx_mobility_call* call) {
    call_ = call;
    answer_timer_.stop();
}

bool pbx_mobility_local::rings_alone() const {
    const pbx_connector_api* caller = links().calling_leg();
    const call_attempt* attempt = caller ? call_attempt::of(*caller) : nullptr;
    return caller && caller->links().called_legs().size() == 1 &&
           !(attempt && attempt->has_delayed_forks());
}

// ---- From the mobile

void pbx_mobility_local::alert(sig_event_alert alert) {
    send_alert(std::move(alert));
    if (released())
        return;
    state().set_call_state(call_message::x_alert);
    record("alert-from");
}

void pbx_mobility_local::wait() {
    if (released())
        return;
    state().set_call_state(call_message::x_alert);
    record("alert-from");
    if (!released())
        send_alert(sig_event_alert{.facilities = {{event_to_packet(fty_event_call_waiting{})}}});
}

// The caller gets the alert even if a desk phone of the user has rung before. pass_received() would
// also start a timer for the answer, but this leg has one already.
void pbx_mobility_local::send_alert(event alert) {
    pbx_connector_api* caller = links().calling_leg();
    if (caller && !caller->state().was_connected())
        caller->xmit(std::move(alert));
}

// Unlike recv(), reports the new call state only after the caller has the event.
void pbx_mobility_local::answer(event conn) {
    if (!intercepts().intercept_recv(conn) || released())
        return;
    if (pbx_connector_api* caller = links().calling_leg()) {
        caller->media().set_needs_new_media(); // the mobile has never seen the caller's offer
        pass_received(*this, conn);
    } else { // the mobile was called again for a party on hold
        connect();
        if (pbx_connector_api* held = links().peer()) {
            held->state().report("r-ct");
            state().report("r-ct");
        }
    }
    if (released())
        return;
    state().set_call_state(call_message::x_conn);
    record("conn-from");
}

void pbx_mobility_local::connect() {
    if (links().calling_leg())
        return answer(sig_event_conn{});
    end_hold(*this); // if the party is being transferred, the next one isn't on hold, either
    if (pbx_connector_api* const party = links().peer())
        connect_media(*this, *party);
}

void pbx_mobility_local::hang_up(const cause_ie& cause) {
    if (ended())
        return;
    if (call_)
        call_->forget(*this);
    call_ = nullptr;
    record("rel-from");
    recv(sig_event_rel{.cause = cause});
}

void pbx_mobility_local::no_reply() {
    pbx_connector_api* caller = links().calling_leg();
    if (caller && user() && !divert(*user(), *caller, diversion_kind::cfnr))
        caller->intercepts().divert_request(pbx_intercept::divert_reason::no_reply);
}

// ---- From the PBX

void pbx_mobility_local::hold_request() {
    if (call_ && links().peer())
        call_->control().hold_line(*this);
}

void pbx_mobility_local::retrieve_request() {
    if (call_ && links().peer() && state().has(call_flag::holding))
        call_->control().retrieve_line(*this);
}

bool pbx_mobility_local::is_delayed() const {
    return call_ && call_->delays(*this);
}

void pbx_mobility_local::start_now() {
    if (is_delayed())
        call_->skip_delay();
}

// ---- From the other party

void pbx_mobility_local::on_xmit(event& e) {
    if (call_ && e.is<sig_event_call_proc, sig_event_alert, sig_event_conn>())
        call_->control().party_proceeds();
    if (const auto* alert = e.as<sig_event_alert>(); alert && call_)
        call_->party_alerts(*this, alert->in_band_info);
    if (!e.is<sig_event_call_proc>())
        pbx_connector_api::on_xmit(e);
}

void pbx_mobility_local::send(event e) {
    if (record_ && e.is<sig_event_alert, sig_event_conn, sig_event_rel>())
        record_->note_transfer_origin(*this);
    if (e.is<sig_event_alert>()) {
        record("alert-to");
    } else if (const auto* progress = e.as<sig_event_progress>()) {
        // After an alert, the ringback tone plays on: a SIP peer learns only with the answer where
        // to send media.
        if (call_ && progress->in_band_info && !state().has_seen(call_message::r_alert))
            call_->connect_early_media(*this);
    } else if (e.is<sig_event_channels>()) { // the event comes from a party with early media
        if (const pbx_connector_api* source = media().partner();
            links().mobility_pair() && source && source->links().calling_leg() == this)
            links().mobility_pair()->xmit(std::move(e));
    } else if (const auto* carrier = e.as<sig_event_facility>()) {
        // The mobile learns of a hold only from media.
        for (const event& each : fty_packets_to_events(carrier->facilities))
            if (each.is<fty_event_retrieve_notify, fty_event_remote_retrieve>() &&
                std::exchange(marks().got_media_on_hold, false) && links().mobility_pair())
                links().mobility_pair()->xmit_fty(each.clone());
    } else if (e.is<sig_event_conn>()) {
        record("conn-to");
        known_.clears_mobile = true;
    } else if (auto* disc = e.as<sig_event_disc>()) {
        record("disc-to");
        if (call_)
            call_->party_disconnects(*this, std::move(*disc));
    } else if (e.is<sig_event_rel>()) {
        record("rel-to");
        release_peers(*this, {.cause = state().cause()});
        leave_call(); // releases the mobile before end() notifies this leg's observers
        end();
    }
}

void pbx_mobility_local::record(const char* message) {
    if (record_)
        record_->add_event(*this, message);
}

void pbx_mobility_local::on_end() {
    if (record_)
        record_->send(*this);
    answer_timer_.stop_receiving();
    leave_call();
}

void pbx_mobility_local::leave_call() {
    if (pbx_mobility_call* call = std::exchange(call_, nullptr))
        call->line_ended(*this);
}

} // namespace tarv_os
