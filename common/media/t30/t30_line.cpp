// Converts received signals to events for the states, and frames from the states to signals.
#include "common/media/t30/t30.h"

namespace tarv_os {

// After a longer pause, the end of a received signal counts as lost.
constexpr uint32_t longest_gap = 30 * ticks_per_second;

// ---- Receiving

void t30::receive(fax_message message) {
    // Limits the stored data. No frame or training check is longer, and the rest is dropped.
    constexpr int most_received = 65536;
    line_is_alive_ = true;
    if (message.control.is_indicator())
        return on_indicator(message.control);
    if (message.control.word >> 8 > static_cast<int>(fax_field::t4_sig_end))
        return trace_("Unknown control %u.", message.control.word);

    // The last data may arrive together with its end mark.
    const bool has_data = !message.data.empty();
    if (received_.length() < most_received)
        received_.join(std::move(message.data));
    switch (message.control.field()) {
    case fax_field::hdlc_data:
        return;
    case fax_field::hdlc_sig_end:
        return on_silence();
    case fax_field::hdlc_fcs_ok:
        return on_frame();
    case fax_field::hdlc_fcs_bad:
        return on_bad_frame();
    case fax_field::hdlc_fcs_ok_sig_end: {
        const uint32_t before = changes_;
        received_signal_ = fax_indicator::no_signal;
        transmitter_.on_peer_signal_end();
        on_frame();
        // If the frame hasn't changed the state, the state may wait for the end of the signal.
        if (changes_ == before)
            raise(input::no_signal);
        return;
    }
    case fax_field::hdlc_fcs_bad_sig_end:
        on_bad_frame();
        return on_silence();
    case fax_field::t4_data:
        return raise(input::page_data);
    case fax_field::t4_sig_end:
        if (has_data)
            raise(input::page_data);
        received_signal_ = fax_indicator::no_signal;
        raise(input::no_signal);
        received_ = {};
        return;
    }
}

void t30::on_indicator(fax_control control) {
    if (control.word > fax_control(fax_indicator::v17_14400_long_training).word)
        return trace_("Error: unknown control %u.", control.word);
    if (control.indicator() == fax_indicator::no_signal)
        return on_silence();
    received_signal_ = control.indicator();
    if (received_signal_ < fax_indicator::v21_preamble)
        return raise(received_signal_ == fax_indicator::cng ? input::cng : input::ced);
    if (!line_watch_)
        line_watch_.emplace(
            *this, [this] { check_line(); }, longest_gap);
    raise(static_cast<input>(static_cast<int>(input::v21) + static_cast<int>(received_signal_) -
                             static_cast<int>(fax_indicator::v21_preamble)));
}

// If nothing was received during a signal for too long, its end or the connection was lost. Then
// acts as if the signal had ended.
void t30::check_line() {
    const bool signal_is_on = received_signal_ != fax_indicator::no_signal;
    if (signal_is_on && std::exchange(line_is_alive_, false))
        return line_watch_->start(longest_gap);
    line_watch_.reset();
    if (signal_is_on)
        on_silence();
}

void t30::on_silence() {
    if (std::exchange(received_signal_, fax_indicator::no_signal) != fax_indicator::no_signal)
        raise(input::no_signal);
    received_ = {}; // clear the data only now: the event may check it as a training sequence
    transmitter_.on_peer_signal_end();
}

void t30::on_bad_frame() {
    ++fcs_errors_;
    received_ = {};
    raise(input::fcs_error);
}

void t30::on_frame() {
    constexpr int longest_frame = 1024;
    if (received_.length() > longest_frame)
        trace_("Received frame too big!");
    const std::string bytes = std::exchange(received_, {}).copy_head(longest_frame).str();
    t30_frame frame = t30_frame::read(bytes);
    if (frame.final)
        trace_("Frame final.");
    if (!frame.error.empty())
        return trace_("%s", frame.error);
    if (dis_seen_ && frame.x_bit == x_bit_ && !frame.event.is(input::crp)) {
        trace_("Valid DIS signal flag wrong.");
        frame.event.kind = input::wrong_x_bit;
    }
    for (size_t at = 0; at < bytes.size() && !frame.event.is(input::fcd); at += 16)
        trace_("%.*H", std::min<size_t>(16, bytes.size() - at), byte_view(bytes).subspan(at));
    raise(frame.event);
}

// ---- Sending

bool t30::send_frames(std::initializer_list<input> frames, uint32_t pause) {
    transmitter_.queue_signal(fax_indicator::v21_preamble, ticks_per_second);
    trace_("Switch on V.21.");
    for (const input kind : frames)
        queue_frame(kind);
    transmitter_.queue_end(fax_field::hdlc_sig_end, 0);
    transmitter_.queue_signal(fax_indicator::no_signal, pause);
    trace_("Switch off V.21.");
    return true;
}

void t30::queue_frame(input kind) {
    constexpr std::array<uint8_t, 20> no_special_features{0xdb};
    const t30_event frame(kind);
    std::vector<uint8_t> information;
    byte_writer out(information);
    if (frame.is(input::csi, input::cig, input::tsi) && identities_.local.empty())
        return;
    if (frame.is(input::nsc))
        return trace_("Transmit: wrong or unimplemented event (%s).", t30_name(kind));
    if (frame.is(input::csi, input::cig, input::tsi))
        out.bytes(t30_write_identity(identities_.local));
    else if (frame.is(input::nsf))
        out.bytes(no_special_features);
    else if (frame.is(input::dis, input::dtc))
        out.bytes(capabilities_.dis());
    else if (frame.is(input::dcs))
        out.bytes(capabilities_.dcs());
    else if (frame.is(input::ctc))
        out.bytes(capabilities_.dcs().first(2));
    else if (frame.is_pps())
        out.bytes(blocks_out_->pps_counters());
    else if (frame.is(input::ppr))
        out.bytes(block_receiver().ppr_map());

    packet whole = t30_frame_of(kind, information, x_bit_);
    trace_("Transmit event %s: %.*H.", t30_name(kind), whole.length(), byte_view(whole.str()));
    transmitter_.queue_frame(std::move(whole));
}

// ---- The calling tone

bool t30::start_cng() {
    tone_on_ = true;
    transmit({fax_indicator::cng});
    trace_("CNG started.");
    return stay(cng_timer_, ticks_per_second / 2);
}

void t30::on_cng_timer() {
    if (!std::exchange(tone_on_, false))
        return raise(input::cng_pause);
    transmit({fax_indicator::no_signal});
    trace_("CNG stopped.");
    cng_timer_.start(3 * ticks_per_second);
}

void t30::stop_cng() {
    if (std::exchange(tone_on_, false))
        transmit({fax_indicator::no_signal});
    cng_timer_.stop();
}

} // namespace tarv_os
