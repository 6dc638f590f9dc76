// Handles the channels of the call layer: what an offer, an answer or a request for an offer means
// for the exchange with the peer.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/description/sip_answer_shape.h"
#include "common/protocol/sip/negotiation/sip_app_media.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_new_channels.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>
#include <span>

namespace tarv_os {

namespace {

class received_channels {
public:
    received_channels(sip_call& call, sip_descriptions& descriptions, sip_app_channels& last,
                      const private_event_media& given)
        : call_(call), exchange_(call.exchange), channel_(*call.channel()),
          descriptions_(descriptions), change_(descriptions.change), peer_(descriptions.peer),
          app_(descriptions.app), last_(last), given_(given), new_(call, peer_.record, given) {}

    // Returns false if the local ports aren't open yet. The channels come again when the ports are
    // open.
    bool handle();

private:
    using self = received_channels;
    using enum sip_exchange;
    using enum sip_exchange_event;
    using enum channels_command;

    // ---- The rules: see the tables

    using commands = sip_set<channels_command>;
    using states = sip_set<sip_exchange>;
    enum class next : uint8_t { no_rule, handled, go_on };
    using enum next;

    struct rule {
        commands which;
        states in;
        bool (self::*condition)() const;
        void (self::*action)();
        next then;
    };
    static constexpr std::nullptr_t always = nullptr, do_nothing = nullptr;
    static constexpr commands any{none, select, proposal, request, close};
    static constexpr states not_idle{peer_must_offer, app_must_offer,  peer_offered,
                                     app_offered,     app_must_answer, peer_must_answer,
                                     app_answered,    peer_answered};
    static constexpr states any_state = not_idle | states{idle};

    static const rule during_transaction[], end_of_media[], answers_without_offer[];
    static const rule changes[], repetitions[], offers_and_answers[];

    next apply(std::span<const rule> table);
    next compare_with_earlier();

    // ---- Conditions

    bool transaction_is_open() const;
    bool media_end_elsewhere() const { return !new_.have_our_ports(); }
    bool peer_awaits_final_answer() const;
    bool peer_has_early_answer() const;
    bool offer_is_on_its_way() const;
    bool connected_party_sends_no_media() const;
    bool peer_awaits_media() const;
    bool peer_holds_call() const { return call_.state() == sip_call_state::suspended; }
    bool audio_flows_both_ways() const;
    bool relay_switches_to_fax() const;
    bool call_is_on_hold() const { return call_.hold.mode() != sdp::direction::sendrecv; }
    bool other_party_holds() const {
        return call_.hold.hold_notice() == sip_call_hold::notice::in_sdp;
    }
    bool answer_is_outdated() const { return change_.has_failed; }
    bool confirms_crossed_offer() const;
    bool relay_keeps_codec() const;
    bool peer_transfers_call() const { return new_.empty() && call_.transfer.is_peer_leaving(); }
    bool media_have_changed() const { return have_changed_; }
    bool peer_lacks_new_party() const;
    bool offers_exclude_each_other() const;

    // ---- Actions

    void return_request();
    void replace_offer();
    void replace_refused_offer();
    void give_peers_offer_again();
    void postpone();
    void offer_placeholder();
    void describe_silence();
    void close_media();
    void note_hold() { last_.closes_to_hold = true; }
    void note_silence() { last_.has_closed_media |= is_silence(); }
    void turn_into_request();
    void offer_silence_to_app();
    void forget_descriptions();
    void withdraw_answer();
    void replace_answer();
    void end_exchange() { exchange_.accept(exchange_ends); }
    void give_answer() { call_.app_media.report_channels(); }
    void give_known_offer();
    void give_known_answer();
    void begin_exchange();
    void request_offer_from_peer() { exchange_.accept(app_requests_offer); }
    void make_awaited_offer();
    void restart_answer();
    void offer_answer();
    void refuse_peers_offer();
    void answer_with_offer();
    void take_app_answer();

    // ---- Shared by them

