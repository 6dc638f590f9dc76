#include "common/protocol/inet/core/ip_log.h"
#include "common/protocol/inet/core/ip_user.h"
#include "test/doubles/test_serial.h"

namespace tarv_os {

// Replaces the IPv4 stack below a real TCP or UDP layer.
class test_inet final : public module_double<>, ip_api {
public:
    explicit test_inet(arguments args) : module_double(args, "TEST_INET") {}

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        const str::view what = command ? command.name() : "";
        if (what == "create_tcp_layer")
            layers_.push_back(tcp_layer_create(*this, *this));
        else if (what == "create_udp_layer")
            layers_.push_back(udp_layer_create(*this, *this));
        else if (what == "update")
            configure_layer(command);
        else if (what == "data_in")
            data_in(command);
        else if (what == "create_socket")
            create_socket(command);
        else
            command.ignore();
        serial_queue_run();
    }

private:
    ip_user& layer() {
        if (layers_.empty())
            fail("no layer created");
        return *layers_.back();
    }

    void configure_layer(const script_element& command) {
        constexpr size_t most_words = 20;
        std::string line = test_read_data(command);
        line.erase(0, line.find_first_not_of(str::white_space));
        layer().config(lib_tokenize(line.data(), most_words).words);
    }

    void data_in(const script_element& command) {
        ip_arrival arrival;
        test_read_attr_i32(arrival.if_num, command, "src_ifnum");
        test_read_attr_i32(arrival.routed_if, command, "dst_ifnum");
        test_read_attr_addr(arrival.src, command, "src");
        test_read_attr_addr(arrival.dst, command, "dst");
        layer().data_in(arrival, test_read_packet(command.child("data")));
    }

    void create_socket(const script_element& command) {
        uint32_t options = 0;
        test_read_attr_flags(options, command, "options");
        socket* made = layer().create_socket(socket_type::datagram, options, "TCP", true);
        if (const char* user_name = command.attribute("ret")) {
            auto* user = new test_serial(user_name);
            user->bind(*made, 0);
            made->bind(*user, 0);
        }
    }

    bool is_ip6() const override { return false; }
    void send(const ip_envelope&, packet) override {}
    const char* if_name(int) const override { return "TEST"; }
    ip_log& get_log() override { return log_; }

    std::optional<ip_route_info> rt_info(const ip_addr&, route_query) override {
        const script_element answer = expect_call("rt_info");
        ip_route_info info;
        test_read_attr_addr(info.local_addr, answer, "local_addr");
        test_read_attr_i32(info.if_num, answer, "out_ifnum");
        test_read_attr_i32(info.mtu, answer, "mtu");
        return info;
    }

    ip_log log_{*this, *this, nullptr};
    std::vector<std::unique_ptr<ip_user>> layers_; // steps address the layer that was added last
};

static module_of<test_inet> test_inet_kind("test_inet");

} // namespace tarv_os
