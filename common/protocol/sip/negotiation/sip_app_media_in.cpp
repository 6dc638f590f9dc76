// Takes the call layer's channels into the exchange of a call.
#include "common/protocol/sip/negotiation/sip_app_media.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_answer_shape.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_coder_preferences.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

namespace {

// Runs one set of channels through a series of steps. A step that returns a result ends the series.
class channels_intake {
public:
    using result = sip_app_media::result;
    using enum sip_exchange;
    using enum sip_exchange_event;
    using enum channels_command;

    channels_intake(sip_call& call, sip_descriptions& descriptions, sip_app_channels& last,
                    const private_event_media& given);
    result take();

private:
    using outcome = std::optional<result>;

    bool has_our_ports() const { return channels_has_our_ports(record_.type); }

    outcome meet_open_transaction();
    outcome meet_closed_streams();
    outcome meet_close();
    outcome meet_unasked_select();
    void drop_positions();
    outcome prepare_local_media();
    void apply_preferences();
    void choose_local_key();
    void clean_coders();
    outcome meet_earlier_channels();
    bool is_request_for_renegotiation() const;
    void offer_silence();
    void meet_repetition();
    void adopt_source();

    void open_exchange();
    void take_awaited_offer();
    void take_awaited_answer();
    void take_app_answer();
    void take_as_offer(channels_descriptor& into) const;
    void replace_offer();
    void offer_again();

    sip_call& call_;
    sip_offer_answer& exchange_;
    sip_channel& channel_;
    channels_descriptor &net_, &app_;
    sip_app_channels& last_;
    const private_event_media& given_;
    const coder_config& preferences_;

