// A running interface of the relay.
#pragma once

#include "common/feature_codes/dtmffty_ep.h"
#include "common/relay/interface/alias_table.h"
#include "common/voip/call_handle.h"

namespace tarv_os {

// Returns a new event context. Interfaces, calls and legs share one counter.
context_t next_relay_context();

// Properties that a leg copies from its interface, and keeps when the interface is removed.
struct leg_interface {
    id8 id{};
    uint64_t slot_bit = 0;
    uint16_t tones = 0;
    voip_protocol protocol = voip_protocol::none;
    bool scn = false;         // the interface is a port of the device
    bool gk = false;          // peers register at the interface
    bool private_net = false; // the peer has a private address
    // The first three matter for calls from the interface, the last for calls to it.
    bool early_connect = false, generate_time = false, setup_ack = false, set_time = false;
};

struct leg_media_settings {
    coder_config general, local;
    bool media_relay = false, video_relay = false, moh = false;
    int channel_kind = channel_kind::audio;
};

// The interface table owns each interface. Other objects keep a weak_ptr.
class gk_interface : public std::enable_shared_from_this<gk_interface> {
public:
    MEM_CLASS(gk_interface, "gk_interface")

    gk_interface(interface_settings settings, unsigned slot, voip_provider* provider);

    const interface_settings& settings() const { return settings_; }
    const id8& id() const { return settings_.id; }
    unsigned slot() const { return slot_; }
    uint64_t slot_bit() const { return uint64_t{1} << slot_; }
    context_t context() const { return context_; } // context of its listeners
    bool is_port() const { return settings_.kind == interface_kind::phys; }
    bool is_registrar() const { return !is_port() && settings_.type == voip_type::registrar; }
    bool is_isdn() const; // ISDN ports also exchange facilities outside calls
    voip_provider* provider() const { return provider_; }
    voip_protocol protocol() const; // protocol of the provider

    const shared_signaling& sig() const { return sig_; } // empty while the interface can't be used
    bool listens() const { return listen_ && !cancelled_; }
    bool is_up() const { return link_state_; }
    const octets& password() const { return password_; } // its digest; empty if there is none
    alias_table& aliases() { return aliases_; }
    const alias_table& aliases() const { return aliases_; }
    // The registration of the interface itself, or its fixed peer.
    const gk_registration* static_reg() const { return static_reg_.get(); }
    dtmffty_ep* features() const { return features_.get(); }
    const gk_interface* registration() const { return registration_.lock().get(); }

    leg_interface for_leg() const;
    uint32_t call_options() const; // options for calls on this interface
    // Returns the media settings for a call with this bearer capability. If the interface doesn't
    // support audio bearers, changes "audio" to "speech".
    leg_media_settings media_settings(bearer_element& bearer) const;

    // Decode and send ISDN facilities outside calls.
    event decode_cei_facility(const packet& p) const;
    void send_cei_facility(serial& from, const event& facility) const;

private:
    friend class gk_interface_table; // starts and stops the interface

    interface_settings settings_;
    const unsigned slot_;
    const context_t context_ = next_relay_context();
    const serial_ptr<voip_provider> provider_;
    alias_table aliases_;
    std::weak_ptr<gk_interface> registration_;

    shared_signaling sig_;
    bool owns_sig_ = false; // true if this interface must close sig_
    octets password_;
    serial_ptr<call> listen_, cei_listen_;
    bool cancelled_ = false;
    std::unique_ptr<facility_entity> cei_facilities_;

    uint8_t link_state_ = 0;
    uint32_t alarm_ = 0; // code of the current alarm; 0 if none
    std::unique_ptr<gk_registration> static_reg_;
    std::unique_ptr<dtmffty_ep> features_;
};

} // namespace tarv_os