    bool offer_to_peer();
    bool is_silence() const {
        return !channels_first_coder(new_.record) && new_.record.type == channels_type::remote;
    }
    channels_command command_for_answer() const;
    void adopt_source();
    void write_offer(channels_descriptor& into) const {
        into.set_offer(new_.record, new_.sdp, call_.provider.settings.separate_encryption);
    }

    sip_call& call_;
    sip_offer_answer& exchange_;
    sip_channel& channel_;
    const sip_descriptions& descriptions_;
    sip_session_change& change_;
    channels_descriptor &peer_, &app_;
    sip_app_channels& last_;
    const private_event_media& given_;
    sip_new_channels new_;
    bool have_changed_ = false;
    bool offer_has_crossed_ = false;
};

// ---- The rules
//
// The call layer sends an offer as PROPOSAL, an answer as SELECT, and a request for an offer as
// REQUEST. CLOSE ends the media. The peer acts at the same time, so each command can arrive in any
// state of the exchange. handle() applies these tables one after the other. Each row is a rule:
//
//     {COMMANDS, STATES, CONDITION, ACTION, THEN}
//
// The states of the exchange, where "app" is the call layer:
//
//     idle              no exchange is open
//     peer_must_offer   the peer is asked for an offer
//     peer_offered      the peer's offer will be given to the call layer
//     app_must_answer   the call layer has it, and must answer
//     app_answered      the answer will be sent to the peer
//     app_must_offer    the call layer must make an offer
//     app_offered       the offer will be sent to the peer
//     peer_must_answer  the peer has it, and must answer
//     peer_answered     the answer will be given to the call layer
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
const received_channels::rule received_channels::during_transaction[] = {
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
    {any, any_state, always, &self::postpone, handled},
};

const received_channels::rule received_channels::end_of_media[] = {
    // Conferences answer without media at first. Their offer follows.
    {{proposal}, {idle}, &self::connected_party_sends_no_media, do_nothing, handled},
    {{close}, {app_must_offer}, &self::peer_holds_call, &self::offer_placeholder, go_on},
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
const received_channels::rule received_channels::answers_without_offer[] = {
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
const received_channels::rule received_channels::changes[] = {
    {{request}, {idle}, &self::peer_transfers_call, &self::offer_silence_to_app, handled},
    {any, {idle}, &self::media_have_changed, &self::forget_descriptions, go_on},
    {{proposal}, {app_offered}, &self::media_have_changed, &self::replace_refused_offer, go_on},
    // The call was forwarded before the peer got the answer.
    {{request}, {app_answered}, &self::media_have_changed, &self::withdraw_answer, go_on},
    {any, {app_answered}, &self::media_have_changed, &self::replace_answer, go_on},
};

// Rules for media that the call layer has described before, and that are unchanged. The peer knows
// these media, so it gets no message.
const received_channels::rule received_channels::repetitions[] = {
    {{select}, {app_must_answer}, always, &self::end_exchange, handled},
    {{proposal}, {app_answered}, always, &self::give_answer, handled},
    {{request}, {idle}, always, &self::give_known_offer, handled},
    {{proposal}, {idle}, always, &self::give_known_answer, handled},
    {any, any_state, always, do_nothing, handled},
};

const received_channels::rule received_channels::offers_and_answers[] = {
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

received_channels::next received_channels::apply(std::span<const rule> table) {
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

bool received_channels::handle() {
    call_.note_function("channels_in", "%u channel(s) cmd=%s sdp=%x source=%u state=%u ...",
                        new_.record.coders.size(), channel_command_name(new_.command),
                        !new_.sdp.empty(), static_cast<unsigned>(new_.record.type),
                        static_cast<unsigned>(exchange_.media_state()));
    if (!new_.empty())
        last_.has_closed_media = last_.closes_to_hold = false;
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
    if (new_.command == proposal) {
        write_offer(last_.offer);
        last_.offer.next_version();
    }
    call_.agreement.settle();
    return true;
}

// ---- During a transaction

// False if the exchange waits for the call layer, because its channels then belong to the
// transaction.
bool received_channels::transaction_is_open() const {
    const sip_call_invites& open = call_.invites;
    const bool expected = exchange_.awaits_app() || (exchange_.is(app_answered) && open.opening());
    return !expected && open.any_open();
}

bool received_channels::peer_awaits_final_answer() const {
    return call_.invites.opening() && peer_.offers() && !peer_.empty();
}

bool received_channels::peer_has_early_answer() const {
    return call_.invites.opening() && peer_.offers() && call_.state() < sip_call_state::connected;
}

bool received_channels::offer_is_on_its_way() const {
    return call_.postponed_channels.empty() && !new_.sdp.empty() &&
           last_.offer.sdp.view() == new_.sdp;
}

void received_channels::return_request() {
    app_.clear();
    exchange_.accept(app_requests_offer);
    call_.app_media.report_channels();
}

void received_channels::replace_offer() {
    write_offer(app_);
    exchange_.accept(app_offers);
    app_.next_version();
}

void received_channels::give_peers_offer_again() {
    app_.clear();
    exchange_.accept(peer_offers);
    call_.app_media.report_channels();
}

void received_channels::postpone() {
    call_.note_function("channels_in", "Postpone new app channels ...");
    call_.postponed_channels.keep(given_);
}

// ---- The end of media, and answers without an offer

bool received_channels::connected_party_sends_no_media() const {
    const std::vector<coder_entry>& coders = new_.record.coders;
    return call_.was_connected() && !coders.empty() && entry_has_address(coders.front()) &&
           std::ranges::none_of(coders, entry_has_port);
}

bool received_channels::audio_flows_both_ways() const {
    return call_.state() == sip_call_state::connected && !call_is_on_hold() &&
           !call_.invites.sent();
}

// The holding peer has requested an offer, and may accept none without an SRTP key.
void received_channels::offer_placeholder() {
    constexpr ip_addr loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    constexpr uint16_t packet_time = 20, usual_rtp_port = 5004;
    coder_entry placeholder = silent_entry(sip_current_coder(call_).coder, packet_time);
    placeholder.addr = loopback;
    placeholder.port = usual_rtp_port;
    new_.record.coders = {placeholder};
    new_.record.key = peer_.record.key;
    new_.command = proposal;
}

// The peer is changing a session, and waits for our part of it.
bool received_channels::peer_awaits_media() const {
    const sip_call_invites& open = call_.invites;
    return !descriptions_.before.app.empty() &&
           (sip_is_unanswered(open.modifying()) || open.update() ||
            (open.sent() && sip_awaits_ack(*open.sent())));
}

void received_channels::describe_silence() {
    call_.postponed_channels.drop(); // the other party has closed those media, too
    new_.record = descriptions_.before.app.record;
    channels_silence(new_.record);
    const srtp_key& theirs = (peer_.empty() ? descriptions_.before.peer : peer_).record.key;
    if (theirs.suite && new_.record.key.suite != theirs.suite)
        new_.record.key = srtp_key_generate(theirs.tag, theirs.suite);
    new_.command = exchange_.is(app_must_offer) ? proposal : select;
}

bool received_channels::relay_switches_to_fax() const {
    return new_.record.type == channels_type::relay &&
           coder_among(t38_coders, channels_first_coder(new_.record));
}

bool received_channels::confirms_crossed_offer() const {
    return offer_has_crossed_ && channels_first_coder(new_.record) && !app_.empty() &&
           !new_.differ_from(app_.record);
}

bool received_channels::relay_keeps_codec() const {
    return last_.type == channels_type::relay &&
           coders_match(channels_first_coder(new_.record), channel_.coders.audio().coder);
}

// A retrieval then waits for the next offer, because the media from before the hold have ended.
void received_channels::close_media() {
    if (call_.hold.retrieves_with_offer() && !call_.invites.any_open())
        call_.answer_deadline.stop();
    exchange_.accept(app_closes_media);
}

void received_channels::turn_into_request() {
    last_.has_closed_media = is_silence();
    new_.record.coders.clear();
    new_.command = request;
}

// ---- Comparison with earlier channels

received_channels::next received_channels::compare_with_earlier() {
    const bool count_as_new = std::exchange(last_.next_is_new, false);
    if (app_.empty())
        return go_on;
    if (new_.empty()) {
        if (new_.command != request)
            return handled;
        call_.note_function("channels_in", "Start reverse negotiation %s...",
                            call_.state() == sip_call_state::holding ? "while Holding " : "");
    }
    have_changed_ =
        new_.empty() || !new_.sdp.empty() || count_as_new || new_.differ_from(app_.record);
    if (const next then = apply(changes); then != no_rule)
        return then;
    call_.note_function("channels_in", "Already have this descriptor ...");
    return apply(repetitions);
}

// The peer has transferred the party that it held. The peer's own media ended with the hold, so ICE
// and DTLS would fail until the transfer target answers. So we offer silence instead.
void received_channels::offer_silence_to_app() {
    constexpr uint16_t packet_time = 20;
    const channels silence{.coders = {silent_entry(sip_current_coder(call_).coder, packet_time)}};
    const bool relay = last_.type == channels_type::relay;
    exchange_.accept(peer_offers);
    exchange_.accept(offer_given);
    call_.process_net_event(sig_event_channels{
        .media = {.channels = silence.encode_as(relay ? last_.type : channels_type::remote),
                  .command = proposal}});
}

void received_channels::forget_descriptions() {
    peer_.clear();
    app_.clear();
    last_.offer.clear();
}

// The peer has refused the last offer, and we were about to send it again without encryption. A new
// offer replaces it.
void received_channels::replace_refused_offer() {
    call_.invites.forget_sent();
    replace_offer();
}

void received_channels::withdraw_answer() {
    app_.clear();
    restart_answer();
}

void received_channels::replace_answer() {
    app_.clear();
    exchange_.accept(call_is_forwarded);
}

void received_channels::give_known_offer() {
    channels_prefer_coder(peer_.record, app_.record.coders.front());
    exchange_.accept(app_requests_offer);
    exchange_.accept(peer_offers_in_response);
    call_.app_media.report_channels();
}

void received_channels::give_known_answer() {
    channels_prefer_coder(peer_.record, app_.record.coders.front());
    exchange_.set_offerer(sip_side::app);
    if (!peer_.empty())
        channel_.coders.run_audio(peer_.record.coders.front());
    call_.process_net_event(sig_event_channels{
        .media = {.channels = channels_without_closed_audio(peer_.record).encode_as(last_.type),
                  .command = select}});
}

// ---- Offer and answer

void received_channels::adopt_source() {
    if (call_.app_media.has_our_ports() && media_end_elsewhere())
        channel_.media.deactivate();
    last_.type = new_.record.type;
    if (new_.empty())
        return;

    const bool receives =
        entry_has_address(new_.record.coders.front()) || !new_.record.audio.candidates.empty();
    const bool could_not = std::exchange(last_.no_address, !receives);
    const sdp::direction mode = call_.hold.mode();
    if (!receives)
        call_.hold.change_mode(sdp::direction::sendonly);
    else if (mode == sdp::direction::inactive ? !call_.was_connected()
                                              : could_not && mode == sdp::direction::sendonly)
        call_.hold.change_mode(sdp::direction::sendrecv);
}

// After a SELECT the call layer has chosen the codecs, so it doesn't get the peer's answer.
channels_command received_channels::command_for_answer() const {
    if (new_.command == select)
        return none;
    return new_.command == request ? proposal : select;
}

// Returns false if the call layer has no media to offer.
bool received_channels::offer_to_peer() {
    write_offer(app_);
    if (app_.empty())
        return false;
    exchange_.accept(app_offers);
    app_.next_version();
    return true;
}

void received_channels::begin_exchange() {
    peer_.clear();
    if (offer_to_peer()) {
        change_.wanted_answer = command_for_answer();
        return;
    }
    request_offer_from_peer();
    app_.clear();
    last_.offer.clear();
}

void received_channels::make_awaited_offer() {
    if (!offer_to_peer() && call_.state() == sip_call_state::idle)
        exchange_.accept(invite_lacks_offer); // the first INVITE will ask the peer for an offer
}

// Gives the peer's offer to the call layer again, with the full time for an answer.
void received_channels::restart_answer() {
    sip_answer_deadline& deadline = call_.answer_deadline;
    const bool is_due = deadline.is_due();
    exchange_.accept(app_requests_offer);
    call_.app_media.report_channels();
    if (is_due)
        deadline.await(deadline.is_early() ? sip_answer_deadline::due::early
                                           : sip_answer_deadline::due::final);
}

bool received_channels::peer_lacks_new_party() const {
    return !new_.empty() && !call_.invites.any_open() && descriptions_.has_refused(new_.record);
}

void received_channels::offer_answer() {
    end_exchange();
    new_.command = proposal;
    begin_exchange();
}

// True if one side offers only audio, and the other only T.38. Neither offer can then count as an
// answer: it would close all streams.
bool received_channels::offers_exclude_each_other() const {
    if (!sip_is_unanswered(call_.invites.modifying()) && !call_.invites.update())
        return false; // an ACK can't refuse the peer's offer
    const auto has_open_fax = [](const channels& record) {
        return std::ranges::any_of(record.coders, [](const coder_entry& entry) {
            return coder_among(t38_coders, entry.coder) && entry_has_port(entry);
        });
    };
    const bool peer_has_fax = has_open_fax(peer_.record), app_has_fax = has_open_fax(new_.record);
    const bool peer_has_audio = channels_has_open_audio(peer_.record) && !peer_.has_added_audio;
    const bool app_has_audio = channels_has_open_audio(new_.record);
    return peer_has_fax != peer_has_audio && app_has_fax != app_has_audio &&
           peer_has_fax != app_has_fax;
}

// The call layer's offer follows at once, and a peer that wants audio again may then retry.
void received_channels::refuse_peers_offer() {
    sip_refuse_change(call_, channels_switches_to_fax(peer_.record) ? 488 : 491);
    postpone();
}

// Both sides have made an offer. The call layer's offer counts as its answer to the peer's offer.
void received_channels::answer_with_offer() {
    if (new_.empty())
        return;
    call_.note_function("channels_in", "Offer/Offer collision ...");
    write_offer(app_);
    app_.keep_srtp_variant(peer_.record.key.suite && app_.record.key.suite);
    exchange_.accept(app_offers);
    change_.offers_cross = true;
}

void received_channels::take_app_answer() {
    call_.postponed_channels.drop_if_answered(new_.record);
    const srtp_key key_before = app_.record.key;
    const channels_descriptor& earlier = descriptions_.before.app;
    app_.record = sip_shape_answer(new_.record, peer_);
    // H.323 phones send their key only once.
    if (!app_.record.key.suite && key_before.suite == peer_.record.key.suite && !app_.empty() &&
        !earlier.empty() &&
        entries_share_address(app_.record.coders.front(), earlier.record.coders.front()))
        app_.record.key = key_before;
    if (!new_.sdp.empty() && !app_.set_sdp(new_.sdp))
        app_.sdp = {};
    app_.next_version();
    if (!app_.empty())
        exchange_.accept(app_answers);
}

} // namespace

// ---- Events with channels

const event_type* sip_app_media::handle(event& e) {
    const sip_channel* channel = call_.channel();
    private_event_media given;
    if (!channel || !channel->pause.unpausing()) {
        given = sip_read_media(e);
        last_.had_sdp = static_cast<bool>(given.sdp);
    }
    if (const auto* begin = e.as<sig_event_setup>()) {
        if (begin->media.channel == 0 || !channel)
            return nullptr;
        if (!given.channels || given.command == channels_command::request)
            return await_first_offer(given.channels);
    } else if (!given.channels && given.command != channels_command::request &&
               given.command != channels_command::close) {
        return nullptr;
    }
    if (!channel || channel->state() == sip_channel::state_id::closed || handle_refusal(given))
        return nullptr;
    if (call_.exchange.is_idle())
        call_.media.save_session();
    const bool has_ports = received_channels(call_, descriptions_, last_, given).handle();
    return has_ports ? nullptr : &private_event_media::type;
}

// A SIG_SETUP has brought no offer: either the peer must make one, or SIG_CHANNELS follows.
const event_type* sip_app_media::await_first_offer(const packet& request) {
    const sip_channel& channel = *call_.channel();
    if (request)
        last_.type = channels::decode(request).type;
    if (request || channel.state() == sip_channel::state_id::paused) {
        call_.exchange.accept(sip_exchange_event::app_requests_offer);
        return nullptr;
    }
    if (!call_.exchange.is_idle() && !channel.pause.unpausing())
        return nullptr;
    call_.exchange.accept(sip_exchange_event::app_will_offer);
    return &sig_event_channels::type;
}

// ---- Refused changes
//
// One phone wants to change the session, but the other phone refuses or doesn't respond. Then both
// must return to their earlier session. Each phone has its own call here, and the two calls notify
// each other with media_refusal:
//
//     1. The call of the other phone sends its earlier media, marked as refused or unanswered.
//     2. The call of the first phone refuses the change, too, and replies with "passed_on".
//     3. The call of the other phone restores its earlier session.
//
// Step 2 depends on what the first phone is waiting for:
//
//     a response to its INVITE or UPDATE   refuse that request, and pass the refusal on
//     nothing: it was refused before       only pass the refusal on
//     our ACK, while the other phone       keep the earlier media until the ACK must be sent
//     may still answer
//     anything else                        use the earlier media as a usual offer or answer
//
// Only SIP calls understand media_refusal. An H.323 phone has closed its earlier port, and goes on
// with the new one. So the phone that has refused the new port is offered it again after a moment,
// but only once.

// Returns false if the channels must be handled as a usual offer or answer.
bool sip_app_media::handle_refusal(const private_event_media& given) {
    const media_refusal refusal = given.refusal;
    if (refusal == media_refusal::none)
        return false;
    if (refusal == media_refusal::passed_on) {
        restore_earlier_session();
    } else if (must_refuse_change()) {
        sip_refuse_change(call_, refusal == media_refusal::refused_now ? 491 : 488);
        pass_refusal_on();
    } else if (descriptions_.change.has_failed) {
        pass_refusal_on();
    } else if (refusal == media_refusal::unanswered &&
               call_.exchange.is(sip_exchange::app_must_answer) && call_.answer_deadline.is_due()) {
        call_.postponed_channels.keep(given);
    } else {
        return false;
    }
    return true;
}

bool sip_app_media::must_refuse_change() const {
    if (!sip_is_unanswered(call_.invites.modifying()) && !call_.invites.update())
        return false;
    // A peer that has requested an offer gets the earlier media instead. But with SRTP, its answer
    // in the ACK may have a new key, which the other party would never learn.
    return call_.exchange.is(sip_exchange::app_must_answer) ||
           (call_.exchange.is(sip_exchange::app_must_offer) &&
            channels_has_srtp(descriptions_.before.peer.record));
}

void sip_app_media::pass_refusal_on() {
    call_.process_net_event(
        sig_event_channels{.media = {.channels = descriptions_.peer.record.encode_as(type()),
                                     .command = channels_command::select,
                                     .refusal = media_refusal::passed_on}});
}

void sip_app_media::restore_earlier_session() {
    // An assumed offer needs no answer. The peer's own offer does, and keeps its INVITE open.
    const bool has_assumed_offer =
        call_.exchange.is(sip_exchange::app_must_answer) && !call_.invites.any_open();
    if (!has_assumed_offer && !call_.exchange.is_idle())
        return;
    call_.media.end_failed_exchange();
    if (std::exchange(last_.no_address, false))
        call_.hold.follow_holds();
}

bool sip_app_media::keeps_refused_offer() const {
    const channels_descriptor& offer = last_.offer;
    return call_.exchange.is_idle() && !call_.invites.any_open() &&
           !descriptions_.change.has_failed && !offer.empty() && offer.sdp.empty() &&
           !coder_among(t38_coders, channels_first_coder(offer.record)) &&
           descriptions_.has_refused(offer.record);
}

void sip_app_media::renew_offer() {
    const uint64_t version = descriptions_.app.version;
    descriptions_.app = last_.offer; // the peer may have been offered the same media without SRTP
    descriptions_.app.version = version + 1;
    call_.media.save_session();
    call_.exchange.accept(sip_exchange_event::app_offers);
}

} // namespace tarv_os
