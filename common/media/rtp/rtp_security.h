// The keys of an RTP channel: from signalling (SDES) or from DTLS handshakes (RFC 5764).
#pragma once

#include "common/media/media_channel.h"
#include "common/media/media_flow.h"
#include "common/os/callback_timer.h"
#include "common/protocol/tls/dtls.h"
#include "common/protocol/tls/srtp_session.h"

namespace tarv_os {

class rtp_security_user {
public:
    virtual void fingerprint_known(byte_view own) = 0; // empty if DTLS is unavailable
    virtual void send_to_peer(media_flow flow, packet datagram) = 0;
    virtual void dtls_deliver(packet data) = 0;
    virtual void keys_agreed() = 0;
    virtual void handshake_failed() = 0;
    virtual void config_failed(media_failure why) = 0;

protected:
    ~rtp_security_user() = default;
};

// Owns the SRTP sessions with their processing budget, and two DTLS engines: for RTP and for RTCP.
class rtp_security final : dtls_user {
public:
    rtp_security(serial& channel, rtp_security_user& user, const rtp_channel_config& config,
                 const media_services& services);
    ~rtp_security();

    // Sets the keys from signalling. If either is missing, media isn't encrypted. Returns false if
    // a suite is unknown: then no media may be sent.
    bool set_keys(const srtp_key& own, const srtp_key& peer);
    bool protects() const { return keys_[0].own.suite && keys_[0].peer.suite; }
    srtp_session& sending() { return *sending_; }
    srtp_session& receiving() { return *receiving_; }
    std::string description() const; // text for dumps, without the secrets

    // ---- DTLS

    void initialize(); // calls fingerprint_known() immediately
    bool has_dtls() const { return !dtls_disabled; }
    struct path {
        media_port own;
        media_ports peer;
        friend bool operator==(const path&, const path&) = default;
    };
    // Agrees on keys by DTLS, and then calls keys_agreed() or handshake_failed(). After an earlier
    // handshake with the same certificate on the same path, uses those keys again (RFC 5763,
    // section 6.6).
    void connect(tls_role own, byte_view peer_fingerprint, const path& over = {});
    void abort_connect();
    bool receive(const media_arrival& arrival, const packet& datagram, // false: it isn't DTLS
                 dtls::source from = dtls::source::expected);
    void send_application_data(packet data);

    bool rsa_event(event& e); // false for any other event
    void close();
    bool awaits_rsa() const { return open_requests_; }

private:
    struct engine {
        engine(serial& channel, dtls_user& user, context_t id, const char* name, bool trace);
        std::unique_ptr<dtls> protocol;
        callback_timer timer;
        context_t request = 0; // the request that the RSA service is working on
    };
    struct key_pair {
        srtp_key own, peer;
    };
    using key_pairs = std::array<key_pair, 2>; // for RTP, then for RTCP

    // Keys agreed on with a peer. The call may return to that peer, for example from music on hold.
    struct association {
        octets fingerprint;
        path over;
        key_pairs keys;

        bool is(byte_view of, const path& on) const {
            return std::ranges::equal(fingerprint, of) && over == on;
        }
    };

    // The SRTP session for the packets of one peer. It is kept because the packet numbers continue
    // if the call returns to that peer.
    struct peer_session {
        std::array<srtp_key, 2> keys; // for RTP, then for RTCP
        std::shared_ptr<srtp_session> session;
    };

    engine& engine_of(context_t id);
    association* find(byte_view peer_fingerprint, const path& over); // null for none
    void start_handshake(tls_role own);
    void make_sessions();
    std::shared_ptr<srtp_session> session_for(const std::array<srtp_key, 2>& of_peer);
    void release_budget();
    template <class Request>
    void ask_rsa(context_t id, Request request);
    dtls* answered(context_t request); // null if no engine waits for the answer

    void initialized(context_t id, byte_view fingerprint) override;
    void connected(context_t id) override;
    void connection_closed(context_t, dtls_error) override;
    void send(context_t id, packet datagram) override;
    void recv_application_data(context_t, packet data) override;
    void timer_start(context_t id, uint32_t ticks) override { engine_of(id).timer.start(ticks); }
    void timer_stop(context_t id) override { engine_of(id).timer.stop(); }
    void use_srtp_result(context_t id, const srtp_key* own, const srtp_key* peer) override;
    void rsa_encrypt(context_t id, packet message, rsa_public_key key) override;
    void rsa_decrypt(context_t id, packet ciphertext, rsa_private_key key) override;
    void rsa_sign(context_t id, packet hash, rsa_private_key key) override;
    void rsa_verify(context_t id, packet hash, packet signature, rsa_public_key key) override;
    tls_saved_session get_session() override { return saved_; }
    void save_session(const tls_saved_session& session) override { saved_ = session; }
    std::optional<tls_secret> resume_session(byte_view id) override;
    void delete_saved_session();

    serial& channel_;
    rtp_security_user& user_;
    certificate_manager* const certificates_;
    const serial_ref rsa_;

    key_pairs keys_;
    std::unique_ptr<srtp_session> sending_;
    std::shared_ptr<srtp_session> receiving_;
    std::vector<peer_session> peer_sessions_;
    int budget_;

    engine rtp_, rtcp_;
    // The TLS session of the RTP handshake, which the one for RTCP resumes.
    tls_saved_session saved_;
    octets peer_fingerprint_; // the peer's certificate in the last handshake
    path path_;
    std::optional<tls_role> handshaking_; // our role; none when no handshake is running
    // The senders of the last ClientHellos that arrived before our handshake began. A phone may
    // start its handshake while it rings, but signalling gives us its address only with the answer.
    // Its next hello may follow 8 s later, and a server waits only 5 s. The hellos themselves
    // aren't kept: an attacker could forge one that ends the handshake.
    std::vector<media_port> early_clients_;
    key_pairs new_keys_; // from the current handshakes: first for RTP, then for RTCP
    std::vector<association> associations_;
    uint32_t open_requests_ = 0;
    bool closed_ = false;
};

} // namespace tarv_os
