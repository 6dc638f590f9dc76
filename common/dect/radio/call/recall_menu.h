// The R key, and what the digits behind it do.
#pragma once

#include "common/os/part_timer.h"
#include "common/voip/party.h"

namespace tarv_os {

struct radio_call_parts;
class radio_master_leg;

class recall_menu {
public:
    explicit recall_menu(radio_call_parts& parts);

    void recall();                       // the R key
    bool choose(char key);               // false: this key means nothing special
    bool collect(std::string_view keys); // a number to transfer to; false when none is wanted

    bool is_open() const { return state_ != state::idle; }
    void close(); // the handset hears and sees nothing of it

    void held_leg_ended(const radio_master_leg& leg);
    void waiting_leg_ended(const radio_master_leg& leg); // the oldest

private:
    enum class state : uint8_t {
        idle,
        pressed,    // a digit chooses what to do
        consulting, // a new call has begun with the R key
        transfers,  // the newest held call, to the number that is dialled
        deflects    // the oldest waiting call
    };
    void wait_for_digit();
    void ask_for_number(state what, radio_master_leg& leg);
    void open_transfer();
    void leave();
    radio_master_leg* subject() const; // of the transfer

    bool act(char digit);
    void reject_waiting();
    void drop_call();
    void drop_member();
    bool change_calls();
    void leave_conference();
    bool start_conference();
    bool join_calls();
    void deflect_waiting();

    void digit_time_over();
    void number_time_over();
    void transfer();

    radio_call_parts& parts_;
    state state_ = state::idle;
    std::string number_; // to transfer to
    part_timer digit_timer_;
    part_timer number_timer_;
};

} // namespace tarv_os
