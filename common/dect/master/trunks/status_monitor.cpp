#include "common/dect/master/trunks/status_monitor.h"

#include "common/dect/master/call/master_call_table.h"
#include "common/dect/master/context/master_context.h"
#include "common/dect/master/trunks/trunk_table.h"

namespace tarv_os {

constexpr uint32_t answer_time = 150;
constexpr uint32_t answer_time_when_failing = 500;

// Ticks until a trunk that doesn't answer is taken down. With 0, the number of missed answers
// decides.
static uint32_t down_delay(const master_options& options) {
    return options.pbx_kind() == pbx_type::zuk ? options.status_inq_down_delay * ticks_per_second
                                               : 0;
}

dectmaster_status_monitor::dectmaster_status_monitor(master_context& master, running_trunk& trunk)
    : master_(master), trunk_(trunk), inquiry_(
                                          master.self, [this] { period_over(); }, answer_time),
      answer_(master.self, [this] { answer_missed(); }),
      down_(master.self, [this] { master_.trunks.fail(trunk_); }) {
    poll();
}

// Sends the status inquiry in a call if the trunk has one. The answer then also shows that the call
// still exists.
void dectmaster_status_monitor::poll() {
    signaling* const trunk = trunk_.stack();
    if (trunk && !master_.calls.send_on_trunk(*trunk, sig_event_status_inq{}))
        master_.self.send(*trunk, sig_event_status_inq{});
}

void dectmaster_status_monitor::period_over() {
    poll();
    answer_.start(answer_time);
    if (const uint32_t delay = down_delay(master_.options))
        down_.start(delay);
}

void dectmaster_status_monitor::answer_missed() {
    ++missed_;
    poll();
    answer_.start(missed_ > 2 ? answer_time_when_failing : answer_time);
    if (is_failing() && !down_delay(master_.options))
        master_.trunks.fail(trunk_);
}

void dectmaster_status_monitor::answered() {
    answer_.stop();
    down_.stop();
    missed_ = 0;
    inquiry_.start(master_.options.status_inq_period * ticks_per_second);
}

} // namespace tarv_os
