#include "common/media/rtp/rtp_peer.h"

#include "common/os/kernel.h"

namespace tarv_os {

void rtp_peer::set_signalled(const media_ports& ports, uint8_t media_type, bool multicast) {
    if (current_source_ && rank(current_source_->at) && ports == signalled_ &&
        media_type == media_type_ && multicast == multicast_)
        return;
    const source_id former{current_source_ ? current_source_->at : ports_.of(media_flow::rtp),
                           ssrc};
    *this = {};
    ssrc = former.ssrc;
    former_ = former;
    ports_ = signalled_ = ports;
    media_type_ = media_type;
    multicast_ = multicast;
}

void rtp_peer::set_found(const media_ports& ports) {
    ports_ = signalled_ = ports;
    current_source_.reset();
    seen_at_signalled_address_ = symmetric_ = false;
}

bool rtp_peer::is_expected(const media_port& source) const {
    return source.addr == ports_.addr || ip_addr_is_any(ports_.addr);
}

// True for a connected socket, which checks the source itself.
static bool is_unnamed(const media_port& source) {
    return !source.port && ip_addr_is_any(source.addr);
}

bool rtp_peer::is_current_source(const media_port& source) const {
    const source_id& current = current_source_ ? *current_source_ : candidate_;
    return is_unnamed(source) || multicast_ || current.at == source;
}

bool rtp_peer::accept_rtp(const media_port& source, uint32_t source_ssrc, proof shown) {
    if (is_unnamed(source) || multicast_)
        return true;
    return accept({source, source_ssrc}, judge_audio({source, source_ssrc}, shown), shown);
}

bool rtp_peer::accept_fax(const media_port& source) {
    return accept({source}, judge_fax(source), proof::none);
}

bool rtp_peer::accept(const source_id& source, verdict judged, proof shown) {
    if (judged == verdict::rejected || judged == verdict::accepted)
        return judged == verdict::accepted;
    // The first packet of a new source passes. The next two are dropped, and the fourth makes the
    // source the peer.
    if (judged == verdict::peer_after_some_packets) {
        if (source != candidate_) {
            candidate_ = source;
            count_ = 2;
            return true;
        }
        // Late packets of the source before the last negotiation must not make it the peer again.
        const bool is_former = former_ == source_id{source.at, ssrc};
        const uint8_t not_enough = is_former ? 10 : 4;
        if (++count_ <= not_enough)
            return false;
    }
    follow(source, shown);
    return true;
}

rtp_peer::verdict rtp_peer::judge_audio(const source_id& source, proof shown) {
    constexpr uint32_t second = timestamps_per_second;
    if (!current_source_)
        return is_expected(source.at) ? verdict::peer : verdict::peer_after_some_packets;
    if (source.at == current_source_->at || outranks_current(source.at))
        return verdict::peer;
    if (source.at.addr == current_source_->at.addr || shown == proof::keys || may_be_late())
        return verdict::peer_after_some_packets;
    const uint32_t now = kernel::get_timestamp();
    const auto time_since = [now](std::optional<uint32_t>& begin) {
        if (!begin) // this is the first packet of another source
            begin = now;
        return now - *begin;
    };
    const uint32_t silence = time_since(silent_since_), absence = time_since(no_report_since_);
    if (silence < second / 2)
        return verdict::rejected;
    const bool is_gone = absence >= 10 * second;
    const bool has_moved = source.ssrc == current_source_->ssrc;
    return is_gone || has_moved ? verdict::peer : verdict::accepted;
}

// RTCP shows that a silent peer is still there: it has only muted its microphone. Without this
// check, another sender could replace a muted peer behind a NAT.
void rtp_peer::on_rtcp() {
    if (!seen_at_signalled_address_)
        no_report_since_.reset();
}

// A fax machine sends nothing while it receives a page. So unlike for audio, other sources aren't
// accepted after a silence.
rtp_peer::verdict rtp_peer::judge_fax(const media_port& source) const {
    if (!current_source_ && !is_expected(source))
        return verdict::peer_after_some_packets;
    const bool is_peer =
        !current_source_ || source.addr == current_source_->at.addr || outranks_current(source);
    return is_peer ? verdict::peer : verdict::rejected;
}

// Returns how likely the source is the peer. 0: unknown; such a source is replaced when packets
// arrive from a known address again.
int rtp_peer::rank(const media_port& source) const {
    if (source.addr == signalled_.addr)
        return source.port == signalled_.rtp ? 3 : 2;
    return source.addr == known_address_;
}

// If the peer has ever sent from the signalled address, we keep sending there, unless the new
// source has the keys. Otherwise an attacker could receive the audio while the peer is silent.
void rtp_peer::follow(const source_id& source, proof shown) {
    count_ = 1;
    silent_since_.reset();
    no_report_since_.reset();
    late_packets_left_ -= late_packets_left_ > 0;
    if (current_source_ && current_source_->at == source.at) {
        current_source_->ssrc = source.ssrc;
        return;
    }
    const auto& [addr, port] = source.at;
    if (!current_source_ || may_be_late() || shown == proof::keys ||
        (source.ssrc == current_source_->ssrc && rank(current_source_->at)))
        known_address_ = addr;
    current_source_ = source;
    if (addr == signalled_.addr) {
        seen_at_signalled_address_ = true;
        symmetric_ |= port == signalled_.rtp;
        ports_ = signalled_;
        if (symmetric_)
            ports_.rtp = port;
    } else if ((!seen_at_signalled_address_ || shown == proof::keys) &&
               !ip_addr_is_any(signalled_.addr)) {
        ports_.addr = addr;
        ports_.rtp = port;
    }
}

} // namespace tarv_os
