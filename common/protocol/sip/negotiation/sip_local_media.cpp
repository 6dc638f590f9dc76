#include "common/protocol/sip/negotiation/sip_local_media.h"

#include "common/os/log_events.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_media_info.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

sip_local_media::sip_local_media(sip_channel& channel)
    : medialib(static_cast<serial&>(channel)), channel_(channel), provider_(channel.provider),
      preferences_(channel.preferences.general()), audio_(channel.coders.audio()) {}

// ---- Ports

// Video and collaboration have ports of their own.
static void put_local_address(coder_entry& entry, const media_transport& own) {
    if (coder_among(video_coders | collaboration_coders, entry.coder))
        return;
    const bool carried = coder_among(audio_stream_coders | t38_coders, entry.coder);
    entry.addr = carried ? own.addr : ip_addr{};
    if (coder_among(audio_stream_coders, entry.coder))
        entry.port = own.rtp_port;
    else // the engine has no T.38 over TCP
        entry.port = entry.coder == coder::t38udp ? own.t38_port : 0;
}

// True if the peer must get the ports that the NAT has mapped to ours. Works only with NATs that
// use one mapping for all destinations.
static bool uses_mapped_addr(const sip_call& call) {
    sip_provider& provider = call.provider;
    const size_t servers = call.sig_app.hosts.stun_server().addr_count();
    bool mapped = servers && provider.nat().type() >= stun_nat_type::full_cone_nat;
    if (mapped) {
        ip_addr peer =
            call.client() ? call.client()->remote().addr : call.sig_app.addresses.server().addr;
        if (call.client() && ip_addr_is_any(peer))
            peer = sdp::first_addr(call.media.peer().record);
        mapped = provider.is_outside_local_net(peer);
    }
    call.note("sip_call::use_mapped_media_addr_port() sig_app->stun_server.addr_count=%u "
              "sip->nat_type=%u result=%u",
              servers, static_cast<unsigned>(provider.nat().type()), mapped);
    return mapped;
}

bool sip_local_media::initialize(channels& record, channels_command command,
                                 const coder_config& preferences) {
    sip_call& own = *channel_.call();
    const ip_addr addr = own.route.local_media_addr();
    const bool mapped = uses_mapped_addr(own);
    channel_.note_function("local_media_initialize",
                           "chnl_state=%u closing=%u initializing=%u local_rtp_port=%u ...",
                           static_cast<unsigned>(channel_.state()), engine_.closing,
                           engine_.initializing, engine_.own.rtp_port);
    if (channel_.state() == sip_channel::state_id::paused)
        return true;
    if (engine_.closing) {
        channel_.note("sip_channel::local_media_initialize() Waiting for media_closed() callback");
        return true;
    }
    if (engine_.initializing)
        return false;
    if (engine_.error)
        return true;

    if (!engine_.own.rtp_port) {
        engine_.mapped = mapped;
        engine_.for_offer = command == channels_command::proposal;
        allocate_ports(own, record, addr, preferences);
        return false;
    }
    for (coder_entry& entry : record.coders) {
        put_local_address(entry, engine_.own);
        entry.xmit = entry.xmit ? entry.xmit : preferences_.frame;
        entry.recv = entry.recv ? entry.recv : preferences_.frame;
    }
    return true;
}

void sip_local_media::allocate_ports(sip_call& call, const channels& record, const ip_addr& addr,
                                     const coder_config& preferences) {
    offered_ = {.type = record.type, .key = record.key, .coders = record.coders};
    channel_.note_function("local_media_initialize", "Allocating %s media ports on %a ...",
                           engine_.mapped ? "mapped" : "local", addr);
    engine_.initializing = true;
    engine_.own = {};

    const sip_settings& settings = provider_.settings;
    const bool dtls_unwanted = record.type == channels_type::relay
                                   ? !channels_has_fingerprint(record)
                                   : preferences_.keying == srtp_keying::sdes ||
                                         preferences_.keying == srtp_keying::no_srtp;
    media_initialize({.user = &channel_,
                      .flags = record.flags | (settings.ice_disabled ? channels::no_ice : 0) |
                               (settings.dtls_disabled || dtls_unwanted ? channels::no_dtls : 0),
                      .t38_trace = provider_.traces.t38,
                      .ice_trace = provider_.traces.ice,
                      .dtls_trace = provider_.traces.dtls,
                      .key = record.key,
                      .mips = call.encryption_grant.take(),
                      .addr = addr,
                      .capture_directory = preferences.record,
                      .capture_id = call.conf_guid,
                      .t38 = preferences_.fax});
}

