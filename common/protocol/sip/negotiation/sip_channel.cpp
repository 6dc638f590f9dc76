// The events of the channel, its preferences and the choice of coders.
#include "common/protocol/sip/negotiation/sip_channel.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/call/sip_to_peer.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/negotiation/sip_coder_preferences.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_channel::sip_channel(sip_call_user& owner, const char* name, bool traced)
    : serial(name, mem_stamp_of_block(this), traced, owner.owner()),
      medialib(static_cast<serial&>(*this)), sip_debug(owner.debug_trace), owner_(owner),
      provider_(owner.sig_app.provider) {
    note("sip_channel::sip_channel(%s.%u) ...", this->name(), level());
}

// The call layer may close it while its media run.
sip_channel::~sip_channel() {
    close_requested_ = false;
    unpause_ = {};
    media_bind_cancel();
    media_close();
    note("sip_channel::~sip_channel(%s.%u) Done.", name(), level());
}

sip_call* sip_channel::call() const {
    return owner_.channel() == this ? owner_.linked_call() : nullptr; // else another replaces it
}

void sip_channel::serial_event(serial* sender, event& e) {
    const bool handled =
        (sender && lending_event(*sender, e)) ||
        dispatch<&sip_channel::init, &sip_channel::pause, &sip_channel::unpause,
                 &sip_channel::unpause_ack, &sip_channel::unpause_start, &sip_channel::unpause_done,
                 &sip_channel::ph_dtmf, &sip_channel::on_digit_start, &sip_channel::on_digit,
                 &sip_channel::on_config_failed, &sip_channel::on_message>(*this, e);
    if (!handled)
        note("sip_channel::serial_event(%s.%u) Unhandled event 0x%X ...", name(), level(),
             e.number());
}

void sip_channel::on_config_failed(channel_event_media_config_failed&) {
    if (!close_requested_)
        owner_.media_config_failed();
}

void sip_channel::on_message(channel_event_msg&) {
    note("sip_channel::serial_event(CHANNEL_MSG) ...");
}

void sip_channel::change_state(state_id next) {
    static constexpr const char* names[] = {"Active", "Paused", "Unpausing", "Closed"};
    if (next == state_)
        return;
    note("sip_channel::change_state(%s.%u) %s->%s", name(), level(),
         names[static_cast<size_t>(state_)], names[static_cast<size_t>(next)]);
    state_ = next;
}

void sip_channel::send_channels(packet channels, channels_command command) {
    send(owner_,
         sig_event_channels{.media = {.channels = std::move(channels), .command = command}});
}

// ---- Closing

void sip_channel::request_close() {
    close_requested_ = true;
    unpause_ = {};
    try_deactivate();
}

void sip_channel::try_deactivate() {
    note("sip_channel::try_deactivate(%s.%u) close_requested=%u ...", name(), level(),
         close_requested_);
    close_media();
    if (engine_.closing)
        return;
    change_state(state_id::closed);
    send_bound(ph_event_deactivate{});
    unbind();
}

void sip_channel::media_closed() {
    note("sip_channel::media_closed(%s.%u) close_requested=%u postponed_unpause_ack=%u "
         "postponed_unpause_start=%u ...",
         name(), level(), close_requested_, unpause_.ack_due, unpause_.start_due);
    engine_.closing = false;
    if (close_requested_)
        try_deactivate();
    else
        continue_unpause();
}

// ---- Preferences

static std::string preferences_text(const coder_config& p) {
    return lib_string("%s/%u%s%s%s%s%s", coder_text(p.coder), p.frame, p.exclusive ? ",excl" : "",
                      p.sc ? ",sc" : "", p.fax ? ",fax" : "", p.srtp ? ",srtp" : "",
                      p.dtmf && !p.no_rtp_dtmf ? ",rtp-dtmf" : "");
}

