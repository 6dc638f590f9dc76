#include "common/protocol/sip/negotiation/sip_channel.h"

#include "common/lib/enum_words.h"
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_sending.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/endpoint/sip_inbound_subscription.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

sip_channel::sip_channel(sip_call_user& owner, const char* name, bool traced)
    : serial(name, mem_stamp_of_block(this), traced, owner.owner()), note(owner.note), owner(owner),
      provider(owner.sig_app.provider) {
    note_function("sip_channel");
}

// The call layer may close the channel while its media run.
sip_channel::~sip_channel() {
    close_requested_ = false;
    pause.cancel();
    media.media_bind_cancel();
    media.media_close();
    note_function("~sip_channel", "Done.");
}

sip_call* sip_channel::call() const {
    return owner.channel() == this ? owner.linked_call() : nullptr;
}

void sip_channel::serial_event(serial* sender, event& e) {
    const bool handled =
        (sender && media.lending_event(*sender, e)) || pause.handle(e) ||
        dispatch<&sip_channel::init, &sip_channel::ph_dtmf, &sip_channel::on_digit_start,
                 &sip_channel::on_digit, &sip_channel::on_config_failed, &sip_channel::on_message>(
            *this, e);
    if (!handled)
        note_function("serial_event", "Unhandled event 0x%X ...", e.number());
}

void sip_channel::on_config_failed(channel_event_media_config_failed& e) {
    if (close_requested_)
        return;
    if (!e.is_peer_silent() || !call() || !media.begin_again())
        owner.media_config_failed();
}

void sip_channel::on_message(channel_event_msg&) {
    note("sip_channel::serial_event(CHANNEL_MSG) ...");
}

void sip_channel::change_state(state_id next) {
    static constexpr enum_words<state_id> names{"Active", "Paused", "Unpausing", "Closed"};
    if (next == state_)
        return;
    note_function("change_state", "%s->%s", names[state_], names[next]);
    state_ = next;
}

void sip_channel::send_channels(packet channels, channels_command command) {
    send(owner, sig_event_channels{.media = {.channels = std::move(channels), .command = command}});
}

// ---- Closing

void sip_channel::request_close() {
    close_requested_ = true;
    pause.cancel();
    try_deactivate();
}

void sip_channel::try_deactivate() {
    note_function("try_deactivate", "close_requested=%u ...", close_requested_);
    media.close();
    if (media.closing())
        return;
    change_state(state_id::closed);
    send_bound(ph_event_deactivate{});
    unbind();
}

void sip_channel::media_closed() {
    note_function("media_closed",
                  "close_requested=%u postponed_unpause_ack=%u postponed_unpause_start=%u ...",
                  close_requested_, pause.ack_due(), pause.start_due());
    if (close_requested_)
        try_deactivate();
    else
        pause.resume();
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
    note_function("init", "active_channel.coder=%u local_fax=%u remote_fax=1 ...",
                  coders.audio().coder, preferences.accepts_fax());

    if (sip_call* running = call(); running && running->state() > sip_call_state::initiated) {
        if (wanted.coder == coder::t38udp && preferences.accepts_fax() &&
            !provider.settings.t38_cap && running->app_media.has_our_ports() &&
            coders.audio().coder != coder::t38udp)
            return media.offer_fax();
        return note_function("init", "Ignored: %u", wanted.coder);
    }

    preferences.set(wanted);
    if (!note)
        return;
    note_function("init", "general-prefs: %s", preferences_text(preferences.general()));
    note_function("init", "  local-prefs: %s", preferences_text(preferences.local()));
}

const coder_config& sip_channel::get_preferences(const ip_addr& remote) const {
    return !ip_addr_is_any(remote) && provider.check_local_addr(remote) ? preferences.local()
                                                                        : preferences.general();
}

coder_entry sip_current_coder(const sip_call& call) {
    const sip_channel* channel = call.channel();
    if (channel && channel->coders.audio().coder)
        return channel->coders.audio();
    if (channel && channel->coders.saved_audio().coder) // local media stop during an exchange
        return channel->coders.saved_audio();
    return {.coder = coder::g711a,
            .rate = narrowband_rate,
            .pt = coder_static_payload_type(coder::g711a, narrowband_rate)};
}

// ---- Digits

void sip_channel::ph_dtmf(ph_event_dtmf& e) {
    note_function("ph_dtmf", "digit=%c ...", e.digit);
    sip_call* own = call();
    if (!own || !own->client())
        return;
    sip_inbound_subscription* listening = own->inbound_subscription();
    if (own->app_media.has_our_ports() && media.peer_accepts_digits() && owner.sends_rtp_dtmf)
        media.bearer().rtp_dtmf(e.digit);
    else if (listening && listening->package == sip_event_package::kpml)
        listening->notify_digit(e.digit);
    else
        sip_send_digit(*own, e.digit);
}

// A peer may send each digit twice, in RTP and by INFO. After the first digit, digits that come the
// other way are ignored.
void sip_channel::on_digit_start(ph_event_dtmf_near_start& e) {
    if (!owner.digits.by_rtp())
        return;
    owner.digits.only_by_rtp();
    send_bound(ph_event_dtmf_start{.digit = e.digit});
}

void sip_channel::on_digit(ph_event_dtmf_near& e) {
    if (!owner.digits.by_rtp())
        return;
    owner.digits.only_by_rtp();
    send_bound(ph_event_dtmf{.digit = dtmf_digit(e.digit)});
}

} // namespace tarv_os