// Returns the ICE candidate with the address outside the NAT, or null if there is none.
static const candidate* outside_of_nat(const candidate_section& section) {
    const auto found =
        std::ranges::find(section.candidates, candidate_type::srflx, &candidate::type);
    return found == section.candidates.end() ? nullptr : &*found;
}

void sip_local_media::take_transport(const sip_call& call, const media_transport& reported) {
    const sip_settings& settings = provider_.settings;
    const bool fixed = !ip_addr_is_any(settings.fixed_media_addr);
    const bool peer_offers = call.media.peer().offers() && !call.media.peer().empty();
    const candidate_section& offered = call.media.peer().record.audio;
    const bool never_ice = fixed || settings.ice_disabled;
    const bool peer_has_no_ice =
        peer_offers && offered.candidates.empty() && !call.media.peer().offers_ice;
    const bool peer_has_dtls = peer_offers && !offered.fingerprint.empty();
    media_transport& own = engine_.own = reported;
    engine_.unused_audio = engine_.unused_t38 = {};
    if (never_ice) {
        own.audio = own.t38 = {};
        (peer_has_dtls ? own.audio : engine_.unused_audio).fingerprint = reported.audio.fingerprint;
    } else if (peer_has_no_ice) {
        engine_.unused_audio = std::exchange(own.audio, {});
        engine_.unused_t38 = std::exchange(own.t38, {});
        // DTLS works without ICE, also with a party to which the peer transfers the call.
        own.audio.fingerprint = reported.audio.fingerprint;
    }
    if (fixed)
        own.addr = settings.fixed_media_addr;
    else if (settings.ice_disabled && call.client())
        own.addr = call.client()->local().addr;
    engine_.addr_is_due = !fixed && settings.ice_disabled && !call.client();

    if (!engine_.mapped)
        return;
    if (const candidate* outside = outside_of_nat(reported.audio)) {
        own.addr = outside->addr;
        own.rtp_port = outside->rtp_port;
        own.rtcp_port = outside->rtcp_port;
        engine_.addr_is_due = false;
    }
    if (const candidate* outside = outside_of_nat(reported.t38))
        own.t38_port = outside->rtp_port;
}

static void complete_local_channels(channels& local, const media_transport& own) {
    for (coder_entry& entry : local.coders) {
        const bool fax = coder_among(t38_coders, entry.coder);
        const bool audio = coder_among(audio_stream_coders, entry.coder);
        if (fax || audio)
            entry.port = fax ? own.t38_port : own.rtp_port;
        if (fax || audio ||
            (local.type == channels_type::relay &&
             coder_among(video_coders | collaboration_coders, entry.coder)))
            entry.addr = own.addr;
        if (!entry.pt)
            entry.pt = coder_payload_type(entry.coder, entry.rate);
    }
    local.audio = own.audio;
    local.t38 = own.t38;
}

void sip_local_media::initialized(const media_transport& reported) {
    constexpr uint8_t no_rtp_port = 255;
    engine_.initializing = false;
    sip_call* own = channel_.call();
    if (!own || engine_.closing)
        return;
    take_transport(*own, reported);
    const media_transport& here = engine_.own;
    channel_.note_function("initialized", "[%u] %#a:%u|%u|%u|0", here.failure, here.addr,
                           here.rtp_port, here.rtcp_port, here.t38_port);
    if (here.failure || !here.rtp_port) {
        engine_.error = here.failure ? here.failure : no_rtp_port;
        debug::printf("SIP-Channel(%s.%u) media initialize failed with %u", channel_.name(),
                      channel_.level(), engine_.error);
    }

    complete_local_channels(offered_, here);
    const auto command = engine_.for_offer ? channels_command::proposal : channels_command::select;
    if (own->awaits_ports())
        channel_.send(channel_.owner,
                      private_event_media{.channels = offered_.encode(), .command = command});
    else
        channel_.send_channels(offered_.encode(), command);
    media_initialized();
    activate();
}

