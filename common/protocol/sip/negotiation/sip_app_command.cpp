// The conditions and actions of the rules in sip_app_command_rules.cpp.
#include "common/protocol/sip/negotiation/sip_app_command.h"

#include "common/protocol/sip/call/sip_call_steps.h"
#include "common/protocol/sip/description/sip_answer_shape.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

// ---- During a transaction

// False if the exchange waits for the call layer, because its channels then belong to the
// transaction.
bool sip_app_command::transaction_is_open() const {
    const sip_call_invites& open = call_.invites;
    const bool expected = exchange_.awaits_app() || (exchange_.is(app_answered) && open.opening());
    return !expected && open.any_open();
}

bool sip_app_command::peer_awaits_final_answer() const {
    return peer_has_early_answer() && !peer_.empty();
}

bool sip_app_command::peer_has_early_answer() const {
    return call_.invites.opening() && peer_.offers() && call_.state() < sip_call_state::connected;
}

bool sip_app_command::offer_is_on_its_way() const {
    return call_.postponed_channels.empty() && !new_.sdp.empty() &&
           last_.offer.sdp.view() == new_.sdp;
}

void sip_app_command::return_request() {
    app_.clear();
    exchange_.accept(app_requests_offer);
    call_.app_media.report_channels();
}

void sip_app_command::replace_offer() {
    write_offer(app_);
    exchange_.accept(app_offers);
    app_.next_version();
}

void sip_app_command::give_peers_offer_again() {
    app_.clear();
    exchange_.accept(peer_offers);
    call_.app_media.report_channels();
}

void sip_app_command::postpone() {
    call_.note_function("channels_in", "Postpone new app channels ...");
    call_.postponed_channels.keep(given_);
}

// ---- The end of media, and answers without an offer

bool sip_app_command::connected_party_sends_no_media() const {
    const std::vector<coder_entry>& coders = new_.record.coders;
    return call_.was_connected() && !coders.empty() && entry_has_address(coders.front()) &&
           std::ranges::none_of(coders, entry_has_port);
}

bool sip_app_command::audio_flows_both_ways() const {
    return call_.state() == sip_call_state::connected && !call_is_on_hold() &&
           !call_.invites.sent();
}

// The holding peer has requested an offer, and may accept none without an SRTP key.
void sip_app_command::offer_placeholder() {
    constexpr ip_addr loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
    constexpr uint16_t packet_time = 20, usual_rtp_port = 5004;
    coder_entry placeholder = silent_entry(sip_current_coder(call_).coder, packet_time);
    placeholder.addr = loopback;
    placeholder.port = usual_rtp_port;
    new_.record.coders = {placeholder};
    new_.record.key = peer_.record.key;
    new_.command = proposal;
}

bool sip_app_command::offers_silence() const {
    const std::vector<coder_entry>& coders = new_.record.coders;
    return media_end_elsewhere() && new_.sdp.empty() && !coders.empty() && !new_.record.key.suite &&
           std::ranges::none_of(coders, entry_has_address);
}

// The peer is changing a session, and waits for our part of it.
bool sip_app_command::peer_awaits_media() const {
    const sip_call_invites& open = call_.invites;
    return (exchange_.is(app_must_answer) || !descriptions_.before.app.empty()) &&
           (open.has_unanswered_change() || (open.sent() && sip_awaits_ack(*open.sent())));
}

void sip_app_command::describe_silence() {
    call_.postponed_channels.drop(); // the other party has closed those media, too
    new_.record = descriptions_.before.app.record;
    channels_silence(new_.record);
    const srtp_key& theirs = (peer_.empty() ? descriptions_.before.peer : peer_).record.key;
    if (theirs.suite && new_.record.key.suite != theirs.suite)
        new_.record.key = srtp_key_generate(theirs.tag, theirs.suite);
    if (exchange_.is(app_must_answer))
        fit_silence_to_offer();
    new_.command = exchange_.is(app_must_offer) ? proposal : select;
}

// The call layer's last description may have SRTP or codecs that the peer no longer offers. With
// such an answer the call would end.
void sip_app_command::fit_silence_to_offer() {
    constexpr uint16_t packet_time = 20;
    const channels& offer = peer_.record;
    if (!offer.key.suite)
        new_.record.key = {};
    // Refused streams don't count, nor does DTMF, which most phones have in common.
    const auto is_open = [](const coder_entry& each) {
        return each.port && coder_among(audio_coders | t38_coders, each.coder);
    };
    const auto is_offered = [&](const coder_entry& own) {
        return is_open(own) && std::ranges::any_of(offer.coders, [&](const coder_entry& each) {
                   return is_open(each) && coders_match(own.coder, each.coder) &&
                          entry_is_srtp(own) == entry_is_srtp(each);
               });
    };
    // If our description has audio with and without SRTP, the answer accepts only one of the two.
    const channels answer = sip_shape_answer(new_.record, peer_);
    const auto first = std::ranges::find_if(offer.coders, is_open);
    if (first == offer.coders.end() || std::ranges::any_of(answer.coders, is_offered))
        return;
    coder_entry silence = silent_entry(first->coder, packet_time);
    silence.rate = first->rate;
    silence.pt = first->pt;
    new_.record.coders = {silence};
}

bool sip_app_command::relay_switches_to_fax() const {
    return new_.record.type == channels_type::relay &&
           coder_among(t38_coders, channels_first_coder(new_.record));
}

bool sip_app_command::confirms_crossed_offer() const {
    return offer_has_crossed_ && channels_first_coder(new_.record) && !app_.empty() &&
           !new_.differ_from(channels_without_closed_audio(app_.record));
}

