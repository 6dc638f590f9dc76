// The module "rsa_crypt", the RSA service. It answers each request at once.
#include "common/os/config.h"
#include "common/os/module.h"
#include "common/protocol/tls/rsa_event.h"

namespace tarv_os {

namespace {

class rsa_crypt final : public module_entity, public serial, config_context {
public:
    MEM_CLASS(rsa_crypt, "rsa_crypt")

    explicit rsa_crypt(arguments args) : module_entity(args[0]), serial("RSA", *this) {
        configure(args);
    }

    bool configure(arguments args) {
        parse(args);
        trace = trace_;
        return true;
    }

    serial* get_serial() override { return this; }
    void serial_event(serial* sender, event& e) override {
        if (!answer(*sender, e))
            dispatch<&rsa_crypt::on_encrypt, &rsa_crypt::on_decrypt, &rsa_crypt::on_sign,
                     &rsa_crypt::on_verify>(*this, e, *sender);
    }

private:
    void on_encrypt(rsa_event_encrypt& e, serial& sender) {
        send(sender, rsa_event_encrypt_result{rsa_encrypt_packet(e.message, e.key), e.context});
    }
    void on_decrypt(rsa_event_decrypt& e, serial& sender) {
        send(sender, rsa_event_decrypt_result{rsa_decrypt_packet(e.ciphertext, e.key), e.context});
    }
    void on_sign(rsa_event_sign& e, serial& sender) {
        send(sender, rsa_event_sign_result{rsa_sign(e.message, e.key), e.context});
    }
    void on_verify(rsa_event_verify& e, serial& sender) {
        send(sender, rsa_event_verify_result{rsa_verify(e.message, e.signature, e.key), e.context});
    }

    config_bool trace_{this, "trace"};
};

module_of<rsa_crypt> rsa_crypt_kind("rsa_crypt");

} // namespace

} // namespace tarv_os
