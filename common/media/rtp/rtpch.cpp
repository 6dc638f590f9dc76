// The module that provides plain RTP channels:
//     rtpch RTPCH 0
#include "common/media/rtpch.h"

#include "common/media/medialib.h"
#include "common/os/debug.h"
#include "common/os/module.h"

#include <unordered_map>

namespace tarv_os {

namespace {

class rtpch_channel final : public serial, medialib {
public:
    MEM_CLASS_DESCRIBED(rtpch_channel, "rtpch_channel", describe)

    rtpch_channel(const serial& module, const char* name)
        : serial(module, name, 0), medialib(static_cast<serial&>(*this)) {}
    ~rtpch_channel() override { watch("_rtpch_channel"); }

private:
    static void describe(const void* object, packet& into) {
        const auto& channel = *static_cast<const rtpch_channel*>(object);
        into.put_tail(channel.name() + channel.media_state());
    }

    void serial_event(serial* sender, event& e) override {
        using c = rtpch_channel;
        const bool borrows =
            e.is<channel_event_media_initialized, channel_event_media_bind_complete>();
        if (!borrows && !lending_event(*sender, e))
            dispatch<&c::on_start, &c::on_stop, &c::on_local_config, &c::on_config>(*this, e);
    }

    void on_start(channel_event_rtpch_start&) {
        media_initialize({.user = this,
                          .flags = channels::no_ice | channels::no_dtls,
                          .addr = ip_addr::v4(0, 0, 0, 0)});
    }
    void on_stop(channel_event_rtpch_stop&) {
        if (media_close())
            media_closed();
    }
    void on_local_config(channel_event_media_local_config& e) {
        bearer().local_config(e.key, e.audio, e.t38);
    }
    void on_config(channel_event_media_config& e) {
        e.config.peer_ice.reset();
        bearer().media_config(e.config);
    }

    void initialized(const media_transport& own) override {
        send_bound(channel_event_rtpch_started{own.rtp_port});
        media_initialized();
    }
    void media_closed() override { send_bound(channel_event_rtpch_stopped{}); }
};

class rtpch final : public module_entity, public rtpch_if {
public:
    MEM_CLASS(rtpch, "rtpch")

    explicit rtpch(arguments args) : module_entity(args[0]), rtpch_if("RTPCH", *this) {}
    ~rtpch() override { running = nullptr; }

    static inline constinit rtpch* running = nullptr;

    serial* get_serial() override { return this; }

    serial* create_rtp(serial& user, context_t context, const char* name, bool traced) override {
        serial* made = new rtpch_channel(*this, name);
        channels_[made].reset(made);
        made->trace = traced;
        made->bind(user, context);
        return made;
    }

private:
    void serial_event(serial* sender, event& e) override {
        if (const auto* close = e.as<serial_event_close>())
            channels_.erase(close->closing);
        else
            answer(*sender, e);
    }

    std::unordered_map<const serial*, std::unique_ptr<serial>> channels_;
};

// Each further start line gets the instance that is running.
class rtpch_module final : public module {
public:
    using module::module;
    module_entity* create(arguments args) override {
        if (!rtpch::running)
            rtpch::running = new rtpch(args);
        return rtpch::running;
    }
    module_entity* update(arguments, module_entity& running) override { return &running; }
} rtpch_kind("rtpch");

} // namespace

} // namespace tarv_os
