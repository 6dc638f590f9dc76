#include "common/media/rtp/rtp_security.h"

#include "common/os/debug.h"
#include "common/protocol/tls/rsa_event.h"

#include <cstring>

namespace tarv_os {

constexpr context_t rtp_engine = 3;
constexpr context_t rtcp_engine = 4;
// Remembers this many peers: a call may return to a former one, and several phones may ring.
constexpr size_t most_peers = 8;

rtp_security::engine::engine(serial& channel, dtls_user& user, context_t id, const char* name,
                             bool trace)
    : protocol(new dtls(user, id, name, channel.level(), trace)),
      timer(channel, [this] { protocol->timeout(); }) {}

rtp_security::rtp_security(serial& channel, rtp_security_user& user,
                           const rtp_channel_config& config, const media_services& services)
    : channel_(channel), user_(user), certificates_(services.certificates), rsa_(services.rsa),
      sending_(srtp_session_create({}, {})), receiving_(srtp_session_create({}, {})),
      budget_(config.mips), rtp_(channel, *this, rtp_engine, "SRTP", config.dtls_trace),
      rtcp_(channel, *this, rtcp_engine, "SRTCP", config.dtls_trace) {
    dtls_disabled = services.dtls_disabled || config.flags & channels::no_dtls;
}

rtp_security::~rtp_security() {
    delete_saved_session();
    release_budget();
}

// ---- Sessions

static srtp_key with_current_suite(srtp_key key) {
    if (key.suite == srtp_suite::old_aes128_32)
        key.suite = srtp_suite::aes128_32;
    return key;
}

bool rtp_security::set_keys(const srtp_key& own, const srtp_key& peer) {
    const auto known = [](const srtp_key& key) {
        return std::ranges::count(srtp_suites, key.suite, &srtp_term::value) != 0;
    };
    keys_.fill({with_current_suite(own), with_current_suite(peer)});
    if (protects() && !(known(keys_[0].own) && known(keys_[0].peer))) {
        user_.config_failed(media_failure::no_keys);
        return false;
    }
    make_sessions();
    return true;
}

std::shared_ptr<srtp_session> rtp_security::session_for(const std::array<srtp_key, 2>& of_peer) {
    const auto known = std::ranges::find(peer_sessions_, of_peer, &peer_session::keys);
    if (known != peer_sessions_.end()) {
        known->session->expect_new_sequence();
        return known->session;
    }
    if (peer_sessions_.size() == most_peers)
        peer_sessions_.erase(peer_sessions_.begin());
    peer_sessions_.push_back({of_peer, srtp_session_create(of_peer[0], of_peer[1])});
    return peer_sessions_.back().session;
}

void rtp_security::make_sessions() {
    const auto [rtp, rtcp] = protects() ? keys_ : key_pairs{};
    receiving_ = session_for({rtp.peer, rtcp.peer});
    sending_ = srtp_session_create(rtp.own, rtcp.own);
    if (!protects())
        return release_budget();
    if (budget_)
        return;
    if (const int cost = kernel::srtp_mips(); kernel::alloc_mips(cost))
        budget_ = cost;
    else
        user_.config_failed(media_failure::no_budget);
}

void rtp_security::release_budget() {
    if (budget_)
        kernel::free_mips(std::exchange(budget_, 0));
}

std::string rtp_security::description() const {
    const auto key_text = [](const char* side, const char* use, const srtp_key& key) {
        return lib_string(" %s_%s_key=%x|%x|%x|%u|********", side, use, key.tag, key.suite, key.mki,
                          key.mki_length);
    };
    const auto side_text = [&](const char* side, const srtp_key& rtp, const srtp_key& rtcp) {
        return key_text(side, "srtp", rtp) + (rtcp == rtp ? "" : key_text(side, "srtcp", rtcp));
    };
    if (!protects())
        return {};
    return "," + side_text("local", keys_[0].own, keys_[1].own) +
           side_text("remote", keys_[0].peer, keys_[1].peer);
}

// ---- The handshakes

rtp_security::engine& rtp_security::engine_of(context_t id) {
    return id == rtp_engine ? rtp_ : rtcp_;
}

void rtp_security::initialize() {
    rtp_.protocol->initialize(certificates_);
    rtcp_.protocol->initialize(certificates_);
}

void rtp_security::initialized(context_t id, byte_view fingerprint) {
    if (id == rtcp_engine)
        user_.fingerprint_known(fingerprint);
}

rtp_security::association* rtp_security::find(byte_view peer_fingerprint, const path& over) {
    const auto found = std::ranges::find_if(
        associations_, [&](const association& a) { return a.is(peer_fingerprint, over); });
    return found == associations_.end() ? nullptr : &*found;
}

void rtp_security::connect(tls_role own, byte_view peer_fingerprint, const path& over) {
    const bool same_peer = std::ranges::equal(peer_fingerprint_, peer_fingerprint);
    if (const association* known = find(peer_fingerprint, over)) {
        if (!same_peer || path_ != over)
            abort_connect(); // ends a handshake with another peer
        keys_ = known->keys;
        make_sessions();
        return user_.keys_agreed();
    }
    if (same_peer && path_ == over && handshaking_)
        return; // the same description again: both sides continue the handshake
    // A resumed TLS session has no certificate check, so the former peer could impersonate the new
    // one.
    if (!same_peer)
        delete_saved_session();
    peer_fingerprint_ = octets(peer_fingerprint);
    path_ = over;
    start_handshake(own);
    // A client that sends from another address would get a cookie that doesn't fit.
    const media_port peer = over.peer.of(media_flow::rtp);
    if (std::ranges::count(std::exchange(early_clients_, {}), peer) && own == tls_role::server)
        rtp_.protocol->request_hello(peer.addr, peer.port);
}

void rtp_security::start_handshake(tls_role own) {
    const byte_view peer = peer_fingerprint_;
    handshaking_ = own;
    new_keys_ = {};
    rtp_.protocol->connect(own, dtls_option::use_srtp, peer);
    rtcp_.protocol->connect(own, dtls_option::use_srtp, peer, dtls::start::paused);
}

void rtp_security::connected(context_t id) {
    if (id == rtp_engine)
        rtcp_.protocol->unpause();
}

void rtp_security::connection_closed(context_t, dtls_error) {
    handshaking_.reset();
    std::erase_if(associations_,
                  [&](const association& a) { return a.is(peer_fingerprint_, path_); });
}

void rtp_security::abort_connect() {
    handshaking_.reset();
    rtp_.protocol->abort_connect();
    rtcp_.protocol->abort_connect();
}

void rtp_security::close() {
    closed_ = true;
    rtp_.timer.stop();
    rtcp_.timer.stop();
}

bool rtp_security::receive(const media_arrival& arrival, const packet& datagram,
                           dtls::source from) {
    const engine& engine_used = arrival.flow == media_flow::rtcp ? rtcp_ : rtp_;
    // A phone to which the call is transferred may keep the DTLS role of its own earlier call. If
    // that is also our role, change ours.
    if (handshaking_ && &engine_used == &rtp_ &&
        rtp_.protocol->must_change_role(datagram, arrival.from.addr, arrival.from.port))
        start_handshake(handshaking_ == tls_role::client ? tls_role::server : tls_role::client);
    const bool taken =
        engine_used.protocol->recv(datagram, arrival.from.addr, arrival.from.port, from);
    if (!taken && &engine_used == &rtp_ && dtls::is_client_hello(datagram)) {
        std::erase(early_clients_, arrival.from); // a retransmission
        if (early_clients_.size() == most_peers)
            early_clients_.erase(early_clients_.begin());
        early_clients_.push_back(arrival.from);
    }
    return taken;
}

void rtp_security::send(context_t id, packet datagram) {
    user_.send_to_peer(id == rtp_engine ? media_flow::rtp : media_flow::rtcp, std::move(datagram));
}

void rtp_security::send_application_data(packet data) {
    rtp_.protocol->send_application_data(std::move(data));
}

void rtp_security::recv_application_data(context_t, packet data) {
    user_.dtls_deliver(std::move(data));
}

void rtp_security::use_srtp_result(context_t id, const srtp_key* own, const srtp_key* peer) {
    if (!own || !peer || !own->suite || !peer->suite) {
        handshaking_.reset();
        watch("_DTLS_SRTP_FAILED");
        release_budget();
        return user_.handshake_failed();
    }
    new_keys_[id == rtcp_engine] = {*own, *peer};
    if (!std::ranges::all_of(new_keys_, [](const key_pair& k) { return k.own.suite; }))
        return;
    handshaking_.reset();
    keys_ = new_keys_;
    watch("_DTLS_SRTP");
    make_sessions();
    if (associations_.size() == most_peers)
        associations_.erase(associations_.begin());
    associations_.push_back({peer_fingerprint_, path_, keys_});
    user_.keys_agreed();
}

std::optional<tls_secret> rtp_security::resume_session(byte_view id) {
    if (saved_.id.empty() || !std::ranges::equal(saved_.id, id))
        return {};
    return saved_.master_secret;
}

void rtp_security::delete_saved_session() {
    saved_.id = {};
    explicit_bzero(saved_.master_secret.data(), saved_.master_secret.size());
}

// ---- The RSA service. Without one the handshake times out.

static context_t last_rsa_request = 0; // shared by all channels

template <class Request>
void rtp_security::ask_rsa(context_t id, Request request) {
    if (closed_ || !rsa_.get())
        return;
    request.context = engine_of(id).request = ++last_rsa_request;
    ++open_requests_;
    channel_.send(rsa_, std::move(request));
}

void rtp_security::rsa_encrypt(context_t id, packet message, rsa_public_key key) {
    ask_rsa(id, rsa_event_encrypt{std::move(message), std::move(key)});
}

void rtp_security::rsa_decrypt(context_t id, packet ciphertext, rsa_private_key key) {
    ask_rsa(id, rsa_event_decrypt{std::move(ciphertext), std::move(key)});
}

void rtp_security::rsa_sign(context_t id, packet hash, rsa_private_key key) {
    ask_rsa(id, rsa_event_sign{std::move(hash), std::move(key)});
}

void rtp_security::rsa_verify(context_t id, packet hash, packet signature, rsa_public_key key) {
    ask_rsa(id, rsa_event_verify{std::move(hash), std::move(signature), std::move(key)});
}

dtls* rtp_security::answered(context_t request) {
    open_requests_ -= open_requests_ > 0;
    for (engine* asker : {&rtp_, &rtcp_})
        if (!closed_ && request && asker->request == request) {
            asker->request = 0;
            return asker->protocol.get();
        }
    return nullptr;
}

bool rtp_security::rsa_event(event& e) {
    const auto pass_on = [&]<class Result, class Value>(Value Result::*value,
                                                        void (dtls::*receive)(Value)) {
        Result* result = e.as<Result>();
        if (dtls* asker = result ? answered(result->context) : nullptr)
            (asker->*receive)(std::move(result->*value));
        return result != nullptr;
    };
    return pass_on(&rsa_event_encrypt_result::ciphertext, &dtls::rsa_encrypt_result) ||
           pass_on(&rsa_event_decrypt_result::message, &dtls::rsa_decrypt_result) ||
           pass_on(&rsa_event_sign_result::signature, &dtls::rsa_sign_result) ||
           pass_on(&rsa_event_verify_result::result, &dtls::rsa_verify_result);
}

} // namespace tarv_os
