// Media that end here or are relayed here.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/sip/sip_forward.h"
#include "common/voip/channel_event.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

// Drives the media engine for a channel.
class sip_local_media final : public medialib {
public:
    explicit sip_local_media(sip_channel& channel);

    // Writes our address and ports into the record. Returns false while the engine is still
    // allocating the ports. The call receives the record again when they are open.
    bool initialize(channels& record, channels_command command, const coder_config& preferences);
    void activate(); // starts the media on which both sides have agreed
    // Many callers get the media of a ringing phone only with the answer. If such media fail, they
    // begin again with the answer, or at once if the call has been answered since. Returns false
    // for media that began with the answer or later.
    bool begin_again();
    void answered() {
        if (engine_.begins_again)
            activate();
    }
    void deactivate();
    void close();
    bool closing() const { return engine_.closing; }

    bool failed() const { return engine_.error != 0; }
    bool encrypted() const { return engine_.encrypted; }
    // A peer that holds the call may have closed its media. The retrieval brings new ones, but
    // after a transfer only when the new party answers.
    void peer_holds() { engine_.peer_has_held = true; }
    bool peer_may_have_closed() const { return engine_.peer_has_held; }
    // Has port 0 if no port is open.
    const media_transport& transport() const { return engine_.own; }
    channels_type type() const { return offered_.type; }
    // True if the peer accepts digits as RTP events.
    bool peer_accepts_digits() const { return engine_.of_network.dtmf; }

    // Takes the payload types of the selected codecs. If the call layer answers, its answer also
    // gets the peer's redundant audio (RFC 2198).
    void set_payload_types(const channels& of_network, channels& of_app, bool app_answers);
    const srtp_key& make_key(uint16_t suite); // returns the same key while an incoming call rings
    void renew_key();

    // These functions send the local channels to the call as if they came from the call layer.
    void offer();
    void answer();
    void offer_fax();
    void use_addr(const ip_addr& addr); // sets our local address towards the call's endpoint

    void initialized(const media_transport& own) override;
    void media_closed() override;
    void media_error(uint32_t code, const char* message, const char* source) override;
    text get_stun_server() override;

private:
    struct payload_types {
        uint8_t coder = 0, dtmf = 0, red = 0;
    };

    struct engine_state {
        media_transport own;
        // Not signalled yet: our candidates, if the peer's first offer had none, and our
        // fingerprint, if we offered without ICE.
        candidate_section unused_audio, unused_t38;
        bool initializing = false;
        bool closing = false;
        bool for_offer = false;
        bool mapped = false;      // true if the peer gets the ports outside of the NAT
        bool addr_is_due = false; // true if our address is unknown until the call has an endpoint
        bool encrypted = false;
        bool peer_has_held = false; // since the present media began
        bool began_early = false;   // before the answer to an incoming call
        bool begins_again = false;
        uint8_t error = 0;
        payload_types of_network, of_app;
        std::optional<struct media_config> config; // last configuration given to the media engine
    };

    void allocate_ports(sip_call& call, const channels& record, const ip_addr& addr,
                        const coder_config& preferences);
    void take_transport(const sip_call& call, const media_transport& reported);
    payload_types payload_types_in(const channels& record) const;
    struct media_config engine_config(const sip_call& call) const;
    void update_media_info();

    sip_channel& channel_;
    sip_provider& provider_;
    const coder_config& preferences_;
    const coder_entry& audio_; // the codec that runs now
    srtp_key key_;
    channels offered_; // our last offer or answer, with our ports
    engine_state engine_;
    coder_config reported_; // the codec last reported to the channel's user
};

} // namespace tarv_os
