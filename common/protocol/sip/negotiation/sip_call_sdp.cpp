// Writes the SDP that a call sends.
#include "common/protocol/sip/negotiation/sip_call_sdp.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

using sdp::direction;

bool sip_call_sdp::is_requested() const {
    return call_.exchange.is(sip_exchange::app_offered) &&
           (call_.invites.modifying() || call_.invites.update());
}

direction sip_call_sdp::direction_now() const {
    using enum sip_media_state;
    const bool for_app = call_.exchange.is_idle() || call_.exchange.is(sip_exchange::app_answered);
    if (for_app && call_.app_media.has_closed_media())
        return direction::inactive;
    const bool has_ice = !descriptions_.app.record.audio.candidates.empty();
    // The peer has asked for a full offer, even if the call is on hold. But with ICE it would then
    // try to reach our closed ports, and end the call.
    if (is_requested() && !has_ice)
        return direction::sendrecv;
    const direction mode = is_requested() ? call_.hold.mode_of_own_hold() : call_.hold.mode();
    const bool holds = call_.state() == sip_call_state::holding && mode == direction::inactive;
    if (holds && (call_.sig_app.has(sip_option::hold_with_zero_addr) ||
                  call_.sig_app.has(sip_option::hold_as_sendonly)))
        return direction::sendonly;
    return mode;
}

// Returns the numbers of the streams with SRTP, or 0 if the key in the record is enough to tell.
uint32_t sip_call_sdp::srtp_streams() const {
    const std::vector<coder_entry>& coders = descriptions_.app.record.coders;
    const auto is_audio = [](const coder_entry& entry) {
        return coder_among(audio_coders, entry.coder);
    };
    const auto first = std::ranges::find_if(coders, is_audio);
    const bool twice = std::any_of(first, coders.end(), [&](const coder_entry& entry) {
        return is_audio(entry) && entry.number != first->number;
    });
    // If there is only one audio stream, the key in the record shows whether it has SRTP. But if
    // the endpoints exchange the key by themselves, the record doesn't have it.
    if (!twice && (descriptions_.app.record.key.suite || !descriptions_.app.answers() ||
                   !descriptions_.streams.have_only_srtp()))
        return 0;
    return descriptions_.app.srtp_streams ? descriptions_.app.srtp_streams
                                          : descriptions_.peer.srtp_streams;
}

sdp::options sip_call_sdp::options() const {
    const sip_settings& settings = call_.provider.settings;
    const channels &app = descriptions_.app.record, &peer = descriptions_.peer.record;
    const bool answer = descriptions_.app.answers();
    const bool suppresses = std::ranges::any_of(app.coders, [](const coder_entry& entry) {
        return entry.flags & coder_entry::silence_compression;
    });
    sdp::options how{
        .session_name = "session",
        .origin = origin(),
        .one_coder_per_stream = answer,
        .direction = direction_now(),
        .t38 = static_cast<sdp::t38_declaration>(
            std::min(settings.t38_cap, static_cast<uint32_t>(sdp::t38_declaration::none))),
        .t38_first_only = !(descriptions_.peer.offers() && channels_mixes_media_kinds(peer)),
        .no_t38 =
            settings.no_t38_in_initial_offer && !answer && call_.state() == sip_call_state::waiting,
        .hold_address = call_.state() == sip_call_state::holding &&
                        call_.hold.mode() == direction::inactive &&
                        call_.sig_app.has(sip_option::hold_with_zero_addr),
        .session_connection = settings.c_line_at_session_level,
        .silence_suppression = suppresses || !settings.rem_cn_capability,
        .srtp_streams = srtp_streams(),
        .optional_key = answer ? descriptions_.streams.have_optional_key()
                               : sip_sdp_text(descriptions_.app.sdp.view()).has_optional_key(),
        .variants = descriptions_.peer.variants};

    limit_keying(how);
    return how;
}

// An offer has the keying methods of the settings, and an answer the one that was chosen.
void sip_call_sdp::limit_keying(sdp::options& how) const {
    const channels &app = descriptions_.app.record, &peer = descriptions_.peer.record;
    const bool answer = descriptions_.app.answers();
    if (!answer && call_.channel()) {
        const uint8_t keying = call_.channel()->preferences.general().keying;
        const bool plain = keying == srtp_keying::no_srtp;
        how.no_sdes = plain || (keying == srtp_keying::dtls && channels_has_fingerprint(app));
        how.no_fingerprint = plain || (keying == srtp_keying::sdes && app.key.suite);
    } else if (answer && call_.app_media.ends_here()) {
        how.no_sdes = app.key.suite != peer.key.suite;
        how.no_fingerprint = app.key.suite && !how.no_sdes;
    }
}

static bool has_only_unknown_audio(const channels& record) {
    constexpr uint64_t named = audio_coders & ~coder_bit(coder::unknown_audio);
    return channels_has_audio(record) &&
           std::ranges::none_of(record.coders, [](const coder_entry& entry) {
               return coder_among(named, entry.coder);
           });
}

