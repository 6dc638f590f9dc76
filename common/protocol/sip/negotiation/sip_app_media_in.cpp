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
    using enum sip_media_state;
    using enum channels_command;

    channels_intake(sip_call& call, sip_descriptions& said, sip_app_channels& last,
                    const private_event_media& given);
    result take();

private:
    using outcome = std::optional<result>;

    bool ends_here() const { return media_end_here(record_.type); }
    bool is(sip_media_state state, sip_side whose) const { return media_.is(state, whose); }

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
    void offer_again();

    sip_call& call_;
    sip_call_media& media_;
    sip_channel& channel_;
    channels_descriptor &net_, &app_;
    sip_app_channels& last_;
    const private_event_media& given_;
    const coder_config& preferences_;

    channels record_;
    channels_command command_;
    std::string sdp_;
};

channels_intake::channels_intake(sip_call& call, sip_descriptions& said, sip_app_channels& last,
                                 const private_event_media& given)
    : call_(call), media_(call.media), channel_(*call.channel()), net_(said.net), app_(said.app),
      last_(last), given_(given),
      preferences_(channel_.get_preferences(sdp::first_addr(net_.record))),
      record_(channels::decode(given.channels)), command_(given.command), sdp_(given.sdp.str()) {
    if (record_.type == channels_type::none)
        record_.type = last_.type;
}

