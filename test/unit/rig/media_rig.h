// Real media channels on a network in memory, in running time.
#pragma once

#include "common/media/endpoint/jitter_buffer.h"
#include "common/voip/ph_event.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// The signalling side of a media channel. Records all events and callbacks.
class media_party : public event_recorder<>, public medialib {
public:
    media_party() : event_recorder("PARTY"), medialib(static_cast<serial&>(*this)) {}
    ~media_party() override {
        media_close();
        serial_queue_run();
    }

    void open(rtp_channel_config config) {
        config.user = this;
        media_initialize(config);
        serial_queue_run();
    }
    // Returns a configuration for G.711 A-law that sends to the ports of the other party.
    struct media_config way_to(const media_party& other) const {
        return {.media_type = media_type::g711a,
                .addr = other.own.addr,
                .rtp_port = other.own.rtp_port,
                .rtcp_port = other.own.rtcp_port};
    }
    void say(std::string_view audio) {
        bearer().ph_send(packet(audio), timestamp_ += 160, 8);
        serial_queue_run();
    }
    std::string take_audio() { return std::exchange(audio, {}); }
    media_channel* channel() const { return current_channel(); }

    media_transport own;
    std::string audio, fax;
    std::string alarms;
    text stun_setting;

private:
    void initialized(const media_transport& transport) override { own = transport; }
    void ph_recv(packet data, uint32_t, uint32_t) override { audio += data.str(); }
    void ph_fax_recv(uint16_t, packet data) override { fax += data.str(); }
    void media_error(uint32_t code, const char* text, const char*) override {
        alarms += lib_string("%x %s;", code, text);
    }
    text get_stun_server() override { return stun_setting; }

    uint32_t timestamp_ = 0;
};

// An endpoint that sends a text as audio, one character per frame, and records what it plays.
class speaking_endpoint : public jitter_buffer {
public:
    speaking_endpoint() : jitter_buffer("ENDPOINT", nullptr, false) {}

    void configure_for(uint16_t coder) {
        const uint8_t type = channel_coder_to_media_coder(coder);
        frame_bytes_ = type == media_type::g729 ? 10 : 160;
        const uint32_t samples = configure({type, 20, frame_bytes_, 0, 60, 120});
        frames_per_tick_ = samples ? 160 / samples : 0;
    }
    void configure_g711() { configure_for(coder::g711a); }
    void tick() {
        for (uint32_t frame = 0; frame < frames_per_tick_; ++frame) {
            send_frame();
            play(delivery::play_out);
        }
    }

    std::string to_send; // one character per frame
    std::string played;  // one character per frame; "." for a missing frame
    packet descriptor;
    std::optional<coder_config> init;
    bool closed = false;

private:
    size_t produce(std::span<uint8_t> room) override {
        if (to_send.empty())
            return 0;
        std::ranges::fill(room.first(frame_bytes_), to_send.front());
        to_send.erase(0, 1);
        return frame_bytes_;
    }
    void play_out(byte_view frame) override { played += frame.empty() ? '.' : frame.back(); }
    void channel_init(const coder_config& config) override { init = config; }
    packet get_channels() override { return descriptor; }
    void jb_closed() override { closed = true; }

    uint32_t frame_bytes_ = 160, frames_per_tick_ = 1;
};

// A host with a media module. Once created, it creates the media channels of all modules.
class media_device {
public:
    media_device(memory_network& net, const std::string& name, const ip_addr& addr,
                 const std::string& more_services = {})
        : host(net.add_host(name.c_str(), addr)),
          module_(start_module<module_entity>("media", name + "-MEDIA",
                                              "0 " + name + " - " + more_services)) {}
    ~media_device() { serial_queue_run(); }

    memory_host& host;

private:
    const std::unique_ptr<module_entity> module_;
};

} // namespace tarv_os
