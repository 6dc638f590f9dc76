// Handles SDP from the peer.
#include "common/protocol/sip/negotiation/sip_call_sdp.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

using sdp::direction;

namespace {

// Handles one description: an offer or an answer.
class received_sdp {
public:
    using carrier = sip_call_sdp::carrier;
    using result = sip_call_sdp::result;
    using enum sip_exchange;
    using enum sip_exchange_event;

    received_sdp(sip_call& call, sip_descriptions& descriptions, carrier came_in,
                 sip_reinvite_reason reason)
        : call_(call), exchange_(call.exchange), descriptions_(descriptions),
          peer_(descriptions.peer), app_(descriptions.app), carrier_(came_in), reason_(reason) {}

    result handle(const char* description);

private:
    bool modifies() const { return reason_ != sip_reinvite_reason::call_setup; }
    bool is_offer() const { return carrier_ == carrier::request || exchange_.is(peer_must_offer); }
    bool decode(const char* description);
    bool app_knows_media() const;
    bool is_request_for_renegotiation() const;

    // check_offer() and check_answer() return a result if the description needs no exchange.
    std::optional<result> check_offer();
    std::optional<result> check_answer();
    bool leaves_silence() const;
    bool is_protected() const; // true if both sides have agreed on SRTP
    void answer_closed_fax();
    void use_offered_codec();
    void answer_inactive();
    result answer_as_before();

    void follow_offer();
    direction offered_direction() const;
    bool has_offered_to_listen() const;
    bool answers_silence() const;
    bool may_fall_silent() const;
    bool restarts_ice() const;
    bool resumes_music() const;
    void pass_on_as_retrieved();
    void follow_direction();
    result handle_request();
    result replace_offer();
    void handle_response();
    bool has_moved() const;
    bool differs_from_assumed() const;
    bool replaces_early_offer() const;
    void handle_late_answer();
    void follow_retrieved_peer();
    void store_offer();
    void store_answer(sip_exchange_event which = peer_answers);
    void store_session();
    void adopt_variants(); // our next SDP then uses the same names as the peer

    sip_call& call_;
    sip_offer_answer& exchange_;
    sip_descriptions& descriptions_;
    channels_descriptor &peer_, &app_;
    const carrier carrier_;
    const sip_reinvite_reason reason_;

