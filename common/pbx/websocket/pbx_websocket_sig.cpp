#include "common/pbx/websocket/pbx_websocket_sig.h"

#include "common/lib/str.h"
#include "common/media/media_module.h"
#include "common/media/sdp/sdp.h"
#include "common/os/debug.h"
#include "common/os/hidden_password.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/websocket/ice_servers.h"
#include "common/pbx/websocket/pbx_websocket_session.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "common/voip/sig_event.h"

#include <algorithm>

namespace tarv_os {

// ---- The line

bool pbx_websocket_sig::open(pbx_user& user, const std::string& hw, std::string place,
                             const ip_addr& addr) {
    const pbx_registration* made =
        session_.pbx().registrations().register_sig(*this, user, hw, std::move(place), addr);
    if (!made || retired())
        return false;
    registration_ = made->reference();
    trace("created");
    return true;
}

void pbx_websocket_sig::registration_gone() {
    registration_ = 0;
    session_.remove(*this);
}

void pbx_websocket_sig::close() {
    if (registration_)
        session_.pbx().registrations().release_sig(std::exchange(registration_, 0));
    websocket_message gone("SigDeleted");
    gone.document.add_unsigned(gone.top, "id", id_);
    session_.send(gone);
    trace("deleted");
    watch("_PBX_WEBSOCKET_SIG");
}

void pbx_websocket_sig::trace(std::string_view what) const {
    debug::print(lib_string("PBX_WEBSOCKET_SIG(%i) %s", id_, what));
}

// ---- Ringing and tones

struct pbx_websocket_sig::message : websocket_message {
    message(const char* type, const pbx_websocket_sig& line, uint16_t channel)
        : websocket_message(type) {
        document.add_unsigned(top, "id", line.id_);
        document.add_unsigned(top, "channelId", channel);
    }
};

void pbx_websocket_sig::recv(pbx_registration&, event& e) {
    using sig = pbx_websocket_sig;
    dispatch<&sig::on_tone_on, &sig::on_tone_off, &sig::on_alert_on, &sig::on_alert_off,
             &sig::on_dtmf, &sig::on_channels>(*this, e);
}

void pbx_websocket_sig::on_tone_on(ph_event_tone_on& e) {
    const auto& c = e.cadence;
    trace(lib_string("recv PH_TONE_ON channel=%i tone=%u time=[%u,%u,%u,%u,%u,%u,%u,%u]", e.channel,
                     e.tone, c[0], c[1], c[2], c[3], c[4], c[5], c[6], c[7]));
    message out("SigToneOn", *this, e.channel);
    out.document.add_unsigned(out.top, "tone", e.tone);
    const json_io::index times = out.document.add_array(out.top, "time");
    for (const uint16_t time : c)
        out.document.add_unsigned(times, nullptr, time);
    session_.send(out);
}

void pbx_websocket_sig::on_tone_off(ph_event_tone_off& e) {
    trace(lib_string("recv PH_TONE_OFF channel=%i", e.channel));
    session_.send(message("SigToneOff", *this, e.channel));
}

void pbx_websocket_sig::on_alert_on(ph_event_alert_on& e) {
    trace(lib_string("recv PH_ALERT_ON channel=%i", e.channel));
    session_.send(message("SigRingOn", *this, e.channel));
}

void pbx_websocket_sig::on_alert_off(ph_event_alert_off& e) {
    trace(lib_string("recv PH_ALERT_OFF channel=%i", e.channel));
    session_.send(message("SigRingOff", *this, e.channel));
}

void pbx_websocket_sig::on_dtmf(ph_event_dtmf& e) {
    trace(lib_string("recv PH_DTMF channel=%i digit=%c", e.channel, e.digit));
    message out("SigDtmf", *this, e.channel);
    out.document.add_string(out.top, "digit", std::string_view(&e.digit, 1));
    session_.send(out);
}

// ---- Media

struct media_command {
    channels_command command;
    std::string_view name;
};
static constexpr media_command media_commands[] = {
    {channels_command::select, "Answer"},
    {channels_command::proposal, "Offer"},
    {channels_command::request, "OfferRequest"},
    {channels_command::close, "CloseRequest"},
};

// Masks keys and passwords for traces.
static std::string without_secrets(std::string_view sdp) {
    std::string shown;
    while (!sdp.empty()) {
        const std::string_view line = str::take_line(sdp);
        const size_t value = line.find(':');
        if (str::after_prefix(line, "a=crypto:") || str::after_prefix(line, "a=ice-pwd:"))
            (shown += line.substr(0, value + 1)) += hidden_password;
        else
            shown += line;
        shown += '\n';
    }
    return shown;
}

void pbx_websocket_sig::media_from_client(const json_io& message) {
    const str::view name = message.get_string(0, "command");
    const str::view sdp = message.get_string(0, "sdp");
    const auto known = std::ranges::find(media_commands, name, &media_command::name);
    const pbx_registration* registration = session_.pbx().registrations().find(registration_);
    if (known == std::end(media_commands) || !registration)
        return;
    call_media media{.command = known->command,
                     .channel = static_cast<int16_t>(message.get_unsigned(0, "channelId"))};
    channels described;
    if (!sdp.empty() && channels_from_sdp(sdp, described))
        media.channels = described.encode_as(channels_type::remote);
    trace(lib_string("send SIG_CHANNELS channel=%i cmd=%s\n%s", media.channel, name,
                     without_secrets(sdp)));
    registration->send(sig_event_channels{.media = std::move(media)});
}

void pbx_websocket_sig::on_channels(sig_event_channels& e) {
    const channels_command command =
        e.media.command == channels_command::none ? channels_command::close : e.media.command;
    const auto known = std::ranges::find(media_commands, command, &media_command::command);
    const std::string sdp =
        e.media.channels ? channels_to_sdp(channels::decode(e.media.channels), "-",
                                           lib_string("- 0 %u IN IP4 0.0.0.0", descriptions_++),
                                           rtp_profile::feedback)
                         : "";
    trace(lib_string("recv SIG_CHANNELS channel=%i cmd=%s\n%s", e.media.channel, known->name,
                     without_secrets(sdp)));
    message out("SigChannels", *this, static_cast<uint16_t>(e.media.channel));
    out.document.add_string(out.top, "command", known->name);
    if (e.media.channels)
        out.document.add_string(out.top, "sdp", sdp);
    const bool wants_offer =
        command == channels_command::proposal || command == channels_command::request;
    if (serial* media = wants_offer ? media_module() : nullptr)
        add_ice_servers(
            out.document, out.top,
            session_.pbx().own_serial().ask(*media, channel_event_media_get_stun{}).server);
    session_.send(out);
}

} // namespace tarv_os
