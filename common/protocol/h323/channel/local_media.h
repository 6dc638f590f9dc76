// The own end of a call's media.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/h323/channel/media_selection.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Knows the coder settings of the call logic and where media are received: at the own RTP channel,
// or at the other leg's peer.
class local_media {
public:
    // ---- Settings

    void note_dtmf_setting(const coder_config& settings);
    void store_settings(const coder_config& settings);
    const coder_config& settings() const { return general_; }
    bool no_dtmf() const { return no_dtmf_; }

    // ---- Addresses

    void set_signaling_addr(const ip_addr& addr);
    void fix_addr(const ip_addr& addr); // whatever the RTP channel reports
    void take_transport(const media_transport& reported);
    void take_address_of(const channels& remote);

    const ip_addr& signaling_addr() const { return signaling_addr_; }
    const media_transport& transport() const { return transport_; }
    transport_address address_for(uint16_t coder) const;

    // ---- Descriptors

    enum class role : uint8_t { endpoint, relay };
    // Applies the settings, and puts in the own addresses and ICE data.
    void complete(channels& own, role as, peer_place peer) const;
    channels exclusive_descriptor() const; // the one coder that the settings allow
    bool add_fax(channels& own) const;     // false: it has that already

    // ---- For whoever carries the media

    media_config engine_config(const media_selection& selected, const channels* peer) const;
    coder_config running_settings(const media_selection& selected, bool peer_has_fax) const;

private:
    coder_config general_, nearby_;
    bool no_dtmf_ = false;
    ip_addr signaling_addr_;
    bool addr_fixed_ = false;
    media_transport transport_;
};

// What the call logic is told about the quality of the media.
class media_statistics {
public:
    void begin(const media_selection& selected, bool encrypted);
    void add(const channel_event_media_statistics& report);
    sig_event_media_info info() const { return {.recv = recv_.shown, .xmit = xmit_.shown}; }

private:
    struct average {
        uint64_t sum = 0;
        uint32_t count = 0;
        void add(uint32_t value, uint32_t& mean, uint32_t& maximum);
    };
    struct direction {
        sig_event_media_info::direction shown;
        average jitter, round_trip;
    };
    direction recv_, xmit_;
};

} // namespace tarv_os
