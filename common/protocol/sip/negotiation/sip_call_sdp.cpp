#include "common/protocol/sip/negotiation/sip_call_sdp.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/message/sip_text.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

using sdp::direction;

namespace {

// One description from the network on its way into the exchange of a call.
class sdp_intake {
public:
    using carrier = sip_call_sdp::carrier;
    using result = sip_call_sdp::result;
    using enum sip_media_state;

    sdp_intake(sip_call& call, sip_descriptions& said, carrier came_in, sip_reinvite_reason reason)
        : call_(call), media_(call.media), said_(said), net_(said.net), app_(said.app),
          carrier_(came_in), reason_(reason) {}

    result take(const char* description);

private:
    bool modifies() const { return reason_ != sip_reinvite_reason::call_setup; }
    bool decode(const char* description);
    bool is_request_for_renegotiation() const;

    // These may have the result before the exchange is looked at.
    std::optional<result> look_at_offer();
    std::optional<result> look_at_answer();
    bool is_protected() const; // as both sides have agreed
    void answer_closed_fax();
    void answer_inactive();
    result answer_as_before();

    void follow_direction();
    result take_request();
    void take_response();
    bool has_moved() const;
    void take_late_answer();
    void store_offer();
    void store_answer(const char* why = nullptr);
    void store_session();
    void take_words(); // for an answer without an exchange

    sip_call& call_;
    sip_call_media& media_;
    sip_descriptions& said_;
    channels_descriptor &net_, &app_;
    const carrier carrier_;
    const sip_reinvite_reason reason_;

