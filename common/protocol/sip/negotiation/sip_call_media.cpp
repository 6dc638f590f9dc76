#include "common/protocol/sip/negotiation/sip_call_media.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

namespace tarv_os {

// ---- The state of the exchange

bool sip_call_media::is(sip_media_state state, sip_side whose) const {
    const channels_descriptor& side = whose == sip_side::network ? net() : app();
    return state_ == state &&
           (state < sip_media_state::await_answer ? side.offers() : side.answers());
}

bool sip_call_media::awaits_peer() const {
    return is(sip_media_state::await_offer, sip_side::network) ||
           is(sip_media_state::await_answer, sip_side::network);
}

bool sip_call_media::awaits_app() const {
    return is(sip_media_state::await_offer, sip_side::app) ||
           is(sip_media_state::await_answer, sip_side::app);
}

bool sip_call_media::peer_insists_on_srtp() const {
    return net().offers() && said_.streams.have_only_srtp() && call_.client() &&
           !call_.client()->peer.accepts_plain_media();
}

void sip_handshake_parts::agree(channels_descriptor& peer, const channels_descriptor& own) {
    const auto place = [](const channels_descriptor& side) {
        const coder_entry first = side.empty() ? coder_entry{} : side.record.coders.front();
        return sip_socket_addr{first.addr, first.port};
    };
    const std::array places{place(peer), place(own)};
    const bool on_hold = ip_addr_is_any(places[0].addr) || ip_addr_is_any(places[1].addr);
    if (!on_hold && std::exchange(places_, places) != places)
        peer_begins_ = false;
    keep(peer.words);
}

void sip_handshake_parts::keep(sdp::wording& of_peer) {
    peer_begins_ = of_peer.active.value_or(peer_begins_);
    of_peer.active = peer_begins_;
}

void sip_call_media::set_offerer(sip_side offerer) {
    using role = channels_descriptor::role_id;
    said_.net.role = offerer == sip_side::network ? role::offer : role::answer;
    said_.app.role = offerer == sip_side::app ? role::offer : role::answer;
}

void sip_call_media::await_app_offer() {
    change_state(sip_media_state::await_offer);
    set_offerer(sip_side::app);
    forget_both();
}

void sip_call_media::keep_asked_offer_plain() {
    const channels& peer = net().record;
    const bool has_keys = offers_srtp() || channels_has_fingerprint(app().record) ||
                          str::contains(app().sdp.view(), "a=crypto"); // of an unknown suite
    if (has_keys && said_.app.offers() && channels_has_audio(said_.agreed) && !peer.key.suite &&
        !channels_has_fingerprint(peer) && !call_.client()->peer.same_make())
        drop_srtp();
}

void sip_call_media::offer_mode() {
    said_.app.next_version();
    set_offerer(sip_side::app);
}

void sip_call_media::offer_sent() {
    if (is(sip_media_state::offer_received, sip_side::app))
        change_state(sip_media_state::await_answer);
}

void sip_call_media::answer_sent() {
    if (is(sip_media_state::answer_received, sip_side::app))
        change_state(sip_media_state::idle);
}

constexpr enum_words<sip_media_state> media_state_names{"idle", "await_offer", "offer_received",
                                                        "await_answer", "answer_received"};

void sip_call_media::change_state(sip_media_state next, const char* reason) {
    using enum sip_media_state;
    const sip_media_state before = state_;
    if (next == before)
        return;
    if (next < before && next != idle && !reason)
        assertion_failed(lib_string("Illegal media-state transition: %u->%u",
                                    static_cast<unsigned>(before), static_cast<unsigned>(next))
                             .c_str());
    if (call_.trace || call_.note)
        debug::printf("sip_call::change_media_state() [0x%X] %s -> %s %s", call_.call_number,
                      media_state_names[before], media_state_names[next],
                      reason ? lib_string("(%s)", reason) : "");

    if (before == idle) {
        call_.app_media.begin_exchange();
        call_.agreement.begin_exchange();
        if (sip_call_user* user = call_.call_user())
            user->digits = {};
    }
    if (next == offer_received || next == answer_received)
        call_.late_answer.stop();
    state_ = next;
    call_.hold.apply_to_channel();

    sip_channel* channel = call_.channel();
    if (!channel || !call_.app_media.is_local())
        return;
    if (before == idle)
        channel->media.deactivate();
    else if (next == idle)
        channel->media.activate();
}

// ---- Substitutes for a missing description

bool sip_call_media::speak_for_peer(const coder_entry& coder) {
    if (!awaits_peer())
        return false;
    const bool offer = state_ == sip_media_state::await_offer;
    channels said = net().record;
    said.coders = {coder};
    if (offer)
        said_.net.set_offer(said);
    else
        said_.net.set_answer(said);
    change_state(offer ? sip_media_state::offer_received : sip_media_state::answer_received);
    return true;
}

void sip_call_media::speak_for_silent_peer() {
    speak_for_peer(sip_current_coder(call_));
    said_.net.next_version();
}

void sip_call_media::speak_for_app() {
    channels echo{.type = app().record.type, .key = net().record.key};
    if (!net().empty())
        echo.add_coder(net().record.coders.front());
    said_.app.set_answer(echo);
    said_.app.next_version();
    change_state(sip_media_state::answer_received);
}

void sip_call_media::abandon_exchange() {
    if (!awaits_peer())
        return;
    if (state_ == sip_media_state::await_answer)
        change_state(sip_media_state::answer_received);
    change_state(sip_media_state::idle);
}

void sip_call_media::withdraw_peer_offer() {
    if (is_idle())
        return;
    if (net().offers()) {
        said_.net.copy_from(said_.net_before);
        said_.streams = said_.streams_before;
    }
    change_state(sip_media_state::answer_received); // nothing is awaited any more
    change_state(sip_media_state::idle);
}

// ---- Changes to the descriptions

void sip_call_media::extend_peer_offer(const coder_entry& coder) {
    said_.net.record.add_coder(coder);
    said_.net.modifying = true;
}

void sip_call_media::move_local_media(const ip_addr& from, const ip_addr& to) {
    for (coder_entry& entry : said_.app.record.coders)
        if (entry.addr == from)
            entry.addr = to;
}

} // namespace tarv_os
