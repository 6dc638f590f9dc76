// The connection to a mobile phone: the leg that reaches it, and the tones that it hears.
#pragma once

#include "common/pbx/routing/call_router.h"

namespace tarv_os {

class pbx_mobility_out;
enum class pbx_tone : uint8_t;

class mobile_phone {
public:
    class listener {
    public:
        // Handles the events that reach the leg that calls the mobile. The last one is SIG_REL.
        virtual void on_mobile_event(event& e) = 0;
        // The mobile has called in, and is connected with the source of tones.
        virtual void mobile_hears_tones() = 0;
        virtual void mobile_presses(char key) = 0;
        virtual void mobile_hangs_up(const cause_ie& cause) = 0;

    protected:
        ~listener() = default;
    };

    // `object` places its calls. Tones come from the user with the cn `tone_source`, or else from
    // the PBX's source.
    mobile_phone(listener& to, pbx_user& object, std::string tone_source)
        : to_(to), object_(object), tone_source_(std::move(tone_source)) {}

    pbx_connector_api* leg() const; // null until the mobile is reached, and after its release
    bool is_reached() const { return watcher_; }
    void follow(pbx_connector_api* leg); // makes this the mobile's leg; null: it has none

    // Creates the leg that calls the mobile. Its peer is then the mobile's leg.
    pbx_connector_api& make_caller();
    pbx_connector_api* called_leg() const;

    route_result connect_to_tones(pbx_connector_api& leg, sig_event_setup setup, pbx_tone tone);
    void play(pbx_tone tone);
    void change(pbx_tone tone); // changes the tone of the source to which the mobile listens

    void release(const cause_ie& cause = {}); // notifies the listener
    // Releases a mobile that rings or has answered, without notifying the listener.
    void drop(const cause_ie& cause = {});

private:
    class watcher;

    void leave_source();

    listener& to_;
    pbx_user& object_;
    const std::string tone_source_;
    watcher* watcher_ = nullptr; // watches the mobile's leg, which owns the watcher
    pbx_mobility_out* out_ = nullptr;
};

} // namespace tarv_os
