#include "common/lib/crypto/digest.h"
#include "common/lib/crypto/sha.h"
#include "common/os/debug.h"
#include "common/protocol/tls/tls_session.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

// Checks the cipher suites and versions of TLS connections. Creates their record sessions unless
// the script starts another provider. Nothing is encrypted.
static class tls_cipher final : public test_object, public tls {
public:
    tls_cipher() : test_object("tls_cipher") {}
    void exe(const script_element&) override {}

    std::unique_ptr<tls_session> create_session(uint16_t suite, uint16_t version,
                                                const tls_session_keys&) override {
        const script_element step = the_test->next_step_of(name()).child("create_session");
        if (!step)
            unexpected_call("create_session", {}, wrong_chk,
                            lib_string("cs=\"0x%x\" ver=\"0x%x\"", suite, version).c_str());
        check(step, "cs", suite, "wrong cipher suite");
        check(step, "ver", version, "wrong protocol version");
        return std::make_unique<tls_session_null>();
    }

private:
    static void check(const script_element& step, const char* name, uint32_t wanted,
                      const char* error) {
        const uint32_t expected = test_read_flags(step.attribute(name));
        if (wanted == expected)
            return;
        debug::printf("<chk obj=\"tls_cipher\"><create_session/></chk>");
        debug::printf("    %s: %x != %x", name, wanted, expected);
        remark(lib_string("came: %s=\"0x%x\"", name, wanted));
        fail(error);
    }
} the_tls_cipher;

// Compares digests with published test vectors.
static class test_tls_encryption final : public test_object {
public:
    test_tls_encryption() : test_object("test_tls_encryption") {}

    void exe(const script_element& step) override {
        const script_element hash = step.child("hash");
        if (!hash)
            return;
        const char* type = hash.attribute("type");
        const packet in = test_read_packet(hash.child("in"));
        const packet out = test_read_packet(hash.child("out"));
        if (!type || !in || !out) {
            debug::printf("type=%s in=%x out=%x", type, static_cast<bool>(in),
                          static_cast<bool>(out));
            fail("missing parameters");
        }
        const packet made = digest(type, in);
        if (made.equal(out))
            return;
        debug::printf("expected");
        debug::dump_packet(out);
        debug::printf("actutal output");
        debug::dump_packet(made);
        remark_first_difference(out.str(), made.str());
        fail("result mismatch");
    }

private:
    template <class Digest>
    static packet digest_packet(const packet& bytes) {
        const auto made = digest_of<Digest>(bytes);
        return packet(made);
    }
    static packet digest(std::string_view type, const packet& bytes) {
        return type == "sha1"     ? digest_packet<sha1>(bytes)
               : type == "sha224" ? digest_packet<sha224>(bytes)
               : type == "sha256" ? digest_packet<sha256>(bytes)
               : type == "sha384" ? digest_packet<sha384>(bytes)
               : type == "sha512" ? digest_packet<sha512>(bytes)
                                  : packet::empty_packet();
    }
} the_test_tls_encryption;

} // namespace tarv_os
