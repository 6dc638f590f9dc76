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
    // Called when all data was sent, possibly from within the queue functions.
    virtual void transmit_ended() = 0;
    virtual bool receives_v21() const = 0;

protected:
    ~t30_transmitter_user() = default;
};

// Sends queued signals and data. `pause` is the pause after an item, in ticks. Data is sent with
// the modem that the last indicator has selected. V.21 signals wait until the peer has stopped
// sending V.21.
class t30_transmitter {
public:
    t30_transmitter(serial& owner, t30_transmitter_user& user, const labelled_trace& trace);

    void queue_signal(fax_indicator indicator, uint32_t pause);
    void queue_end(fax_field sig_end, uint32_t pause);
    void queue_pause(uint32_t pause);
    void queue_frame(packet frame, uint32_t pause = 0); // also sends the frame's FCS
    void queue_page_data(packet data);

    void on_peer_signal_end();
    bool is_idle() const { return state_ == state::idle && queue_.empty(); }

private:
    static constexpr int v21_rate = 300;
    enum class state : uint8_t { idle, sending, pausing };
    struct item {
        std::optional<fax_control> control; // none if the item is only a pause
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
    void send_data();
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
    int64_t ahead_ = 0; // time that the modem still needs for the data sent, in 1/72000 s
    std::optional<uint32_t> measured_; // time stamp at which ahead_ was calculated
};

} // namespace tarv_os
