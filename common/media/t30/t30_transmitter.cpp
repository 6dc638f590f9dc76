#include "common/media/t30/t30_transmitter.h"

#include "common/media/t30/t30_capabilities.h"
#include "common/os/kernel.h"

namespace tarv_os {

constexpr int64_t units_a_tick = 1440, units_a_sample = 9;
// Duration of an octet at 1 bit/s; divide by the bit rate.
constexpr int64_t units_an_octet = 576000;

t30_transmitter::t30_transmitter(serial& owner, t30_transmitter_user& user,
                                 const labelled_trace& trace)
    : user_(user), trace_(trace), timer_(owner, [this] { timeout(); }) {}

void t30_transmitter::queue_signal(fax_indicator indicator, uint32_t pause) {
    queue_control(indicator, pause);
}

void t30_transmitter::queue_end(fax_field sig_end, uint32_t pause) {
    queue_control({sig_end, {}}, pause);
}

void t30_transmitter::queue_control(fax_control control, uint32_t pause) {
    trace_("Transmit control 0x%x with delay %ums.", control.word, pause * 20);
    queue({control, {}, pause});
}

void t30_transmitter::queue_pause(uint32_t pause) {
    trace_("Transmit delay %ums", pause * 20);
    queue({.pause = pause});
}

void t30_transmitter::queue_frame(packet frame, uint32_t pause) {
    queue({fax_control(fax_field::hdlc_data, {}), std::move(frame), pause});
}

void t30_transmitter::queue_page_data(packet data) {
    queue({fax_control(fax_field::t4_data, {}), std::move(data)});
}

void t30_transmitter::queue(item next) {
    queue_.push_back(std::move(next));
    if (rate_ != v21_rate || !user_.receives_v21())
        run();
}

void t30_transmitter::on_peer_signal_end() {
    if (rate_ == v21_rate && !queue_.empty())
        run();
}

void t30_transmitter::timeout() {
    if (state_ == state::idle)
        return trace_("Illegal queue-timeout.");
    if (std::exchange(state_, state::idle) == state::sending)
        send_data();
    run();
}

void t30_transmitter::run() {
    while (state_ == state::idle && !queue_.empty()) {
        current_ = std::move(queue_.front());
        queue_.pop_front();
        begin();
    }
    if (state_ != state::idle)
        return;
    if (std::exchange(ahead_, 0) > 0 && measured_) // the modem is still sending the last data
        return pause(1);
    measured_.reset();
    user_.transmit_ended();
}

void t30_transmitter::begin() {
    if (current_.is(fax_field::hdlc_data) || current_.is(fax_field::t4_data))
        return send_data();
    if (current_.control && current_.control->is_indicator()) {
        const fax_modem* modem = fax_modem::starting_with(current_.control->indicator());
        rate_ = modem ? modem->rate : v21_rate;
        carrier_ = modem ? modem->carrier : fax_carrier::v21;
        if (!modem) {
            ahead_ = 0;
            measured_.reset();
        }
        user_.transmit({*current_.control});
    } else if (current_.control) {
        user_.transmit({{current_.control->field(), carrier_}});
    }
    pause(current_.pause);
}

void t30_transmitter::pause(uint32_t ticks) {
    if (!ticks)
        return;
    state_ = state::pausing;
    timer_.start(ticks);
}

// Sends as much data as the modem transmits in one tick, minus what was sent too early.
void t30_transmitter::send_data() {
    const uint32_t now = kernel::get_timestamp();
    ahead_ -= units_a_sample * (now - measured_.value_or(now));
    measured_ = now;
    const bool v21 = rate_ == v21_rate;
    const uint32_t interval = v21 && ahead_ >= units_a_tick ? 2 : 1;
    const auto early = static_cast<int>(std::max<int64_t>(ahead_, 0) * rate_ / units_an_octet);
    // V.21 needs more than a tick for an octet, so it gets single octets, up to two ticks early.
    const int room = v21 ? ahead_ < 2 * units_a_tick : std::max(rate_ / 400 - early, 0);

    packet& data = current_.data;
    for (; current_.is(fax_field::t4_data) && data.length() < room && !queue_.empty() &&
           queue_.front().is(fax_field::t4_data);
         queue_.pop_front())
        data.join(std::move(queue_.front().data));
    if (const int length = std::min(room, data.length())) {
        user_.transmit({{current_.control->field(), carrier_}, data.copy_head(length)});
        data.drop_head(length);
        ahead_ += length * units_an_octet / rate_;
    }
    if (!data.empty()) {
        state_ = state::sending;
        return timer_.start(interval);
    }
    // Allow time for the FCS and flags, which the modem adds.
    if (current_.is(fax_field::hdlc_data)) {
        user_.transmit({{fax_field::hdlc_fcs_ok, carrier_}});
        ahead_ += (v21 ? 3 : 4) * units_an_octet / rate_;
        current_.pause += v21 ? 2 : 0;
    }
    pause(current_.pause);
}

} // namespace tarv_os
