// The phone of a user of feature codes: its display, and its stored settings. The module that
// supports the codes implements it.
#pragma once

#include "common/feature_codes/feature_state.h"

namespace tarv_os {

class dtmffty_call;
struct fty_event_cisco_remotecc_request;

// Places on the phone's display.
enum class indication : uint8_t { status = 3, diversion_message, forwarding, do_not_disturb };

// Texts for these places. The status and do-not-disturb are shown with the user's number.
enum class indicated : uint8_t { number_only, voice_mail, hunt_group_off };

class feature_phone : public feature_state {
public:
    virtual dtmffty_call& create_call() = 0; // for a request to the network, or a recall

    virtual bool check_pin(std::string_view digits) = 0;
    virtual void set_pin(std::string_view digits) = 0;
    virtual bool logout() { return false; }

    virtual void show_text(indication where, std::string_view shown) = 0;
    virtual void indicate(indication where, indicated what) = 0;
    virtual void clear_indication(indication where) = 0;
    virtual void remote_control(dtmffty_call&, const fty_event_cisco_remotecc_request&) {}

    virtual void forwarding_on() {} // called when one of the three forwardings is switched on
    virtual void forwarding_off() {}
    virtual void check_interception() {} // called each time the forwardings have been read

protected:
    ~feature_phone() = default;
};

} // namespace tarv_os
