// The features of one user: forwarding, do-not-disturb, lock, waiting messages, and the codes that
// he dials for them.
#pragma once

#include "common/feature_codes/dtmffty_call.h"
#include "common/feature_codes/dtmffty_cfg.h"
#include "common/feature_codes/feature_state.h"
#include "common/lib/document/xml.h"
#include "common/lib/list.h"

namespace tarv_os {

struct fty_party;
struct fty_event_cisco_remotecc_request;
struct fty_event_tarvelonics_message;
struct ras_event_registration_up;

enum class forwarding : uint8_t { unconditional, busy, no_reply }; // as H.450.3 numbers them

// Places on the user's display.
enum class indication : uint8_t { status = 3, diversion_message, forwarding, do_not_disturb };

struct feature_settings {
    text group;
    text hotline;         // is dialled when the user dials nothing
    text hotline_delay;   // in seconds
    text lock_exceptions; // what a locked phone may dial: "110,112", or what not: "!0"
};

// The configuration outlives it. Its calls own themselves, and are released when it goes.
class dtmffty_ep : public feature_state {
public:
    enum class forwards : uint8_t { in_network, locally };
    enum class facilities : uint8_t { pass, convert }; // the two sides have other encodings

    dtmffty_ep(dtmffty_cfg& cfg, feature_settings settings, forwards where, facilities how);
    dtmffty_ep(const dtmffty_ep&) = delete;
    virtual ~dtmffty_ep();

    dtmffty_cfg& cfg() const { return cfg_; }
    feature_settings settings;

    // ---- dtmffty_ep.cpp

    void registered(const ras_event_registration_up& up);
    void registration_text(const text& from_registrar);
    void sync_forwarding();
    void set_status_shown(bool shown) { status_shown_ = shown; } // makes the dial tone special
    const party_number& own_number() const { return own_.number; }
    const list<dtmffty_call>& calls() const { return calls_; }

    struct mwi_state {
        uint8_t changes = 0, acknowledged = 0, count = 0;
    };
    const mwi_state& mwi() const { return mwi_; }
    void load_mwi();
    void mwi_set(uint8_t count);
    void mwi_acknowledge(uint8_t changes);

    // ---- dtmffty_ep_local.cpp

    bool local_feature(const feature_match& code); // false: refused
    packet form_command(arguments form);
    void write_xml(xml_io& xml, xml_io::index parent);

protected:
    virtual dtmffty_call& create_call() = 0; // for a request or a recall
    virtual bool check_pin(std::string_view digits) = 0;
    virtual void set_pin(std::string_view digits) = 0;
    virtual bool logout() { return false; }

    virtual void show_text(indication where, std::string_view shown) = 0;
    virtual void indicate(indication where, int value) = 0;
    virtual void clear_indication(indication where) = 0;
    virtual void remote_control(dtmffty_call&, const fty_event_cisco_remotecc_request&) {}

    virtual void forwarding_on() {} // one of the three has changed
    virtual void forwarding_off() {}
    virtual void check_interception() {} // after each sync_forwarding()

private:
    friend class dtmffty_call;
    using purpose = dtmffty_call::purpose;

    // ---- dtmffty_ep.cpp
    static const char* item_of(forwarding when); // in the state text
    bool& forwarded(forwarding when) { return forwarded_[static_cast<size_t>(when)]; }
    void set_forwarded(forwarding when, bool on);
    bool does_not_disturb();
    bool dial_allowed(const party_number& dialled);
    bool special_dial_tone();
    void show_diversion_message(std::string_view message);
    void show_forwarding(const party_number& to);
    void count_messages(uint8_t count);
    void store_mwi();
    void incoming_signalling(dtmffty_call& call, const std::vector<event>& events);
    bool take_signal(dtmffty_call& call, const event& e); // false for an unknown one
    bool show_message(const fty_event_tarvelonics_message& message);
    void take_remote_control(dtmffty_call& call, const fty_event_cisco_remotecc_request& request);

    // ---- dtmffty_ep_local.cpp
    bool forward_locally(forwarding when, const std::string& number);
    bool end_forwarding(forwarding when);
    bool switch_item(const char* item, bool on);
    bool switch_dnd(const char* item, bool on);

    // ---- dtmffty_ep_requests.cpp
    bool execute(dtmffty_call& call,
                 const party_number& dialled); // true: it is or may become a code
    void run(dtmffty_call& call, const feature_match& code);
    void answer(dtmffty_call& call, bool done);
    void change_forwarding(dtmffty_call& call, const feature_match& code, forwarding when, bool on);
    sig_event_setup own_setup() const;
    fty_party own_party() const;
    fty_party group_party() const;
    void send_request(dtmffty_call& made, purpose why, sig_event_setup setup,
                      const std::vector<event>& facilities, const char* label);
    void request(dtmffty_call& call, purpose why, event facility, const char* label,
                 party_number target = {});
    void cf_deactivate(dtmffty_call& call, forwarding when, const fty_party& served);
    void cf_interrogate();
    void cf_results(dtmffty_call& call, const std::vector<event>& results);
    void interrogate_mwi();
    void mwi_results(const std::vector<event>& results);
    void pickup(dtmffty_call& call, sig_party at, uint32_t position);
    void park_other_call(dtmffty_call& call, const feature_match& code);
    void intercept(dtmffty_call& call, const std::optional<std::string>& argument);
    void service_uri(dtmffty_call& call, const feature_match& code);
    bool softkey_event(const feature_match& code);

    // ---- dtmffty_ep_completion.cpp
    enum class completion : uint8_t { on_busy, on_no_reply };
    void cc_request(dtmffty_call& call, completion when);
    bool cc_cancel();
    void cc_exec_check();
    void offer_recall(dtmffty_call& made, const party_number& target,
                      const std::vector<event>& facilities);
    void cc_exec_remote(const party_number& target, const text& info);
    std::vector<serial_ptr<dtmffty_call>> present_calls() const; // for walks during which some end

    dtmffty_cfg& cfg_;
    const bool local_forwarding_;
    const bool converts_facilities_;
    sig_party own_; // as registered
    std::array<bool, 3> forwarded_{};
    bool group_flag_ = false; // the user's group isn't forwarded
    bool status_shown_ = false;
    bool hides_next_call_ = false;
    mwi_state mwi_;
    party_number completion_target_; // has become free, and waits for the user to be so too
    list<dtmffty_call> calls_;
};

} // namespace tarv_os
