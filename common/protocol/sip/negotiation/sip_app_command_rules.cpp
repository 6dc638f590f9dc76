// The rules of sip_app_command: how each command of the call layer changes the exchange with the
// peer.
#include "common/protocol/sip/negotiation/sip_app_command.h"

namespace tarv_os {

// The call layer sends an offer as PROPOSAL, an answer as SELECT, and a request for an offer as
// REQUEST. CLOSE ends the media. The peer acts at the same time, so each command can arrive in any
// state of the exchange (sip_exchange). handle() applies these tables one after the other. Each row
// is a rule:
//
//     {COMMANDS, STATES, CONDITION, ACTION, THEN}
//
// In each table, the first row that fits the command, the state and the condition is applied, and
// no other. After its action the channels are either "handled", or "go on" to the next table. They
// also go on if no row fits. For example, if the call layer sends an answer although no offer is
// open, the peer is asked for an offer:
//
//     {{select}, {idle}, always, &self::turn_into_request, go_on},
//
// A new rule belongs above all rows that also fit its case, but are more general.

// An INVITE or UPDATE is open, so the peer can't get a new offer now.
const sip_app_command::rule sip_app_command::during_transaction[] = {
    // The peer has requested an offer, too, so the call layer is asked to make one.
    {{request}, {app_offered}, always, &self::return_request, handled},
    // The earlier offer hasn't been sent yet.
    {any, {app_offered}, &self::media_end_elsewhere, &self::replace_offer, handled},
    // The peer's INVITE was answered early, in a 183. Now another party may answer its offer again,
    // or make an offer itself, which goes out in an UPDATE.
    {{request}, {idle}, &self::peer_awaits_final_answer, &self::give_peers_offer_again, handled},
    {{proposal}, {idle}, &self::peer_has_early_answer, do_nothing, go_on},
    // If the other leg is asked for an offer while its own is on the way, it offers twice. Without
    // this rule, each system on the path would double the re-INVITEs of a retrieval.
    {{proposal}, {peer_must_answer}, &self::offer_is_on_its_way, do_nothing, handled},
    // The peer's offer answers both requests. Another one might end a hold: the offer to a request
    // is always "sendrecv".
    {{request}, {peer_must_offer}, &self::nothing_is_postponed, do_nothing, handled},
    // The answer was meant for a former party. The new one still needs the peer's media.
    {{select}, any_state, &self::request_is_postponed, do_nothing, handled},
    {any, any_state, always, &self::postpone, handled},
};

const sip_app_command::rule sip_app_command::end_of_media[] = {
    // Conferences answer without media at first. Their offer follows.
    {{proposal}, {idle}, &self::connected_party_sends_no_media, do_nothing, handled},
    {{close}, {app_must_offer}, &self::peer_holds_call, &self::offer_placeholder, go_on},
    // The target of a transfer still rings. A peer with SRTP may accept no silence without it.
    {{proposal}, {app_must_offer}, &self::offers_silence, &self::keep_key, go_on},
    // The other party holds the call, and describes its media only when it retrieves the call.
    {{close},
     {app_must_offer, app_must_answer},
     &self::peer_awaits_media,
     &self::describe_silence,
     go_on},
    {{close}, not_idle, always, &self::close_media, handled},
    {{close}, {idle}, &self::audio_flows_both_ways, do_nothing, handled},
    {{close}, {idle}, &self::other_party_holds, &self::note_hold, go_on},
};

// An answer without an offer means that the call layer has other media now.
const sip_app_command::rule sip_app_command::answers_without_offer[] = {
    {{select}, {idle}, &self::relay_switches_to_fax, do_nothing, go_on},
    // The other party has accepted an offer of the peer that we have refused meanwhile.
    {{select}, {idle}, &self::answer_is_outdated, &self::turn_into_request, go_on},
    // A call on hold gets no offer from the other party.
    {{select}, {idle}, &self::call_is_on_hold, &self::note_silence, go_on},
    {{select}, {idle}, &self::confirms_crossed_offer, do_nothing, handled},
    {{select}, {idle}, &self::relay_keeps_codec, do_nothing, handled},
    {{select}, {idle}, always, &self::turn_into_request, go_on},
};

// Rules for media that the call layer has described before, and that have changed.
const sip_app_command::rule sip_app_command::changes[] = {
    {{request}, {idle}, &self::peer_transfers_held_party, &self::offer_silence_to_app, handled},
    {any, {idle}, always, do_nothing, go_on},
    {{proposal}, {app_offered}, always, &self::replace_refused_offer, go_on},
    // New media answer the silence that we have offered for a peer that transfers the call.
    {{proposal}, {app_must_answer}, always, do_nothing, go_on},
    // The call was forwarded before the peer got the answer.
    {{request}, {app_answered}, always, &self::withdraw_answer, go_on},
    {any, {app_answered}, always, &self::replace_answer, go_on},
};

// Rules for media that the call layer has described before, and that are unchanged. The peer knows
// these media, so it gets no message.
const sip_app_command::rule sip_app_command::repetitions[] = {
    {{select, proposal}, {app_must_answer}, always, &self::end_exchange, handled},
    {{proposal}, {app_answered}, always, &self::give_answer, handled},
    {{request}, {idle}, always, &self::give_known_offer, handled},
    {{proposal}, {idle}, always, &self::give_known_answer, handled},
    {any, any_state, always, do_nothing, handled},
};

const sip_app_command::rule sip_app_command::offers_and_answers[] = {
    {any, {idle}, always, &self::begin_exchange, go_on},
    {{request}, {app_must_offer}, always, &self::request_offer_from_peer, go_on},
    {any, {app_must_offer}, always, &self::make_awaited_offer, go_on},
    {{request}, {app_must_answer}, always, &self::restart_answer, go_on},
    // The peer has refused to make an offer, so only an offer can tell it about its new party.
    {{select}, {app_must_answer}, &self::peer_lacks_new_party, &self::offer_answer, go_on},
    {{proposal},
     {app_must_answer},
     &self::offers_exclude_each_other,
     &self::refuse_peers_offer,
     go_on},
    {{proposal}, {app_must_answer}, always, &self::answer_with_offer, go_on},
    {any, {app_must_answer}, always, &self::take_app_answer, go_on},
};

sip_app_command::next sip_app_command::apply(std::span<const rule> table) {
    for (const rule& row : table) {
        if (!row.which.has(new_.command) || !row.in.has(exchange_.state()) ||
            (row.condition && !(this->*row.condition)()))
            continue;
        if (row.action)
            (this->*row.action)();
        return row.then;
    }
    return no_rule;
}

bool sip_app_command::handle() {
    call_.note_function("channels_in", "%u channel(s) cmd=%s sdp=%x source=%u state=%u ...",
                        new_.record.coders.size(), channel_command_name(new_.command),
                        !new_.sdp.empty(), static_cast<unsigned>(new_.record.type),
                        static_cast<unsigned>(exchange_.media_state()));
    if (!new_.empty())
        call_.app_media.end_silence();
    if (transaction_is_open() && apply(during_transaction) == handled)
        return true;
    if (apply(end_of_media) == handled)
        return true;
    offer_has_crossed_ = std::exchange(change_.offers_cross, false);
    if (apply(answers_without_offer) == handled)
        return true;

    if (!new_.prepare())
        return false;
    if (compare_with_earlier() == handled)
        return true;
    adopt_source();
    apply(offers_and_answers);
    if (new_.command == proposal)
        write_offer(last_.offer);
    call_.agreement.settle();
    return true;
}

// ---- Comparison with earlier channels

sip_app_command::next sip_app_command::compare_with_earlier() {
    const bool count_as_new = std::exchange(last_.next_is_new, false);
    if (app_.empty())
        return go_on;
    if (new_.empty()) {
        if (new_.command != request)
            return handled;
        call_.note_function("channels_in", "Start reverse negotiation %s...",
                            call_.state() == sip_call_state::holding ? "while Holding " : "");
    }
    const bool have_changed =
        new_.empty() || !new_.sdp.empty() || count_as_new || new_.differ_from(app_.record);
    if (const next then = have_changed ? apply(changes) : no_rule; then != no_rule)
        return then;
    call_.note_function("channels_in", "Already have this descriptor ...");
    return apply(repetitions);
}

} // namespace tarv_os
