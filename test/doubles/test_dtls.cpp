#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/protocol/tls/dtls.h"
#include "test/events/voip_values.h"

#include <algorithm>

namespace tarv_os {

static std::vector<uint8_t> hex_attribute(const script_element& element, const char* name) {
    std::vector<uint8_t> bytes(128);
    bytes.resize(str::hex_to_bytes(element.attribute(name), bytes));
    return bytes;
}

// Compares an attribute with the actual bytes. An attribute that the script leaves out is not
// compared.
static bool differs(const script_element& element, const char* name, byte_view actual) {
    return element.has(name) && !std::ranges::equal(hex_attribute(element, name), actual);
}

static bool is_true(const script_element& element, const char* name) {
    bool value = false;
    test_read_attr_bool(value, element, name);
    return value;
}

// ---- Keys

[[noreturn]] static void fail_key(const char* side, const srtp_key* key, const char* difference) {
    remark(key ? lib_string("came: <%s mode=\"%s\">%.*H</%s>", side, srtp_mode(*key).c_str(),
                            key->material.size(), key->material, side)
               : lib_string("came: no %s key", side));
    fail(lib_string("%s %s", side, difference).c_str());
}

static void check_key(const script_element& step, const char* side, const srtp_key* key) {
    const script_element expected = step.child(side);
    if (!key && !expected)
        return;
    if (!key || !expected || srtp_mode(*key) != str::view(expected.attribute("mode")) || key->mki ||
        key->mki_length)
        fail_key(side, key, "key mismatch");
    std::string material = test_read_hex_data(expected);
    material.resize(key->material.size());
    if (!std::ranges::equal(byte_view(material), key->material))
        fail_key(side, key, "key data mismatch");
}

// ---- The engine

// Owns one DTLS engine, which the script drives and whose calls it checks. RSA results are computed
// immediately and kept until the script passes them to the engine.
static class test_dtls final : public test_object, public dtls_user {
public:
    test_dtls()
        : test_object("test_dtls"),
          engine_(std::make_unique<dtls>(*this, 0, "test_dtls", 0, true)) {}

    void exe(const script_element& step) override;

private:
    void connect(const script_element& element);

    void initialized(context_t, byte_view fingerprint) override {
        const script_element step = expect_call("initialized", wrong_chk);
        const auto expected = hex_attribute(step, "fingerprint");
        if (std::ranges::equal(expected,
                               fingerprint.first(std::min(expected.size(), fingerprint.size()))))
            return;
        debug::printf("%.*H", expected.size(), expected);
        debug::printf("%.*H", fingerprint.size(), fingerprint);
        fail("fingerprint mismatch");
    }
    void connected(context_t) override { expect_call("connected", wrong_chk); }
    void connection_closed(context_t, dtls_error error) override {
        const std::string came = lib_string("error=\"%u\"", error);
        const script_element step = the_test->next_step_of(name()).child("connection_closed");
        if (!step)
            unexpected_call("connection_closed", {}, wrong_chk, came.c_str());
        uint32_t expected = 0;
        test_read_attr_flags(expected, step, "error");
        if (expected != static_cast<uint32_t>(error)) {
            remark("came: " + came);
            fail("error value mismatch");
        }
    }
    void send(context_t, packet datagram) override { check_data("send", datagram); }
    void recv_application_data(context_t, packet data) override {
        check_data("recv_application_data", data);
    }
    void check_data(const char* call, const packet& data) {
        const script_element step = the_test->next_step_of(name()).child(call);
        if (step && test_packet_equal(test_read_packet(step.child("data")), data))
            return;
        if (step)
            debug::dump_packet(data);
        else
            debug::printf("<chk obj=\"%s\"><%s/></chk>", name(), call);
        remark(lib_string("came: <chk obj=\"%s\"><%s>%s</%s></chk>", name(), call,
                          test_packet_source("data", data), call));
        fail(step ? "data mismatch" : wrong_chk);
    }
    void timer_start(context_t, uint32_t) override { expect_call("timer_start", wrong_chk); }
    void timer_stop(context_t) override { expect_call("timer_stop", wrong_chk); }
    void use_srtp_result(context_t, const srtp_key* local, const srtp_key* remote) override {
        const script_element step = expect_call("use_srtp_result", wrong_chk);
        check_key(step, "local", local);
        check_key(step, "remote", remote);
    }

