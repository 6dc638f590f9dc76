// Negotiation: from our offer through path and keys to running media.
#include "common/media/rtp/rtp_channel.h"

namespace tarv_os {

// ---- Our side

void rtp_channel::fingerprint_known(byte_view own) {
    ice_.initialize(sockets_.has_t38(), own);
}

void rtp_channel::ice_initialized(media_transport own) {
    own.failure = static_cast<uint8_t>(failure_);
    if (reports_to)
        reports_to->initialized(own);
}

void rtp_channel::local_config(const srtp_key&, const candidate_section& audio,
                               const candidate_section& t38) {
    ice_.abort_connect();
    ice_.update(audio, t38);
    dtmf_.finish();
    t38_.stop_timers();
    t38_.activate(false);
    rtcp_.stop_timer();
    started_ = awaits_keys_ = false;
    sockets_.set_primary(ice_.settings.primary);
}

// ---- The peer's side

void rtp_channel::media_config(const struct media_config& remote) {
    started_ = awaits_keys_ = false;
    if (remote.media_type == media_type::t38udp && !sockets_.has_t38())
        return config_failed(media_failure::no_t38);
    type_ = remote.media_type;
    multicast_ = {remote.multicast_addr, remote.multicast_port};
    keep_alive_ = remote.keep_alive;
    dtls_role_ = remote.dtls_role;
    peer_.set_signalled({remote.addr, remote.rtp_port, remote.rtcp_port}, type_, multicast_.port);
    if (reports_to)
        reports_to->source_changed();
    sender_.new_source();
    capture_.start(remote.addr);
    const bool has_keys = security_.set_keys(remote.own_key, remote.peer_key);
    set_payload_types(remote);
    if (carries_fax())
        rtcp_.start_fax();
    else if (carries_audio())
        fax_on_rtp_port_ = false;
    const candidate_section none;
    const candidate_section& peer = remote.peer_ice && !multicast_.port ? *remote.peer_ice : none;
    ice_.abort_connect();
    if (!has_keys)
        return security_.abort_connect();

    if (!peer.candidates.empty() && !ice_.settings.disabled)
        return ice_.connect(peer, {remote.ice_controlling, carries_fax()});
    const uint16_t port = sockets_.port_of(carries_fax() ? media_flow::t38 : media_flow::rtp);
    use_path({remote.local_addr, port}, peer.fingerprint.view(), remote.ice_controlling);
}

void rtp_channel::set_payload_types(const struct media_config& remote) {
    constexpr uint8_t default_digits = 101;
    rtp_payload_types& types = payload_types_;
    types.digits_sent = remote.dtmf_xmit_type ? remote.dtmf_xmit_type : default_digits;
    types.digits_received = remote.dtmf_recv_type ? remote.dtmf_recv_type : types.digits_sent;
    types.ignored = remote.ignored_type;
    if (carries_audio()) {
        const bool dynamic = remote.xmit_type && remote.recv_type;
        types.coder = media_type::static_payload_type(type_);
        types.sent = dynamic ? remote.xmit_type : types.coder;
        types.received = dynamic ? remote.recv_type : types.coder;
    }
    dtmf_.payload_type = types.digits_sent;
    receiver_.expect(types);
}

void rtp_channel::ice_connected(const ice_path& path, byte_view peer_fingerprint,
                                bool controlling) {
    if (ip_addr_is_any(path.remote.addr) || !path.remote.rtp)
        return config_failed(media_failure::no_path);
    sockets_.set_primary(family_of(path.remote.addr));
    peer_.set_found(path.remote);
    use_path(path.local.of(media_flow::rtp), peer_fingerprint, controlling);
}

void rtp_channel::use_path(const media_port& local, byte_view peer_fingerprint, bool controlling) {
    if (carries_fax())
        sockets_.receive_fax(local);
    else if (multicast_.port)
        sockets_.receive_multicast(multicast_);
    else
        sockets_.receive_rtp(local);
    awaits_keys_ = !peer_fingerprint.empty() && security_.has_dtls();
    if (awaits_keys_) {
        const tls_role by_ice = controlling ? tls_role::server : tls_role::client;
        return security_.connect(dtls_role_ == tls_role::none ? by_ice : dtls_role_,
                                 peer_fingerprint, {local, peer_.signalled()});
    }
    if (type_ != media_type::none) // until the media are known, a handshake may continue
        security_.abort_connect();
    start_media();
}

// A handshake may continue while the call negotiates again. Its end is then ignored: once the path
// is found, either the keys are known, or another handshake starts.
void rtp_channel::keys_agreed() {
    if (awaits_keys_)
        start_media();
}

void rtp_channel::handshake_failed() {
    if (awaits_keys_)
        config_failed(media_failure::no_keys);
}

void rtp_channel::start_media() {
    started_ = true;
    receiver_.source = {};
    if (carries_audio()) {
        rtcp_.start_reports();
        if (keep_alive_)
            sender_.keep_alive();
        dtmf_.send_waiting();
    } else if (carries_fax()) {
        t38_.activate(peer_.ports().rtp);
        trace = t38_.traced();
    }
}

void rtp_channel::config_failed(media_failure why) {
    failure_ = why;
    notify_user(channel_event_media_config_failed{static_cast<uint8_t>(why)});
}

} // namespace tarv_os
