#include "common/media/rtp/rtp_receiver.h"

#include "common/lib/format.h"
#include "common/media/rtp/rtp_dtmf.h"
#include "common/os/kernel.h"
#include "common/protocol/tls/srtp_session.h"
#include "common/voip/ph_event.h"

namespace tarv_os {

constexpr uint32_t alarming_run = 10; // number of consecutive bad packets

rtp_receiver::rtp_receiver(serial& channel, rtp_stream_user& user, rtp_peer& peer)
    : user_(user), peer_(peer), loss_timer_(channel, [this] { check_loss(); }) {}

void rtp_receiver::expect(const rtp_payload_types& types) {
    types_ = types;
    wrong_types_ = forged_ = 0;
}

bool rtp_receiver::unprotect(packet& datagram, srtp_session& session) {
    const bool good = session.unprotect_rtp(datagram);
    if (good && forged_ < alarming_run)
        forged_ = 0;
    else if (!good && ++forged_ == alarming_run)
        user_.alarm_once(media_alarm::srtp, "SRTP authentication failed");
    return good;
}

void rtp_receiver::receive(packet datagram, const media_port& from, bool was_protected) {
    rtp_header header;
    if (!header.take_from(datagram) || (was_protected && may_be_copy(header, from)))
        return;
    const auto proof = was_protected ? rtp_peer::proof::keys : rtp_peer::proof::none;
    if (!peer_.accept_rtp(from, header.ssrc, proof))
        return;
    if (std::exchange(peer_.ssrc, header.ssrc) != header.ssrc)
        source = {};
    count(header.sequence);

    const uint8_t type = header.type();
    if (type == types_.digits_sent || type == types_.digits_received)
        return on_digit(datagram, header.timestamp);
    if (type == rtp_comfort_noise || (type && type == types_.ignored))
        return;
    if (type != types_.received) {
        if (++wrong_types_ == alarming_run)
            user_.alarm_once(media_alarm::wrong_payload_type, "Wrong Payload Type received");
        return;
    }
    if (wrong_types_ < alarming_run)
        wrong_types_ = 0;
    measure_jitter(header.timestamp);
    user_.play(std::move(datagram), header.timestamp,
               types_.coder | (header.marked_type & rtp_marker));
}

bool rtp_receiver::may_be_copy(const rtp_header& header, const media_port& from) const {
    const bool is_newest = static_cast<int16_t>(header.sequence - source.highest_sequence) > 0;
    return source.is_active && header.ssrc == peer_.ssrc && !is_newest &&
           !peer_.is_current_source(from);
}

void rtp_receiver::count(uint16_t sequence) {
    if (!std::exchange(source.is_active, true))
        source.highest_sequence = uint32_t{sequence} - 1;
    ++packets_;
    const bool repeated = std::exchange(history_[sequence % history_.size()], sequence) == sequence;
    const int step = static_cast<int16_t>(sequence - source.highest_sequence);
    if (step > 0) {
        source.highest_sequence += step;
        const int lost = std::exchange(has_ignored_, false) ? 0 : step - 1;
        lost_ += lost;
        return note_loss(lost);
    }
    if (!repeated) { // the packet was only late, and had been counted as lost
        if (lost_)
            --lost_;
        if (recently_lost_)
            --recently_lost_;
    }
}

void rtp_receiver::measure_jitter(uint32_t timestamp) {
    constexpr int64_t too_late = 1600; // such a packet can't be played, so it counts as lost
    const uint32_t now = kernel::get_timestamp();
    const uint32_t arrival = std::exchange(source.last_arrival, now);
    const uint32_t sent = std::exchange(source.last_timestamp, timestamp);
    if (!arrival)
        return;
    const int64_t deviation =
        std::abs(int64_t{static_cast<int32_t>((now - arrival) - (timestamp - sent))});
    if (deviation > too_late)
        note_loss(1);
    source.jitter += static_cast<int32_t>((deviation - source.jitter) >> 4);
}

// All packets of one digit have the same time stamp, and its start and end are sent several times.
// Reports the start and the end only once.
void rtp_receiver::on_digit(const packet& payload, uint32_t timestamp) {
    telephone_event read;
    if (!read.read(payload))
        return;
    const bool known = timestamp == digit_timestamp_;
    if (read.end ? !known || digit_ended_ : known)
        return;
    digit_timestamp_ = timestamp;
    digit_ended_ = read.end;
    if (read.digit() && read.end)
        user_.notify_user(ph_event_dtmf_near{read.digit()});
    else if (read.digit())
        user_.notify_user(ph_event_dtmf_near_start{read.digit()});
}

// ---- Audible loss

void rtp_receiver::note_loss(uint32_t count) {
    constexpr uint32_t sequence_restart = 3000; // such a jump is no loss (RFC 3550, section A.1)
    if (!count || count >= sequence_restart || user_.has_alarmed())
        return;
    if (!recently_lost_) {
        loss_timer_.start(10 * ticks_per_second);
        packets_before_ = packets_;
    }
    recently_lost_ += count;
}

// Raises an alarm if more than one packet in 30 was lost in the ten seconds since the first loss.
// Compares with the last 500 packets at least, so that a single loss after a pause raises no alarm.
void rtp_receiver::check_loss() {
    constexpr uint32_t usual_packets = 500;
    const uint32_t lost = std::exchange(recently_lost_, 0);
    const uint32_t recent = std::min(packets_, std::max(packets_ - packets_before_, usual_packets));
    if (recent >= 30 * lost)
        return;
    const uint32_t percent = lost * 100 / std::max(lost, recent);
    user_.alarm_once(media_alarm::loss,
                     lib_string("Excessive loss of Data (%u%%/10s)", percent).c_str());
}

} // namespace tarv_os
