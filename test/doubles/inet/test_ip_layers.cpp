// Replaces the TCP and UDP layers of the module "ip". The script must list all data that arrives
// for them.
#include "common/lib/str.h"
#include "common/os/debug.h"
#include "common/protocol/inet/core/ip_user.h"
#include "test/test.h"

namespace tarv_os {

class test_ip_layer : public ip_user, test_object {
public:
    test_ip_layer(const char* name, const char* protocol)
        : test_object(name), protocol_(protocol) {}

    void exe(const script_element&) override {}

    void data_in(const ip_arrival& arrival, packet data) override {
        debug::printf("%s6: data_in ifnum=%i len=%i", protocol_, arrival.if_num, data.length());
        const str::view length = expect_call("data-in").attribute("len");
        if (length.empty() || length == std::to_string(data.length()))
            return;
        debug::printf("check failed at %s,%i", lib_string("test\\os\\test_%s", protocol_), 54);
        remark(lib_string("came: len=\"%i\"", data.length()));
        fail(wrong_chk);
    }

private:
    const char* protocol_;
};

struct test_tcp_layer final : test_ip_layer {
    MEM_CLASS(test_tcp_layer, "test_tcp_layer")
    test_tcp_layer() : test_ip_layer("TCP6", "tcp") {}
};

struct test_udp_layer final : test_ip_layer {
    MEM_CLASS(test_udp_layer, "test_udp_layer")
    test_udp_layer() : test_ip_layer("UDP6", "udp") {}
};

static std::unique_ptr<ip_user> test_tcp_layer_create(ip_api&, serial&) {
    return std::make_unique<test_tcp_layer>();
}

static std::unique_ptr<ip_user> test_udp_layer_create(ip_api&, serial&) {
    return std::make_unique<test_udp_layer>();
}

[[maybe_unused]] static const ip_layer_factories scripted_layers =
    the_ip4_layers = {test_tcp_layer_create, test_udp_layer_create};

} // namespace tarv_os