channels_intake::result channels_intake::take() {
    call_.note("sip_call::channels_in(0x%X) %u channel(s) cmd=%s sdp=%x source=%u state=%u ...",
               call_.call_number, record_.coders.size(), channel_command_name(command_),
               !sdp_.empty(), static_cast<unsigned>(record_.type),
               static_cast<unsigned>(media_.state()));
    if (!record_.coders.empty())
        last_.pauses = false;
    for (const auto step :
         {&channels_intake::meet_open_transaction, &channels_intake::meet_closed_streams,
          &channels_intake::meet_close, &channels_intake::meet_unasked_select})
        if (const outcome early = (this->*step)())
            return *early;
    drop_positions();
    if (!ends_here())
        call_.security_budget.free();
    else if (const outcome early = prepare_local_media())
        return *early;
    clean_coders();
    if (const outcome early = meet_earlier_channels())
        return *early;
    adopt_source();

    if (media_.is_idle())
        open_exchange();
    else if (is(await_offer, sip_side::app))
        take_awaited_offer();
    else if (is(await_answer, sip_side::app))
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
    const bool expected = is(await_answer, sip_side::app) || is(await_offer, sip_side::app) ||
                          (is(answer_received, sip_side::app) && open.opening());
    if (expected || !(open.any_open() || open.update()))
        return {};

    if (is(offer_received, sip_side::app) && command_ == request) {
        app_.clear();
        media_.change_state(await_offer, "CFNR");
        call_.app_media.give_channels();
        return result::processed;
    }
    if (is(offer_received, sip_side::app) && !ends_here()) {
        take_as_offer(app_);
        app_.next_version();
        return result::processed;
    }
    if (media_.is_idle() && open.opening() && net_.offers()) {
        if (command_ == request && !net_.empty()) {
            app_.clear();
            media_.set_offerer(sip_side::network);
            media_.change_state(offer_received);
            call_.app_media.give_channels();
            return result::nothing;
        }
        if (command_ == proposal && call_.state() < sip_call_state::connected)
            return {};
    }
    // If the other leg is asked for an offer while its own is on the way, it offers twice. Drop the
    // repeated SDP: otherwise each system on the path would double the re-INVITEs of a retrieval.
    if (command_ == proposal && is(await_answer, sip_side::network) &&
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
    if (command_ == proposal && closed && media_.is_idle() && call_.was_connected())
        return result::nothing;
    return {};
}

channels_intake::outcome channels_intake::meet_close() {
    if (command_ != close)
        return {};
    if (call_.state() == sip_call_state::suspended && is(await_offer, sip_side::app)) {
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
    if (!media_.is_idle()) {
        media_.change_state(idle, "SIG_CHANNELS_CLOSE");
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
    if (command_ != select || !media_.is_idle() || relays_fax)
        return {};
    const bool goes_silent = !first && record_.type == channels_type::remote;
    if (call_.hold.mode() != sdp::direction::sendrecv) { // on hold, the peer has nothing to offer
        last_.pauses |= goes_silent;
        return {};
    }
    if (crossed && first && !app_.empty() && !is_request_for_renegotiation())
        return result::nothing;
    if (last_.type == channels_type::relay && coders_match(first, channel_.coders.audio().coder))
        return result::nothing;
    last_.pauses = goes_silent;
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
    const bool plain_offer = is(await_answer, sip_side::app) && !net_.record.key.suite;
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
    if (is(await_answer, sip_side::network) && !coders_match(earlier.coder, first.coder))
        return true;
    if (ends_here() != call_.app_media.is_local())
        return because(
            lib_string("Mode change %s->%s", source_name(last_.type), source_name(record_.type)));
    if (first.addr != earlier.addr || first.port != earlier.port)
        return because(lib_string("RTP addr/port change %#a:%u->%#a:%u", earlier.addr, earlier.port,
                                  first.addr, first.port));
    if (record_.key != before.key)
        return because("Key change");
    if (record_.audio.candidates.empty() != before.audio.candidates.empty() ||
        record_.audio.usr != before.audio.usr.view() ||
        record_.audio.pwd != before.audio.pwd.view())
        return true;
    for (const coder_entry& entry : record_.coders)
        if (entry.number && !channels_has_stream(before, entry.number))
            return because(lib_string("New media types added: %u (%s)", entry.number,
                                      coder_text(entry.coder)));
    return false;
}

channels_intake::outcome channels_intake::meet_earlier_channels() {
    const bool moved = std::exchange(last_.moved, false);
    if (app_.empty())
        return {};
    if (record_.coders.empty()) {
        if (command_ != request)
            return result::nothing;
        call_.note("sip_call::channels_in(0x%X) Start reverse negotiation %s...", call_.call_number,
                   call_.state() == sip_call_state::holding ? "while Holding " : "");
    }
    if (record_.coders.empty() && call_.transfer.is_peer_leaving() && media_.is_idle()) {
        offer_silence();
        return result::nothing;
    }
    const bool news =
        record_.coders.empty() || !sdp_.empty() || moved || is_request_for_renegotiation();
    if (news && media_.is_idle()) {
        net_.clear();
        app_.clear();
        last_.offer.clear();
        net_.role = app_.role = channels_descriptor::role_id::none;
        return {};
    }
    // The peer has refused the last offer, which waits to go out without encryption.
    if (news && is(offer_received, sip_side::app) && command_ == proposal) {
        call_.invites.forget_sent();
        take_as_offer(app_);
        app_.next_version();
        return {};
    }
    if (news && is(answer_received, sip_side::app)) { // the call has been forwarded
        app_.clear();
        if (command_ == request)
            offer_again();
        else
            media_.change_state(await_answer, "CFNR");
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
    media_.set_offerer(sip_side::network);
    media_.change_state(await_answer);
    call_.process_net_event(sig_event_channels{
        .media = {.channels = silence.encode_as(relay ? last_.type : channels_type::remote),
                  .command = proposal}});
}

// The call layer has repeated its channels: gives it the peer's last description again, and sends
// nothing to the peer.
void channels_intake::meet_repetition() {
    call_.note("sip_call::channels_in(0x%X) Already have this descriptor ...", call_.call_number);
    if (command_ == select && is(await_answer, sip_side::app))
        return media_.change_state(idle);
    if (command_ == proposal && is(answer_received, sip_side::app))
        return call_.app_media.give_channels();
    if (!media_.is_idle() || (command_ != proposal && command_ != request))
        return;

    media_.set_offerer(command_ == proposal ? sip_side::app : sip_side::network);
    channels_prefer_coder(net_.record, app_.record.coders.front());
    if (command_ == request) {
        media_.change_state(await_offer);
        media_.change_state(offer_received);
        return call_.app_media.give_channels();
    }
    if (!net_.empty())
        channel_.coders.run_audio(net_.record.coders.front());
    call_.process_net_event(sig_event_channels{
        .media = {.channels = net_.record.encode_as(last_.type), .command = select}});
}

void channels_intake::adopt_source() {
    if (call_.app_media.is_local() && !ends_here())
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

// Gives the peer's offer to the call layer again, with the full time for an answer.
void channels_intake::offer_again() {
    sip_late_answer& answer = call_.late_answer;
    const bool is_due = answer.is_due();
    media_.change_state(offer_received, "CFNR");
    call_.app_media.give_channels();
    if (is_due)
        answer.await(answer.is_early() ? sip_late_answer::due::early : sip_late_answer::due::final);
}

void channels_intake::open_exchange() {
    take_as_offer(app_);
    net_.clear();
    if (app_.empty()) {
        media_.change_state(await_offer);
        media_.set_offerer(sip_side::network);
        app_.clear();
        return last_.offer.clear();
    }
    media_.change_state(offer_received);
    app_.next_version();
    media_.set_offerer(sip_side::app);
    last_.wanted_answer = command_ == request ? proposal : command_ == select ? none : select;
}

void channels_intake::take_awaited_offer() {
    if (command_ == request)
        return media_.set_offerer(sip_side::network);
    take_as_offer(app_);
    if (app_.empty()) { // the first INVITE will ask the peer for an offer
        if (call_.state() == sip_call_state::idle)
            media_.set_offerer(sip_side::network);
        return;
    }
    media_.change_state(offer_received);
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
    media_.change_state(answer_received);
    call_.agreement.offers_collide();
}

void channels_intake::take_app_answer() {
    call_.postponed_channels.drop_if_told(record_);
    const srtp_key key_before = app_.record.key;
    app_.record = sip_shape_answer(record_, net_);
    // H.323 phones send their key only once.
    if (!app_.record.key.suite && key_before.suite == net_.record.key.suite && !app_.empty() &&
        call_.agreement.is_where_it_was(app_.record.coders.front()))
        app_.record.key = key_before;
    if (!sdp_.empty() && !app_.set_sdp(sdp_))
        app_.sdp = {};
    app_.next_version();
    if (!app_.empty())
        media_.change_state(answer_received);
}

} // namespace

sip_app_media::result sip_app_media::take_channels(const private_event_media& given) {
    const sip_channel* channel = call_.channel();
    if (!channel || channel->state() == sip_channel::state_id::closed)
        return result::nothing;
    return channels_intake(call_, said_, last_, given).take();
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
        call_.media.change_state(sip_media_state::await_offer);
        call_.media.set_offerer(sip_side::network);
        return nullptr;
    }
    if (call_.media.is_idle())
        call_.media.change_state(sip_media_state::await_offer);
    else if (!channel.pause.unpausing())
        return nullptr;
    call_.media.set_offerer(sip_side::app);
    return &sig_event_channels::type;
}

} // namespace tarv_os
