#include "common/protocol/sip/negotiation/sip_answer_source.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"

namespace tarv_os {

static bool ends_in_channel(const sip_call& call) {
    return call.channel() && call.app_media.ends_here();
}

static bool switches_to_fax(const sip_call& call) {
    return channels_first_coder(call.media.peer().record) == coder::t38udp &&
           sip_current_coder(call).coder != coder::t38udp;
}

// A relay can answer without the other leg if the codec stays the same, or if the relay can convert
// the new one.
static bool relay_can_answer(const sip_call& call) {
    const sip_channel* channel = call.channel();
    if (!channel || call.app_media.type() != channels_type::relay)
        return false;
    return channels_first_coder(call.media.peer().record) == sip_current_coder(call).coder ||
           (channel->preferences.accepts_fax() && !switches_to_fax(call));
}

static void answer_from_channel(sip_call& call) {
    call.exchange.accept(sip_exchange_event::offer_given);
    call.channel()->media.answer();
}

// If the peer offers only T.38, adds the current codec, in case the other leg has no T.38.
static void ask_call_layer(sip_call& call) {
    if (switches_to_fax(call) && !channels_has_audio(call.media.peer().record))
        call.media.extend_peer_offer(sip_current_coder(call));
    call.app_media.report_channels();
}

// Uses the call layer's last offer as its answer to the peer's offer.
static void get_remote_answer(sip_call& call) {
    call.note("sip_call::get_remote_answer(0x%X)", call.call_number);
    call.send_to_call_user(
        sig_event_channels{.media = {.channels = call.app_media.last_offer().record.encode(),
                                     .command = channels_command::select}});
}

void sip_get_answer_for_ack(sip_call& call) {
    if (ends_in_channel(call))
        return answer_from_channel(call);
    if (call.app_media.type() != channels_type::relay || call.app_media.last_offer().empty())
        return call.app_media.report_channels();
    call.exchange.accept(sip_exchange_event::offer_given);
    get_remote_answer(call);
}

// Returns false if the channel of a relay must create the answer.
static bool get_answer_without_relay(sip_call& call) {
    if (ends_in_channel(call))
        answer_from_channel(call);
    else if (!relay_can_answer(call))
        ask_call_layer(call);
    else
        return false;
    return true;
}

void sip_get_answer_for_reinvite(sip_call& call, bool retrieves_call) {
    if (get_answer_without_relay(call))
        return;
    // A paused channel answers later, when the retrieval resumes it.
    if (!retrieves_call || call.channel()->state() != sip_channel::state_id::paused)
        answer_from_channel(call);
}

void sip_get_answer_for_update(sip_call& call, bool retrieves_call) {
    if (get_answer_without_relay(call) || retrieves_call)
        return;
    call.exchange.accept(sip_exchange_event::offer_given);
    call.send_to_call_user(sig_event_channels{
        .media = {.channels = call.media.peer().record.encode_as(channels_type::relay),
                  .command = channels_command::select}});
}

void sip_get_offer(sip_call& call) {
    sip_channel* channel = call.channel();
    if (ends_in_channel(call) || (channel && channel->preferences.accepts_fax() &&
                                  call.app_media.type() == channels_type::relay))
        channel->media.offer();
    else
        call.app_media.report_channels();
}

} // namespace tarv_os
