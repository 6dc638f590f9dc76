#include "common/pbx/conference/participant.h"

#include "common/pbx/conference/conference_trace.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_flow.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_user.h"
#include "common/voip/media/channels.h"
#include "common/voip/ph_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

pbx_conference_user_call::pbx_conference_user_call(std::shared_ptr<conference_rooms> conference,
                                                   const pbx_user& caller)
    : pbx_connector_api(caller.pbx()), conference_(std::move(conference)),
      input_timer_(pbx(), [this] {
          trace("wait input timeout");
          notify_ivr(conference_ivr::input::timeout);
      }) {
    marks().has_media = true;
    marks().is_conference = true;
    parties().own = conference_->user()->address();
    parties().remote = caller.address();
    owner().set(*conference_->user());
}

void pbx_conference_user_call::start(pbx_connector_api& caller, const sig_event_setup& setup,
                                     std::vector<event> facilities, const std::string& digits) {
    sig_event_setup shown = setup; // for the trace: digits after the object's number may be a PIN
    shown.cdpn = parties().own.number;
    const event traced = std::move(shown);
    const char* const end_of_dialling = setup.sending_complete ? "#" : "";
    announcement_ = &pbx().legs().make<pbx_conference_webmedia_call>(
        conference_, [this](event& e) { from_announcement(e); });
    ivr_ = make_dial_in_ivr(*this);
    trace("new");
    may_stay_ = caller.state().was_connected();
    if (caller.parties().own.number.is_restricted())
        parties().remote.number.set_restricted(true);
    links().set_peer(&caller);
    state().set_call_state(call_message::r_setup);
    trace("sig setup", &traced);
    announcement_->place(std::move(facilities));
    on_digits(digits + end_of_dialling);
    may_stay_ = false;
    // Over H.323, a line sends further digits only when the first ones have been acknowledged.
    if (!setup.sending_complete && caller.state().is(call_state::calling) && caller.user() &&
        caller.user()->kind() == user_kind::gateway)
        caller.xmit(sig_event_setup_ack{});
}

void pbx_conference_user_call::finish(const cause_ie& cause) {
    state().set_cause(cause);
    release_peers(*this, {.cause = cause});
    end();
}

void pbx_conference_user_call::on_end() {
    phase_ = phase::cleared;
    if (announcement_)
        std::exchange(announcement_, nullptr)->drop(state().cause());
    devices_.leave(state().cause());
    set_ivr(nullptr);
    trace("deleted.");
    input_timer_.stop();
    input_timer_.stop_receiving();
    if (room_)
        conference_->leave(*room_, *this);
}

// Handles the events from the caller.
void pbx_conference_user_call::on_xmit(event& e) {
    state().update(e, message_to_endpoint(e));
    if (ended())
        return;
    trace_from_caller(e);
    if (e.is<sig_event_rel>()) {
        end();
    } else if (const auto* info = e.as<sig_event_info>()) {
        on_digits(info->cdpn.digits());
    } else if (auto* channels = e.as<sig_event_channels>()) {
        if (phase_ == phase::in_conference)
            devices_.on_channels(channels->media);
        else if (announcement_)
            announcement_->to_far_leg(std::move(e));
    }
}

void pbx_conference_user_call::trace_from_caller(const event& e) const {
    const auto* carrier = config().trace ? e.as<sig_event_facility>() : nullptr;
    if (!carrier)
        return trace("xmit:", &e);
    trace("xmit_facilities");
    for (const event& facility : fty_packets_to_events(carrier->facilities))
        trace("facility:", &facility);
}

// This leg has no endpoint: its events go to the caller.
void pbx_conference_user_call::send(event e) {
    if (e.is<sig_event_channels>())
        return xmit(std::move(e));
    trace("send:", &e);
    if (pbx_connector_api* caller = links().peer())
        caller->xmit(std::move(e));
}

void pbx_conference_user_call::recv(event e) {
    trace("recv:", &e);
    pbx_connector_api::recv(std::move(e));
}

void pbx_conference_user_call::channel_xmit(event e) {
    trace("channel_xmit:", &e);
    devices_.on_channel_event(e);
}

void pbx_conference_user_call::from_announcement(event& e) {
    trace("recv webmedia call:", &e);
    const std::string_view report = pbx_conference_webmedia_call::report_in(e);
    if (const auto* release = e.as<sig_event_rel>()) {
        announcement_ = nullptr;
        finish(release->cause);
    } else if (e.is<sig_event_conn>() && phase_ == phase::answered) {
        play_announcements();
    } else if (const auto key = str::after_prefix(report, "DTMF ")) {
        on_digits(key->substr(0, 1));
    } else if (report.starts_with("EOF")) {
        notify_ivr(conference_ivr::input::played);
    } else if (report.starts_with("NEX")) {
        notify_ivr(conference_ivr::input::missing);
    }
}

