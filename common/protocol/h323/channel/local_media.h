// The own end of a call's media.
#pragma once

#include "common/media/medialib.h"
#include "common/protocol/h323/channel/channel_call.h"
#include "common/protocol/h323/channel/media_selection.h"
#include "common/voip/sig_event.h"

namespace tarv_os {

struct fast_start_rules;

// Where the media of a call run.
enum class media_mode : uint8_t {
    none,
    local,   // they end or are relayed in this device
    remote,  // they run to the peer of the other leg
    transit, // which is H.323 too: elements and messages pass through
    pause,
    start, // being resumed
};

// Knows where the media run, the coder settings of the call logic, the own capabilities, and the
// addresses at which media are received: those of the own RTP channel, or of the other leg's peer.
class local_media {
public:
    explicit local_media(medialib& engine) : engine_(engine) {}

    // ---- Mode

    void follow(channels_type descriptor); // of the call logic
    void pause();                          // also forgets the own capabilities
    void resume() { mode_ = media_mode::start; }

    media_mode mode() const { return mode_; }
    bool is_local() const { return mode_ == media_mode::local; }
    bool is_transit() const { return mode_ == media_mode::transit; }
    bool is_relay() const { return is_local() && relay_; }
    bool is_exclusive_relay() const { return is_relay() && general_.exclusive; }
    bool is_paused() const { return mode_ == media_mode::pause || mode_ == media_mode::start; }
    bool ends_here() const { return is_local() && !relay_; }
    bool negotiates() const { return is_local() || mode_ == media_mode::remote; }
    bool other_leg_chooses() const { // the coders
        return mode_ == media_mode::remote || (is_relay() && !general_.exclusive);
    }
    void send_first(bool first) { sends_first_ = first; } // of two relays, one does

    // ---- Settings

    void note_dtmf_setting(const coder_config& settings);
    void store_settings(const coder_config& settings);
    const coder_config& settings() const { return general_; }
    bool no_dtmf() const { return no_dtmf_; }
    bool no_dtls(const h323_media_settings& of_call) const;

    // ---- Addresses

    void set_signaling_addr(const ip_addr& addr);
    void fix_addr(const ip_addr& addr); // whatever the RTP channel reports
    void take_transport(const media_transport& reported);

    const ip_addr& signaling_addr() const { return signaling_addr_; }
    const media_transport& transport() const { return transport_; }
    transport_address address_for(uint16_t coder) const;

    // ---- The own capabilities

    const channels& own() const { return own_; }   // without a type there are none
    channels read(const packet& descriptor) const; // of the call logic, as far as H.323 has names
    void take(const packet& descriptor) { own_ = read(descriptor); }
    void take_exclusive(); // the one coder that the settings allow
    // Applies the settings, and puts in the own addresses, keys and ICE data. Those of the other
    // leg's peer are taken as they are.
    void complete(peer_place peer);
    void settle_keys(channels& peer, const fast_start_rules& rules);
    bool add_fax(); // false: it is there already
    void drop_fax();
    void prefer(uint16_t coder); // and those like it
    void drop_coders() { own_.coders.clear(); }
    void forget_own() { own_ = {}; }

    // ---- For whoever carries the media

    media_config engine_config(const media_selection& selected, const channels* peer) const;
    coder_config running_settings(const media_selection& selected, bool peer_has_fax) const;

private:
    void take_address_of_own();

    medialib& engine_;
    media_mode mode_ = media_mode::none;
    bool relay_ = false; // in mode local
    bool sends_first_ = false;
    channels own_;
    coder_config general_, nearby_;
    bool no_dtmf_ = false;
    ip_addr signaling_addr_;
    bool addr_fixed_ = false;
    media_transport transport_;
};

} // namespace tarv_os
