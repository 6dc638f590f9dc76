// How the channel drives the media engine.
#include "common/os/log_events.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_media_info.h"
#include "common/protocol/sip/provider/sip_provider.h"

#include <algorithm>

namespace tarv_os {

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

// Whether the peer must be told the ports outside of the NAT. Only the kinds that keep one mapping
// for all destinations allow it.
static bool uses_mapped_addr(const sip_call& call) {
    sip_provider& provider = call.provider;
    const size_t servers = call.sig_app.hosts.stun_server().addr_count();
    bool mapped = servers && provider.nat().type() >= stun_nat_type::full_cone_nat;
    if (mapped) {
        ip_addr peer =
            call.client() ? call.client()->remote().addr : call.sig_app.addresses.server().addr;
        if (call.client() && ip_addr_is_any(peer))
            peer = sdp::first_addr(call.media.net().record);
        mapped = provider.is_outside_local_net(peer);
    }
    call.note("sip_call::use_mapped_media_addr_port() sig_app->stun_server.addr_count=%u "
              "sip->nat_type=%u result=%u",
              servers, static_cast<unsigned>(provider.nat().type()), mapped);
    return mapped;
}

bool sip_channel::local_media_initialize(channels& record, channels_command command,
                                         const coder_config& preferences) {
    sip_call& own = *call();
    const ip_addr addr = own.route.local_media_addr();
    const bool mapped = uses_mapped_addr(own);
    note("sip_channel::local_media_initialize(%s.%u) chnl_state=%u closing=%u initializing=%u "
         "local_rtp_port=%u ...",
         name(), level(), static_cast<unsigned>(state_), engine_.closing, engine_.initializing,
         engine_.own.rtp_port);
    if (state_ == state_id::paused)
        return true;
    if (engine_.closing) {
        note("sip_channel::local_media_initialize() Waiting for media_closed() callback");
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
        entry.xmit = entry.xmit ? entry.xmit : general_.frame;
        entry.recv = entry.recv ? entry.recv : general_.frame;
    }
    return true;
}

void sip_channel::allocate_ports(sip_call& call, const channels& record, const ip_addr& addr,
                                 const coder_config& preferences) {
    local_channels_ = {.type = record.type, .key = record.key, .coders = record.coders};
    note("sip_channel::local_media_initialize(%s.%u) Allocating %s media ports on %a ...", name(),
         level(), engine_.mapped ? "mapped" : "local", addr);
    engine_.initializing = true;
    engine_.own = {};

    const sip_settings& settings = provider_.settings;
    const bool dtls_unwanted =
        record.type == channels_type::relay
            ? !channels_has_fingerprint(record)
            : general_.keying == srtp_keying::sdes || general_.keying == srtp_keying::no_srtp;
    media_initialize({.user = this,
                      .flags = record.flags | (settings.ice_disabled ? channels::no_ice : 0) |
                               (settings.dtls_disabled || dtls_unwanted ? channels::no_dtls : 0),
                      .t38_trace = provider_.traces.t38,
                      .ice_trace = provider_.traces.ice,
                      .dtls_trace = provider_.traces.dtls,
                      .key = record.key,
                      .mips = call.security_budget.take(),
                      .addr = addr,
                      .capture_directory = preferences.record,
                      .capture_id = call.conf_guid,
                      .t38 = local_fax});
}

// Null for none.
static const candidate* outside_of_nat(const candidate_section& section) {
    const auto found =
        std::ranges::find(section.candidates, candidate_type::srflx, &candidate::type);
    return found == section.candidates.end() ? nullptr : &*found;
}

void sip_channel::take_transport(const sip_call& call, const media_transport& reported) {
    const sip_settings& settings = provider_.settings;
    const bool fixed = !ip_addr_is_any(settings.fixed_media_addr);
    const bool peer_has_no_ice = call.media.net().offers() && !call.media.net().empty() &&
                                 call.media.net().record.audio.candidates.empty();
    media_transport& own = engine_.own = reported;
    if (fixed || settings.ice_disabled || peer_has_no_ice)
        own.audio = own.t38 = {};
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

void sip_channel::initialized(const media_transport& reported) {
    constexpr uint8_t no_rtp_port = 255;
    engine_.initializing = false;
    sip_call* own = call();
    if (!own || engine_.closing)
        return;
    take_transport(*own, reported);
    const media_transport& here = engine_.own;
    note("sip_channel::initialized(%s.%u) [%u] %#a:%u|%u|%u|0", name(), level(), here.failure,
         here.addr, here.rtp_port, here.rtcp_port, here.t38_port);
    if (here.failure || !here.rtp_port) {
        engine_.error = here.failure ? here.failure : no_rtp_port;
        debug::printf("SIP-Channel(%s.%u) media initialize failed with %u", name(), level(),
                      engine_.error);
    }

    complete_local_channels(local_channels_, here);
    const auto command = engine_.for_offer ? channels_command::proposal : channels_command::select;
    if (own->awaits_ports())
        send(owner_, private_event_media{.channels = local_channels_.encode(), .command = command});
    else
        send_channels(local_channels_.encode(), command);
    media_initialized();
    local_media_activate();
}

text sip_channel::get_stun_server() {
    const bool ice = !provider_.settings.ice_disabled;
    note("sip_channel::get_stun_server() using_stun=%u ice=%u ...", engine_.mapped, ice);
    const sip_host& stun = owner_.sig_app.hosts.stun_server();
    if (!stun.addr_count() || !(ice || engine_.mapped)) {
        note("SIP: Using local RTP recv addr/port on this call ...");
        return {};
    }
    const sip_socket_addr server = stun.get_addr();
    note("SIP: Using %#a:%u to map local media ports ...", server.addr, server.port);
    return text(lib_string("%#a:%u", server.addr, server.port));
}

void sip_channel::update_local_media_addr(const ip_addr& addr) {
    if (!std::exchange(engine_.addr_is_due, false))
        return;
    const ip_addr old = std::exchange(engine_.own.addr, addr);
    note("sip_channel::update_local_media_addr() %a->%a", old, addr);
    for (coder_entry& entry : local_channels_.coders)
        if (entry.addr == old)
            entry.addr = addr;
    call()->media.move_local_media(old, addr);
}

void sip_channel::get_local_offer() {
    note("sip_channel::get_local_offer(%s.%u) ...", name(), level());
    send_channels(local_channels_.encode_as(call()->app_media.type()), channels_command::proposal);
}

void sip_channel::get_local_answer() {
    note("sip_channel::get_local_answer(%s.%u) ...", name(), level());
    channels answer = local_channels_;
    channels_prefer_coder(answer, sip_current_coder(*call())); // the relay's other side keeps it
    send_channels(answer.encode_as(call()->app_media.type()), channels_command::select);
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

media_config sip_channel::engine_config(const sip_call& call) const {
    const channels &net = call.media.net().record, &app = call.media.app().record;
    const payload_types &theirs = engine_.of_network, &ours = engine_.of_app;
    const bool srtp = entry_is_srtp(active_audio);
    const candidate_section& ice = active_audio.coder == coder::t38udp ? net.t38 : net.audio;
    if (srtp && app.key.suite != net.key.suite) {
        note("sip_channel::local_media_activate(%s.%u) local_key=********", name(), level());
        note("sip_channel::local_media_activate(%s.%u) remote_key=********", name(), level());
    }
    note("sip_channel::local_media_activate(%s.%u) %s ice.count=%u ice.fingerprint_len=%u", name(),
         level(), coder_text(active_audio.coder), ice.candidates.size(), ice.fingerprint.length);
    for (size_t i = 0; i < ice.candidates.size(); ++i)
        note("sip_channel::local_media_activate(%s.%u) ice[%u].type=%u", name(), level(), i,
             static_cast<unsigned>(ice.candidates[i].type));
    return {.media_type = channel_coder_to_media_coder(active_audio.coder),
            .addr = active_audio.addr,
            .rtp_port = active_audio.port,
            .rtcp_port = static_cast<uint16_t>(active_audio.port + 1),
            .multicast_addr = active_audio.multicast_addr,
            .multicast_port = active_audio.multicast_port,
            .red_type = theirs.red,
            .dtmf_xmit_type = theirs.dtmf ? theirs.dtmf : uint8_t{usual_dtmf_payload_type},
            .own_key = srtp ? app.key : srtp_key{},
            .dtmf_recv_type = ours.dtmf,
            .peer_key = srtp ? net.key : srtp_key{},
            .ignored_type = ours.red,
            .xmit_type = theirs.coder,
            .recv_type = ours.coder,
            .keep_alive = call.outgoing && call.app_media.type() == channels_type::relay,
            .local_addr = engine_.own.addr,
            .peer_ice = ice.empty() ? std::nullopt : std::optional(ice),
            .ice_controlling = call.media.app().offers()};
}

void sip_channel::local_media_activate() {
    const sip_call& own = *call();
    if (!active_audio.coder || !entry_has_port(active_audio)) {
        local_media_deactivate();
        return update_media_info();
    }
    const struct media_config config = engine_config(own);
    if (!engine_.config || !same_media_config(*engine_.config, config)) {
        media_config(config);
        engine_.config = config;
    }
    engine_.encrypted = (config.peer_ice && !config.peer_ice->fingerprint.empty()) ||
                        (own.media.app().record.key.suite && own.media.net().record.key.suite);
    update_media_info();
}

void sip_channel::local_media_deactivate() {
    if (!active_audio.coder)
        return;
    note("sip_channel::local_media_deactivate(%s.%u) active_coder=%u media_state=%u media_mode=%u",
         name(), level(), active_audio.coder, static_cast<unsigned>(call()->media.state()),
         static_cast<unsigned>(call()->hold.mode()));
    saved_ = {.audio = std::exchange(active_audio, {}), .video = std::exchange(active_video, {})};
    engine_.config.reset();
    media_config({.dtmf_xmit_type = usual_dtmf_payload_type});
    update_media_info();
    engine_.encrypted = false;
}

// Whoever makes the sound must know its coder; a relay passes on what comes.
void sip_channel::update_media_info() {
    const bool needs_coder = call()->app_media.type() == channels_type::local || general_.exclusive;
    const coder_config running{.coder = active_audio.coder,
                               .frame = active_audio.xmit,
                               .sc = (active_audio.flags & coder_entry::silence_compression) != 0,
                               .dtmf = general_.dtmf,
                               .fax = local_fax,
                               .no_rtp_dtmf = !engine_.of_network.dtmf};
    if (needs_coder && running.coder && engine_.own.rtp_port && running != reported_)
        send_bound(channel_event_init{reported_ = running});
    sip_report_media(*call());
}

void sip_channel::close_media() {
    engine_ = {.closing = !media_close(), .error = engine_.error};
    reported_ = {};
}

// ---- Reports of the engine

void sip_channel::media_error(uint32_t code, const char* message, const char* source) {
    const packet details =
        media_error_details(active_audio.coder, active_audio.addr, active_audio.port,
                            engine_.own.addr, engine_.own.rtp_port);
    send_bound(
        log_event_error{.code = code, .message = message, .source = source, .details = details});
}

void sip_channel::ph_fax_recv_result() {
    send_bound(ph_event_fax_recv_result{});
}

} // namespace tarv_os
