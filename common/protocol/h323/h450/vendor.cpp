// Operations known only to devices of the same vendor.
#include "common/protocol/h323/h450/h450_operation.h"
#include "common/protocol/h323/h450/vendor_types.h"
#include "common/voip/fty_event.h"

namespace tarv_os::h450 {

namespace {

const TarvelonicsMediaInfoArgs mediaInfo{asn1_root, "TarvelonicsMediaInfoArgs"};
const TarvelonicsRemoteControlArgs remoteControl{asn1_root, "TarvelonicsRemoteControlArgs"};
const TarvelonicsHandoverArgs handover{asn1_root, "TarvelonicsHandoverArgs"};
const TarvelonicsHandoverCompleteArgs handoverComplete{asn1_root,
                                                       "TarvelonicsHandoverCompleteArgs"};
const TarvelonicsDataArgs dataArgs{asn1_root, "TarvelonicsDataArgs"};
const TarvelonicsLocationArgs location{asn1_root, "TarvelonicsLocationArgs"};
const TarvelonicsMessageArgs messageArgs{asn1_root, "TarvelonicsMessageArgs"};
const TarvelonicsPBXControlArgs pbxControl{asn1_root, "TarvelonicsPBXControlArgs"};
const TarvelonicsPresenceArgs presenceArgs{asn1_root, "TarvelonicsPresenceArgs"};
const TarvelonicsPresenceSubscribeArgs presenceSubscribe{asn1_root,
                                                         "TarvelonicsPresenceSubscribeArgs"};
const TarvelonicsDialogInfoSubscribeArgs dialogSubscribe{asn1_root,
                                                         "TarvelonicsDialogInfoSubscribeArgs"};
const TarvelonicsIMArgs imArgs{asn1_root, "TarvelonicsIMArgs"};
const TarvelonicsMonitorAllowArgs monitorAllow{asn1_root, "TarvelonicsMonitorAllowArgs"};
const TarvelonicsMonitorGroupArgs monitorGroup{asn1_root, "TarvelonicsMonitorGroupArgs"};
const TarvelonicsRemoteccRequestArgs remotecc{asn1_root, "TarvelonicsRemoteccRequestArgs"};
const TarvelonicsWaitingCallArgs waitingCall{asn1_root, "TarvelonicsWaitingCallArgs"};

// ---- Calls and devices

void map_direction(fields& f, const TarvelonicsMedia& audio, const TarvelonicsVideo& video,
                   sig_event_media_info::direction& d) {
    if (f.presence(video, d.video_coder))
        f(video.coder, d.video_coder);
    if (!f.presence(audio, d.coder))
        return;
    f(audio.coder, d.coder);
    f(audio.packet, d.packet_time);
    f(audio.sc, d.silence_compression);
    f(audio.cn, d.comfort_noise);
    f(audio.rtpRoundTripAverage, d.round_trip);
    f(audio.rtpRoundTripMaximum, d.max_round_trip);
    f(audio.rtpJitterAverage, d.jitter);
    f(audio.rtpJitterMaximum, d.max_jitter);
    f(audio.rtpPacketLoss, d.packet_loss);
    f(audio.srtp, d.srtp);
}

void map_media_info(fields& f, sig_event_media_info& e) {
    map_direction(f, mediaInfo.primaryReceive, mediaInfo.videoReceive, e.recv);
    map_direction(f, mediaInfo.primaryTransmit, mediaInfo.videoTransmit, e.xmit);
}

void map_remote_control(fields& f, fty_event_tarvelonics_remote_control& e) {
    f(remoteControl.control, e.control);
    f.when(e.digit, remoteControl.digit, e.digit);
}

constexpr auto map_handover = [](fields& f, const TarvelonicsHandoverArgs& type, auto& e) {
    f(type.context, e.context);
};

void map_data(fields& f, fty_event_tarvelonics_data& e) {
    f(dataArgs.data, e.data);
}

void map_location(fields& f, fty_event_tarvelonics_location& e) {
    if (f.reading())
        e.location = up_to_zero(location.id.get(f.context()).characters());
    else
        location.id.put(f.context(), {e.location.c_str(), location.id.size});
}

void map_pbx_control(fields& f, fty_event_tarvelonics_pbx_control& e) {
    f(pbxControl.control, e.control);
}

void map_remotecc(fields& f, fty_event_cisco_remotecc_request& e) {
    f(remotecc.command, e.kind);
    const bool softkey = e.kind == remotecc.softkey_event;
    const auto& details = softkey ? remotecc.softkeyEventMsg : remotecc.statuslineUpdateReq;
    if (!(softkey || e.kind == remotecc.statusline_update) || !f.presence(details, true))
        return;
    f(details.text1, e.text1, fields::zero::sent);
    f(details.text2, e.text2, fields::zero::sent);
    f.unless_zero(details.number1, e.number1);
    f.unless_zero(details.number2, e.number2);
}

void map_waiting_call(fields& f, fty_event_tarvelonics_waiting_call& e) {
    f(waitingCall.callId, e.call_id);
    f(waitingCall.callState, e.state);
    f(waitingCall.calling, e.party);
    f(waitingCall.callingName, e.name);
    f.when(e.has_signal, waitingCall.sig, e.signal);
    e.has_signal = waitingCall.sig.is_present(f.context());
}

// ---- Messages and presence

void map_message(fields& f, fty_event_tarvelonics_message& e) {
    f(messageArgs.from, e.from);
    f(messageArgs.to, e.to);
    f.unless_zero(messageArgs.kind, e.kind);
    f(messageArgs.data, e.data);
    f.unless_zero(messageArgs.priority, e.priority);
}

void map_instant_message(fields& f, fty_event_im_message& e) {
    f(imArgs.sender, e.sender, fields::zero::sent);
    f(imArgs.kind, e.kind);
    f(imArgs.data, e.message, fields::zero::none);
    f(imArgs.subject, e.subject, fields::zero::sent);
    f(imArgs.participants, e.participants, fields::zero::sent);
    f(imArgs.typing, e.typing);
}

constexpr auto map_presence = [](fields& f, const TarvelonicsPresenceArgs& arg, auto& e) {
    f(arg.status, e.status);
    f.unless_zero(arg.activity, e.activity);
    f(arg.note, e.note, fields::zero::required);
    f(arg.contact, e.contact, fields::zero::required);
    if (e.activity > presence::dnd)
        e.activity = presence::busy;
};

void map_presence_notice(fields& f, fty_event_presence_notify& e) {
    map_presence(f, presenceArgs, e);
    f(presenceArgs.endpoint, e.party);
    f.unless_zero(presenceArgs.more, e.more);
}

void map_presence_subscription(fields& f, fty_event_presence_subscribe& e) {
    f(presenceSubscribe.eventlist, e.eventlist);
    f.unless_zero(presenceSubscribe.off, e.off);
}

void map_dialog_subscription(fields& f, fty_event_dialog_info_subscribe& e) {
    f(dialogSubscribe.sip, e.sip);
    f.unless_zero(dialogSubscribe.off, e.off);
}

void map_monitor_allow(fields& f, fty_event_monitor_allow& e) {
    f(monitorAllow.allow_flags, e.flags);
}

void map_monitor_group(fields& f, fty_event_monitor_group& e) {
    f(monitorGroup.group_name, e.group, fields::zero::required);
}

void map_only_sent(fields& f, fty_event_cisco_remotecc_response&) {
    f.result = f.reading() ? fields::outcome::refused : fields::outcome::no_argument;
}

} // namespace

operations vendor_operations() {
    return {
        {-1, notification, as<sig_event_media_info>(&mediaInfo, map_media_info)},
        {-2, notification,
         as<fty_event_tarvelonics_remote_control>(&remoteControl, map_remote_control)},
        {-3, awaited, as<fty_event_tarvelonics_handover>(handover, map_handover),
         as<fty_event_tarvelonics_handover_result>(handover, map_handover)},
        {-4, numbered, as<fty_event_tarvelonics_handover_complete>(handoverComplete, map_handover)},
        {-5, numbered, as<fty_event_tarvelonics_data>(&dataArgs, map_data)},
        {-6, numbered, as<fty_event_tarvelonics_location>(&location, map_location)},
        {-7, numbered, as<fty_event_tarvelonics_message>(&messageArgs, map_message)},
        {-8, notification, as<fty_event_tarvelonics_pbx_control>(&pbxControl, map_pbx_control)},
        {-9, awaited, as<fty_event_mcid_request>(), as<fty_event_mcid_result>()},
        {-10, notification, as<fty_event_presence_publish>(presenceArgs, map_presence)},
        {-11, notification,
         as<fty_event_presence_subscribe>(&presenceSubscribe, map_presence_subscription)},
        {-12, notification, as<fty_event_presence_notify>(&presenceArgs, map_presence_notice)},
        {-13, numbered, as<fty_event_forked>()},
        {-14, notification,
         as<fty_event_dialog_info_subscribe>(&dialogSubscribe, map_dialog_subscription)},
        {-15, notification, as<fty_event_im_setup>()},
        {-16, numbered, as<fty_event_im_message>(&imArgs, map_instant_message)},
        {-17, notification, as<fty_event_monitor_allow>(&monitorAllow, map_monitor_allow)},
        {-18, notification, as<fty_event_monitor_group>(&monitorGroup, map_monitor_group)},
        {-19, notification, as<fty_event_diversion_override>()},
        {-20, notification, as<fty_event_cli_override>()},
        {-21, notification, as<fty_event_cisco_remotecc_request>(&remotecc, map_remotecc)},
        {-22, notification, as<fty_event_cisco_remotecc_response>(nullptr, map_only_sent)},
        {-23, notification, as<fty_event_tarvelonics_waiting_call>(&waitingCall, map_waiting_call)},
    };
}

} // namespace tarv_os::h450