void sip_channel::init(channel_event_init& e) {
    coder_config& wanted = e.config;
    if (!wanted.coder)
        return;
    if (wanted.coder == coder::t38tcp)
        wanted.coder = coder::t38udp;
    note("sip_channel::init(%s.%u) active_channel.coder=%u local_fax=%u remote_fax=1 ...", name(),
         level(), active_audio.coder, local_fax);

    if (sip_call* running = call(); running && running->state() > sip_call_state::initiated) {
        if (wanted.coder == coder::t38udp && local_fax && running->app_media.is_local() &&
            active_audio.coder != coder::t38udp)
            return switch_to_fax(*running);
        return note("sip_channel::init(%s.%u) Ignored: %u", name(), level(), wanted.coder);
    }

    (wanted.local ? local_configured_ : general_configured_) = true;
    if (!wanted.local || !general_configured_)
        general_ = wanted;
    if (wanted.local || !local_configured_)
        local_ = wanted;
    local_fax = general_.fax;
    if (!debug_trace)
        return;
    note("sip_channel::init(%s.%u) general-prefs: %s", name(), level(), preferences_text(general_));
    note("sip_channel::init(%s.%u)   local-prefs: %s", name(), level(), preferences_text(local_));
}

// The audio stays on offer, for a peer that has no T.38.
void sip_channel::switch_to_fax(sip_call& call) {
    constexpr uint16_t packet_time = 30;
    note("sip_channel::init(%s.%u) Switch to T38UDP ...", name(), level());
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
    send_channels(offer.encode(), channels_command::proposal);
    reported_ = {};
}

const coder_config& sip_channel::get_preferences(const ip_addr& remote) const {
    return !ip_addr_is_any(remote) && provider_.check_local_addr(remote) ? local_ : general_;
}

void sip_channel::apply_preferences(channels& record, const coder_config& preferences) const {
    if (!preferences.coder)
        return;
    note("sip_channel::apply_preferences(%s.%u) Using %s pref %s ...", name(), level(),
         &preferences == &local_ ? "local" : "general", coder_text(preferences.coder));
    if (!sip_apply_preferences(record, preferences,
                               {.network = call()->media.net().record,
                                .active_coder = active_audio.coder,
                                .local_fax = local_fax,
                                .red = provider_.settings.red}))
        note("sip_channel::apply_preferences(%s.%u) Could not apply coder preferences!", name(),
             level());
}

// ---- Selection

// 0 for none.
static uint8_t agreed_payload_type(const channels& record, uint16_t coder, uint32_t rate = 0) {
    for (const coder_entry& entry : record.coders)
        if (coders_match(coder, entry.coder) && (!rate || !entry.rate || entry.rate == rate))
            return entry.pt == no_payload_type ? 0 : entry.pt;
    return 0;
}

sip_channel::payload_types sip_channel::payload_types_in(const channels& record) const {
    return {.coder = agreed_payload_type(record, active_audio.coder, active_audio.rate),
            .dtmf = agreed_payload_type(record, coder::dtmf),
            .red = agreed_payload_type(record, coder::red)};
}

// Redundant audio (RFC 2198) is taken when the network offers it, though the call layer has none.
void sip_channel::answer_redundancy(channels& answer) const {
    if (engine_.of_network.red && !engine_.of_app.red)
        answer.add_coder({.coder = coder::red,
                          .number = active_audio.number,
                          .rate = narrowband_rate,
                          .addr = engine_.own.addr,
                          .port = engine_.own.rtp_port,
                          .pt = engine_.of_network.red});
}

