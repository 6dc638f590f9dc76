// Our end of a call's media.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/h323/channel/channel_owner.h"
#include "common/protocol/h323/channel/media_selection.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct fast_start_rules;

// Where the media of a call run.
enum class media_mode : uint8_t {
    none,
    local,   // the media end or are relayed in this device
    remote,  // the media run to the peer of the other leg
    transit, // the other leg is H.323, too: elements and messages pass through
    pause,
    start, // the media are being resumed
};

// Holds the media mode, the codec settings of the call layer, our capabilities, and the addresses
// that receive the media: those of our RTP channel, or of the other leg's peer.
class local_media {
public:
    explicit local_media(medialib& engine) : engine_(engine) {}

    // ---- Mode

    // `descriptor` is the type of the call layer's descriptor.
    void set_mode_from(channels_type descriptor);
    void pause(); // also forgets our capabilities
    void resume() { mode_ = media_mode::start; }

    media_mode mode() const { return mode_; }
    bool is_local() const { return mode_ == media_mode::local; }
    bool is_transit() const { return mode_ == media_mode::transit; }
    bool is_relay() const { return is_local() && relay_; }
    bool is_exclusive_relay() const { return is_relay() && general_.exclusive; }
    bool is_paused() const { return mode_ == media_mode::pause || mode_ == media_mode::start; }
    bool ends_here() const { return is_local() && !relay_; }
    bool negotiates() const { return is_local() || mode_ == media_mode::remote; }
    bool other_leg_chooses() const { // the other leg chooses the codecs
        return mode_ == media_mode::remote || (is_relay() && !general_.exclusive);
    }
    // One of two joined relays starts the media: each forwards only what it receives.
    void set_sends_first(bool first) { sends_first_ = first; }

    // ---- Settings

    void store_dtmf_setting(const coder_config& settings);
    void store_settings(const coder_config& settings);
    const coder_config& settings() const { return general_; }
    bool no_dtmf() const { return no_dtmf_; }
    bool no_dtls(const h323_media_settings& of_call) const;

    // ---- Addresses

    void set_signaling_addr(const ip_addr& addr);
    void fix_addr(const ip_addr& addr); // overrides the address that the RTP channel reports
    void set_transport(const media_transport& reported);

    const ip_addr& signaling_addr() const { return signaling_addr_; }
    const media_transport& transport() const { return transport_; }
    transport_address address_for(uint16_t coder) const;

    // ---- Our capabilities

    const channels& own() const { return own_; } // has the type `none` if there are no capabilities
    // Reads a descriptor of the call layer, without codecs that H.323 can't name.
    channels read(const packet& descriptor) const;
    void set_own(const packet& descriptor) { own_ = read(descriptor); }
    // Assumes that the other leg supports the peer's codecs. Its address follows later.
    void assume_codecs_of(const channels& peer);
    bool awaits_address() const { return !own_.coders.empty() && !transport_.rtp_port; }
    void use_exclusive_coder(); // our only capability is then the codec of the settings
    // Applies the settings, and adds our addresses, keys and ICE data. In mode remote, the
    // capabilities are those of the other leg's peer, and stay as they are.
    void complete(peer_place peer);
    void settle_keys(channels& peer, const fast_start_rules& rules);
    bool add_fax(); // false: fax was there already
    void drop_fax();
    void prefer(uint16_t coder); // moves the codec and compatible ones to the front
    void drop_coders() { own_.coders.clear(); }
    void forget_own() { own_ = {}; }
    // If the peer refuses a change, the capabilities of the running media apply again.
    void save_own() { saved_own_ = own_; }
    void restore_own() { own_ = saved_own_; }

    // ---- Results for the RTP channel and its user

    media_config engine_config(const media_selection& selected, const channels* peer) const;
    coder_config running_settings(const media_selection& selected, bool peer_has_fax) const;

private:
    void use_address_of_own();

    medialib& engine_;
    media_mode mode_ = media_mode::none;
    bool relay_ = false; // the media are relayed; only in mode local
    bool sends_first_ = false;
    channels own_, saved_own_;
    coder_config general_, nearby_;
    bool no_dtmf_ = false;
    ip_addr signaling_addr_;
    bool addr_fixed_ = false;
    media_transport transport_;
};

} // namespace tarv_os