    std::string text_;
    bool repeats_answer_to_hold_ = false;
    channels record_;
    std::optional<sdp::session> session_; // empty if the message has no SDP
    direction direction_ = direction::sendrecv;
    enum class news : uint8_t { none, direction, media } news_ = news::media;
};

bool received_sdp::decode(const char* description) {
    text_ = description;
    repeats_answer_to_hold_ = text_ == descriptions_.answer_to_hold.view();
    if (call_.channel() && call_.channel()->preferences.general().no_rtp_dtmf)
        strip_sdp_dtmf(text_);
    session_ = sdp::decode(text_, record_);
    if (!session_)
        return false;
    using directions = sip_session_streams::directions;
    descriptions_.streams.note(text_, *session_, record_,
                               modifies() ? directions::followed : directions::ignored);
    const uint64_t id = session_->id, version = session_->version;
    call_.note_function("decode_session_description", "id=%llu,%llu version=%llu,%llu", id,
                        peer_.id, version, peer_.version);

    // Before our retrieval is sent, the peer still describes the hold.
    if (modifies() && !call_.hold.retrieves_with_offer())
        direction_ = session_->audio_direction();
    const bool same_vendor = call_.client() && call_.client()->peer.same_vendor();
    if (direction_ == direction::sendonly && call_.provider.settings.take_sendonly_as_inactive &&
        !same_vendor)
        direction_ = direction::inactive;
    if (!peer_.empty() && id == peer_.id && version <= peer_.version && app_knows_media() &&
        !is_request_for_renegotiation())
        news_ = news::none;
    if (channels_first_coder(record_) == coder::text_msg)
        descriptions_.message_session = true;
    return true;
}

// False if the peer has changed its media in an answer that the call layer didn't get.
bool received_sdp::app_knows_media() const {
    const channels& known = descriptions_.agreed;
    return known.coders.empty() || record_.coders.empty() ||
           (entries_share_address(record_.coders.front(), known.coders.front()) &&
            record_.key == known.key);
}

bool received_sdp::is_request_for_renegotiation() const {
    if (record_.coders.empty() || !call_.channel())
        return true;
    const coder_entry &first = record_.coders.front(), &active = call_.channel()->coders.audio();
    if (!active.coder || !coders_match(active.coder, first.coder) ||
        !entries_share_address(first, active) || record_.key != peer_.record.key ||
        !same_candidates(record_.audio, peer_.record.audio))
        return true;
    const coder_entry* added = channels_find_new_stream(record_, peer_.record);
    if (added)
        call_.note_function("is_request_for_renegotiation", "New media types added (%s) ...",
                            coder_text(added->coder));
    return added;
}

// An address of 0.0.0.0 means hold (RFC 2543).
std::optional<received_sdp::result> received_sdp::check_answer() {
    // Some devices have no streams to offer yet, and name them only in the 200.
    if (carrier_ == carrier::provisional && session_->sections.empty())
        return result::no_change;
    if (record_.coders.empty() || entry_has_address(record_.coders.front())) {
        if (carrier_ == carrier::provisional && session_->audio_direction() == direction::inactive)
            return result::no_change;
    } else if (carrier_ == carrier::ack && call_.sig_app.config.registers()) {
        direction_ = direction::sendonly;
    } else if (call_.provider.settings.take_zero_addr_for_hold) {
        direction_ = direction::inactive;
    }
    return {};
}

std::optional<received_sdp::result> received_sdp::check_offer() {
    if (record_.coders.empty())
        return result::unusable;
    const bool fax = channels_first_coder(record_) == coder::t38udp;
    if (!entry_has_address(record_.coders.front())) {
        if (fax) {
            answer_closed_fax();
            return result::no_change;
        }
        if (call_.provider.settings.take_zero_addr_for_hold)
            direction_ = direction::inactive;
    }
    if (modifies() && news_ == news::none && !call_.hold.is_changed_by(direction_))
        return answer_as_before();
    if (modifies() && leaves_silence()) {
        answer_inactive();
        return result::no_change;
    }
    const sip_channel* channel = call_.channel();
    const bool relays_no_fax = call_.app_media.type() == channels_type::relay && channel &&
                               !channel->preferences.accepts_fax() && !channel->media.encrypted();
    if (fax && relays_no_fax && !channels_has_audio(record_))
        return result::rejected;
    // Our own SDP has no T.38 then, so an answer would end the audio, too.
    if (call_.provider.settings.t38_cap && !call_.app_media.passes_sdp_on() && modifies() &&
        channels_switches_to_fax(record_))
        return result::rejected;
    return {};
}

// True if no media will flow after this offer, so the call layer needn't be asked.
bool received_sdp::leaves_silence() const {
    // After a fax, the last description refuses audio, so the call layer must describe it again.
    const bool ends_fax = channels_first_coder(record_) != coder::t38udp &&
                          sip_current_coder(call_).coder == coder::t38udp;
    if (ends_fax || app_.empty())
        return false;
    const sip_app_media& app = call_.app_media;
    return direction_ == direction::inactive || call_.hold.is_mutual() || app.has_closed_media() ||
           (call_.hold.is_held_by_peer() && app.has_closed_media_to_hold()) ||
           (direction_ == direction::sendonly && sip_has_paused_media(call_));
}

void received_sdp::answer_closed_fax() {
    exchange_.set_offerer(sip_side::peer);
    if (channels_keep_compatible(app_.record, coder::t38udp))
        return;
    app_.clear();
    app_.record.add_coder(record_.coders.front());
}

bool received_sdp::is_protected() const {
    const channels &ours = app_.record, &theirs = peer_.record;
    return (ours.key.suite && theirs.key.suite) ||
           (channels_has_fingerprint(ours) && channels_has_fingerprint(theirs));
}

// Our last description may lack the first codec of this offer. If it was an answer, it may even
// lack all of them, but the next answer must have one.
void received_sdp::use_offered_codec() {
    const auto is_open = [](const coder_entry& entry) {
        return entry_has_port(entry) && entry.coder != coder::unknown_audio &&
               coder_among(audio_coders, entry.coder);
    };
    const auto is_ours = [&](const coder_entry& offered) {
        return is_open(offered) &&
               std::ranges::any_of(app_.record.coders, [&](const coder_entry& own) {
                   return coders_match(own.coder, offered.coder);
               });
    };
    const auto common = std::ranges::find_if(record_.coders, is_ours),
               offered = std::ranges::find_if(record_.coders, is_open),
               own = std::ranges::find_if(app_.record.coders, is_open);
    if (common != record_.coders.end())
        return channels_prefer_coder(app_.record, *common);
    if (offered == record_.coders.end() || own == app_.record.coders.end())
        return channels_prefer_coder(app_.record, record_.coders.front());
    own->coder = offered->coder;
    own->rate = offered->rate;
    own->pt = offered->pt;
}

void received_sdp::answer_inactive() {
    const bool srtp = channels_has_srtp(record_) && (is_protected() || !session_->has_plain_rtp);
    adopt_variants();
    exchange_.set_offerer(sip_side::peer);
    app_.keep_srtp_variant(srtp);
    use_offered_codec();
    if (!srtp && std::exchange(app_.record.key.suite, srtp_suite::none))
        descriptions_.agreed = {}; // a new agreement on a key is needed when the audio resumes
    app_.next_version();
    follow_offer();
}

// The peer may have refused the first stream: plain RTP or its SRTP alternative.
static const coder_entry& first_open(const std::vector<coder_entry>& coders) {
    const auto open = std::ranges::find_if(coders, entry_has_port);
    return open == coders.end() ? coders.front() : *open;
}

// Repeats the call layer's last description. If that was an offer, it loses the keying methods that
// the peer has declined.
received_sdp::result received_sdp::answer_as_before() {
    if (channels_has_audio(record_)) {
        if (app_.offers())
            channels_prefer_coder(app_.record, first_open(record_.coders));
        app_.keep_srtp_variant(is_protected());
        if (!record_.key.suite)
            app_.record.key = {};
        if (!channels_has_fingerprint(record_))
            app_.record.audio.fingerprint = app_.record.video.fingerprint = {};
        adopt_variants();
        exchange_.set_offerer(sip_side::peer);
    }
    return result::no_change;
}

// Some phones on hold fall silent. If such a phone only refreshes the session, it doesn't hold.
void received_sdp::follow_offer() {
    const bool peer_refreshes =
        call_.session_timer.interval() && !call_.session_timer.refreshes_here();
    if (direction_ == direction::inactive && repeats_answer_to_hold_ && peer_refreshes)
        return;
    descriptions_.answer_to_hold = {};
    call_.hold.peer_offers(direction_);
}

// The direction of our last offer. The call layer's own SDP text may have another one than the
// call.
direction received_sdp::offered_direction() const {
    channels unused;
    if (reason_ == sip_reinvite_reason::modification && !app_.sdp.empty())
        if (const auto of_app = sdp::decode(app_.sdp.view(), unused))
            return of_app->audio_direction();
    return call_.hold.mode();
}

bool received_sdp::has_offered_to_listen() const {
    const direction offered = offered_direction();
    return offered == direction::sendrecv || offered == direction::recvonly;
}

// True if our re-INVITE has offered "inactive". Some phones then answer with the direction that
// they would like, which neither holds nor retrieves the call.
bool received_sdp::answers_silence() const {
    return carrier_ == carrier::success && !is_offer() && modifies() &&
           offered_direction() == direction::inactive;
}

// True if the peer may answer "inactive" without holding the call, because our offer is that of a
// party that holds the call or is on hold. If only the peer holds the call, it closes its media.
bool received_sdp::may_fall_silent() const {
    if (call_.state() != sip_call_state::connected)
        return false;
    const bool only_peer_holds = call_.hold.is_held_by_peer() && !call_.hold.holds_peer();
    const direction offered = offered_direction();
    return offered == direction::recvonly ? !only_peer_holds : offered != direction::sendrecv;
}

// True if both sides use ICE, and the peer has new credentials, which the other leg must learn.
bool received_sdp::restarts_ice() const {
    const auto &before = peer_.record.audio.usr, &now = record_.audio.usr;
    return !app_.record.audio.usr.empty() && !before.empty() && !now.empty() && now != before;
}

// True if the peer ends its own hold during music on hold, and the source of the music has learnt
// of that hold from the peer's media. Only an offer can tell the source of the retrieval: the
// facility goes to the holding party, which doesn't offer to listen.
bool received_sdp::resumes_music() const {
    return direction_ == direction::sendrecv && call_.hold.is_held_by_peer() &&
           descriptions_.agreed_on_hold && call_.hold.holds_peer() && !app_.sdp.empty() &&
           has_offered_to_listen();
}

// A peer that still seems to be on hold offers "recvonly". Passes on "sendrecv", because the other
// party's answer to "recvonly" would look like a new hold.
void received_sdp::pass_on_as_retrieved() {
    if (sip_sdp_text of_held_peer(text_); of_held_peer.let_held_audio_send())
        text_ = of_held_peer.join();
}

void received_sdp::follow_direction() {
    if (call_.hold.retrieves_with_offer())
        return pass_on_as_retrieved();
    if (answers_silence())
        return;
    if (session_ && direction_ == direction::sendrecv)
        call_.hold.peer_sends_and_receives();
    if (session_ && exchange_.is(peer_must_answer))
        call_.hold.peer_answers_new_party();
    // After the call layer's retrieval, the mode is "sendrecv" even if the peer still holds.
    const bool changes_hold = is_offer() ? call_.hold.is_changed_by(direction_)
                                         : direction_ == direction::sendrecv &&
                                               call_.state() == sip_call_state::suspended;
    if (direction_ == call_.hold.mode() && !changes_hold)
        return;
    if (exchange_.is(peer_must_answer)) {
        if (direction_ == direction::inactive && may_fall_silent())
            return;
        call_.hold.peer_answers(direction_);
        return app_.next_version();
    }
    if (direction_ == direction::recvonly && call_.hold.peer_may_miss_retrieval())
        pass_on_as_retrieved();
    const bool other_side_needs_offer = restarts_ice() || resumes_music();
    follow_offer();
    app_.next_version();
    if (!session_ || peer_.empty() || !channels_equal(record_, descriptions_.agreed))
        return;
    if (!other_side_needs_offer)
        news_ = std::min(news_, news::direction);
    peer_.id = session_->id; // a relay may pass on the descriptions of several parties
    if (peer_.version != static_cast<uint64_t>(session_->version)) {
        peer_.version = session_->version;
        app_.next_version();
    }
}

void received_sdp::adopt_variants() {
    peer_.offers_ice = !record_.audio.candidates.empty();
    peer_.srtp_streams = session_->srtp_streams;
    peer_.variants = session_->variants;
    descriptions_.dtls_roles.keep(peer_.variants);
}

void received_sdp::store_session() {
    peer_.id = session_->id;
    peer_.version = session_->version;
    peer_.variants = session_->variants;
}

void received_sdp::store_offer() {
    peer_.set_offer(record_, text_, session_->mixed_profiles);
    peer_.srtp_streams = session_->srtp_streams;
    peer_.has_added_audio = false;
    peer_.offers_ice = !record_.audio.candidates.empty();
    descriptions_.change.refusal = media_refusal::none; // this offer isn't assumed
    store_session();
}

void received_sdp::store_answer(sip_exchange_event which) {
    peer_.set_answer(record_, text_);
    peer_.srtp_alternatives = session_->mixed_profiles;
    peer_.srtp_streams = session_->srtp_streams;
    store_session();
    exchange_.accept(which);
}

received_sdp::result received_sdp::handle_request() {
    if (!exchange_.is_idle())
        return replace_offer();
    if (descriptions_.message_session)
        return result::handled;
    if (news_ != news::media)
        return answer_as_before();
    exchange_.accept(peer_offers);
    store_offer();
    app_.clear();
    return result::handled;
}

// During an exchange, the peer may only replace an offer that the call layer has not answered yet.
received_sdp::result received_sdp::replace_offer() {
    const bool has_changed = has_moved();
    if (!exchange_.accept(peer_offers))
        return result::rejected;
    store_offer();
    if (has_changed)
        call_.app_media.report_channels();
    return result::handled;
}

void received_sdp::handle_response() {
    if (exchange_.is_one_of({peer_must_answer, peer_answered})) {
        store_answer();
    } else if (exchange_.is(peer_must_offer)) {
        store_offer();
        exchange_.accept(peer_offers_in_response);
    } else if (replaces_early_offer()) {
        exchange_.is(peer_offered) ? store_offer() : void(replace_offer());
    } else if (!exchange_.is_idle()) {
        call_.note_function("decode_session_description", "Ignore this one.");
    } else if (news_ != news::none || differs_from_assumed()) {
        handle_late_answer();
    }
    store_session();
}

// True if the other leg doesn't know the peer's current address, key and ICE candidates.
bool received_sdp::has_moved() const {
    const channels& before = peer_.record;
    if (record_.coders.empty() || before.coders.empty())
        return false;
    return !entries_share_address(first_open(record_.coders), first_open(before.coders)) ||
           record_.key != before.key || record_.audio.fingerprint != before.audio.fingerprint ||
           !same_candidates(record_.audio, before.audio);
}

// An offerless INVITE gets its offer in the 200. A 183 before it may describe other media, such as
// those of an announcement.
bool received_sdp::replaces_early_offer() const {
    return carrier_ == carrier::success && !call_.invites.update() && has_moved() &&
           exchange_.is_one_of({peer_offered, app_must_answer});
}

// True if the peer's answer comes too late, and the other leg goes on with something else: with
// another codec, or with the media that it had before.
bool received_sdp::differs_from_assumed() const {
    const sip_session_change& last = descriptions_.change;
    return last.has_failed ||
           (last.refusal == media_refusal::unanswered &&
            !coders_match(channels_first_coder(record_), channels_first_coder(peer_.record)));
}

// An answer outside an exchange comes from another phone that also rang, or follows a re-INVITE
// that changed only the direction.
void received_sdp::handle_late_answer() {
    if (reason_ == sip_reinvite_reason::retrieve)
        store_answer(peer_moves_media);
    else if (reason_ == sip_reinvite_reason::retrieve_notify)
        follow_retrieved_peer();
    else if (!modifies() && peer_.answers())
        store_answer(another_fork_answers);
}

void received_sdp::follow_retrieved_peer() {
    const channels_type type = call_.app_media.type();
    // A relay takes a new key without notifying the call layer, so the key is stored before the
    // comparison below.
    const bool takes_key = type == channels_type::relay && record_.key.suite && call_.channel();
    if (takes_key)
        peer_.record.key = descriptions_.agreed.key = record_.key;
    const bool tell_other_side = type == channels_type::remote
                                     ? has_moved() || differs_from_assumed()
                                     : call_.sdp.moves_media(text_.c_str());
    if (tell_other_side)
        store_answer(peer_moves_media);
    else if (takes_key)
        call_.channel()->media.activate();
}

received_sdp::result received_sdp::handle(const char* description) {
    const bool is_request = carrier_ == carrier::request;
    if (description) {
        if (!decode(description))
            return result::unusable;
        if (const auto early = is_request ? check_offer() : check_answer())
            return *early;
    }
    follow_direction();

    if (is_request) {
        if (const result outcome = handle_request(); outcome != result::handled)
            return outcome;
    } else if (session_ && carrier_ != carrier::ack) {
        handle_response();
    } else if (session_ && exchange_.is(peer_must_answer)) {
        store_answer();
    }

    if (!peer_.empty())
        call_.agreement.settle();
    if (call_.channel() && !peer_.empty())
        call_.channel()->pause.trace_music_to(peer_.record.coders.front().addr,
                                              peer_.record.coders.front().port);
    return result::handled;
}

} // namespace

