#include "common/protocol/kerberos/kerberos.h"

#include "common/lib/crypto/nfold.h"
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

#include <algorithm>

namespace tarv_os {

// Makes keys, encrypts and decrypts as the script asks.
static class test_kerberos_encryption final : public test_object {
public:
    test_kerberos_encryption() : test_object("test_kerberos_encryption") {}

    void exe(const script_element& step) override {
        if (const script_element command = step.child("nfold"))
            check_nfold(command);
        if (const script_element command = step.child("string-to-key"))
            check(needed(command, "out"), key_of(command));
        if (const script_element command = step.child("password-encrypt"))
            check_message(command, &kerberos_cipher::encrypt);
        if (const script_element command = step.child("password-decrypt"))
            check_message(command, &kerberos_cipher::decrypt);
    }

private:
    static std::string content(const script_element& command, const char* name) {
        return test_read_packet(command.child(name)).str();
    }

    static std::string needed(const script_element& command, const char* name) {
        if (!command.child(name))
            fail("missing parameters");
        return content(command, name);
    }

    static void check(byte_view expected, byte_view made) {
        if (std::ranges::equal(expected, made))
            return;
        debug::print("expected");
        debug::hexdump(expected.data(), expected.size());
        debug::print("actutal output");
        debug::hexdump(made.data(), made.size());
        remark_first_difference(expected, made);
        fail("result mismatch");
    }

    // Compares the beginning of `made` with the bytes in the script, which may give fewer bytes.
    static void check_start(const script_element& command, const char* name, byte_view made) {
        const std::string expected = content(command, name);
        check(expected, made.first(std::min(made.size(), expected.size())));
    }

    static void check_nfold(const script_element& command) {
        uint32_t length = 0;
        test_read_attr_u32(length, command, "n");
        check(needed(command, "out"), nfold(needed(command, "in"), length));
    }

    static kerberos_cipher& cipher_of(const script_element& command) {
        const str::view name = command.attribute("etype");
        if (name == "AES256")
            return kerberos_aes256_cts_hmac_sha1_96();
        if (name == "RC4")
            return kerberos_rc4_hmac_md5();
        if (name == "DES")
            return kerberos_des_cbc_md5();
        fail("unknown cipher");
    }

    static std::vector<uint8_t> key_of(const script_element& command) {
        const std::string password = needed(command, "string1");
        return cipher_of(command).string_to_key(password, content(command, "string2"),
                                                content(command, "opaque"));
    }

    static void check_message(const script_element& command,
                              decltype(&kerberos_cipher::encrypt) operation) {
        const std::string message = needed(command, "in");
        uint32_t usage = 0;
        test_read_attr_flags(usage, command, "key-usage");
        kerberos_state state{};
        content(command, "iv").copy(reinterpret_cast<char*>(state.data()), state.size());
        const std::vector<uint8_t> key = key_of(command);
        check_start(command, "out", (cipher_of(command).*operation)(message, key, state, usage));
        check_start(command, "iv-out", state);
    }
} test_kerberos_encryption;

} // namespace tarv_os