    channels record_;
    channels_command command_;
    std::string sdp_;
};

channels_intake::channels_intake(sip_call& call, sip_descriptions& descriptions,
                                 sip_app_channels& last, const private_event_media& given)
    : call_(call), exchange_(call.exchange), channel_(*call.channel()), net_(descriptions.net),
      app_(descriptions.app), last_(last), given_(given),
      preferences_(channel_.get_preferences(sdp::first_addr(net_.record))),
      record_(channels::decode(given.channels)), command_(given.command), sdp_(given.sdp.str()) {
    if (record_.type == channels_type::none)
        record_.type = last_.type;
}

channels_intake::result channels_intake::take() {
    call_.note("sip_call::channels_in(0x%X) %u channel(s) cmd=%s sdp=%x source=%u state=%u ...",
               call_.call_number, record_.coders.size(), channel_command_name(command_),
               !sdp_.empty(), static_cast<unsigned>(record_.type),
               static_cast<unsigned>(exchange_.media_state()));
    if (!record_.coders.empty())
        last_.has_closed_media = false;
    for (const auto step :
         {&channels_intake::meet_open_transaction, &channels_intake::meet_closed_streams,
          &channels_intake::meet_close, &channels_intake::meet_unasked_select})
        if (const outcome early = (this->*step)())
            return *early;
    drop_positions();
    if (!has_our_ports())
        call_.encryption_grant.free();
    else if (const outcome early = prepare_local_media())
        return *early;
    clean_coders();
    if (const outcome early = meet_earlier_channels())
        return *early;
    adopt_source();

    if (exchange_.is_idle())
        open_exchange();
    else if (exchange_.is(app_must_offer))
        take_awaited_offer();
    else if (exchange_.is(app_must_answer))
        take_awaited_answer();
    if (command_ == proposal) {
        take_as_offer(last_.offer);
        last_.offer.next_version();
    }
    call_.agreement.settle();
    return result::processed;
}

// ---- Channels that come at an unexpected time

channels_intake::outcome channels_intake::meet_open_transaction() {
    const sip_call_invites& open = call_.invites;
    const bool expected = exchange_.awaits_app() || (exchange_.is(app_answered) && open.opening());
    if (expected || !(open.any_open() || open.update()))
        return {};

    if (exchange_.is(app_offered) && command_ == request) {
        app_.clear();
        exchange_.accept(app_requests_offer);
        call_.app_media.give_channels();
        return result::processed;
    }
    if (exchange_.is(app_offered) && !has_our_ports()) {
        replace_offer();
        return result::processed;
    }
    if (exchange_.is_idle() && open.opening() && net_.offers()) {
        if (command_ == request && !net_.empty()) {
            app_.clear();
            exchange_.accept(peer_offers);
            call_.app_media.give_channels();
            return result::nothing;
        }
        if (command_ == proposal && call_.state() < sip_call_state::connected)
            return {};
    }
    // If the other leg is asked for an offer while its own is on the way, it offers twice. Drop the
    // repeated SDP: otherwise each system on the path would double the re-INVITEs of a retrieval.
    if (command_ == proposal && exchange_.is(peer_must_answer) &&
        call_.postponed_channels.empty() && !sdp_.empty() && last_.offer.sdp.view() == sdp_)
        return result::nothing;
    call_.note("sip_call::channels_in(0x%X) Postpone new app channels ...", call_.call_number);
    call_.postponed_channels.keep(given_);
    return result::nothing;
}

// The other party has answered without media, as conferences do at first. Its offer follows.
channels_intake::outcome channels_intake::meet_closed_streams() {
    const std::vector<coder_entry>& coders = record_.coders;
    const bool closed = !coders.empty() && entry_has_address(coders.front()) &&
                        std::ranges::none_of(coders, entry_has_port);
    if (command_ == proposal && closed && exchange_.is_idle() && call_.was_connected())
        return result::nothing;
    return {};
}

channels_intake::outcome channels_intake::meet_close() {
    if (command_ != close)
        return {};
    if (call_.state() == sip_call_state::suspended && exchange_.is(app_must_offer)) {
        // The holding peer has asked for an offer, and may accept none without an SRTP key.
        constexpr ip_addr loopback{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}};
        constexpr uint16_t packet_time = 20, usual_rtp_port = 5004;
        record_.coders = {{.coder = sip_current_coder(call_).coder,
                           .xmit = packet_time,
                           .recv = packet_time,
                           .rate = narrowband_rate,
                           .addr = loopback,
                           .port = usual_rtp_port}};
        record_.key = net_.record.key;
        command_ = proposal;
        return {};
    }
    if (!exchange_.is_idle()) {
        exchange_.accept(app_closes_media);
        return result::nothing;
    }
    if (call_.state() == sip_call_state::connected &&
        call_.hold.mode() == sdp::direction::sendrecv && !call_.invites.sent())
        return result::nothing;
    return {};
}

// An answer without an offer means that the call layer has other media now: ask the peer to offer.
channels_intake::outcome channels_intake::meet_unasked_select() {
    const uint16_t first = channels_first_coder(record_);
    const bool relays_fax = record_.type == channels_type::relay && coder_among(t38_coders, first);
    const bool crossed = call_.agreement.take_crossed_answer();
    if (command_ != select || !exchange_.is_idle() || relays_fax)
        return {};
    const bool goes_silent = !first && record_.type == channels_type::remote;
    if (call_.hold.mode() != sdp::direction::sendrecv) { // on hold, the peer has nothing to offer
        last_.has_closed_media |= goes_silent;
        return {};
    }
    if (crossed && first && !app_.empty() && !is_request_for_renegotiation())
        return result::nothing;
    if (last_.type == channels_type::relay && coders_match(first, channel_.coders.audio().coder))
        return result::nothing;
    last_.has_closed_media = goes_silent;
    record_.coders.clear();
    command_ = request;
    return {};
}

// ---- Contents of the channels

// Other protocol stacks number entries in place of streams: drops those numbers.
void channels_intake::drop_positions() {
    uint16_t position = 0;
    const bool positions = std::ranges::all_of(
        record_.coders, [&](const coder_entry& entry) { return entry.number == position++; });
    if (positions || record_.type == channels_type::h323)
        for (coder_entry& entry : record_.coders)
            entry.number = 0;
}

