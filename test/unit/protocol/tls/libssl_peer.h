// OpenSSL's libssl as the other end of a TLS or DTLS connection, for tests.
#pragma once

#include "common/lib/crypto/openssl.h" // must precede all OpenSSL headers

#include "test/unit/protocol/tls/rsa_key.h"

#include <openssl/err.h>
#include <openssl/srtp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <memory>

namespace tarv_os {

namespace detail {
template <auto release>
struct openssl_deleter {
    template <class T>
    void operator()(T* object) const {
        release(object);
    }
};
} // namespace detail
template <class T, auto release>
using openssl_ptr = std::unique_ptr<T, detail::openssl_deleter<release>>;
using libssl_session = openssl_ptr<SSL_SESSION, SSL_SESSION_free>;

inline openssl_ptr<EVP_PKEY, EVP_PKEY_free> libssl_test_key() {
    auto at = reinterpret_cast<const uint8_t*>(rsa_key_der.data());
    return openssl_ptr<EVP_PKEY, EVP_PKEY_free>(
        d2i_PrivateKey(EVP_PKEY_RSA, nullptr, &at, static_cast<long>(rsa_key_der.size())));
}

// A self-signed certificate for test_rsa_key().
inline const std::string& test_certificate() {
    static const std::string der = [] {
        const openssl_ptr<X509, X509_free> made(X509_new());
        const auto key = libssl_test_key();
        X509_NAME* name = X509_get_subject_name(made.get());
        X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                                   reinterpret_cast<const uint8_t*>("test"), -1, -1, 0);
        X509_set_issuer_name(made.get(), name);
        X509_gmtime_adj(X509_getm_notBefore(made.get()), 0);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
        X509_set_pubkey(made.get(), key.get());
        X509_sign(made.get(), key.get(), EVP_sha256());
        std::string bytes(i2d_X509(made.get(), nullptr), '\0');
        auto* at = reinterpret_cast<uint8_t*>(bytes.data());
        i2d_X509(made.get(), &at);
        return bytes;
    }();
    return der;
}

// Both sides use the test certificate. The test passes their data from one to the other in memory.
class libssl_peer {
public:
    enum class role : uint8_t { client, server };

    struct settings {
        int version = TLS1_1_VERSION; // or DTLS1_VERSION, the only supported version of DTLS
        const char* ciphers = "AES256-SHA";
        bool asks_for_certificate = false; // a server requests a certificate of its client
        const char* srtp_profiles = nullptr;
        SSL_SESSION* session = nullptr; // resumed by a client, or remembered by a server
    };

    libssl_peer(role side, const settings& s)
        : context_(SSL_CTX_new(s.version == DTLS1_VERSION ? DTLS_method() : TLS_method())) {
        SSL_CTX* context = context_.get();
        SSL_CTX_set_min_proto_version(context, s.version);
        SSL_CTX_set_max_proto_version(context, s.version);
        SSL_CTX_set_cipher_list(context, (std::string(s.ciphers) + ":@SECLEVEL=0").c_str());
        SSL_CTX_use_PrivateKey(context, libssl_test_key().get());
        SSL_CTX_use_certificate_ASN1(context, static_cast<int>(test_certificate().size()),
                                     reinterpret_cast<const uint8_t*>(test_certificate().data()));
        SSL_CTX_set_session_id_context(context, reinterpret_cast<const uint8_t*>("test"), 4);
        if (s.asks_for_certificate)
            SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                               // Accepts the self-signed certificate.
                               [](int, X509_STORE_CTX*) { return 1; });
        SSL_CTX_set_cookie_generate_cb(context, [](SSL*, uint8_t* cookie, unsigned* length) {
            *length = static_cast<unsigned>(std::string_view("biscuit").copy(
                reinterpret_cast<char*>(cookie), DTLS1_COOKIE_LENGTH));
            return 1;
        });
        SSL_CTX_set_cookie_verify_cb(context, [](SSL*, const uint8_t* cookie, unsigned length) {
            return static_cast<int>(byte_view(cookie, length).size() == 7);
        });
        if (s.srtp_profiles)
            SSL_CTX_set_tlsext_use_srtp(context, s.srtp_profiles);

        ssl_.reset(SSL_new(context));
        in_ = BIO_new(BIO_s_mem());
        out_ = BIO_new(BIO_s_mem());
        BIO_set_mem_eof_return(in_, -1); // an empty buffer isn't the end of the stream
        SSL_set_bio(ssl_.get(), in_, out_);
        if (s.version == DTLS1_VERSION) // our DTLS servers send no renegotiation_info
            SSL_set_options(ssl_.get(), SSL_OP_NO_QUERY_MTU | SSL_OP_COOKIE_EXCHANGE |
                                            SSL_OP_LEGACY_SERVER_CONNECT);
        SSL_set_mtu(ssl_.get(), 1200);
        side == role::client ? SSL_set_connect_state(ssl_.get()) : SSL_set_accept_state(ssl_.get());
        if (s.session)
            side == role::client ? SSL_set_session(ssl_.get(), copy(s.session).get())
                                 : SSL_CTX_add_session(context, copy(s.session).get());
    }

    // Accepts data from the other side, and returns the data for it, which may be empty.
    std::string talk(std::string_view from_other_side = {}) {
        if (!from_other_side.empty())
            BIO_write(in_, from_other_side.data(), static_cast<int>(from_other_side.size()));
        char buffer[2000];
        ERR_clear_error();
        for (int n; (n = SSL_read(ssl_.get(), buffer, sizeof buffer)) > 0;)
            received.append(buffer, n);
        if (const char* reason = ERR_reason_error_string(ERR_peek_error())) {
            const char* alert = strstr(reason, "alert "); // OpenSSL's versions differ before it
            error = alert ? alert : reason;
        }
        char* data;
        const long length = BIO_get_mem_data(out_, &data);
        std::string sent(data, length);
        BIO_reset(out_);
        return sent;
    }
    std::string write(std::string_view data) {
        SSL_write(ssl_.get(), data.data(), static_cast<int>(data.size()));
        return talk();
    }
    std::string close() {
        SSL_shutdown(ssl_.get());
        return talk();
    }

    bool connected() const { return SSL_is_init_finished(ssl_.get()); }
    bool closed_by_other_side() const {
        return SSL_get_shutdown(ssl_.get()) & SSL_RECEIVED_SHUTDOWN;
    }
    libssl_session session() { return copy(SSL_get_session(ssl_.get())); }
    SSL* ssl() { return ssl_.get(); } // for special needs of single tests

    std::string received; // application data
    std::string error;    // last error

private:
    // Copies a session, because the sessions of a closed peer can't be resumed.
    static libssl_session copy(const SSL_SESSION* session) {
        return libssl_session(SSL_SESSION_dup(session));
    }

    openssl_ptr<SSL_CTX, SSL_CTX_free> context_;
    openssl_ptr<SSL, SSL_free> ssl_;
    BIO* in_ = nullptr;  // owned by ssl_
    BIO* out_ = nullptr; // owned by ssl_
};

} // namespace tarv_os