text sip_local_media::get_stun_server() {
    const bool ice = !provider_.settings.ice_disabled;
    channel_.note("sip_channel::get_stun_server() using_stun=%u ice=%u ...", engine_.mapped, ice);
    const sip_host& stun = channel_.owner.sig_app.hosts.stun_server();
    if (!stun.addr_count() || !(ice || engine_.mapped)) {
        channel_.note("SIP: Using local RTP recv addr/port on this call ...");
        return {};
    }
    const sip_socket_addr server = stun.get_addr();
    channel_.note("SIP: Using %#a:%u to map local media ports ...", server.addr, server.port);
    return text(lib_string("%#a:%u", server.addr, server.port));
}

void sip_local_media::use_addr(const ip_addr& addr) {
    if (!std::exchange(engine_.addr_is_due, false))
        return;
    const ip_addr old = std::exchange(engine_.own.addr, addr);
    channel_.note("sip_channel::update_local_media_addr() %a->%a", old, addr);
    for (coder_entry& entry : offered_.coders)
        if (entry.addr == old)
            entry.addr = addr;
    channel_.call()->media.move_local_media(old, addr);
}

void sip_local_media::offer() {
    channel_.note_function("get_local_offer");
    channel_.send_channels(offered_.encode_as(channel_.call()->app_media.type()),
                           channels_command::proposal);
}

void sip_local_media::answer() {
    channel_.note_function("get_local_answer");
    // A peer without ICE may have transferred the call to one with ICE.
    if (!channel_.call()->media.peer().record.audio.candidates.empty() &&
        !engine_.unused_audio.candidates.empty()) {
        offered_.audio = engine_.own.audio = std::exchange(engine_.unused_audio, {});
        offered_.t38 = engine_.own.t38 = std::exchange(engine_.unused_t38, {});
    }
    // Without ICE we offer no DTLS, but the peer may offer it later.
    if (offered_.audio.fingerprint.empty() &&
        channels_has_fingerprint(channel_.call()->media.peer().record))
        offered_.audio.fingerprint = engine_.own.audio.fingerprint =
            engine_.unused_audio.fingerprint;
    channels answer = offered_;
    if (!engine_.own.rtp_port) // closed during a hold, so ICE and DTLS with the peer would fail
        answer.audio = answer.t38 = {};
    // The relay's other leg keeps the current codec.
    channels_prefer_coder(answer, sip_current_coder(*channel_.call()));
    channel_.send_channels(answer.encode_as(channel_.call()->app_media.type()),
                           channels_command::select);
}

// Offers T.38, and also audio for a peer that has no T.38.
void sip_local_media::offer_fax() {
    constexpr uint16_t packet_time = 30;
    const sip_call& call = *channel_.call();
    channel_.note_function("init", "Switch to T38UDP ...");
    const channels& app = call.media.app().record;
    const coder_entry audio = sip_current_coder(call);
    const auto entry = [&](uint16_t coder, uint16_t stream, uint32_t rate, uint16_t port,
                           uint16_t type) {
        return coder_entry{.coder = coder,
                           .number = stream,
                           .xmit = packet_time,
                           .recv = packet_time,
                           .rate = rate,
                           .addr = engine_.own.addr,
                           .port = port,
                           .pt = type};
    };
    const channels offer{
        .type = app.type,
        .audio = app.audio,
        .t38 = app.t38,
        .coders = {entry(coder::t38udp, 1, 0, engine_.own.t38_port, no_payload_type),
                   entry(audio.coder, 2, audio.rate, engine_.own.rtp_port, audio.pt)}};
    channel_.send_channels(offer.encode(), channels_command::proposal);
    reported_ = {};
}

// ---- Keys and payload types