channels_intake::outcome channels_intake::prepare_local_media() {
    const bool relay = record_.type == channels_type::relay;
    sdp_.clear();
    if (!relay || command_ == proposal || command_ == request)
        apply_preferences();
    if (record_.coders.empty())
        return {};
    choose_local_key();
    if (!channel_.media.initialize(record_, command_, preferences_))
        return result::awaits_ports;

    const media_transport& here = channel_.media.transport();
    if (!here.rtp_port) // none on hold: the record keeps its addresses
        return {};
    const bool had_fingerprint = channels_has_fingerprint(record_);
    record_.audio = here.audio;
    record_.t38 = here.t38;
    if (relay && !had_fingerprint)
        record_.audio.fingerprint = {};
    return {};
}

// Asks the IP stack again whether the peer is local: scripts expect this second question, too.
void channels_intake::apply_preferences() {
    const coder_config& preferred = channel_.get_preferences(sdp::first_addr(net_.record));
    if (!preferred.coder)
        return;
    const bool local = &preferred == &channel_.preferences.local();
    channel_.note("sip_channel::apply_preferences(%s.%u) Using %s pref %s ...", channel_.name(),
                  channel_.level(), local ? "local" : "general", coder_text(preferred.coder));
    if (!sip_apply_preferences(record_, preferred,
                               {.network = net_.record,
                                .active_coder = channel_.coders.audio().coder,
                                .local_fax = channel_.preferences.takes_fax(),
                                .red = call_.provider.settings.red}))
        channel_.note("sip_channel::apply_preferences(%s.%u) Could not apply coder preferences!",
                      channel_.name(), channel_.level());
}

void channels_intake::choose_local_key() {
    const uint16_t suite = preferences_.srtp ? preferences_.srtp : record_.key.suite;
    const bool plain_offer = exchange_.is(app_must_answer) && !net_.record.key.suite;
    const bool unwanted = record_.type == channels_type::relay
                              ? !record_.key.suite
                              : preferences_.keying == srtp_keying::dtls ||
                                    preferences_.keying == srtp_keying::no_srtp;
    record_.key = !suite || plain_offer || unwanted ? srtp_key{} : channel_.media.make_key(suite);
}

void channels_intake::clean_coders() {
    if (command_ != select && command_ != proposal)
        return;
    if (command_ == proposal && !preferences_.sc)
        channels_remove_cn(record_);
    if (preferences_.no_rtp_dtmf) {
        channels_remove_dtmf(record_, sdp_);
    } else if (record_.type == channels_type::relay) {
        const uint16_t theirs = channels_payload_type(net_.record, coder::dtmf);
        channels_add_dtmf(record_, theirs == no_payload_type ? usual_dtmf_payload_type : theirs);
    }
    if (command_ == proposal && call_.sig_app.has(sip_option::no_video))
        channels_remove_video(record_);
}

// ---- Comparison with earlier channels

const char* source_name(channels_type type) {
    static constexpr enum_words<channels_type> names{"NONE", "LOCAL",   "REMOTE", "RELAY",
                                                     "H323", "H323EFC", "SKINNY", "SIP"};
    return names.word_of(type, "?");
}