// A relay that keeps its codec needs no new offer, unless a transfer has closed the port that the
// peer knows. An answer that isn't from a relay was meant for a party that has left, and the new
// party's offer follows.
bool sip_app_command::relay_keeps_codec() const {
    const bool needs_port =
        new_.record.type == channels_type::relay && !channel_.media.transport().rtp_port;
    return last_.type == channels_type::relay && !needs_port &&
           coders_match(channels_first_coder(new_.record), channel_.coders.audio().coder);
}

// If the call layer has retrieved the call, its next offer ends the hold. That offer now has no
// time limit, because the media from before the hold have ended.
void sip_app_command::close_media() {
    if (call_.hold.retrieves_with_offer() && !call_.invites.any_open())
        call_.answer_deadline.stop();
    exchange_.accept(app_closes_media);
}

void sip_app_command::turn_into_request() {
    last_.has_closed_media = is_silence();
    new_.record.coders.clear();
    new_.command = request;
}

// The peer has transferred the party that it held. The peer's own media ended with the hold, so ICE
// and DTLS would fail until the transfer target answers. So we offer silence instead.
void sip_app_command::offer_silence_to_app() {
    constexpr uint16_t packet_time = 20;
    const channels silence{.coders = {silent_entry(sip_current_coder(call_).coder, packet_time)}};
    const bool relay = last_.type == channels_type::relay;
    // If the transfer fails, the retrieval by the peer must reach the call layer.
    call_.media.forget_agreement();
    exchange_.accept(peer_offers);
    exchange_.accept(offer_given);
    call_.process_net_event(sig_event_channels{
        .media = {.channels = silence.encode_as(relay ? last_.type : channels_type::remote),
                  .command = proposal}});
}

// The peer has refused the last offer, and we were about to send it again without encryption. A new
// offer replaces it.
void sip_app_command::replace_refused_offer() {
    call_.invites.forget_sent();
    replace_offer();
}

void sip_app_command::withdraw_answer() {
    app_.clear();
    restart_answer();
}

void sip_app_command::replace_answer() {
    app_.clear();
    exchange_.accept(call_is_forwarded);
}

void sip_app_command::give_known_offer() {
    channels_prefer_coder(peer_.record, app_.record.coders.front());
    exchange_.accept(app_requests_offer);
    exchange_.accept(peer_offers_in_response);
    call_.app_media.report_channels();
}

void sip_app_command::give_known_answer() {
    channels_prefer_coder(peer_.record, app_.record.coders.front());
    exchange_.set_offerer(sip_side::app);
    if (!peer_.empty())
        channel_.coders.run_audio(peer_.record.coders.front());
    call_.process_net_event(sig_event_channels{
        .media = {.channels = channels_without_closed_audio(peer_.record).encode_as(last_.type),
                  .command = select}});
}

// ---- Offer and answer

void sip_app_command::adopt_source() {
    if (call_.app_media.has_our_ports() && media_end_elsewhere())
        channel_.media.deactivate();
    last_.type = new_.record.type;
    if (new_.empty())
        return;

    const bool receives =
        entry_has_address(new_.record.coders.front()) || !new_.record.audio.candidates.empty();
    call_.hold.app_describes(receives);
}

// After a SELECT the call layer has chosen the codecs, so it doesn't get the peer's answer.
channels_command sip_app_command::command_for_answer() const {
    if (new_.command == select)
        return none;
    return new_.command == request ? proposal : select;
}

void sip_app_command::write_offer(channels_descriptor& into) const {
    into.set_offer(new_.record, new_.sdp, call_.provider.settings.separate_encryption);
}

// Returns false if the call layer has no media to offer.
bool sip_app_command::offer_to_peer() {
    write_offer(app_);
    if (app_.empty())
        return false;
    exchange_.accept(app_offers);
    app_.next_version();
    return true;
}

void sip_app_command::begin_exchange() {
    peer_.clear();
    last_.offer.clear();
    if (offer_to_peer()) {
        change_.wanted_answer = command_for_answer();
        return;
    }
    request_offer_from_peer();
    app_.clear();
}

// Gives the peer's offer to the call layer again, with the full time for an answer.
void sip_app_command::restart_answer() {
    sip_answer_deadline& deadline = call_.answer_deadline;
    const bool is_due = deadline.is_due();
    exchange_.accept(app_requests_offer);
    call_.app_media.report_channels();
    if (is_due)
        deadline.await(deadline.is_early() ? sip_answer_deadline::due::early
                                           : sip_answer_deadline::due::final);
}

bool sip_app_command::peer_lacks_new_party() const {
    return !new_.empty() && !call_.invites.any_open() && descriptions_.has_refused(new_.record);
}

void sip_app_command::offer_answer() {
    end_exchange();
    new_.command = proposal;
    begin_exchange();
}

// True if one side offers only audio, and the other only T.38. Neither offer can then count as an
// answer: it would close all streams.
bool sip_app_command::offers_exclude_each_other() const {
    if (!call_.invites.has_unanswered_change())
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
void sip_app_command::refuse_peers_offer() {
    sip_refuse_change(call_, channels_switches_to_fax(peer_.record) ? 488 : 491);
    postpone();
}

// Both sides have made an offer. The call layer's offer counts as its answer to the peer's offer.
void sip_app_command::answer_with_offer() {
    if (new_.empty())
        return;
    call_.note_function("channels_in", "Offer/Offer collision ...");
    write_offer(app_);
    app_.keep_srtp_variant(peer_.record.key.suite && app_.record.key.suite);
    exchange_.accept(app_offers);
    change_.offers_cross = true;
}

void sip_app_command::take_app_answer() {
    // This answer is newer than channels that wait. A request among them still needs an offer.
    if (!call_.postponed_channels.has_request())
        call_.postponed_channels.drop();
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

} // namespace tarv_os
