// The module "test_device_certificate": a minimal certificate manager for TLS and DTLS.
#pragma once

#include "common/protocol/tls/certificate_manager.h"
#include "test/unit/protocol/tls/rsa_key.h"
#include "test/unit/rig/stack_rig.h"

namespace tarv_os {

// A certificate manager. Each instance has its own certificate.
struct device_certificate final : serial, module_entity, certificate_manager {
    explicit device_certificate(arguments args) : serial("CERT"), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    void* get_interface(interface_id) override { return static_cast<certificate_manager*>(this); }
    bool get_certificate_info(const certificate_chain&, certificate_info& info) override {
        info.common_name = "pbx.example";
        info.key = test_rsa_key().public_key();
        return true;
    }
    x509_result validate(const certificate_chain&, x509_check) override { return x509_result::ok; }
    certificate_chain get_device_cert() override { return {{packet(instance_name())}}; }
    rsa_private_key get_device_key() override { return test_rsa_key(); }
    certificate_chain get_domain_cert(const char*) override { return get_device_cert(); }
    rsa_private_key get_domain_key(const char*) override { return get_device_key(); }
};
inline module_of<device_certificate> device_certificate_kind("test_device_certificate");

} // namespace tarv_os