bool sip_channel::coder_selection(channels_descriptor& of_network, channels_descriptor& of_app,
                                  bool collision) {
    const sip_app_media& app_media = call()->app_media;
    channels &net = of_network.record, &app = of_app.record;
    const bool net_offered = !of_app.offers();
    const channels_descriptor& offer = net_offered ? of_network : of_app;
    channels_descriptor& answer = of_app.answers() ? of_app : of_network;
    const bool ends_here = app_media.type() == channels_type::local;
    const bool local_answer = net_offered && ends_here;

    if (net.key.suite && net.key.suite == app.key.suite)
        app.key.tag = net.key.tag; // an answer names the line of the offer that it takes
    const coder_config& preferences = get_preferences(sdp::first_addr(net));
    const bool follow_answer = !net_offered || (!local_answer && &preferences == &general_);
    note("sip_channel::coder_selection(%s.%u) Follow %s %s's coder preference ...", name(), level(),
         net_offered == follow_answer ? "app" : "network", follow_answer ? "answer" : "offer");
    if (debug_trace) {
        offer.dump();
        answer.dump();
    }

    const auto order = follow_answer ? sip_coder_order::of_answer : sip_coder_order::of_offer;
    const sip_active_coders active = net_offered ? sip_select_for_offer(offer, answer, order)
                                                 : sip_select_from_answer(answer.record);
    active_audio = active.audio;
    active_video = active.video;
    if (!active_audio.coder)
        return false;

    if (engine_.own.rtp_port) {
        engine_.of_network = payload_types_in(net);
        engine_.of_app = payload_types_in(app);
        if (local_answer)
            answer_redundancy(app);
    }
    if (net_offered)
        sip_settle_keying(net, app,
                          {.keying = general_.keying,
                           .own_fingerprint = app_media.is_local() || collision,
                           .own_key = ends_here || collision});
    return true;
}

void sip_channel::restore_active_coders() {
    if (!saved_.audio.coder)
        return;
    active_audio = saved_.audio;
    active_video = saved_.video;
}

coder_entry sip_current_coder(const sip_call& call) {
    const sip_channel* channel = call.channel();
    if (channel && channel->active_audio.coder)
        return channel->active_audio;
    if (channel && channel->saved_audio().coder) // local media rest during an exchange
        return channel->saved_audio();
    return {.coder = coder::g711a,
            .rate = narrowband_rate,
            .pt = coder_static_payload_type(coder::g711a, narrowband_rate)};
}

// ---- Keys

// An incoming call that still rings keeps its key: early media may use it already.
const srtp_key& sip_channel::generate_local_srtp_key(uint16_t suite) {
    const sip_call& own = *call();
    const srtp_key& theirs = own.media.net().record.key;
    if (theirs.suite)
        suite = theirs.suite;
    if (own.outgoing || own.state() > sip_call_state::alerting || local_key_.suite != suite)
        local_key_ = srtp_key_generate(theirs.tag ? theirs.tag : 1, suite);
    note("sip_channel::generate_local_srtp_key(%s.%u) ********", name(), level());
    return local_key_;
}

void sip_channel::renew_local_srtp_key() {
    const srtp_key& theirs = call()->media.net().record.key;
    local_key_ = srtp_key_generate(theirs.tag, theirs.suite);
}

// ---- Digits

void sip_channel::ph_dtmf(ph_event_dtmf& e) {
    note("sip_channel::ph_dtmf(%s.%u) digit=%c ...", name(), level(), e.digit);
    sip_call* own = call();
    if (!own || !own->client())
        return;
    sip_inbound_subscription* listening = own->inbound_subscription();
    if (own->app_media.is_local() && engine_.of_network.dtmf && owner_.sends_rtp_dtmf)
        rtp_dtmf(e.digit);
    else if (listening && listening->package == sip_event_package::kpml)
        listening->notify_digit(e.digit);
    else
        sip_send_digit(*own, e.digit);
}

// A peer may send each digit both in RTP and by INFO; the way that comes first counts.
void sip_channel::on_digit_start(ph_event_dtmf_near_start& e) {
    if (!owner_.digits.by_rtp())
        return;
    owner_.digits.only_by_rtp();
    send_bound(ph_event_dtmf_start{.digit = e.digit});
}

void sip_channel::on_digit(ph_event_dtmf_near& e) {
    if (!owner_.digits.by_rtp())
        return;
    owner_.digits.only_by_rtp();
    send_bound(ph_event_dtmf{.digit = dtmf_digit(e.digit)});
}

} // namespace tarv_os