    std::string text_;
    channels record_;
    std::optional<sdp::session> session_; // none without a description
    direction direction_ = direction::sendrecv;
    enum class news : uint8_t { none, direction, media } news_ = news::media;
};

bool sdp_intake::decode(const char* description) {
    text_ = description;
    if (call_.channel() && call_.channel()->preferences.general().no_rtp_dtmf)
        strip_sdp_dtmf(text_);
    session_ = sdp::decode(text_, record_);
    if (!session_)
        return false;
    using directions = sip_session_streams::directions;
    said_.streams.note(text_, *session_, record_,
                       modifies() ? directions::followed : directions::ignored);
    const uint64_t id = session_->id, version = session_->version;
    call_.note("sip_call::decode_session_description(0x%X) id=%llu,%llu version=%llu,%llu",
               call_.call_number, id, net_.id, version, net_.version);

    if (modifies())
        direction_ = session_->audio_direction();
    const bool same_make = call_.client() && call_.client()->peer.same_make();
    if (direction_ == direction::sendonly && call_.provider.settings.take_sendonly_as_inactive &&
        !same_make)
        direction_ = direction::inactive;
    if (!net_.empty() && id == net_.id && version <= net_.version &&
        !is_request_for_renegotiation())
        news_ = news::none;
    if (channels_first_coder(record_) == coder::text_msg)
        said_.message_session = true;
    return true;
}

bool sdp_intake::is_request_for_renegotiation() const {
    if (record_.coders.empty() || !call_.channel())
        return true;
    const coder_entry &first = record_.coders.front(), &active = call_.channel()->coders.audio();
    if (!active.coder || !coders_match(active.coder, first.coder) || first.addr != active.addr ||
        first.port != active.port || record_.key != net_.record.key ||
        !same_candidates(record_.audio, net_.record.audio))
        return true;
    for (const coder_entry& entry : record_.coders) {
        if (channels_has_stream(net_.record, entry.number))
            continue;
        call_.note("sip_call::is_request_for_renegotiation(0x%X) New media types added (%s) ...",
                   call_.call_number, coder_text(entry.coder));
        return true;
    }
    return false;
}

// An address of zeros puts on hold (RFC 2543).
std::optional<sdp_intake::result> sdp_intake::look_at_answer() {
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

std::optional<sdp_intake::result> sdp_intake::look_at_offer() {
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
    if (modifies() && news_ == news::none)
        return answer_as_before();
    if (modifies() && (direction_ == direction::inactive || call_.app_media.pauses())) {
        answer_inactive();
        return result::no_change;
    }
    const sip_channel* channel = call_.channel();
    if (fax && call_.app_media.type() == channels_type::relay && channel &&
        !channel->preferences.takes_fax() && !channels_has_audio(record_) &&
        !channel->media.encrypted())
        return result::rejected;
    return {};
}

void sdp_intake::answer_closed_fax() {
    media_.set_offerer(sip_side::network);
    if (channels_keep_compatible(app_.record, coder::t38udp))
        return;
    app_.clear();
    app_.record.add_coder(record_.coders.front());
}

bool sdp_intake::is_protected() const {
    const channels &ours = app_.record, &theirs = net_.record;
    return (ours.key.suite && theirs.key.suite) ||
           (channels_has_fingerprint(ours) && channels_has_fingerprint(theirs));
}

// No media will flow, so the call layer needn't be asked.
void sdp_intake::answer_inactive() {
    const bool offers_srtp = record_.key.suite || channels_has_fingerprint(record_);
    const bool srtp = offers_srtp && (is_protected() || !session_->mixed_profiles);
    take_words();
    media_.set_offerer(sip_side::network);
    app_.keep_srtp_variant(srtp);
    channels_prefer_coder(app_.record, record_.coders.front());
    if (!srtp && std::exchange(app_.record.key.suite, srtp_suite::none))
        said_.agreed = {}; // a key is due when the sound comes back
    app_.next_version();
    call_.hold.peer_offers(direction_);
}

// With what the call layer has said last. That may have been an offer, with ways to encrypt that
// this peer has declined.
sdp_intake::result sdp_intake::answer_as_before() {
    if (channels_has_audio(record_)) {
        if (app_.offers())
            channels_prefer_coder(app_.record, record_.coders.front());
        app_.keep_srtp_variant(is_protected());
        if (!record_.key.suite)
            app_.record.key = {};
        if (!channels_has_fingerprint(record_))
            app_.record.audio.fingerprint = app_.record.video.fingerprint = {};
        take_words();
        media_.set_offerer(sip_side::network);
    }
    return result::no_change;
}

void sdp_intake::follow_direction() {
    const direction mode = call_.hold.mode();
    const bool both_listen = carrier_ == carrier::request && mode == direction::recvonly;
    if (direction_ == mode && !both_listen)
        return;
    if (media_.is(await_answer, sip_side::network)) {
        if (direction_ == direction::inactive && mode == direction::sendonly &&
            call_.state() == sip_call_state::connected)
            return; // a peer that is held need not listen
        call_.hold.peer_answers(direction_);
        return app_.next_version();
    }
    call_.hold.peer_offers(direction_);
    app_.next_version();
    if (!session_ || net_.empty() || !channels_equal(record_, said_.agreed))
        return;
    news_ = std::min(news_, news::direction);
    if (net_.version != static_cast<uint64_t>(session_->version)) {
        net_.version = session_->version;
        app_.next_version();
    }
}

void sdp_intake::take_words() {
    net_.srtp_streams = session_->srtp_streams;
    net_.words = session_->words;
    said_.handshakes.keep(net_.words);
}

void sdp_intake::store_session() {
    net_.id = session_->id;
    net_.version = session_->version;
    net_.words = session_->words;
}

void sdp_intake::store_offer() {
    net_.set_offer(record_, text_, session_->mixed_profiles);
    net_.srtp_streams = session_->srtp_streams;
    net_.modifying = false;
    store_session();
}

void sdp_intake::store_answer(const char* why) {
    net_.set_answer(record_, text_);
    net_.srtp_alternatives = session_->mixed_profiles;
    net_.srtp_streams = session_->srtp_streams;
    store_session();
    media_.change_state(answer_received, why);
}

sdp_intake::result sdp_intake::take_request() {
    if (!media_.is_idle()) {
        if (!session_ || !media_.is(await_answer, sip_side::app))
            return result::rejected;
        const bool news = has_moved() || !same_candidates(record_.audio, net_.record.audio);
        store_offer(); // in place of the one that the call layer has not answered yet
        if (news)
            call_.app_media.give_channels();
        return result::handled;
    }
    if (said_.message_session)
        return result::handled;
    if (news_ != news::media)
        return answer_as_before();
    if (session_) {
        media_.change_state(offer_received);
        said_.net_before.copy_from(net_);
        store_offer();
        media_.set_offerer(sip_side::network);
        app_.clear();
    } else if (call_.hold.mode() != direction::inactive) {
        media_.await_app_offer();
    }
    return result::handled;
}

void sdp_intake::take_response() {
    // The INVITE has left without the offer that the call layer never gave.
    if (media_.is(await_offer, sip_side::app) && call_.outgoing && !modifies())
        media_.set_offerer(sip_side::network);

    if (media_.is(await_answer, sip_side::network) ||
        media_.is(answer_received, sip_side::network)) {
        store_answer();
    } else if (media_.is(await_offer, sip_side::network)) {
        said_.net_before.copy_from(net_);
        store_offer();
        media_.change_state(offer_received);
    } else if (!media_.is_idle()) {
        call_.note("sip_call::decode_session_description(0x%X) Ignore this one.",
                   call_.call_number);
    } else if (news_ != news::none) {
        take_late_answer();
    }
    store_session();
}

// The peer has another address or key than the other side knows.
bool sdp_intake::has_moved() const {
    const channels& before = net_.record;
    if (record_.coders.empty() || before.coders.empty())
        return false;
    const coder_entry &now = record_.coders.front(), &then = before.coders.front();
    return now.addr != then.addr || now.port != then.port || record_.key != before.key ||
           record_.audio.fingerprint != before.audio.fingerprint;
}

// Outside of an exchange: to a re-INVITE that only changed the direction, or from another fork.
void sdp_intake::take_late_answer() {
    const bool tell_other_side = call_.app_media.type() == channels_type::remote && has_moved();
    if (reason_ == sip_reinvite_reason::retrieve ||
        (reason_ == sip_reinvite_reason::retrieve_notify && tell_other_side)) {
        media_.set_offerer(sip_side::app);
        store_answer("MODIFY");
    } else if (reason_ == sip_reinvite_reason::retrieve_notify) {
        if (call_.app_media.type() != channels_type::relay || !record_.key.suite ||
            !call_.channel())
            return;
        net_.record.key = said_.agreed.key = record_.key;
        call_.channel()->media.activate();
    } else if (!modifies() && net_.answers()) {
        store_answer("CFNR");
    }
}

sdp_intake::result sdp_intake::take(const char* description) {
    const bool is_request = carrier_ == carrier::request;
    if (description) {
        if (!decode(description))
            return result::unusable;
        if (const auto early = is_request ? look_at_offer() : look_at_answer())
            return *early;
    }
    follow_direction();

    if (is_request) {
        if (const result taken = take_request(); taken != result::handled)
            return taken;
    } else if (session_ && carrier_ != carrier::ack) {
        take_response();
    } else if (session_ && media_.is(await_answer, sip_side::network)) {
        store_answer();
    }

    if (!net_.empty())
        call_.agreement.settle();
    if (call_.channel() && !net_.empty())
        call_.channel()->pause.note_music_to(net_.record.coders.front().addr,
                                             net_.record.coders.front().port);
    return result::handled;
}

} // namespace

sip_call_sdp::result sip_call_sdp::read(const char* description, carrier came_in,
                                        sip_reinvite_reason reason) {
    call_.note("sip_call::decode_session_description(0x%X) %s ...", call_.call_number,
               sip_reinvite_reason_name(reason));
    sip_session_streams before = said_.streams;
    const result taken = sdp_intake(call_, said_, came_in, reason).take(description);
    const bool refused = taken == result::unusable || taken == result::rejected;
    (refused ? said_.streams : said_.streams_before) = std::move(before);
    if (taken == result::no_change && came_in == carrier::request &&
        reason == sip_reinvite_reason::modification)
        said_.net.set_sdp(description);
    return taken;
}

// ---- Writing

direction sip_call_sdp::direction_now() const {
    using enum sip_media_state;
    const bool for_app = call_.media.is_idle() || call_.media.is(answer_received, sip_side::app);
    if (for_app && call_.app_media.pauses())
        return direction::inactive;
    const sip_call_invites& open = call_.invites;
    if (call_.media.is(offer_received, sip_side::app) && (open.modifying() || open.update()))
        return direction::sendrecv; // the peer has asked for all that this side can do
    const bool holds =
        call_.state() == sip_call_state::holding && call_.hold.mode() == direction::inactive;
    if (holds && (call_.sig_app.has(sip_option::hold_with_zero_addr) ||
                  call_.sig_app.has(sip_option::hold_as_sendonly)))
        return direction::sendonly;
    return call_.hold.mode();
}

// The peer's count only where sound stands twice: he may have a single one in another place.
uint32_t sip_call_sdp::srtp_streams() const {
    const std::vector<coder_entry>& coders = said_.app.record.coders;
    const auto is_sound = [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder);
    };
    const auto first = std::ranges::find_if(coders, is_sound);
    const bool twice = std::any_of(first, coders.end(), [&](const coder_entry& entry) {
        return is_sound(entry) && entry.number != first->number;
    });
    // Its key tells whether that is protected, unless only the ends know one.
    if (!twice &&
        (said_.app.record.key.suite || !said_.app.answers() || !said_.streams.have_only_srtp()))
        return 0;
    return said_.app.srtp_streams ? said_.app.srtp_streams : said_.net.srtp_streams;
}

