#include "common/protocol/inet/core/ethernet.h"

#include "test/doubles/double.h"

namespace tarv_os {

// The access of one protocol, such as IPv4, to the Ethernet port. The script makes it deliver
// frames. Calls from the protocol need no step, and only appear in the debug output.
class test_ethernet_prot final : public serial, public test_object, public ethernet_prot_if {
public:
    explicit test_ethernet_prot(const char* name) : serial(name), test_object(name) {
        static uint8_t made = 0;
        mac_.back() = ++made;
    }

    void exe(const script_element& step) override {
        if (const script_element ev = step.child("ev"))
            test_send_event(*this, user(), ev);
        serial_queue_run();
    }

    void attach() override { show("attach"); }
    void recv_ready() override { show("recv_ready"); }
    void set_multicast(const mac_addr&, bool) override { show("set_multicast"); }
    mac_addr get_mac_addr() override {
        show("get_mac_addr");
        return mac_;
    }
    void xmit_data(packet frame, uint32_t) override {
        show("xmit_data");
        uint8_t head[40];
        debug::printf("data: %.*#H", frame.look_head(head, sizeof head), &head[0]);
    }

private:
    void show(const char* call) const {
        debug::printf("<chk obj=\"%s\"><%s/></chk>", test_object::name(), call);
    }

    mac_addr mac_{2};
};

// Replaces an Ethernet driver.
class test_ethernet final : public module_double<>, ethernet_if {
public:
    explicit test_ethernet(arguments args) : module_double(args, "ETHERNET") {}

    void* get_interface(interface_id wanted) override {
        return wanted == ethernet_if::id ? static_cast<ethernet_if*>(this) : nullptr;
    }
    void exe(const script_element& step) override {
        // The event ph_link_info sets the link state.
        step.child("link_state").accept_unused("state");
        serial_queue_run();
    }

private:
    ethernet_prot_if* create_prot_if(std::span<const filter>, serial& user, const char*) override {
        return accesses_.emplace_back(create<test_ethernet_prot>("create_prot_if", user, 0)).get();
    }

    std::vector<std::unique_ptr<test_ethernet_prot>> accesses_;
};

static module_of<test_ethernet> test_ethernet_kind("test_ethernet");

} // namespace tarv_os