    void rsa_encrypt(context_t, packet message, rsa_public_key key) override {
        ciphertext_ = rsa_encrypt_packet(message, key);
    }
    void rsa_decrypt(context_t, packet ciphertext, rsa_private_key key) override {
        message_ = rsa_decrypt_packet(ciphertext, key);
    }
    void rsa_sign(context_t, packet hash, rsa_private_key key) override {
        signature_ = tarv_os::rsa_sign(hash, key);
    }
    void rsa_verify(context_t, packet hash, packet signature, rsa_public_key key) override {
        verified_ = tarv_os::rsa_verify(hash, signature, key);
    }

    tls_saved_session get_session() override {
        const script_element step = expect_call("get_session", wrong_chk);
        const auto id = hex_attribute(step, "session_id");
        tls_saved_session session;
        if (!id.empty() && read_secret(step, session.master_secret))
            session.id = octets(id);
        return session;
    }
    void save_session(const tls_saved_session& session) override {
        const std::string actual =
            lib_string("session_id=\"%.*H\" master_secret=\"%.*H\"", session.id.size(), session.id,
                       session.master_secret.size(), session.master_secret);
        const script_element step = the_test->next_step_of(name()).child("save_session");
        if (!step)
            unexpected_call("save_session", actual, wrong_chk);
        if (differs(step, "session_id", session.id))
            unexpected_call("save_session", actual, "session id mismatch");
        if (differs(step, "master_secret", session.master_secret))
            unexpected_call("save_session", actual, "master secret mismatch");
    }
    std::optional<tls_secret> resume_session(byte_view id) override {
        const script_element step = expect_call("resume_session", wrong_chk);
        if (differs(step, "session_id", id))
            unexpected_call("resume_session",
                            lib_string("session_id=\"%.*H\" master_secret=\"\"", id.size(), id),
                            "session id mismatch");
        tls_secret secret;
        return read_secret(step, secret) ? std::optional(secret) : std::nullopt;
    }
    static bool read_secret(const script_element& step, tls_secret& secret) {
        const auto bytes = hex_attribute(step, "master_secret");
        if (bytes.size() != secret.size())
            return false;
        std::ranges::copy(bytes, secret.begin());
        return true;
    }

    const std::unique_ptr<dtls> engine_;
    packet ciphertext_;
    packet message_;
    packet signature_;
    bool verified_ = false;
} the_test_dtls;

void test_dtls::connect(const script_element& element) {
    uint32_t options = 0;
    if (is_true(element, "no-cookie"))
        options |= dtls_option::no_cookie;
    if (is_true(element, "no-mutual"))
        options |= dtls_option::no_client_certificate;
    if (is_true(element, "use-srtp"))
        options |= dtls_option::use_srtp;
    engine_->connect(is_true(element, "server") ? tls_role::server : tls_role::client, options,
                     hex_attribute(element, "fingerprint"),
                     is_true(element, "paused") ? dtls::start::paused : dtls::start::at_once);
}

void test_dtls::exe(const script_element& step) {
    if (const script_element e = step.child("initialize"))
        engine_->initialize(
            modman::find_interface<certificate_manager>(e.attribute("certificate_manager")));
    if (const script_element e = step.child("connect"))
        connect(e);
    if (step.child("unpause"))
        engine_->unpause();
    if (step.child("abort_connect"))
        engine_->abort_connect();
    if (step.child("close"))
        engine_->close();
    if (const script_element e = step.child("recv")) {
        ip_addr addr;
        uint16_t port = 0;
        test_read_attr_addr(addr, e, "remote-addr");
        test_read_attr_u16(port, e, "remote-port");
        if (engine_->recv(test_read_packet(e.child("data")), addr, port) != is_true(e, "ret"))
            fail("unexpected return value");
    }
    if (const script_element e = step.child("send_application_data"))
        if (packet data = test_read_packet(e.child("data")))
            engine_->send_application_data(std::move(data));
    if (step.child("timeout"))
        engine_->timeout();
    if (step.child("rsa_encrypt_result"))
        engine_->rsa_encrypt_result(std::exchange(ciphertext_, {}));
    if (step.child("rsa_decrypt_result"))
        engine_->rsa_decrypt_result(std::exchange(message_, {}));
    if (step.child("rsa_sign_result"))
        engine_->rsa_sign_result(std::exchange(signature_, {}));
    if (step.child("rsa_verify_result"))
        engine_->rsa_verify_result(std::exchange(verified_, false));
    serial_queue_run();
}

} // namespace tarv_os