sdp::options sip_call_sdp::options() const {
    const sip_settings& settings = call_.provider.settings;
    const channels &app = said_.app.record, &net = said_.net.record;
    const bool answer = said_.app.answers();
    const bool suppresses = std::ranges::any_of(app.coders, [](const coder_entry& entry) {
        return entry.flags & coder_entry::silence_compression;
    });
    sdp::options how{.session_name = "session",
                     .origin = origin(),
                     .one_coder_per_stream = answer,
                     .direction = direction_now(),
                     .t38 = static_cast<sdp::t38_declaration>(std::min(
                         settings.t38_cap, static_cast<uint32_t>(sdp::t38_declaration::none))),
                     .t38_first_only = !(said_.net.offers() && channels_mixes_media_kinds(net)),
                     .no_t38 = settings.no_t38_in_initial_offer && !answer &&
                               call_.state() == sip_call_state::waiting,
                     .hold_address = call_.state() == sip_call_state::holding &&
                                     call_.hold.mode() == direction::inactive &&
                                     call_.sig_app.has(sip_option::hold_with_zero_addr),
                     .session_connection = settings.c_line_at_session_level,
                     .silence_suppression = suppresses || !settings.rem_cn_capability,
                     .srtp_streams = srtp_streams(),
                     .optional_key = answer ? said_.streams.have_optional_key()
                                            : sip_sdp_text(said_.app.sdp.view()).has_optional_key(),
                     .words = said_.net.words};

    if (!answer && call_.channel()) {
        const uint8_t keying = call_.channel()->preferences.general().keying;
        const bool plain = keying == srtp_keying::no_srtp;
        how.no_sdes = plain || (keying == srtp_keying::dtls && channels_has_fingerprint(app));
        how.no_fingerprint = plain || (keying == srtp_keying::sdes && app.key.suite);
    } else if (answer && call_.app_media.type() == channels_type::local) {
        how.no_sdes = app.key.suite != net.key.suite;
        how.no_fingerprint = app.key.suite && !how.no_sdes;
    }
    return how;
}

