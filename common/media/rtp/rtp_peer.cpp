#include "common/media/rtp/rtp_peer.h"

namespace tarv_os {

void rtp_peer::signalled(const media_ports& ports, bool multicast) {
    former_ = {ports_.of(media_flow::rtp), ssrc};
    ports_ = ports;
    multicast_ = multicast;
    learning_ = true;
    learnt_ = false;
}

bool rtp_peer::is_expected(const media_port& source) const {
    return source.addr == ports_.addr || ip_addr_is_any(ports_.addr);
}

bool rtp_peer::has_moved(const media_port& source) const {
    return !is_expected(source) || (learnt_ && source.port != ports_.rtp);
}

bool rtp_peer::admits_rtp(const media_port& source, uint32_t source_ssrc) {
    if (!learning_)
        return true;
    if (source.port && has_moved(source) && !multicast_)
        return count({source, source_ssrc});
    learning_ = switched_;
    return true;
}

bool rtp_peer::admits_fax(const media_port& source) {
    if (!is_expected(source))
        return learning_ && count({source});
    learning_ = switched_;
    return true;
}

bool rtp_peer::count(const source_id& stranger) {
    if (stranger != candidate_) {
        candidate_ = stranger;
        count_ = 2;
        return true;
    }
    const uint8_t needed = former_ == source_id{stranger.at, ssrc} ? 10 : 4;
    if (++count_ <= needed)
        return false;
    ports_.addr = stranger.at.addr;
    ports_.rtp = stranger.at.port;
    count_ = 1;
    switched_ = learnt_ = true;
    return true;
}

} // namespace tarv_os
