#include "common/protocol/sip/negotiation/sip_channel_pause.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

bool sip_has_paused_media(const sip_call& call) {
    return call.channel() && call.channel()->state() == sip_channel::state_id::paused;
}

bool sip_channel_pause::handle(event& e) {
    return dispatch<&sip_channel_pause::on_pause, &sip_channel_pause::on_unpause,
                    &sip_channel_pause::on_ack, &sip_channel_pause::on_start,
                    &sip_channel_pause::on_done>(*this, e);
}

void sip_channel_pause::on_pause(channel_event_pause& e) {
    channel_.note_function("pause", "[%u] ...", e.value);
    if (channel_.close_requested())
        return;
    channel_.media.close();
    own_ = {};
    music_coder_ = e.value;
    channel_.change_state(sip_channel::state_id::paused);

    sip_call* own = channel_.call();
    if (own && own->app_media.has_our_ports())
        own->postponed_channels.drop(); // the ports that they describe have closed
    if (!own || !own->client() || own->state() != sip_call_state::connected)
        return;
    if (music_coder_)
        return offer_music(*own);
    if (own->provider.settings.no_hr_notify)
        return;
    if (own->exchange.is_idle() && !own->invites.any_open())
        return sip_hold_by_pause(*own);
    const bool is_described_next =
        !own->exchange.is_idle() && !own->exchange.is(sip_exchange::peer_must_answer);
    own->hold.begin_pause();
    if (!is_described_next)
        own->hold.signal_pause_later();
}

void sip_channel_pause::offer_music(sip_call& call) {
    constexpr uint16_t packet_time = 30;
    call.app_media.offer_music();
    call.hold.begin_pause();
    const channels music{.coders = {silent_entry(music_coder_, packet_time)}};
    channel_.send(channel_.owner, private_event_media{.channels = music.encode(),
                                                      .command = channels_command::proposal});
}

void sip_channel_pause::trace_music_to(const ip_addr& addr, uint16_t port) const {
    if (channel_.state() == sip_channel::state_id::paused && music_coder_)
        debug::printf("sip_channel::set_remote_recv_port(%s.%u) Start streaming [%u/%u] MOH to "
                      "%#a:%u ...",
                      channel_.name(), channel_.level(), music_coder_,
                      channel_coder_to_media_coder(music_coder_), addr, port);
}

// The call layer moves the call to other media, so no earlier description counts.
static void end_exchange(sip_call& call) {
    using enum sip_exchange_event;
    sip_offer_answer& exchange = call.exchange;
    if (call.invites.opening() && call.state() <= sip_call_state::alerting) {
        if (!exchange.accept(call_is_redirected))
            return;
        call.media.forget_app();
        return call.channel()->media.deactivate();
    }

    sip_tac_invite* invite = call.invites.sent();
    if (!invite || invite->reason == sip_reinvite_reason::call_setup)
        return;
    call.note_function("channel_unpause", "Obsoleting tac_invite(%s) ...",
                       sip_reinvite_reason_name(invite->reason));
    invite->reason = sip_reinvite_reason::obsolete;
    exchange.accept(peer_answers); // SDP in responses to the obsolete INVITE will be ignored
    call.answer_deadline.answer_now();
    exchange.accept(exchange_ends);
    call.media.forget_both();
}

void sip_channel_pause::on_unpause(channel_event_unpause&) {
    if (channel_.close_requested())
        return;
    channel_.change_state(sip_channel::state_id::unpausing);
    if (sip_call* own = channel_.call()) {
        end_exchange(*own);
        own->await_channels_instead();
    }
    channel_.media.close();
    own_ = {.ref = std::max<uint32_t>(kernel::box_unique_id() & ~(1u << 31), 1), .ack_due = true};
    resume();
}

void sip_channel_pause::on_ack(channel_event_unpause_ack& e) {
    own_.peer_ref = e.ref;
    own_.start_due = true;
    resume();
}

