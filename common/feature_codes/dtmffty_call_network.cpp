// Handles events from the network in calls with feature codes.
#include "common/feature_codes/dtmffty_ep.h"
#include "common/lib/str.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

void dtmffty_call::peer_event(event e) {
    if (!endpoint_)
        return;
    bool handled = true;
    switch (state_) {
    case purpose::ordinary:
    case purpose::recall:
    case purpose::service_uri:
        handled = peer_event_in_call(e);
        break;
    case purpose::holding_digits:
        handled = peer_event_while_holding(e);
        break;
    case purpose::being_parked:
        handled = peer_event_while_parked(e);
        break;
    case purpose::query:
    case purpose::forwarding_change:
    case purpose::completion:
    case purpose::pickup:
    case purpose::interception:
        if (on_answer_)
            on_answer_(*this, e);
        break;
    }
    if (!handled)
        to_user(std::move(e));
}

// Handles SIG_DISC and SIG_REL.
void dtmffty_call::network_clears(const event& e) {
    const auto* disc = e.as<sig_event_disc>();
    connected_ = false;
    progress_ = disc ? progress::cleared : progress::released;
    waiting_tone(false);
    stop_no_reply();
    if (disc && !disc->in_band_info)
        to_network(sig_event_rel{});
}

bool dtmffty_call::peer_event_in_call(event& e) {
    dtmffty_ep& features = *endpoint_;
    if (auto* ack = e.as<sig_event_setup_ack>()) {
        features.mark_dial_tone(*ack);
    } else if (e.is<sig_event_call_proc>()) {
        progress_ = progress::proceeding;
    } else if (e.is<sig_event_alert>()) {
        convert_for_user(e);
        progress_ = progress::alerting;
        if (state_ == purpose::recall)
            play(call_signal::ringback);
    } else if (const auto* conn = e.as<sig_event_conn>()) {
        features.registration_text(
            conn->display.empty() ? text() : text(byte_view(conn->display).characters()));
        convert_for_user(e);
        progress_ = progress::connected;
        if (state_ == purpose::recall) {
            play(call_signal::off);
            state_ = purpose::ordinary;
        }
        on_connected();
        stop_no_reply();
    } else if (e.is<sig_event_disc>()) {
        network_clears(e);
    } else if (auto* rel = e.as<sig_event_rel>()) {
        network_clears(e);
        if (!rel->display.empty())
            features.show_diversion_message(byte_view(rel->display).characters());
        // The user hears the reason, and may request a callback.
        if (state_ != purpose::service_uri) {
            to_user(sig_event_disc{.cause = rel->cause});
            return true;
        }
        rel->cause = cause_ie::of(cause_answered_elsewhere);
    } else if (auto* facility = e.as<sig_event_facility>()) {
        if (features.user().remote_controlled())
            return remote_control_facility(*facility);
        convert_for_user(e);
    }
    return false;
}

// While the user dials what may be a code, most events from the network are dropped.
bool dtmffty_call::peer_event_while_holding(event& e) {
    if (auto* ack = e.as<sig_event_setup_ack>())
        endpoint_->mark_dial_tone(*ack);
    else if (e.is<sig_event_conn>())
        progress_ = progress::connected;
    else if (e.is<sig_event_disc, sig_event_rel>())
        network_clears(e);
    return !e.is<sig_event_channels, sig_event_setup_ack, sig_event_conn>();
}

// A successful park needs no handling here: the network then releases the call, and end() confirms
// it to the user.
static bool is_park_refusal(const event& facility) {
    const auto* result = facility.as<fty_event_cp_park_result>();
    return result && result->error;
}

bool dtmffty_call::peer_event_while_parked(event& e) {
    auto* const facility = e.as<sig_event_facility>();
    if (!facility)
        return false;
    const std::vector<event> facilities = decode_network_facility(facility->facilities);
    if (endpoint_->user().remote_controlled() && remote_control_facility(*facility))
        return true;
    dtmffty_call* const asking = partner_; // the call in which the user has dialled the park code
    // A user who hangs up before the party is parked transfers it. The handset needs the result.
    if (!asking || std::ranges::any_of(facilities, &event::is<fty_event_ct_initiate_result>))
        return false;
    if (std::ranges::any_of(facilities, is_park_refusal)) {
        asking->play(call_signal::congestion);
        unlink();
        state_ = purpose::ordinary;
    }
    return true;
}

static uint8_t signal_of_tone(const text& name) {
    static constexpr std::pair<const char*, uint8_t> tones[] = {
        {"DtLineBusyTone", call_signal::busy},   {"DtZip", call_signal::system2},
        {"DtZipZip", call_signal::system2},      {"DtOutsideDialTone", call_signal::dial},
        {"DtReorderTone", call_signal::reorder},
    };
    for (const auto& [known, signal] : tones)
        if (name == known)
            return signal;
    return call_signal::off;
}

// Returns the tone that the request names for the user, if any. The tone's name comes before or
// after that of the listener.
static std::optional<uint8_t> requested_tone(const fty_event_cisco_remotecc_request& request) {
    const auto is_for_user = [](const text& whom) { return whom == "user" || whom == "all"; };
    if (request.kind != remotecc_facility::play_tone)
        return std::nullopt;
    if (is_for_user(request.text1))
        return signal_of_tone(request.text2);
    return is_for_user(request.text2) ? std::optional(signal_of_tone(request.text1)) : std::nullopt;
}

// Plays the tones and shows the texts that the facility contains, and returns true. If it contains
// none, converts it for the user's side.
bool dtmffty_call::remote_control_facility(sig_event_facility& facility) {
    constexpr size_t max_text = 127;
    const std::vector<event> facilities = decode_network_facility(facility.facilities);
    bool handled = false;
    for (const event& e : facilities) {
        const auto* request = e.as<fty_event_cisco_remotecc_request>();
        if (!request)
            continue;
        if (const std::optional<uint8_t> tone = requested_tone(*request)) {
            play(*tone);
            handled = true;
        } else if (request->kind == remotecc_facility::status_line) {
            display_ = octets(byte_view(str::copy_utf8(request->text2, max_text)));
            to_user(sig_event_info{.display = display_});
            handled = true;
        }
    }
    if (!handled)
        facility.facilities = encode_user_facility(facilities);
    return handled;
}

} // namespace tarv_os
