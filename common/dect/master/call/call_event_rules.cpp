#include "common/dect/master/call/call_event_rules.h"

#include "common/voip/media/channels.h"

namespace tarv_os {

void drop_rtp_dtmf(packet& channels) {
    tarv_os::channels offer = tarv_os::channels::decode(channels);
    const size_t removed =
        std::erase_if(offer.coders, [](const auto& entry) { return entry.coder == coder::dtmf; });
    if (removed)
        channels = offer.encode();
}

void drop_rtp_dtmf(event& e) {
    call_media* media = sig_media_of(e);
    if (media && media->channels && media->command == channels_command::proposal)
        drop_rtp_dtmf(media->channels);
}

template <class... E>
static void drop_display_of(event& e) {
    const auto drop = [](auto* found) {
        if (found)
            found->display = {};
    };
    (drop(e.as<E>()), ...);
}

void drop_display(event& e) {
    drop_display_of<sig_event_setup, sig_event_info, sig_event_conn, sig_event_disc, sig_event_rel>(
        e);
}

} // namespace tarv_os
