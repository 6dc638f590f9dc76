#include "common/protocol/h323/call/call_channel.h"

#include "common/protocol/h323/call/h323_call.h"
#include "common/protocol/h323/call/h323_call_user.h"
#include "common/protocol/h323/channel/h323_channel.h"
#include "common/voip/media/channels.h"

namespace tarv_os {

call_channel::~call_channel() {
    if (srtp_budget_)
        kernel::free_mips(srtp_budget_);
}

h323_channel* call_channel::get() const {
    const h323_call_user* user = call_.recipient().user();
    return user ? user->channel() : nullptr;
}

bool call_channel::reserve_srtp(const call_media& offer) {
    if (!offer.channels || !channels::decode(offer.channels).key.suite)
        return true;
    const int mips = kernel::srtp_mips();
    if (kernel::alloc_mips(mips)) {
        srtp_budget_ = mips;
        return true;
    }
    call_.data().release.cause = cause_ie::of(cause_no_circuit);
    return false;
}

// ---- Start

bool call_channel::start(const call_media& media) {
    if (std::exchange(started_, true))
        return false;
    awaited_ = true;
    h323_channel* channel = get();
    if (!channel) {
        stop_waiting();
        return true;
    }
    channel->h245_start(media.channels, call_.connection().own_address(),
                        call_.is_incoming() ? h323_channel::side::answers
                                            : h323_channel::side::sends_setup);
    if (!call_.data().has_media)
        channel->h245_init();
    return true;
}

bool call_channel::handle_while_awaited(const event& e) {
    const auto* received = e.as<sig_event_receive>();
    if (e.is<sig_event_disc, sig_event_rel, sig_event_ll_disc>() ||
        (received && received->message.type == q931_type::release_complete))
        close();
    const auto* offer = e.as<sig_event_channels>();
    h323_channel* channel = offer ? get() : nullptr;
    if (!channel)
        return false;
    const call_media& media = offer->media;
    if (media.channels)
        return channel->h245_user_channels(media);
    if (media.command == channels_command::none)
        channel->h245_close(); // the call layer's offer has no media
    return false;
}

void call_channel::stop_waiting() {
    if (awaited_)
        call_.send(call_, sig_event_channel_initialized{});
}

// ---- During the call

call_media call_channel::message_received(const h323_media_message& media) {
    if (h323_channel* channel = get())
        return channel->message_received(media);
    peer_media_.update(media);
    return {};
}

bool call_channel::has_h245_connection() const {
    const h323_channel* channel = get();
    return channel && channel->has_h245_connection();
}

void call_channel::end_session() {
    if (h323_channel* channel = get())
        channel->h245_end_session();
    else
        call_.send(call_, sig_event_end_session{});
}

void call_channel::close() {
    if (h323_channel* channel = get())
        channel->h245_close();
}

} // namespace tarv_os
