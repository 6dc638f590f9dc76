#include "common/voip/call_handle.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// A provider with one signaling, one call and one channel. `closed` records each request to close
// an object.
struct closing_stack : voip_provider {
    std::string closed;
    void note(const serial& owner, event& e) {
        if (const auto* close = e.as<serial_event_close>())
            closed += lib_string("%s>%s ", close->closing->name(), owner.name());
    }

    struct one_call : call {
        closing_stack& stack;
        serial channel{"channel"};
        explicit one_call(closing_stack& stack) : call("call"), stack(stack) {}
        serial* create_channel(int, serial&, context_t, const char*, uint32_t) override {
            return &channel;
        }
        void serial_event(serial*, event& e) override { stack.note(*this, e); }
    } the_call{*this};

    struct one_signaling : signaling {
        closing_stack& stack;
        explicit one_signaling(closing_stack& stack) : signaling("signaling"), stack(stack) {}
        voip_protocol get_prot() override { return voip_protocol::none; }
        call* create_call(serial&, context_t, uint32_t, const char*, bool) override {
            return &stack.the_call;
        }
        void serial_event(serial*, event& e) override { stack.note(*this, e); }
    } the_signaling{*this};

    closing_stack() : voip_provider("provider") {}
    voip_protocol get_protocol() override { return voip_protocol::none; }
    signaling* create_voip_signaling(const signaling_config&) override { return &the_signaling; }
    serial* create_gatekeeper(const char*, serial&, context_t, const char*) override { return {}; }
    void serial_event(serial*, event& e) override { note(*this, e); }
};

} // namespace

TEST(call_handle, signaling_closes_after_its_last_call) {
    closing_stack stack;
    serial user("user");
    call_handle handle(user, 1);
    ASSERT_TRUE(handle.create_call({user, stack, stack.the_signaling}, 0, "c"));
    ASSERT_TRUE(handle.create_channel(1, "ch"));
    serial_queue_run();
    EXPECT_EQ(stack.closed, "");

    for (int twice = 0; twice < 2; ++twice) {
        handle.close_channel();
        handle.close();
    }
    serial_queue_run();
    EXPECT_EQ(stack.closed, "channel>call call>signaling signaling>provider ");
}
