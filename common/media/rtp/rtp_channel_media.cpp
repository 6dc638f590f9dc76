// Sending and receiving of datagrams.
#include "common/media/rtp/rtp_channel.h"

namespace tarv_os {

void rtp_channel::sendrecv() {
    direction_ = {};
    if (connected_since_) // the time on hold doesn't count, because no media was expected
        connected_since_ = kernel::get_timestamp();
}

void rtp_channel::alarm_once(media_alarm code, const char* text) {
    if (!std::exchange(alarmed_, true))
        alarm(code, text);
}

// ---- Out

void rtp_channel::ph_send(packet data, uint32_t timestamp, uint32_t payload_type) {
    if (carries_audio())
        send_audio(std::move(data), timestamp, payload_type);
    else if (carries_data())
        sctp_.sctp_send_application_data(std::move(data));
}

void rtp_channel::send_audio(packet data, uint32_t timestamp, uint32_t payload_type) {
    const bool noise = payload_type == rtp_comfort_noise;
    const socket* via = sockets_.of(media_flow::rtp);
    const bool may_send =
        started_ && direction_.sends && via && !ip_addr_is_multicast(via->local_addr);
    const bool is_agreed = noise || (payload_type & 0x7f) == payload_types_.coder;
    if (dtmf_.replaces_audio(timestamp) || !carries_audio() || !may_send || !is_agreed)
        return;
    sender_.wrap_audio(
        data, noise ? rtp_comfort_noise : payload_types_.sent | (payload_type & rtp_marker),
        timestamp);
    capture_.record_sent(data);
    send_protected(media_flow::rtp, std::move(data));
}

void rtp_channel::rtp_dtmf(char digit) {
    if (dtmf_.add(digit) && started_)
        dtmf_.send_waiting();
}

void rtp_channel::ph_fax_send(uint16_t control, packet data) {
    if (sockets_.of(media_flow::t38))
        t38_.send({fax_control(control), std::move(data)});
}

// Drops the packet while the keys of a new negotiation aren't known. Reports and digits may still
// be due from before.
void rtp_channel::send_protected(media_flow flow, packet plain) {
    srtp_session& session = security_.sending();
    if (started_ &&
        (flow == media_flow::rtcp ? session.protect_rtcp(plain) : session.protect_rtp(plain)))
        send_to_peer(flow, std::move(plain));
}

void rtp_channel::send_to_peer(media_flow flow, packet datagram) {
    sockets_.send_to(flow, peer_.ports().of(flow), std::move(datagram));
}

// ---- In

void rtp_channel::on_datagram(const media_arrival& arrival, event& e) {
    // A connected socket has already checked the source.
    auto* const checked = e.as<socket_event_recv_result>();
    packet datagram =
        std::move(checked ? checked->data : e.as<socket_event_recvfrom_result>()->data);

    // Some peers send fax to the port to which they sent audio. Their fax starts with an indicator,
    // which is shorter than the last audio packets.
    const bool fax =
        arrival.flow == media_flow::t38 || (arrival.flow == media_flow::rtp && carries_fax());
    if (fax && arrival.flow == media_flow::rtp) {
        fax_on_rtp_port_ |= datagram.length() <= rtp_header::size;
        if (!fax_on_rtp_port_)
            return;
    }
    if (fax && checked)
        return t38_.receive(std::move(datagram));
    // A single forged message can end a DTLS handshake. So with ICE, accept DTLS only from the
    // peer's candidates: both sides may briefly use different ones. Without ICE, accept it from any
    // address, because the peer may be behind a NAT.
    const bool is_expected = checked || peer_.is_expected(arrival.from);
    const bool of_peer = is_expected || ice_.may_be_peer(arrival.from.addr);
    const auto source = is_expected ? dtls::source::expected : dtls::source::other;
    if (ice_.receive(arrival, datagram))
        return;
    if (of_peer && security_.receive(arrival, datagram, source))
        return;

    if (fax) {
        // During an audio call, the fax port must not learn new addresses: an attacker could send
        // to it and divert the audio, even encrypted audio.
        if (carries_fax() ? peer_.accept_fax(arrival.from) : peer_.is_expected(arrival.from))
            t38_.receive(std::move(datagram));
    } else if (arrival.flow == media_flow::rtp) {
        on_rtp(arrival, std::move(datagram));
    } else if (reports_to && (checked || arrival.from.addr == peer_.ports().addr)) {
        peer_.on_rtcp();
        rtcp_.receive(std::move(datagram), security_.receiving());
    }
}

void rtp_channel::on_rtp(const media_arrival& arrival, packet datagram) {
    if (!direction_.receives)
        return receiver_.ignore();
    if (!reports_to || !started_ || !carries_audio() ||
        !receiver_.unprotect(datagram, security_.receiving()))
        return;
    capture_.record_received(datagram);
    receiver_.receive(std::move(datagram), arrival.from, security_.protects());
}

void rtp_channel::play(packet data, uint32_t timestamp, uint32_t payload_type) {
    if (reports_to)
        reports_to->ph_recv(std::move(data), timestamp, payload_type);
}

void rtp_channel::dtls_deliver(packet data) {
    if (carries_data())
        sctp_.receive(data);
}

void rtp_channel::t38_deliver(fax_message message) {
    receiver_.count_fax();
    if (reports_to)
        reports_to->ph_fax_recv(message.control.word, std::move(message.data));
}

} // namespace tarv_os