// An incoming call that still rings keeps its key: early media may use it already.
const srtp_key& sip_local_media::make_key(uint16_t suite) {
    const sip_call& own = *channel_.call();
    const srtp_key& theirs = own.media.peer().record.key;
    if (theirs.suite)
        suite = theirs.suite;
    if (own.outgoing || own.state() > sip_call_state::alerting || key_.suite != suite)
        key_ = srtp_key_generate(theirs.tag ? theirs.tag : 1, suite);
    channel_.note_function("generate_local_srtp_key", "********");
    return key_;
}

void sip_local_media::renew_key() {
    const srtp_key& theirs = channel_.call()->media.peer().record.key;
    key_ = srtp_key_generate(theirs.tag, theirs.suite);
}

// Returns the codec's payload type in this record, or 0 if there is none.
static uint8_t agreed_payload_type(const channels& record, uint16_t coder, uint32_t rate = 0) {
    for (const coder_entry& entry : record.coders)
        if (coders_match(coder, entry.coder) && (!rate || !entry.rate || entry.rate == rate))
            return entry.pt == no_payload_type ? 0 : entry.pt;
    return 0;
}

sip_local_media::payload_types sip_local_media::payload_types_in(const channels& record) const {
    return {.coder = agreed_payload_type(record, audio_.coder, audio_.rate),
            .dtmf = agreed_payload_type(record, coder::dtmf),
            .red = agreed_payload_type(record, coder::red)};
}

void sip_local_media::set_payload_types(const channels& of_network, channels& of_app,
                                        bool app_answers) {
    if (!engine_.own.rtp_port)
        return;
    engine_.of_network = payload_types_in(of_network);
    engine_.of_app = payload_types_in(of_app);
    if (app_answers && engine_.of_network.red && !engine_.of_app.red)
        of_app.add_coder({.coder = coder::red,
                          .number = audio_.number,
                          .rate = narrowband_rate,
                          .addr = engine_.own.addr,
                          .port = engine_.own.rtp_port,
                          .pt = engine_.of_network.red});
}

// ---- Running media

static bool same_media_config(const media_config& a, const media_config& b) {
    const auto values = [](const media_config& c) {
        return std::tie(c.media_type, c.addr, c.rtp_port, c.multicast_addr, c.multicast_port,
                        c.red_type, c.ignored_type, c.dtmf_xmit_type, c.dtmf_recv_type, c.own_key,
                        c.peer_key, c.xmit_type, c.recv_type, c.keep_alive, c.local_addr,
                        c.ice_controlling);
    };
    const candidate_section none;
    const candidate_section &x = a.peer_ice ? *a.peer_ice : none,
                            &y = b.peer_ice ? *b.peer_ice : none;
    return values(a) == values(b) && same_candidates(x, y) && x.fingerprint == y.fingerprint;
}

media_config sip_local_media::engine_config(const sip_call& call) const {
    const channels &peer = call.media.peer().record, &app = call.media.app().record;
    const sdp::text_variants& variants = call.media.peer().variants;
    const payload_types &theirs = engine_.of_network, &ours = engine_.of_app;
    const bool srtp = entry_is_srtp(audio_);
    const auto stream = audio_.coder == coder::t38udp ? &channels::t38 : &channels::audio;
    candidate_section ice = peer.*stream;
    // The peer doesn't use ICE either if we have signalled no candidates.
    if ((app.*stream).candidates.empty())
        ice.candidates.clear();
    if (srtp && app.key.suite != peer.key.suite) {
        channel_.note_function("local_media_activate", "local_key=********");
        channel_.note_function("local_media_activate", "remote_key=********");
    }
    channel_.note_function("local_media_activate", "%s ice.count=%u ice.fingerprint_len=%u",
                           coder_text(audio_.coder), ice.candidates.size(), ice.fingerprint.length);
    for (size_t i = 0; i < ice.candidates.size(); ++i)
        channel_.note_function("local_media_activate", "ice[%u].type=%u", i,
                               static_cast<unsigned>(ice.candidates[i].type));
    return {.media_type = channel_coder_to_media_coder(audio_.coder),
            .addr = audio_.addr,
            .rtp_port = audio_.port,
            .rtcp_port = static_cast<uint16_t>(audio_.port + 1),
            .multicast_addr = audio_.multicast_addr,
            .multicast_port = audio_.multicast_port,
            .red_type = theirs.red,
            .dtmf_xmit_type = theirs.dtmf ? theirs.dtmf : uint8_t{usual_dtmf_payload_type},
            .own_key = srtp ? app.key : srtp_key{},
            .dtmf_recv_type = ours.dtmf,
            .peer_key = srtp ? peer.key : srtp_key{},
            .ignored_type = ours.red,
            .xmit_type = theirs.coder,
            .recv_type = ours.coder,
            .keep_alive = call.outgoing && call.app_media.type() == channels_type::relay,
            .local_addr = engine_.own.addr,
            .peer_ice = ice.empty() ? std::nullopt : std::optional(ice),
            .ice_controlling = call.media.app().offers(),
            .dtls_role = !variants.dtls_streams                   ? tls_role::none
                         : variants.peer_role == tls_role::client ? tls_role::server
                                                                  : tls_role::client};
}