bool channels_intake::is_request_for_renegotiation() const {
    const auto because = [&](const std::string& change) {
        call_.note("sip_call::is_request_for_renegotiation(0x%X) %s ...", call_.call_number,
                   change);
        return true;
    };
    const channels& before = app_.record;
    const coder_entry &first = record_.coders.front(), &earlier = before.coders.front();
    if (const uint16_t active = channel_.coders.audio().coder;
        active && !coders_match(active, first.coder))
        return because(
            lib_string("Coder change %s->%s", coder_text(active), coder_text(first.coder)));
    if (exchange_.is(peer_must_answer) && !coders_match(earlier.coder, first.coder))
        return true;
    if (has_our_ports() != call_.app_media.has_our_ports())
        return because(
            lib_string("Mode change %s->%s", source_name(last_.type), source_name(record_.type)));
    if (!entries_share_address(first, earlier))
        return because(lib_string("RTP addr/port change %#a:%u->%#a:%u", earlier.addr, earlier.port,
                                  first.addr, first.port));
    if (record_.key != before.key)
        return because("Key change");
    if (record_.audio.candidates.empty() != before.audio.candidates.empty() ||
        record_.audio.usr != before.audio.usr.view() ||
        record_.audio.pwd != before.audio.pwd.view())
        return true;
    if (const coder_entry* added = channels_find_new_stream(record_, before))
        return because(
            lib_string("New media types added: %u (%s)", added->number, coder_text(added->coder)));
    return false;
}

channels_intake::outcome channels_intake::meet_earlier_channels() {
    const bool is_new = std::exchange(last_.next_is_new, false);
    if (app_.empty())
        return {};
    if (record_.coders.empty()) {
        if (command_ != request)
            return result::nothing;
        call_.note("sip_call::channels_in(0x%X) Start reverse negotiation %s...", call_.call_number,
                   call_.state() == sip_call_state::holding ? "while Holding " : "");
    }
    if (record_.coders.empty() && call_.transfer.is_peer_leaving() && exchange_.is_idle()) {
        offer_silence();
        return result::nothing;
    }
    const bool news =
        record_.coders.empty() || !sdp_.empty() || is_new || is_request_for_renegotiation();
    if (news && exchange_.is_idle()) {
        net_.clear();
        app_.clear();
        last_.offer.clear();
        return {};
    }
    // The peer has refused the last offer, which waits to go out without encryption.
    if (news && exchange_.is(app_offered) && command_ == proposal) {
        call_.invites.forget_sent();
        replace_offer();
        return {};
    }
    if (news && exchange_.is(app_answered)) { // the call has been forwarded
        app_.clear();
        if (command_ == request)
            offer_again();
        else
            exchange_.accept(call_is_forwarded);
        return {};
    }
    meet_repetition();
    return result::nothing;
}

// The peer has transferred the party that it held. Its own media ended with the hold, so ICE and
// DTLS would fail until the transfer target answers: offers a stream to the discard port instead.
void channels_intake::offer_silence() {
    constexpr uint16_t packet_time = 20, discard_port = 9; // port 0 would refuse the stream
    const channels silence{.coders = {{.coder = sip_current_coder(call_).coder,
                                       .xmit = packet_time,
                                       .recv = packet_time,
                                       .rate = narrowband_rate,
                                       .port = discard_port}}};
    const bool relay = last_.type == channels_type::relay;
    exchange_.accept(peer_offers);
    exchange_.accept(offer_given);
    call_.process_net_event(sig_event_channels{
        .media = {.channels = silence.encode_as(relay ? last_.type : channels_type::remote),
                  .command = proposal}});
}

// The call layer has repeated its channels: gives it the peer's last description again, and sends
// nothing to the peer.
void channels_intake::meet_repetition() {
    call_.note("sip_call::channels_in(0x%X) Already have this descriptor ...", call_.call_number);
    if (command_ == select && exchange_.is(app_must_answer)) {
        exchange_.accept(exchange_ends);
        return;
    }
    if (command_ == proposal && exchange_.is(app_answered))
        return call_.app_media.give_channels();
    if (!exchange_.is_idle() || (command_ != proposal && command_ != request))
        return;

    channels_prefer_coder(net_.record, app_.record.coders.front());
    if (command_ == request) {
        exchange_.accept(app_requests_offer);
        exchange_.accept(peer_offers_in_response);
        return call_.app_media.give_channels();
    }
    exchange_.note_offer_of(sip_side::app);
    if (!net_.empty())
        channel_.coders.run_audio(net_.record.coders.front());
    call_.process_net_event(sig_event_channels{
        .media = {.channels = net_.record.encode_as(last_.type), .command = select}});
}

