// What a call does in several states: towards its user, its channel and the gatekeeper.
#include "common/os/debug.h"
#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/protocol/h323/gatekeeper/h323_ras.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"
#include "common/protocol/h323/ras/ras_endpoint.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

// ---- The user

void h323_call::deliver(event e) {
    if (user_)
        user_->send_bound(std::move(e));
    else if (offers_.are_open())
        offers_.hold(std::move(e));
    else
        debug::printf("receive_event %x ignored", e.number());
}

h323_call_state h323_call::deliver(event e, h323_call_state next) {
    deliver(std::move(e));
    return next;
}

void h323_call::report_error(uint32_t code, std::string_view message) {
    if (user_)
        user_->report_error(code, message);
}

// ---- The channel

// Any message but a SETUP; false for a lost connection too.
bool h323_call::decode(call_input& in) {
    if (!in.message || !in.message->decode(data_, settings().layout(), trace))
        return false;
    const h323_media_message& media = in.message->element().media;
    if (!in.message->is_decoded())
        return true;
    if (channel())
        in.message->media = channel()->message_received(media);
    else
        peer_media_.note(media);
    return true;
}

bool h323_call::reserve_srtp(const call_media& offer) {
    if (!offer.channels || !channels::decode(offer.channels).key.suite)
        return true;
    const int mips = kernel::srtp_mips();
    if (kernel::alloc_mips(mips)) {
        srtp_budget_ = mips;
        return true;
    }
    data_.release.cause = cause_ie::of(cause_no_circuit);
    return false;
}

// True the first time, and from then on the call awaits its channel.
bool h323_call::start_channel(const call_media& media) {
    if (std::exchange(channel_started_, true))
        return false;
    awaits_channel_ = true;
    if (!channel()) {
        lose_channel();
        return true;
    }
    ip_addr own = settings().public_address.value_or(ip_addr{});
    if (!settings().public_address && sockets_)
        own = ask(*sockets_, socket_event_get_local_addr{.remote_addr = peer_.ip}).addr;
    channel()->h245_start(media.channels, own,
                          is_incoming() ? h323_channel::side::answers
                                        : h323_channel::side::sends_setup);
    if (!data_.voice)
        channel()->h245_init();
    return true;
}

// The first answer with media starts it, at the latest the SIG_CONN.
bool h323_call::start_channel_for(const call_input& in) {
    if (channel_started_)
        return false;
    const call_media media = call_contents::of(in.e).media;
    return (media.channels || in.is<sig_event_conn>()) && start_channel(media);
}

void h323_call::close_channel() {
    if (user_)
        user_->close_channel();
}

// ---- The gatekeeper

bool h323_call::needs_admission() const {
    return settings().registers();
}

static packet alias_list_of(const party_number& number, const ucs2_text& name) {
    packet aliases;
    alias_list_put_e164(aliases, number.digits());
    if (name)
        alias_list_put(aliases, alias_entry::of_name(name));
    return aliases;
}

static ras::call_names names_of(h323_call& call) {
    return {call.signaling().ras()->link().endpoint_id, call.reference().value,
            call.data().conference_id, call.data().call_id, call.is_incoming()};
}

void h323_call::send_arq() {
    constexpr uint32_t bandwidth = 320; // in 100 bit/s
    ras_endpoint& ras = *signaling_.ras();
    data_.digits_added = false;
    drop_ras_request();
    if (!ras.link().is_usable())
        return send(*this, sig_event_arj_not_registered{});
    asked_admission_ = true;
    ras_request_ = ras.admission().request(
        *this,
        ras::admission_request{names_of(*this), alias_list_of(data_.called, data_.called_name),
                               alias_list_of(data_.calling, data_.calling_name), bandwidth});
}

void h323_call::send_drq() {
    drop_ras_request();
    ras_endpoint* ras = signaling_.ras();
    if (!asked_admission_ || !ras->is_registered())
        return send(*this, sig_event_dcf{});
    ras_request_ = ras->admission().request(*this, ras::disengage_request{names_of(*this)});
}

void h323_call::drop_ras_request() {
    if (const auto number = std::exchange(ras_request_, {}))
        signaling_.ras()->admission().drop(*number, *this);
}

bool h323_call::repeat_ras_request() {
    constexpr int max_requests = 10;
    if (++retries_ == max_requests)
        return false;
    if (ras_request_)
        signaling_.ras()->admission().repeat(*ras_request_);
    start_timer();
    return true;
}

// A call that finds no way makes each side ask whether the other is still there.
void h323_call::refresh_registration() {
    if (needs_admission())
        signaling_.ras()->refresh();
    else if (h323_ras* gatekeeper = signaling_.provider().gatekeeper())
        gatekeeper->poll(signaling_, data_.endpoint);
}

} // namespace tarv_os