// Phones may speak in a way that has no name here, such as Opus. Then only the text from the call's
// other side can tell of it.
static bool has_only_nameless_sound(const channels& record) {
    constexpr uint64_t named = audio_coders & ~coder_bit(coder::unknown_audio);
    return channels_has_audio(record) &&
           std::ranges::none_of(record.coders, [](const coder_entry& entry) {
               return coder_among(named, entry.coder);
           });
}

std::string sip_call_sdp::origin() const {
    const ip_addr addr = call_.route.local_addr();
    return lib_string("- %u %u IN %s %a", call_.call_number,
                      static_cast<uint32_t>(said_.app.version), sdp::address_type(addr), addr);
}

text sip_call_sdp::fitted(sip_sdp_text description, sip_session_streams::source from) const {
    using role = sip_session_streams::role;
    // Who changes a description signs it: the peer may not look for news under an old version.
    if (said_.streams.fit(description, from, said_.app.answers() ? role::answer : role::offer))
        description.set_origin(origin());
    return text(description.join());
}

text sip_call_sdp::describe_anew() const {
    using source = sip_session_streams::source;
    call_.note("sip_call::encode_session_description(0x%X) %s(%u)", call_.call_number,
               said_.app.answers() ? "ANSWER" : "OFFER", said_.app.record.coders.size());
    if (said_.app.empty())
        return {};
    if (said_.app.sdp.empty() || !has_only_nameless_sound(said_.app.record))
        return fitted(sip_sdp_text(sdp::encode(said_.app.record, options())), source::record);

    sip_sdp_text of_app(said_.app.sdp.view());
    of_app.set_origin(origin());
    for (std::string& section : of_app.sections)
        of_app.set_direction(section, direction_now());
    return fitted(std::move(of_app), source::other_side);
}

text sip_call_sdp::describe() const {
    const channels& app = said_.app.record;
    const bool has_no_key = said_.app.answers() && !app.key.suite &&
                            !channels_has_fingerprint(app) &&
                            str::contains(said_.app.sdp.view(), "RTP/SAVP") && // as our phones say
                            !str::contains(said_.app.sdp.view(), "a=crypto");
    if (said_.app.sdp.empty() || has_no_key)
        return describe_anew();
    return fitted(sip_sdp_text(said_.app.sdp.view()), sip_session_streams::source::other_side);
}

text sip_call_sdp::describe_for(sip_reinvite_reason reason) const {
    using enum sip_reinvite_reason;
    return reason == call_setup || reason == modification ||
                   (reason == refresh && app_tells_direction())
               ? describe()
               : describe_anew();
}

bool sip_call_sdp::app_tells_direction() const {
    const sip_sdp_text of_app(said_.app.sdp.view());
    return said_.message_session ||
           std::ranges::all_of(of_app.sections, [&](const std::string& section) {
               return !section.starts_with("m=audio") ||
                      of_app.direction_of(section) == call_.hold.mode();
           });
}

void sip_call_sdp::begin_message_session(const sip_socket_addr& local) {
    said_.message_session = true;
    said_.app.set_sdp(sdp_encode_message_session(local.addr, local.port).str() +
                      "a=accept-types:text/plain application/im-iscomposing+xml\r\n");
}

} // namespace tarv_os
