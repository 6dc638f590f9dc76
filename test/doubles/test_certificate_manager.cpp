#include "common/os/debug.h"
#include "common/os/module.h"
#include "common/protocol/tls/certificate_manager.h"
#include "test/test.h"
#include "test/values.h"

#include <algorithm>

namespace tarv_os {

// A certificate manager that takes its certificates and keys from the script, in DER form, and also
// the verdict on the certificates of peers.
class test_certificate_manager final : public module_entity,
                                       public serial,
                                       public certificate_manager,
                                       public test_object {
public:
    explicit test_certificate_manager(arguments args)
        : module_entity(args[0]), serial(args[0], *this), test_object(args[0]) {}

    serial* get_serial() override { return this; }
    void* get_interface(interface_id id) override {
        return id == certificate_manager::id ? static_cast<certificate_manager*>(this) : nullptr;
    }
    void serial_event(serial*, event&) override {} // certificates never change
    void matched_event(serial&, serial&, event&, const script_element&) override {
        debug::printf("certificate_manager::recv_event");
    }
    void exe(const script_element&) override {
        debug::printf("certificate_manager::exe");
        serial_queue_run();
    }

    bool get_certificate_info(const certificate_chain& chain, certificate_info& info) override;
    x509_result validate(const certificate_chain& chain, x509_check check) override;
    certificate_chain get_device_cert() override {
        return certificates_in(expect_call("get_device_cert", wrong_chk));
    }
    rsa_private_key get_device_key() override {
        return key_in(expect_call("get_device_key", wrong_chk));
    }
    certificate_chain get_domain_cert(const char* domain) override {
        return certificates_in(expect_domain("get_domain_cert", domain));
    }
    rsa_private_key get_domain_key(const char* domain) override {
        return key_in(expect_domain("get_domain_key", domain));
    }

private:
    static certificate_chain certificates_in(const script_element& step) {
        certificate_chain chain;
        for (script_element c = step.child("certificate"); c; c = c.next_sibling("certificate"))
            chain.add(packet(test_read_hex_data(c)));
        return chain;
    }
    rsa_private_key key_in(const script_element& step) {
        rsa_private_key key = rsa_private_key::decode(test_read_hex_data(step.child("key")));
        if (!key)
            unexpected_call(step.name(), {}, "no key given");
        return key;
    }
    script_element expect_domain(const char* call, const char* domain) {
        script_element step = expect_call(call, wrong_chk);
        if (text(step.attribute("domain")) != domain) {
            remark("came: " + script_attribute("domain", domain ? domain : ""));
            fail("domain mismatch");
        }
        return step;
    }
};

// Reads a chain of certificates, each into its own packet.
static packet list_of(const script_element& step, const char* name) {
    packet list;
    for (script_element e = step.child(name); e; e = e.next_sibling(name)) {
        packet entry(test_read_hex_data(e));
        if (list)
            list.chain_append(std::move(entry));
        else
            list = std::move(entry);
    }
    return list;
}

// Shows a chain as the script must write it.
static void remark_chain(const certificate_chain& chain) {
    std::string elements;
    for (const packet& certificate : chain)
        elements += lib_string("<certificate>%s</certificate>", test_hex_source(certificate));
    remark("came: " + elements);
}

bool test_certificate_manager::get_certificate_info(const certificate_chain& chain,
                                                    certificate_info& info) {
    constexpr char call[] = "get_certificate_info";
    const script_element step = expect_call(call, wrong_chk);
    const certificate_chain expected = certificates_in(step);
    const bool given = !expected.empty() && !chain.empty();
    if (!given || !chain[0].equal(expected[0])) {
        remark_chain(chain);
        unexpected_call(call, {}, given ? "certificate does not match" : "no certificate given");
    }
    if (!step.has("cn"))
        unexpected_call(call, {}, "no cn given");
    info.common_name = step.attribute("cn");
    const std::string key = test_read_hex_data(step.child("key"));
    const std::string whole_key = test_read_hex_data(step.child("privkey"));
    if (const auto whole = rsa_private_key::decode(whole_key))
        info.key = whole.public_key();
    else
        info.key = rsa_public_key::decode(key);
    if (!info.key && !(key.empty() && whole_key.empty()))
        unexpected_call(call, {}, "no valid key given");
    info.dns_names = list_of(step, "dns");
    info.ip_addresses = list_of(step, "ip");
    bool usable = false;
    test_read_attr_unless_false(usable, step, "ret");
    return usable;
}

x509_result test_certificate_manager::validate(const certificate_chain& chain, x509_check) {
    const script_element step = expect_call("validate", wrong_chk);
    const certificate_chain expected = certificates_in(step);
    if (!std::ranges::equal(chain, expected, &packet::equal)) {
        remark_chain(chain);
        fail(chain.size() == expected.size() ? "certificates do not match"
                                             : "certificate chains have a different length");
    }
    uint32_t result = 0;
    test_read_attr_flags(result, step, "ret");
    return static_cast<x509_result>(result);
}

static module_of<test_certificate_manager>
    test_certificate_manager_kind("test_certificate_manager");

} // namespace tarv_os
