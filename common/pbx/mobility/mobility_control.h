// How the mobile's user controls calls by keys: dialling, hold, toggle and transfer.
#pragma once

#include "common/pbx/mobility/mobility_config.h"
#include "common/pbx/mobility/mobility_digits.h"
#include "common/pbx/mobility/mobility_lines.h"
#include "common/pbx/pbx_timer.h"
#include "common/voip/sig_event.h"

#include <functional>

namespace tarv_os {

class mobile_phone;
class pbx_connector_api;
class pbx_user;

// The timers of a mobility call, in the order in which scripts name them.
struct mobility_timers {
    pbx_timer waiting_tone; // the short tone for a waiting call
    pbx_timer delay;        // delay before the mobile is called
    pbx_timer ringing;      // the minimum ringing time, then the maximum
    pbx_timer feature;      // limits the wait for the digit after an ambiguous R-key
    pbx_timer dialling;     // limits the wait for the next dialled digit
    pbx_timer alive;        // limits how long a mobile without a party stays connected
};

// Works on the phone, the lines and the timers of a mobility call, which owns them all.
class mobility_control final : private mobility_digits::listener {
public:
    using line_maker = std::function<pbx_mobility_local&()>;

    // `max_scramble_key` is passed on to mobility_digits.
    mobility_control(pbx_user& owner, const mobility_config& config, uint8_t max_scramble_key,
                     mobile_phone& phone, mobility_lines& lines, mobility_timers& timers,
                     line_maker new_line);

    void press(char key);
    void hold_line(pbx_mobility_local& line);
    void retrieve_line(pbx_mobility_local& line);
    pbx_connector_api* add_call(sig_event_setup setup); // null while the mobile can't take one
    void dial_preset(party_number called);              // dials the number on the active line
    bool route(pbx_mobility_local& line, sig_event_setup setup);

    // ---- Events of other parties

    void call_waits(); // the mobile hears a short tone, and then its party again
    void party_proceeds() { digits_.end_scrambling(); }
    void party_has_gone();
    void await_call(); // releases the mobile if no call begins in time

    // ---- Timeouts

    void waiting_tone_ends();
    void no_feature_follows() { digits_.feature('#'); }
    void dial();

private:
    bool on_r_key() override;
    void on_feature(char digit) override;
    bool on_plain_key() override;
    void on_digit(char digit) override;
    void on_wrong_key() override;

    void activate(pbx_mobility_local& line);
    void hold_active();
    bool hold_party();
    pbx_mobility_local* open_line();
    void switch_to(pbx_mobility_local& line);
    void hold_and_dial();
    void return_to_held();
    void transfer_held();
    void dial_in(uint32_t ticks);
    bool admit_number(const pbx_mobility_local& line);
    bool may_dial_on(const pbx_mobility_local& line, const pbx_connector_api& called_leg) const;

    pbx_user& owner_;
    const uint32_t alive_timeout_;
    mobile_phone& phone_;
    mobility_lines& lines_;
    mobility_timers& timers_;
    const line_maker new_line_;
    mobility_digits digits_;
    // False makes the timeout do nothing. The timer still expires after the tone was replaced,
    // because scripts don't expect a call that stops it.
    bool waiting_tone_plays_ = false;
};

} // namespace tarv_os
