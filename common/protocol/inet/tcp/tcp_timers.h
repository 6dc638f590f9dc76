// The timers of a connection.
#pragma once

#include "common/os/timer.h"

namespace tarv_os {

enum class tcp_timer : context_t { persist = 2, retransmission, closing, stopwatch, keep_alive };

struct tcp_timers {
    explicit tcp_timers(serial& socket)
        : persist(socket, context_t(tcp_timer::persist)),
          retransmission(socket, context_t(tcp_timer::retransmission)),
          closing(socket, context_t(tcp_timer::closing)),
          stopwatch(socket, context_t(tcp_timer::stopwatch)),
          keep_alive(socket, context_t(tcp_timer::keep_alive)) {}

    void stop_all_but_closing() {
        persist.stop();
        retransmission.stop();
        stopwatch.stop();
        keep_alive.stop();
    }

    p_timer persist;
    p_timer retransmission;
    p_timer closing;   // limits FINWAIT2, LASTACK and TIMEWAIT
    p_timer stopwatch; // measures a round trip, and never expires
    p_timer keep_alive;
};

} // namespace tarv_os