// The other side must not start new media before the old ones have closed.
void sip_channel_pause::resume() {
    if (channel_.media.closing())
        return;
    if (std::exchange(own_.ack_due, false))
        channel_.send_bound(channel_event_unpause_ack{own_.ref});
    if (std::exchange(own_.start_due, false))
        channel_.send_bound(channel_event_unpause_start{own_.peer_ref});
}

void sip_channel_pause::on_start(channel_event_unpause_start& e) {
    if (!unpausing() || e.ref != own_.ref)
        return;
    channel_event_unpause_done done{.ref = own_.peer_ref ? own_.peer_ref : own_.ref,
                                    .channels = packet_from_type(channels_type::remote)};
    sip_call* own = channel_.call();
    own_.gave_offer = own && own->exchange.accept(sip_exchange_event::offer_given);
    if (own_.gave_offer) {
        done.channels = own->media.peer().record.encode_as(channels_type::remote);
        done.faststart = own->media.peer().get_sdp();
    }
    channel_.send_bound(std::move(done));
}

// Returns the command with which the call receives the other channel's description, or none if the
// other channel must act.
channels_command sip_channel_pause::resolve(sip_call& call, const channels& theirs,
                                            const unpause& ended) const {
    using enum channels_command;
    if (theirs.type == channels_type::relay && channel_.preferences.general().exclusive)
        return proposal; // the offer has only the preferred codec

    struct rule {
        channels_command higher_ref, lower_ref; // this channel has the higher or lower reference
        channels_command local;                 // the other channel's media end in this device
    };
    static constexpr rule no_offer{none, request, request};
    static constexpr rule our_offer{none, none, none};
    static constexpr rule their_offer{proposal, proposal, proposal};
    static constexpr rule both_offers{proposal, none, proposal};

    const bool they_offer = !theirs.coders.empty();
    const rule& by = they_offer ? (ended.gave_offer ? both_offers : their_offer)
                                : (ended.gave_offer ? our_offer : no_offer);
    const channels_command command = theirs.type == channels_type::local ? by.local
                                     : ended.has_higher_ref()            ? by.higher_ref
                                                                         : by.lower_ref;
    if (they_offer && ended.gave_offer)
        channel_.note_function("unpause_done", "Offer/Offer collision - %s ...",
                               command == proposal ? "do coder selection"
                                                   : "wait for answer from sig_app");
    if (command == request && call.exchange.is(sip_exchange::app_must_offer) &&
        call.invites.any_open()) {
        call.app_media.report_channels(); // the peer waits for an offer, too
        return none;
    }
    return command;
}

// An event with reference 0 isn't the answer to an unpause: another object hands over its media.
void sip_channel_pause::on_done(channel_event_unpause_done& e) {
    if (e.ref != own_.ref || channel_.close_requested())
        return;
    sip_call* own = channel_.call();
    // Another object takes over the running channel: offer it again.
    if (!e.ref && channel_.media.transport().rtp_port)
        return channel_.media.media_initialized();
    const unpause ended = std::exchange(own_, {});
    music_coder_ = 0;
    channel_.change_state(sip_channel::state_id::active);
    const channels theirs = channels::decode(e.channels);
    if (!own || (!e.ref && theirs.coders.empty()))
        return;

    channel_.note_function("unpause_done", "media_state=%u channels=%u source=%u higher_ref=%s",
                           static_cast<unsigned>(own->exchange.media_state()), theirs.coders.size(),
                           static_cast<unsigned>(theirs.type),
                           ended.has_higher_ref() ? "true" : "false");
    if (own->hold.is_paused())
        own->hold.end_pause();
    own->postponed_channels.drop(); // the postponed channels belong to media that have ended
    own->app_media.treat_next_as_new();

    call_media media{.channels = std::move(e.channels), .command = resolve(*own, theirs, ended)};
    if (media.command == channels_command::none)
        return;
    if (e.faststart)
        media.faststart.add(std::move(e.faststart));
    own->process_app_event(sig_event_channels{.media = std::move(media)});
}

} // namespace tarv_os