sip_call_sdp::result sip_call_sdp::read(const char* description, carrier came_in,
                                        sip_reinvite_reason reason) {
    call_.note_function("decode_session_description", "%s ...", sip_reinvite_reason_name(reason));
    if (call_.exchange.is_idle())
        call_.media.save_session();
    sip_session_streams before = descriptions_.streams;
    const result outcome = received_sdp(call_, descriptions_, came_in, reason).handle(description);
    if (outcome == result::unusable || outcome == result::rejected)
        descriptions_.streams = std::move(before);
    if (outcome == result::no_change && came_in == carrier::request &&
        reason == sip_reinvite_reason::modification)
        descriptions_.peer.set_sdp(description);
    return outcome;
}

// Media that are on hold don't matter, because the retrieval negotiates again.
bool sip_call_sdp::moves_media(const char* description) const {
    channels now;
    const auto session = sdp::decode(description, now);
    const bool talks = call_.state() == sip_call_state::connected && call_.exchange.is_idle() &&
                       call_.hold.mode() == direction::sendrecv;
    const auto audio = std::ranges::find_if(now.coders, [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder) && entry_has_port(entry) &&
               entry_has_address(entry);
    });
    if (!talks || !call_.channel() || !session || audio == now.coders.end() ||
        session->audio_direction() != direction::sendrecv)
        return false;
    const channels &ours = descriptions_.app.record, &before = descriptions_.peer.record;
    const coder_entry& running = call_.channel()->coders.audio();
    // With ICE, the address in use comes from its checks, and the peer may name any candidate.
    const bool uses_ice = !ours.audio.usr.empty() && !now.audio.usr.empty();
    const bool uses_dtls = !ours.audio.fingerprint.empty();
    return (uses_ice ? now.audio.usr != before.audio.usr
                     : !entries_share_address(*audio, running)) ||
           (entry_is_srtp(running) && now.key.material != before.key.material) ||
           (uses_dtls && now.audio.fingerprint != before.audio.fingerprint);
}

void sip_call_sdp::note_added_streams(const char* description) {
    channels record;
    const auto session = sdp::decode(description, record);
    if (session && session->sections.size() > descriptions_.streams.count())
        descriptions_.streams.note(description, *session, record,
                                   sip_session_streams::directions::followed);
}

} // namespace tarv_os
