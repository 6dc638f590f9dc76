#include "common/protocol/sip/negotiation/sip_new_channels.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/description/sip_coder_preferences.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

sip_new_channels::sip_new_channels(sip_call& call, const channels& of_peer,
                                   const private_event_media& given)
    : record(channels::decode(given.channels)), command(given.command), sdp(given.sdp.str()),
      call_(call), channel_(*call.channel()), of_peer_(of_peer),
      preferences_(channel_.get_preferences(sdp::first_addr(of_peer))) {
    if (record.type == channels_type::none)
        record.type = call.app_media.type();
}

bool sip_new_channels::prepare() {
    drop_positions();
    if (!have_our_ports())
        call_.encryption_grant.free();
    else if (!prepare_local_media())
        return false;
    adjust_coders();
    return true;
}

// Other protocol stacks give each entry its position in place of the number of its stream.
void sip_new_channels::drop_positions() {
    uint16_t position = 0;
    const bool positions = std::ranges::all_of(
        record.coders, [&](const coder_entry& entry) { return entry.number == position++; });
    if (positions || record.type == channels_type::h323)
        for (coder_entry& entry : record.coders)
            entry.number = 0;
}

bool sip_new_channels::prepare_local_media() {
    const bool relay = record.type == channels_type::relay;
    sdp.clear();
    if (!relay || command == channels_command::proposal || command == channels_command::request)
        apply_preferences();
    if (empty())
        return true;
    choose_local_key();
    if (!channel_.media.initialize(record, command, preferences_))
        return false;

    const media_transport& here = channel_.media.transport();
    if (!here.rtp_port) // no port is open during a hold, so the record keeps its addresses
        return true;
    const bool had_fingerprint = channels_has_fingerprint(record);
    record.audio = here.audio;
    record.t38 = here.t38;
    if (relay && !had_fingerprint)
        record.audio.fingerprint = {};
    return true;
}

// Asks the IP stack again whether the peer is local: scripts expect this second question, too.
void sip_new_channels::apply_preferences() {
    const coder_config& preferred = channel_.get_preferences(sdp::first_addr(of_peer_));
    if (!preferred.coder)
        return;
    const bool local = &preferred == &channel_.preferences.local();
    channel_.note_function("apply_preferences", "Using %s pref %s ...", local ? "local" : "general",
                           coder_text(preferred.coder));
    if (!sip_apply_preferences(record, preferred,
                               {.network = of_peer_,
                                .active_coder = channel_.coders.audio().coder,
                                .local_fax = channel_.preferences.accepts_fax(),
                                .red = call_.provider.settings.red}))
        channel_.note_function("apply_preferences", "Could not apply coder preferences!");
}

void sip_new_channels::choose_local_key() {
    const uint16_t suite = preferences_.srtp ? preferences_.srtp : record.key.suite;
    const bool peer_offers_no_key =
        call_.exchange.is(sip_exchange::app_must_answer) && !of_peer_.key.suite;
    const bool relay = record.type == channels_type::relay;
    const bool other_leg_has_no_key = relay && !record.key.suite;
    const bool forbidden = !relay && (preferences_.keying == srtp_keying::dtls ||
                                      preferences_.keying == srtp_keying::no_srtp);
    const bool plain = !suite || peer_offers_no_key || other_leg_has_no_key || forbidden;
    record.key = plain ? srtp_key{} : channel_.media.make_key(suite);
}

void sip_new_channels::adjust_coders() {
    const bool offer = command == channels_command::proposal;
    if (!offer && command != channels_command::select)
        return;
    if (offer && !preferences_.sc)
        channels_remove_cn(record);
    if (preferences_.no_rtp_dtmf) {
        channels_remove_dtmf(record, sdp);
    } else if (record.type == channels_type::relay) {
        const uint16_t theirs = channels_payload_type(of_peer_, coder::dtmf);
        channels_add_dtmf(record, theirs == no_payload_type ? usual_dtmf_payload_type : theirs);
    }
    if (offer && call_.sig_app.has(sip_option::no_video))
        channels_remove_video(record);
}

// ---- Comparison with earlier channels

static const char* source_name(channels_type type) {
    static constexpr enum_words<channels_type> names{"NONE", "LOCAL",   "REMOTE", "RELAY",
                                                     "H323", "H323EFC", "SKINNY", "SIP"};
    return names.word_of(type, "?");
}

bool sip_new_channels::differ_from(const channels& earlier) const {
    const auto because = [&](const std::string& change) {
        call_.note_function("is_request_for_renegotiation", "%s ...", change);
        return true;
    };
    const coder_entry &now = record.coders.front(), &before = earlier.coders.front();
    if (const uint16_t active = channel_.coders.audio().coder;
        active && !coders_match(active, now.coder))
        return because(
            lib_string("Coder change %s->%s", coder_text(active), coder_text(now.coder)));
    if (call_.exchange.is(sip_exchange::peer_must_answer) && !coders_match(before.coder, now.coder))
        return true;
    if (have_our_ports() != call_.app_media.has_our_ports())
        return because(lib_string("Mode change %s->%s", source_name(call_.app_media.type()),
                                  source_name(record.type)));
    if (!entries_share_address(now, before))
        return because(lib_string("RTP addr/port change %#a:%u->%#a:%u", before.addr, before.port,
                                  now.addr, now.port));
    if (record.key != earlier.key)
        return because("Key change");
    if (record.audio.candidates.empty() != earlier.audio.candidates.empty() ||
        record.audio.usr != earlier.audio.usr.view() ||
        record.audio.pwd != earlier.audio.pwd.view())
        return true;
    if (const coder_entry* added = channels_find_new_stream(record, earlier))
        return because(
            lib_string("New media types added: %u (%s)", added->number, coder_text(added->coder)));
    return false;
}

} // namespace tarv_os
