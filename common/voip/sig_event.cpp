#include "common/voip/sig_event.h"

#include "common/lib/enum_words.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

const char* channel_command_name(channels_command command) {
    static constexpr enum_words<channels_command> names{"NONE", "SELECT", "PROPOSAL", "REQUEST",
                                                        "CLOSE"};
    return names.word_of(command, "???");
}

// ---- Common parts of traces

static const char* in_band(bool on) {
    return on ? " inband-info" : "";
}

static const char* fast_start(const call_media& media) {
    return media.faststart.empty() ? "" : " faststart";
}

static std::string_view characters(const octets& element, size_t from = 0) {
    const std::string_view all = byte_view(element).characters();
    return up_to_zero(all.substr(std::min(from, all.size())));
}

static void trace_octets(trace_text& out, const char* title, std::span<const uint8_t> octets) {
    if (octets.empty())
        return;
    out.print("\r\n      %s =", title);
    for (const uint8_t octet : octets)
        out.print(" %02x", octet);
}

static void trace_user_user(trace_text& out, const octets& user_user) {
    if (!user_user.empty())
        out.print("\r\n      PD  = %i\r\n      UUI = %s", user_user[0], characters(user_user, 1));
}

static void trace_display(trace_text& out, const octets& display) {
    if (!display.empty())
        out.print("\r\n      DSP = %s (%i)", characters(display), display.size());
}

// ---- Offers

void sig_event_accept::trace(trace_text& out) const {
    if (taker)
        out.print("SIG_ACCEPT");
    else
        out.print("SIG_ACCEPT NULL, %s", cause.text());
}

void sig_event_accept_complete::trace(trace_text& out) const {
    out.print("SIG_ACCEPT_COMPLETE%s", cancelled ? " cancelled" : "");
}

void sig_event_setup::set_called(party_number number) {
    cdpn = std::move(number);
    cdpn.drop_octet3a();
}

void sig_event_setup::clear_addresses() {
    addr = addr2 = {};
    port = port2 = 0;
}

void sig_event_setup::free_media() {
    media.channels = {};
    media.faststart = {};
    facilities = {};
}

void sig_event_setup::trace(trace_text& out) const {
    out.print("SIG_SETUP faststart=%x channel=%i cmd=%s cgpn=%n cdpn=%n", !media.faststart.empty(),
              media.channel, channel_command_name(media.command), cgpn, cdpn);
    channels_trace(out, media.channels);
}

// ---- Call setup

void sig_event_setup_ack::trace(trace_text& out) const {
    out.print("SIG_SETUP_ACK%s channel=%i cmd=%s", in_band(in_band_info), media.channel,
              channel_command_name(media.command));
    channels_trace(out, media.channels);
}

void sig_event_info::trace(trace_text& out) const {
    out.print("SIG_INFO, cdpn=%n, kp=%s, sig=%.*#x, dsp=%s, cgpn=%n, sc=%i", cdpn,
              characters(keypad), signal.length, signal.octets[0], characters(display), cgpn,
              sending_complete);
}

void sig_event_progress::trace(trace_text& out) const {
    out.print("SIG_PROGRESS%s cmd=%s", in_band(in_band_info), channel_command_name(media.command));
    channels_trace(out, media.channels);
}

void sig_event_call_proc::trace(trace_text& out) const {
    out.print("SIG_CALL_PROC%s%s channel=%i cmd=%s", in_band(in_band_info), fast_start(media),
              media.channel, channel_command_name(media.command));
    channels_trace(out, media.channels);
}

void sig_event_alert::trace(trace_text& out) const {
    out.print("SIG_ALERT%s channel=%i cmd=%s", in_band(in_band_info), media.channel,
              channel_command_name(media.command));
    channels_trace(out, media.channels);
}

void sig_event_conn::trace(trace_text& out) const {
    out.print("SIG_CONN faststart=%x channel=%i cmd=%s cn='%n'", !media.faststart.empty(),
              media.channel, channel_command_name(media.command), cn);
    channels_trace(out, media.channels);
}

// ---- During the call and at its end

void sig_event_channels::trace(trace_text& out) const {
    out.print("SIG_CHANNELS%s channel=%i cmd=%s role=%s", fast_start(media), media.channel,
              channel_command_name(media.command),
              ice_controlling ? "ice-controlling" : "ice-controlled");
    channels_trace(out, media.channels);
}

void sig_event_disc::trace(trace_text& out) const {
    out.print("SIG_DISC%s", in_band(in_band_info));
    trace_octets(out, "CAU", cause.view());
    trace_octets(out, "SIG", signal.view());
    trace_user_user(out, user_user);
    trace_display(out, display);
}

void sig_event_rel::trace(trace_text& out) const {
    out.print("SIG_REL");
    trace_octets(out, "CAU", cause.view());
    trace_user_user(out, user_user);
    trace_display(out, display);
}

void sig_event_user_info::trace(trace_text& out) const {
    out.print("SIG_USER_INFO,pd=%i,uui=%s", user_user.empty() ? 0 : user_user[0],
              characters(user_user, 1));
}

static void trace_direction(trace_text& out, const char* name,
                            const sig_event_media_info::direction& d) {
    out.print(" %s(%u,%u,%u,%u%s%s%s)", name, d.coder, d.packet_loss, d.jitter, d.round_trip,
              d.silence_compression ? ",SC" : "", d.comfort_noise ? ",CN" : "",
              d.srtp ? ",SRTP" : "");
}

void sig_event_media_info::trace(trace_text& out) const {
    out.print("SIG_MEDIA_INFO");
    trace_direction(out, "xmit", xmit);
    trace_direction(out, "recv", recv);
    out.print(" %a:%i->%a:%i %s %s %s", local_addr, local_port, remote_addr, remote_port, protocol,
              mode, security);
}

void sig_event_link_info::trace(trace_text& out) const {
    out.print("SIG_LINK_INFO state=%u", state);
}

void sig_event_security_info::trace(trace_text& out) const {
    out.print("SIG_SECURITY_INFO %s", st_secure ? "st_secure" : "");
}

// ---- Common members

template <class... Events>
static auto* member_of_any(event& e, auto member) {
    std::common_type_t<decltype(member(std::declval<Events&>()))...> found = nullptr;
    ((found = e.is<Events>() ? member(*e.as<Events>()) : found), ...);
    return found;
}

call_media* sig_media_of(event& e) {
    return member_of_any<sig_event_channels, sig_event_setup, sig_event_setup_ack,
                         sig_event_progress, sig_event_call_proc, sig_event_alert, sig_event_conn>(
        e, [](auto& of) { return &of.media; });
}

packet_list* sig_facilities_of(event& e) {
    return member_of_any<sig_event_setup, sig_event_progress, sig_event_alert, sig_event_conn,
                         sig_event_facility, sig_event_disc, sig_event_rel>(
        e, [](auto& of) { return &of.facilities; });
}

octets* sig_user_user_of(event& e) {
    return member_of_any<sig_event_setup, sig_event_alert, sig_event_conn, sig_event_user_info,
                         sig_event_disc, sig_event_rel>(e, [](auto& of) { return &of.user_user; });
}

} // namespace tarv_os
