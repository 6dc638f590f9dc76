// What the call layer gets of an exchange, and what follows when one is complete.
#include "common/protocol/sip/call/sip_call.h"
#include "common/protocol/sip/call/sip_call_user.h"
#include "common/protocol/sip/endpoint/sip_client.h"
#include "common/protocol/sip/negotiation/sip_channel.h"
#include "common/protocol/sip/negotiation/sip_media_info.h"
#include "common/protocol/sip/provider/sip_provider.h"

namespace tarv_os {

// ---- Channels for the call layer

static const char* role_name(const channels_descriptor& side) {
    return side.offers() ? "offer" : side.answers() ? "answer" : "null";
}

call_media sip_call_media::hand_out(channels_command command, const channels& record) const {
    const bool relay = app_type_ == channels_type::relay;
    call_media media{.channels =
                         record.encode_as(relay ? channels_type::relay : channels_type::remote),
                     .command = command};
    if (command != channels_command::request && !app_is_local() && !net_.sdp.empty())
        media.faststart.add(net_.get_sdp());
    return media;
}

channels sip_call_media::active_channels() const {
    const sip_channel& channel = *call_.channel();
    const channels& net = net_.record;
    channels active{.key = net.key,
                    .audio = app_is_local() ? channel.local_transport().audio : net.audio,
                    .t38 = app_is_local() ? channel.local_transport().t38 : net.t38,
                    .coders = {channel.active_audio}};
    if (channel.active_video.coder)
        active.add_coder(channel.active_video);
    const auto dtmf = std::ranges::find(net.coders, coder::dtmf, &coder_entry::coder);
    if (dtmf != net.coders.end() &&
        channels_payload_type(app_.record, coder::dtmf) != no_payload_type)
        active.add_coder(*dtmf);
    return active;
}

call_media sip_call_media::channels_out() {
    using enum sip_media_state;
    const uint32_t number = call_.call_number;
    call_.note("sip_call::channels_out(0x%X) media_state=%u channels_net=%s channels_app=%s ...",
               number, static_cast<unsigned>(state_), role_name(net_), role_name(app_));

    if (is(await_offer, sip_side::app))
        return hand_out(channels_command::request, net_.record);
    if ((state_ == offer_received || state_ == await_answer) && net_.offers()) {
        call_.note("sip_call::channels_out(0x%X) Provide channels offer ...", number);
        change_state(await_answer);
        return hand_out(channels_command::proposal, net_.record);
    }
    if (is(answer_received, sip_side::network)) {
        change_state(idle);
        if (std::exchange(withhold_answer_, false)) {
            call_.note("sip_call::channels_out(0x%X) Don't provide channels answer.", number);
            return {};
        }
        call_.note("sip_call::channels_out(0x%X) Provide channels answer ...", number);
        return hand_out(std::exchange(answer_as_proposal_, false) ? channels_command::proposal
                                                                  : channels_command::select,
                        net_.record);
    }
    if (state_ == answer_received && call_.channel() && call_.channel()->active_audio.coder) {
        call_.note("sip_call::channels_out(0x%X) Provide active channel ...", number);
        return hand_out(channels_command::select, active_channels());
    }
    return {};
}

void sip_call_media::fill(call_media& media) {
    const int16_t channel = media.channel;
    if (call_media given = channels_out(); given.channels) {
        media = std::move(given);
        media.channel = channel;
    }
}

bool sip_call_media::complete(event& e) {
    if (auto* offer_or_answer = e.as<sig_event_channels>()) {
        if (!offer_or_answer->media.channels)
            fill(offer_or_answer->media);
        if (!offer_or_answer->media.channels)
            return false;
        offer_or_answer->ice_controlling |= net_.answers();
    }
    call_media* media =
        e.is<sig_event_alert, sig_event_progress, sig_event_conn>() ? sip_media_of(e) : nullptr;
    if (media && !media->channels && is(sip_media_state::answer_received, sip_side::network))
        fill(*media);
    return true;
}

void sip_call_media::give_channels() {
    call_.process_net_event(sig_event_channels{.media = {.command = channels_command::select}});
}

// ---- Offer and answer are both there

void sip_call_media::channels_updated() {
    const uint32_t number = call_.call_number;
    call_.note("sip_call::channels_updated(0x%X) channels_app(%s) ...", number,
               app_is_local() ? "LOCAL" : "REMOTE");
    sip_channel* channel = call_.channel();
    if (!channel || state_ != sip_media_state::answer_received)
        return;

    const channels_descriptor& offer = app_.offers() ? app_ : net_;
    const channels_descriptor& answer = app_.answers() ? app_ : net_;
    if (channel->coder_selection(net_, app_, offer_collision_)) {
        coders_selected(offer, answer);
    } else if (app_event_had_sdp_) { // both ends may know what this side doesn't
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
    if (app_type_ == channels_type::local && net_.offers())
        give_channels();
    if (call_.sig_app.has(sip_option::secure_call_type))
        call_.give_security_info();
}

void sip_call_media::coders_selected(const channels_descriptor& offer,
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

    refuses_fax_ = std::exchange(net_.modifying, false) && net_.offers() &&
                   coder_among(t38_coders, channels_first_coder(offer.record)) &&
                   !coder_among(t38_coders, audio.coder);
    agreed_app_coders_ = app_.record.coders;
    if (app_is_local())
        channel.local_media_activate();

    if (!std::exchange(offer_collision_, false))
        return;
    answer_has_crossed_ = true;
    if (app_event_had_sdp_) { // an offer is no answer, so neither text may pass as it is
        call_.note("sip_call::channels_updated(0x%X) Stop SDP transit on Offer/Offer collision.",
                   number);
        app_.sdp = net_.sdp = {};
    }
    if (net_.offers())
        give_channels();
}

// A call goes on with its audio when the other side has no T.38.
bool sip_call_media::revert_fax_switch(const channels_descriptor& offer) {
    const uint16_t saved = call_.channel()->saved_audio().coder;
    if (!saved || coder_among(t38_coders, saved) ||
        !coder_among(t38_coders, channels_first_coder(offer.record)))
        return false;
    call_.note("sip_call::channels_updated(0x%X) Coder selection failed - restore channel config",
               call_.call_number);
    const auto role = net_.role; // the exchange has yet to end
    revert_exchange();
    net_.role = role;
    refuses_fax_ = true;
    return true;
}

// ---- Channels that the call gives itself

void sip_call_media::replace_refused_offer() {
    change_state(sip_media_state::idle);
    app_.clear();
    call_.postponed_channels.resume();
}

void sip_call_media::offer_audio_alone() {
    channels audio = app_.record;
    audio.remove_coder(0);
    app_.clear(); // or the new offer could pass for a repetition
    call_.send_to_call_user(sig_event_channels{
        .media = {.channels = audio.encode(), .command = channels_command::proposal}});
    abandon_exchange();
}

void sip_call_media::move_local_media(const ip_addr& from, const ip_addr& to) {
    for (coder_entry& entry : app_.record.coders)
        if (entry.addr == from)
            entry.addr = to;
}

} // namespace tarv_os
