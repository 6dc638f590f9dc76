// The features of one user: forwarding, do-not-disturb, lock, message waiting, and the codes for
// them.
#pragma once

#include "common/feature_codes/feature_completion.h"
#include "common/feature_codes/message_counter.h"
#include "common/feature_codes/user_forwarding.h"

namespace tarv_os {

struct fty_event_tarvelonics_message;
struct ras_event_registration_up;

// The configuration must outlive the endpoint. Calls own themselves; the endpoint's destructor
// releases them.
class dtmffty_ep : public feature_phone {
public:
    enum class forwards : uint8_t { in_network, locally };
    using facility_encoding = feature_call_sides::facility_encoding;

    dtmffty_ep(dtmffty_cfg& cfg, forwards where, facility_encoding how);
    dtmffty_ep(const dtmffty_ep&) = delete;
    virtual ~dtmffty_ep();

    void configure(feature_settings settings) { user_.settings = std::move(settings); }
    const feature_user& user() const { return user_; }
    user_forwarding& forwarding() { return forwarding_; }
    message_counter& messages() { return messages_; }
    feature_completion& completion() { return completion_; }
    void add(dtmffty_call& call) { user_.calls.put_tail(call); }

    // ---- dtmffty_ep.cpp

    void release_calls();
    void registered(const ras_event_registration_up& up);
    void registration_text(const text& from_registrar);
    void show_diversion_message(std::string_view message);
    // While the phone displays a status, such as forwarding, it gets the special dial tone.
    void set_status_shown(bool shown) { status_shown_ = shown; }

    bool dial_allowed(const party_number& dialled);
    void mark_dial_tone(sig_event_setup_ack& ack);
    void hide_next_call(bool hide) { hides_next_call_ = hide; }
    bool hides_number() { return hides_next_call_ || has_feature("clir"); }
    // Handles events from the network outside of calls.
    void incoming_signalling(dtmffty_call& call, const std::vector<event>& events);

    // ---- dialled_codes.cpp

    // Runs the code that was dialled. Returns true if the number is a code, or the beginning of
    // one.
    bool execute(dtmffty_call& call, const party_number& dialled);

    // ---- local_features.cpp

    bool local_feature(const feature_match& code); // returns false if the code is refused
    packet form_command(arguments form);
    void write_xml(xml_io& xml, xml_io::index parent);

private:
    bool dnd_is_on();
    bool on_signal(dtmffty_call& call, const event& e); // returns false for an unknown event
    bool show_message(const fty_event_tarvelonics_message& message);
    void on_remote_control(dtmffty_call& call, const fty_event_cisco_remotecc_request& request);

    feature_user user_;
    user_forwarding forwarding_{user_};
    message_counter messages_{user_};
    feature_completion completion_{user_};
    bool status_shown_ = false;
    bool hides_next_call_ = false;
};

} // namespace tarv_os
