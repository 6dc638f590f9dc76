// The R key, and the functions of the digits after it.
#pragma once

#include "common/os/callback_timer.h"
#include "common/voip/party.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

class recall_menu {
public:
    explicit recall_menu(radio_call_parts& parts);

    void recall();         // the R key
    bool choose(char key); // false if the key has no function now
    // Collects the destination of a transfer; false if none is expected.
    bool collect(std::string_view keys);

    bool is_open() const { return state_ != state::idle; }
    bool awaits_digit() { return digit_timer_.running(); } // scripts see each query of this timer
    void close();                                          // the handset isn't notified
    void end_recall(); // the next digit belongs to the call, not to the R key
    void number_time_over();

    void held_leg_ended(const radio_master_leg& leg);
    // Call when the oldest waiting leg has ended.
    void waiting_leg_ended(const radio_master_leg& leg);

private:
    enum class state : uint8_t {
        idle,
        pressed,    // the next digit chooses a function
        consulting, // a new call has begun with the R key
        transfers,  // will transfer the newest held call to the dialled number
        deflects    // will deflect the oldest waiting call to the dialled number
    };
    bool return_to_held_call();
    void open();
    void wait_for_digit();
    void expect_number(state what, radio_master_leg& leg);
    void open_transfer();
    void leave();
    radio_master_leg* subject() const; // the leg to be transferred

    bool act(char digit);
    void reject_waiting();
    void drop_call();
    void drop_member();
    bool change_calls();
    void leave_conference();
    bool start_conference();
    bool join_calls();
    void deflect_waiting();

    bool takes_number() const { return state_ == state::transfers || state_ == state::deflects; }
    void digit_time_over();
    void transfer();

    radio_call_parts& parts_;
    state state_ = state::idle;
    std::string number_;         // destination of a transfer
    callback_timer digit_timer_; // runs while the state is `pressed` or `consulting`
};

} // namespace tarv_os
