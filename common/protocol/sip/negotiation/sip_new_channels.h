// The channels of one event of the call layer, before they enter the exchange.
#pragma once

#include "common/protocol/sip/description/channels_descriptor.h"
#include "common/protocol/sip/description/sip_media_events.h"
#include "common/protocol/sip/sip_forward.h"

namespace tarv_os {

class sip_new_channels {
public:
    // Asks the IP stack about the peer, because the codec preferences depend on the peer's network.
    sip_new_channels(sip_call& call, const channels& of_peer, const private_event_media& given);

    bool empty() const { return record.coders.empty(); }
    bool have_our_ports() const { return channels_has_our_ports(record.type); }

    // Adds our ports, keys and ICE candidates if the media end or are relayed here, and drops what
    // the options forbid. False if the ports aren't open yet: PRIVATE_MEDIA then brings the
    // channels again.
    bool prepare();

    // True if the peer needs a new offer, because these channels differ from the earlier ones. The
    // trace names the difference.
    bool differ_from(const channels& earlier) const;

    channels record;
    channels_command command;
    std::string sdp; // these channels as SDP text, if the call layer has sent any

private:
    void drop_positions();
    bool prepare_local_media();
    void apply_preferences();
    void choose_local_key();
    void adjust_coders();

    sip_call& call_;
    sip_channel& channel_;
    const channels& of_peer_;
    const coder_config& preferences_;
};

} // namespace tarv_os
