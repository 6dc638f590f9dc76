#include "common/protocol/sip/negotiation/sip_media_agreement.h"

#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_media_info.h"

namespace tarv_os {

void sip_media_agreement::settle() {
    const uint32_t number = call_.call_number;
    call_.note("sip_call::channels_updated(0x%X) channels_app(%s) ...", number,
               call_.app_media.is_local() ? "LOCAL" : "REMOTE");
    sip_channel* channel = call_.channel();
    if (!channel || call_.media.state() != sip_media_state::answer_received)
        return;

    channels_descriptor &net = said_.net, &app = said_.app;
    const channels_descriptor& offer = app.offers() ? app : net;
    const channels_descriptor& answer = app.answers() ? app : net;
    if (channel->coder_selection(net, app, collision_)) {
        take_coders(offer, answer);
    } else if (call_.app_media.had_sdp()) { // both ends may know what this side doesn't
        call_.note("sip_call::channels_updated(0x%X) Unknown coder selected.", number);
    } else if (!revert_fax_switch(offer)) {
        call_.note("sip_call::channels_updated(0x%X) Coder selection failed!", number);
        if (call_.debug_trace || call_.trace) {
            offer.dump();
            answer.dump();
        }
        return call_.call_user()->coder_selection_failed();
    }

    sip_report_media(call_);
    if (call_.app_media.type() == channels_type::local && net.offers())
        call_.app_media.give_channels();
    if (call_.sig_app.has(sip_option::secure_call_type))
        call_.give_security_info();
}

void sip_media_agreement::take_coders(const channels_descriptor& offer,
                                      const channels_descriptor& answer) {
    sip_channel& channel = *call_.channel();
    const coder_entry &audio = channel.active_audio, &video = channel.active_video;
    const uint32_t number = call_.call_number;
    call_.note("sip_call::channels_updated(0x%X) Selected audio coder: %s/%u/%u [0x%x/0x%x]",
               number, coder_text(audio.coder), audio.rate, audio.recv, offer.record.key.suite,
               answer.record.key.suite);
    if (video.coder)
        call_.note("sip_call::channels_updated(0x%X) Selected video coder: %s/%u", number,
                   coder_text(video.coder), video.rate);

    channels_descriptor &net = said_.net, &app = said_.app;
    refuses_fax_ = std::exchange(net.modifying, false) && net.offers() &&
                   coder_among(t38_coders, channels_first_coder(offer.record)) &&
                   !coder_among(t38_coders, audio.coder);
    app_coders_ = app.record.coders;
    if (call_.app_media.is_local())
        channel.local_media_activate();

    if (!std::exchange(collision_, false))
        return;
    answer_has_crossed_ = true;
    if (call_.app_media.had_sdp()) { // an offer is no answer, so neither text may pass as it is
        call_.note("sip_call::channels_updated(0x%X) Stop SDP transit on Offer/Offer collision.",
                   number);
        app.sdp = net.sdp = {};
    }
    if (net.offers())
        call_.app_media.give_channels();
}

// A call goes on with its audio when the other side has no T.38.
bool sip_media_agreement::revert_fax_switch(const channels_descriptor& offer) {
    const uint16_t saved = call_.channel()->saved_audio().coder;
    if (!saved || coder_among(t38_coders, saved) ||
        !coder_among(t38_coders, channels_first_coder(offer.record)))
        return false;
    call_.note("sip_call::channels_updated(0x%X) Coder selection failed - restore channel config",
               call_.call_number);
    const auto role = said_.net.role; // the exchange has yet to end
    revert();
    said_.net.role = role;
    refuses_fax_ = true;
    return true;
}

void sip_media_agreement::revert() {
    if (said_.net.offers() && !said_.net_before.empty())
        said_.net.copy_from(said_.net_before);
    said_.app.clear();
    said_.app.record.coders = app_coders_;
    if (sip_channel* channel = call_.channel(); channel && call_.app_media.is_local())
        channel->restore_active_coders();
}

} // namespace tarv_os
