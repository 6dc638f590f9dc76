// Replaces the media forwarder, a driver that isn't part of this program.
#pragma once

#include "common/os/module.h"
#include "common/voip/channel_event.h"
#include "common/voip/ph_event.h"
#include "test/unit/rig/call_layer.h"

namespace tarv_os {

// Creates forwarder channels, which record what they are sent, and end when they are disconnected.
// A master channel exchanges media with the slave that became active last.
class fake_forwarder final : public serial, public resource_driver {
public:
    struct channel final : event_recorder<> {
        using event_recorder::event_recorder;

        // The channel with which this one exchanges media. For a slave that isn't active yet, this
        // is already its master.
        serial_ref peer;
        bool active = false;

    private:
        void serial_event(serial*, event& e) override {
            events.push_back(e.clone());
            channel* const other = alive_as<channel>(peer.get());
            if (const auto* attach = e.as<channel_event_fwd_attach>())
                peer = alive_as<serial>(reinterpret_cast<serial*>(attach->value));
            else if (e.is<channel_event_disconnect>())
                send_bound(ph_event_deactivate{});
            else if (e.is<channel_event_fwd_active>() && other)
                activate(*other);
            else if (active && other && other->peer.get() == this)
                other->send_bound(std::move(e));
            else if (const auto* offer = e.as<channel_event_media_initialized>();
                     offer && offer->object) // the channel that sent the offer waits for an answer
                send(*offer->object, channel_event_media_reject{});
        }
        void activate(channel& master) {
            if (channel* before = alive_as<channel>(master.peer.get()))
                before->active = false;
            master.peer = this;
            active = master.active = true;
        }
    };

    fake_forwarder() : serial("FWD") { modman::register_driver(*this); }

    std::vector<std::unique_ptr<channel>> open;
    size_t capacity = 100;
    // Returns the name of the slave with which a master exchanges media, or "" if there is none.
    std::string active() const {
        for (const auto& each : open)
            if (each->active && std::string_view(each->name()).starts_with("FWD-SLAVE"))
                return each->name();
        return {};
    }

private:
    serial* create_channel(int type, serial& owner, context_t context, const char* name,
                           serial*) override {
        constexpr int kinds[] = {7, 8, 14, 15};
        if (std::ranges::find(kinds, type) == std::end(kinds) || open.size() >= capacity)
            return nullptr;
        open.emplace_back(std::make_unique<channel>(name))->bind(owner, context);
        return open.back().get();
    }
    serial& driver_serial() override { return *this; }
    void serial_event(serial*, event& e) override {
        if (const auto* close = e.as<serial_event_close>())
            std::erase_if(open, [&](const auto& each) { return each.get() == close->closing; });
    }
};

} // namespace tarv_os
