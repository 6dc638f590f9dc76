#include "common/relay/call/call_progress.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

const char* call_progress::state_name() const {
    static constexpr enum_words<relay_call_state> names{
        "Idle", "Dialing", "Proceeding", "Alerting", "Connected", "Clearing", "Transfer"};
    return names[state_];
}

void call_progress::dial() {
    state_ = relay_call_state::dialing;
    dates_ = {};
}

void call_progress::alert() {
    state_ = relay_call_state::alerting;
    dates_.alerted = kernel::get_date();
}

void call_progress::connect() {
    state_ = relay_call_state::connected;
    dates_.connected = kernel::get_date();
}

void call_progress::clear() {
    state_ = relay_call_state::clearing;
    if (!dates_.disconnected)
        dates_.disconnected = date_at_end();
}

// Until a device learns its date, its clock shows the time since the start, as a date in 1970. If a
// time server has set the clock during the call, corrects the dates from before.
int64_t call_progress::date_at_end() {
    constexpr int64_t end_of_1970 = 365 * 24 * 3600;
    const int64_t now = kernel::get_date();
    for (int64_t* date : {&dates_.alerted, &dates_.connected})
        if (*date && *date < end_of_1970 && now > end_of_1970)
            *date += now - kernel::get_uptime();
    return now;
}

void call_progress::clock_moved(int64_t seconds) {
    for (int64_t* date : {&dates_.alerted, &dates_.connected, &dates_.disconnected})
        if (*date)
            *date += seconds;
}

void call_progress::go_on_after(const call_progress& ended) {
    dates_.alerted = ended.dates_.alerted;
    dates_.disconnected = 0; // the former party may already have hung up
}

void call_progress::go_on_without_user() {
    if (state_ == relay_call_state::clearing || state_ == relay_call_state::transfer)
        state_ = relay_call_state::connected;
}

void call_progress::begin_record() {
    if (dates_.connected)
        dates_.connected = kernel::get_date();
    dates_.disconnected = 0;
}

} // namespace tarv_os