void sip_local_media::activate() {
    const sip_call& own = *channel_.call();
    if (!audio_.coder || !entry_has_port(audio_)) {
        deactivate();
        return update_media_info();
    }
    const struct media_config config = engine_config(own);
    if (engine_.begins_again || !engine_.config || !same_media_config(*engine_.config, config)) {
        engine_.begins_again = false;
        bearer().media_config(config);
        engine_.config = config;
        engine_.peer_has_held = own.hold.is_held_by_peer();
        engine_.began_early =
            own.state() <= sip_call_state::ringback && !own.app_media.came_with_conn();
    }
    engine_.encrypted = (config.peer_ice && !config.peer_ice->fingerprint.empty()) ||
                        (own.media.app().record.key.suite && own.media.peer().record.key.suite);
    update_media_info();
}

bool sip_local_media::begin_again() {
    if (!engine_.began_early)
        return false;
    engine_.begins_again = true;
    if (channel_.call()->state() > sip_call_state::ringback)
        activate();
    return true;
}

void sip_local_media::deactivate() {
    if (!audio_.coder)
        return;
    channel_.note_function("local_media_deactivate", "active_coder=%u media_state=%u media_mode=%u",
                           audio_.coder,
                           static_cast<unsigned>(channel_.call()->exchange.media_state()),
                           static_cast<unsigned>(channel_.call()->hold.mode()));
    channel_.coders.rest();
    engine_.config.reset();
    bearer().media_config({.dtmf_xmit_type = usual_dtmf_payload_type});
    update_media_info();
    engine_.encrypted = false;
}

// A device that produces the audio must know its codec; a relay just passes packets on.
void sip_local_media::update_media_info() {
    const bool needs_coder = channel_.call()->app_media.ends_here() || preferences_.exclusive;
    const coder_config running{.coder = audio_.coder,
                               .frame = audio_.xmit,
                               .sc = (audio_.flags & coder_entry::silence_compression) != 0,
                               .dtmf = preferences_.dtmf,
                               .fax = preferences_.fax,
                               .no_rtp_dtmf = !engine_.of_network.dtmf};
    if (needs_coder && running.coder && engine_.own.rtp_port && running != reported_)
        channel_.send_bound(channel_event_init{reported_ = running});
    sip_report_media(*channel_.call());
}

void sip_local_media::close() {
    engine_ = {.closing = !media_close(), .error = engine_.error};
    reported_ = {};
}

// ---- Reports of the engine

void sip_local_media::media_closed() {
    engine_.closing = false;
    channel_.media_closed();
}

void sip_local_media::media_error(uint32_t code, const char* message, const char* source) {
    const packet details = media_error_details(audio_.coder, audio_.addr, audio_.port,
                                               engine_.own.addr, engine_.own.rtp_port);
    channel_.send_bound(
        log_event_error{.code = code, .message = message, .source = source, .details = details});
}

} // namespace tarv_os