// True if the call uses a codec that is unknown here, such as Opus, or can use no other. Only the
// other leg's SDP describes these codecs.
static bool needs_sdp_of_app(const sip_call& call) {
    const channels& record = call.media.app().record;
    return has_only_unknown_audio(record) ||
           (sip_current_coder(call).coder == coder::unknown_audio &&
            std::ranges::find(record.coders, coder::unknown_audio, &coder_entry::coder) !=
                record.coders.end());
}

std::string sip_call_sdp::origin() const {
    const ip_addr addr = call_.route.local_addr();
    return lib_string("- %u %u IN %s %a", call_.call_number,
                      static_cast<uint32_t>(descriptions_.app.version), sdp::address_type(addr),
                      addr);
}

text sip_call_sdp::fitted(sip_sdp_text description, sip_session_streams::source from) const {
    using role = sip_session_streams::role;
    // A changed description gets our origin line, with a new version. Otherwise the peer may ignore
    // the change.
    if (descriptions_.streams.fit(description, from,
                                  descriptions_.app.answers() ? role::answer : role::offer))
        description.set_origin(origin());
    // Many phones write their account into that line. The session and its version must stay.
    if (call_.parties.own().restricted)
        description.hide_user();
    return text(description.join());
}

sip_call_sdp::source sip_call_sdp::source_for(sip_reinvite_reason reason) const {
    using enum sip_reinvite_reason;
    // A call without media is refreshed with an inactive offer: without one, the ACK would have to
    // answer an offer of the peer.
    if (reason == refresh && descriptions_.app.empty() && descriptions_.app.sdp.empty())
        return source::silence;
    return reason == call_setup || reason == modification ||
                   (reason == refresh && app_tells_direction())
               ? source::app_text
               : source::codecs;
}

text sip_call_sdp::describe(source from) const {
    // Phones of the same vendor answer "RTP/SAVP" without a key.
    const bool has_no_key = descriptions_.app.answers() && !descriptions_.app.has_srtp() &&
                            str::contains(descriptions_.app.sdp.view(), "RTP/SAVP");
    if (from == source::silence)
        return describe_silence();
    return from == source::codecs || descriptions_.app.sdp.empty() || has_no_key
               ? describe_codecs()
               : describe_app_text();
}

text sip_call_sdp::describe_app_text() const {
    sip_sdp_text of_app(descriptions_.app.sdp.view());
    // A transfer ends the hold of the other party, whose last offer was still that of a held phone.
    if (descriptions_.app.offers() && call_.hold.has_new_party() && !call_.hold.is_held_by_peer() &&
        of_app.let_held_audio_send())
        of_app.set_origin(origin());
    return fitted(std::move(of_app), sip_session_streams::source::other_side);
}

text sip_call_sdp::describe_codecs() const {
    call_.note_function("encode_session_description", "%s(%u)",
                        descriptions_.app.answers() ? "ANSWER" : "OFFER",
                        descriptions_.app.record.coders.size());
    if (descriptions_.app.empty())
        return {};
    if (descriptions_.app.sdp.empty() || !needs_sdp_of_app(call_)) {
        sip_sdp_text own(sdp::encode(descriptions_.app.record, options()));
        // The record has one key for all streams, that of the audio.
        if (descriptions_.streams.have_plain_video())
            own.set_video_key({});
        else if (!descriptions_.app.video_key.empty())
            own.set_video_key(descriptions_.app.video_key.view());
        return fitted(std::move(own), sip_session_streams::source::record);
    }
    sip_sdp_text of_app(descriptions_.app.sdp.view());
    of_app.set_origin(origin());
    for (std::string& section : of_app.sections)
        of_app.set_direction(section, direction_now());
    return fitted(std::move(of_app), sip_session_streams::source::other_side);
}

// If the peer has had media, the offer repeats them with their keys and ICE data: a peer may refuse
// others, and then the call would end.
text sip_call_sdp::describe_silence() const {
    const channels_descriptor& before = descriptions_.before.app;
    channels silence = before.record;
    if (!channels_has_audio(silence) || has_only_unknown_audio(silence)) {
        silence = {};
        for (const uint16_t coder : {coder::g711a, coder::g711u})
            silence.add_coder(
                {.coder = coder, .number = 1, .rate = narrowband_rate, .port = discard_port});
    }
    sip_sdp_text offer(
        sdp::encode(silence, {.session_name = "session",
                              .origin = origin(),
                              .direction = direction::inactive,
                              .srtp_streams = before.srtp_streams,
                              .optional_key = sip_sdp_text(before.sdp.view()).has_optional_key(),
                              .variants = descriptions_.peer.variants}));
    descriptions_.streams.fit(offer, sip_session_streams::source::record,
                              sip_session_streams::role::offer);
    return text(offer.join());
}

bool sip_call_sdp::app_tells_direction() const {
    const sip_sdp_text of_app(descriptions_.app.sdp.view());
    return descriptions_.message_session ||
           std::ranges::all_of(of_app.sections, [&](const std::string& section) {
               return !section.starts_with("m=audio") ||
                      of_app.direction_of(section) == call_.hold.mode();
           });
}

void sip_call_sdp::begin_message_session(const sip_socket_addr& local) {
    descriptions_.message_session = true;
    descriptions_.app.set_sdp(sdp_encode_message_session(local.addr, local.port).str() +
                              "a=accept-types:text/plain application/im-iscomposing+xml\r\n");
}

} // namespace tarv_os