void channels_intake::adopt_source() {
    if (call_.app_media.has_our_ports() && !has_our_ports())
        channel_.media.deactivate();
    last_.type = record_.type;
    if (record_.coders.empty())
        return;

    const bool receives =
        entry_has_address(record_.coders.front()) || !record_.audio.candidates.empty();
    const bool could_not = std::exchange(last_.no_address, !receives);
    const sdp::direction mode = call_.hold.mode();
    if (!receives)
        call_.hold.change_mode(sdp::direction::sendonly);
    else if (mode == sdp::direction::inactive ? !call_.was_connected()
                                              : could_not && mode == sdp::direction::sendonly)
        call_.hold.change_mode(sdp::direction::sendrecv);
}

// ---- Offer and answer

void channels_intake::take_as_offer(channels_descriptor& into) const {
    into.set_offer(record_, sdp_, call_.provider.settings.separate_encryption);
}

// The earlier offer has not been sent to the peer, or must be sent again.
void channels_intake::replace_offer() {
    take_as_offer(app_);
    exchange_.accept(app_offers);
    app_.next_version();
}

// Gives the peer's offer to the call layer again, with the full time for an answer.
void channels_intake::offer_again() {
    sip_answer_deadline& answer = call_.answer_deadline;
    const bool is_due = answer.is_due();
    exchange_.accept(app_requests_offer);
    call_.app_media.give_channels();
    if (is_due)
        answer.await(answer.is_early() ? sip_answer_deadline::due::early
                                       : sip_answer_deadline::due::final);
}

void channels_intake::open_exchange() {
    take_as_offer(app_);
    net_.clear();
    if (app_.empty()) {
        exchange_.accept(app_requests_offer);
        app_.clear();
        return last_.offer.clear();
    }
    exchange_.accept(app_offers);
    app_.next_version();
    last_.wanted_answer = command_ == request ? proposal : command_ == select ? none : select;
}

void channels_intake::take_awaited_offer() {
    if (command_ == request) {
        exchange_.accept(app_requests_offer);
        return;
    }
    take_as_offer(app_);
    if (app_.empty()) { // the first INVITE will ask the peer for an offer
        if (call_.state() == sip_call_state::idle)
            exchange_.accept(invite_lacks_offer);
        return;
    }
    exchange_.accept(app_offers);
    app_.next_version();
}

void channels_intake::take_awaited_answer() {
    if (command_ == request)
        return offer_again();
    if (command_ != proposal)
        return take_app_answer();
    if (record_.coders.empty())
        return;
    call_.note("sip_call::channels_in(0x%X) Offer/Offer collision ...", call_.call_number);
    take_as_offer(app_);
    app_.keep_srtp_variant(net_.record.key.suite && app_.record.key.suite);
    exchange_.accept(app_offers);
    call_.agreement.offers_collide();
}

void channels_intake::take_app_answer() {
    call_.postponed_channels.drop_if_answered(record_);
    const srtp_key key_before = app_.record.key;
    app_.record = sip_shape_answer(record_, net_);
    // H.323 phones send their key only once.
    if (!app_.record.key.suite && key_before.suite == net_.record.key.suite && !app_.empty() &&
        call_.agreement.is_agreed_address(app_.record.coders.front()))
        app_.record.key = key_before;
    if (!sdp_.empty() && !app_.set_sdp(sdp_))
        app_.sdp = {};
    app_.next_version();
    if (!app_.empty())
        exchange_.accept(app_answers);
}

} // namespace

sip_app_media::result sip_app_media::take_channels(const private_event_media& given) {
    const sip_channel* channel = call_.channel();
    if (!channel || channel->state() == sip_channel::state_id::closed)
        return result::nothing;
    return channels_intake(call_, descriptions_, last_, given).take();
}

const event_type* sip_app_media::take(event& e) {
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
    return take_channels(given) == result::awaits_ports ? &private_event_media::type : nullptr;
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

} // namespace tarv_os