void pbx_conference_user_call::on_digits(std::string_view digits) {
    const size_t end = digits.find('#');
    notify_ivr(end == digits.npos ? conference_ivr::input::digits
                                  : conference_ivr::input::last_digits,
               digits.substr(0, end));
}

void pbx_conference_user_call::notify_ivr(conference_ivr::input kind, std::string_view digits) {
    if (ivr_ && phase_ != phase::cleared)
        ivr_->on_input(kind, digits);
}

// ---- Called by the dialogues

void pbx_conference_user_call::set_ivr(std::unique_ptr<conference_ivr> next) {
    if (ivr_)
        ivr_->trace("deleted.");
    retire(std::exchange(ivr_, std::move(next)));
    notify_ivr(conference_ivr::input::played);
}

void pbx_conference_user_call::play(const std::string& url) {
    if (announcement_)
        announcement_->set_pending(url);
    play_announcements();
}

void pbx_conference_user_call::play_announcements() {
    pbx_connector_api* caller = links().peer();
    if (announcement_ && caller && !caller->marks().holds_by_pbx && announcement_->play_to(*caller))
        devices_.announcement_begins();
}

// Until callers enter the conference, they are connected with the dialogue, even after a transfer.
bool pbx_conference_user_call::play_to_peer() {
    if (phase_ == phase::in_conference)
        return false;
    if (phase_ == phase::answered)
        notify_ivr(conference_ivr::input::new_caller);
    return true;
}

void pbx_conference_user_call::wait(uint32_t ticks) {
    if (ended())
        return;
    if (ticks)
        input_timer_.start(ticks);
    else
        input_timer_.stop();
}

bool pbx_conference_user_call::is_room_number_free(uint32_t number) const {
    return conference_->is_free(number);
}

room_result pbx_conference_user_call::create_room(uint32_t number, uint16_t channels,
                                                  const std::string& pin) {
    return admitted(conference_->create(
        {.number = number, .media = config().ad_hoc_media, .channels = channels, .pin = pin},
        *this));
}

room_result pbx_conference_user_call::join_room(uint32_t number) {
    return admitted(conference_->join(number, *this));
}

room_result pbx_conference_user_call::admitted(conference_rooms::admission admission) {
    room_ = std::move(admission.room);
    if (!room_ || !user())
        return admission.result;
    // A party that takes over the caller's place after a transfer sees this number, too.
    party_number& number = parties().own.number;
    number = user()->address().number;
    number.append(room_number_text(room_->number, room_->digits));
    if (pbx_connector_api* caller = links().peer();
        caller && caller->state().is(call_state::connected))
        caller->xmit_fty(
            fty_event_ct_complete{.redirection = {number_seen_by(*this, number, caller->user())}});
    return admission.result;
}

void pbx_conference_user_call::answer() {
    pbx_connector_api* caller = links().peer();
    if (!caller || phase_ != phase::fresh)
        return;
    phase_ = phase::answered;
    if (!caller->state().was_connected())
        caller->xmit(sig_event_conn{.media = {packet_from_type(channels_type::remote),
                                              channels_command::select, any_channel}});
    state().set_call_state(call_message::x_conn);
    play_announcements();
}

void pbx_conference_user_call::enter_conference() {
    if (!links().peer() || phase_ != phase::answered)
        return;
    phase_ = phase::in_conference;
    devices_.enter(room_);
}

void pbx_conference_user_call::clear(uint8_t cause) {
    phase_ = phase::cleared;
    if (!may_stay_)
        return release_peers(*this, {.cause = cause_ie::of(cause)});
    state().set_cause(cause_ie::of(cause));
    links().set_peer(nullptr);
    end();
}

// ---- Diagnosis

void pbx_conference_user_call::trace(const char* what, const event* e) const {
    conference_trace(config(), "PBX_CONFERENCE_USER_CALL", this, what, ivr_ ? unless_digits(e) : e);
}

std::string pbx_conference_user_call::dump() const {
    const bool pending = announcement_ && !announcement_->pending().empty();
    std::string out = lib_string(
        "    pbx conference call\r\n      state %i, channel state %i, cdpn , announcement url %s",
        static_cast<int>(phase_), devices_.phase_number(),
        pending ? announcement_->pending() : "-");
    if (room_)
        out += lib_string(", room number %i", room_->number);
    out += "\r\n";
    out += devices_.dump();
    return ivr_ ? out + ivr_->dump() : out;
}

} // namespace tarv_os
