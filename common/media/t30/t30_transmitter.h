// Sends the signals and data of a fax terminal at the speed of its modem.
#pragma once

#include "common/media/t38/fax_control.h"
#include "common/os/callback_timer.h"
#include "common/os/trace_switch.h"

#include <deque>
#include <optional>

namespace tarv_os {

class t30_transmitter_user {
public:
    virtual void transmit(fax_message message) = 0;
    virtual void transmit_ended() = 0; // may be called from within any of the queue functions
    virtual bool receives_v21() const = 0;

protected:
    ~t30_transmitter_user() = default;
};

// `pause` is the time after an item in ticks. Data is sent on the carrier of the last indicator.
// V.21 waits until the peer's V.21 has ended.
class t30_transmitter {
public:
    t30_transmitter(serial& owner, t30_transmitter_user& user, const labelled_trace& trace);

    void queue_signal(fax_indicator indicator, uint32_t pause);
    void queue_end(fax_field sig_end, uint32_t pause);
    void queue_pause(uint32_t pause);
    void queue_frame(packet frame, uint32_t pause = 0); // followed by its FCS
    void queue_page_data(packet data);

    void peer_fell_silent();
    bool is_idle() const { return state_ == state::idle && queue_.empty(); }

private:
    static constexpr int v21_rate = 300;
    enum class state : uint8_t { idle, pumping, pausing };
    struct item {
        std::optional<fax_control> control; // none: only the pause
        packet data;
        uint32_t pause = 0;

        bool is(fax_field field) const {
            return control && !control->is_indicator() && control->field() == field;
        }
    };

    void queue_control(fax_control control, uint32_t pause);
    void queue(item next);
    void run();
    void begin();
    void pump();
    void pause(uint32_t ticks);
    void timeout();

    t30_transmitter_user& user_;
    const labelled_trace& trace_;
    callback_timer timer_;
    state state_ = state::idle;
    std::deque<item> queue_;
    item current_;
    int rate_ = v21_rate;
    fax_carrier carrier_ = fax_carrier::v21;
    int64_t ahead_ = 0;                // how far the data sent is ahead of the line, in 1/72000 s
    std::optional<uint32_t> measured_; // time stamp of that measurement
};

} // namespace tarv_os
