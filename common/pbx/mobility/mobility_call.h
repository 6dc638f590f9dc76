// All calls between one mobile phone and the PBX. Each party has a line (mobility_legs.h), which
// represents the mobile. The mobile's own leg (mobile_phone.h) is paired with the active line, and
// provides its media.
//
//     mobile == its leg --pair-- active line --peer-- a party
//                                held line   --peer-- a party who hears music
//                                waiting lines, linked with their callers
#pragma once

#include "common/pbx/mobility/mobile_phone.h"
#include "common/pbx/mobility/mobility_control.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

class pbx_mobility_user;

// A copy of the fork's data, because the fork may change or be deleted during the call.
struct mobile_identity {
    uint64_t fork_id = 0;
    sig_party address;
    std::string device;
    uint8_t max_scramble_key = 0;
};

// Owned by its mobility object until it closes. After that it has no legs, and does nothing.
class pbx_mobility_call final : public retirable,
                                private serial,
                                private pbx_user_holder,
                                private mobile_phone::listener {
public:
    MEM_CLASS(pbx_mobility_call, "pbx_mobility_call")
    pbx_mobility_call(pbx_mobility_user& object, pbx_user& owner, mobile_identity mobile);

    const pbx_user& owner() const { return owner_; }
    uint64_t fork_id() const { return identity_.fork_id; }
    mobility_control& control() { return control_; }
    pbx_connector_api* party() const { return lines_.party(); }

    // ---- Beginning

    route_result ring(pbx_connector_api& caller, const sig_event_setup& setup,
                      const pbx_mobility_api::ringing& how, mobile_ringing_time time);
    // Calls the mobile. When it has answered, places the call that `setup` describes.
    pbx_connector_api* call_back(sig_event_setup setup);
    route_result accept_mobile(pbx_connector_api& leg, sig_event_setup setup, party_number preset);

    // ---- During the call

    void add_waiting(pbx_connector_api& caller, const sig_event_setup& setup,
                     const pbx_mobility_api::ringing& how, mobile_ringing_time time);

    // A mobile that is still connected keeps its party. Otherwise the party is joined with a held
    // one, or released, and the mobile is called again for the remaining parties.
    void close(const cause_ie& cause = {});
    void object_ends(); // like close(), but releases all other parties

    // ---- Events of its legs

    void party_alerts(pbx_mobility_local& line, bool in_band);
    bool connect_early_media(pbx_mobility_local& line); // false if the party can't be heard
    void party_disconnects(pbx_mobility_local& line, sig_event_disc disc);
    void line_ended(pbx_mobility_local& line);
    void forget(pbx_mobility_local& line) { lines_.remove(line); }
    bool delays(const pbx_mobility_local& line) const;
    void skip_delay();

private:
    // Receives only the event that the call sends to itself in order to close later.
    void serial_event(serial* sender, event& e) override;
    void user_ends(pbx_user&) override;
    void close_for_good();
    pbx_mobility_local& make_line();
    void join_directly();
    bool begin_closing();
    void recall(mobility_lines left);

    void mobile_hears_tones() override;
    void mobile_presses(char key) override { control_.press(key); }
    void mobile_hangs_up(const cause_ie& cause) override { close(cause); }

    // Defined in mobility_ringing.cpp
    void on_mobile_event(event& e) override;
    route_result call_mobile();
    void on_delay();
    void pass_hold_notices(const std::vector<event>& told);
    void mobile_alerts(sig_event_alert alert);
    void mobile_answers(sig_event_conn conn);
    void mobile_fails(const cause_ie& cause);
    void on_ringing_time();
    void give_up();

    pbx_mobility_user& object_; // not to be used after closing
    pbx_user& owner_;
    const mobile_identity identity_;
    mobile_phone phone_;
    mobility_lines lines_;
    mobility_timers timers_;
    mobility_control control_;
    std::optional<sig_event_setup> stored_setup_;
    party_number preset_number_;
    mobile_ringing_time ringing_time_;
    bool answer_counts_ = true; // the minimum ringing time has passed
    bool proceeding_ = false;   // the line has sent SIG_CALL_PROC or SIG_ALERT
    bool alerted_ = false;
    bool passes_notices_ = false;
    bool called_in_ = false;
    bool closed_ = false;
};

} // namespace tarv_os
