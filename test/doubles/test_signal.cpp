#include "test/doubles/test_signal.h"

#include "common/lib/str.h"
#include "test/doubles/test_serial.h"
#include "test/events/voip_values.h"

#include <cstring>

namespace tarv_os {

// ---- The stack

uint32_t scripted_protocol::answer(test_object& stack, const char* call) {
    if (const script_element step = stack.optional_call(call))
        number_ = static_cast<int32_t>(test_read_flags(step.attribute("ret")));
    else if (number_ == unknown)
        stack.unexpected_call(call, empty_ret);
    return static_cast<uint32_t>(number_);
}

class test_call final : public test_double<call> {
public:
    MEM_CLASS_DESCRIBED(test_call, "test_call", describe_double<test_call>)
    using test_double::test_double;

    serial* create_channel(int, serial& user, context_t context, const char*, uint32_t) override {
        return create<test_serial>("create_channel", user, context, empty_ret);
    }

private:
    void matched_event(serial&, serial&, event& e, const script_element&) override {
        delete_closed(e);
    }
};

static module_of<test_signal> test_signal_kind("test_signal");

test_signal::test_signal(arguments start_line)
    : test_signal(start_line[0], str::args_value(start_line, "/sig_protocol")) {
    if (!str::args_value(start_line, "/sig_protocol"))
        debug::print("use /sig_protocol option to set the signaling protocol");
}

voip_protocol test_signal::get_prot() {
    return static_cast<voip_protocol>(protocol_.answer(*this, "get_prot"));
}

call* test_signal::create_call(serial& user, context_t context, uint32_t, const char*, bool) {
    const script_element step = optional_call("create_call");
    if (!step || !step.has("ret"))
        unexpected_call("create_call", empty_ret, step ? "ret missed" : "chk failed");
    auto* made = new test_call(step.attribute("ret"));
    test_read_attr(made->call_id, step, "callIdentifier");
    test_read_attr(made->conf_id, step, "conferenceID");
    made->bind(user, context);
    return made;
}

void test_signal::exe(const script_element& step) {
    if (const script_element ev = step.child("ev")) {
        const char* dst = ev.attribute("dst");
        if (dst && !modman::find_serial(dst))
            fail("dst not found");
        if (!dst && !user())
            fail("serial not bound (up=0)");
    }
    test_double::exe(step);
}

void test_signal::matched_event(serial&, serial&, event& e, const script_element&) {
    delete_closed(e);
}

// ---- The call layer: a user's events go to its object, a call or a channel

[[noreturn]] static void wrong_step(const char* shown, const char* error) {
    debug::print(shown);
    fail(error);
}

// Makes the owner close an object immediately. The event appears to come from the module manager.
static void close_at(serial& owner, serial& closing) {
    event close = serial_event_close{.closing = &closing};
    owner.serial_event(&modman::manager(), close);
}

call* create_call_for(serial& user, signaling& stack, const script_element& asked,
                      const char* name) {
    bool trace = false;
    uint32_t options = 0;
    test_read_attr_unless_false(trace, asked, "trace");
    test_read_attr_flags(options, asked, "options");
    return stack.create_call(user, 0, options, name, trace);
}

static signaling* signaling_of(const script_element& asked) {
    const char* instance = asked.attribute("signal");
    auto* found = modman::find_interface<signaling>(instance);
    if (!found)
        remark(instance ? lib_string("no signaling %s", instance) : "signal is missing");
    return found;
}

class signal_channel_user final : public test_double<> {
public:
    signal_channel_user(const char* name, const serial& call_user)
        : test_double(name), call_user_(call_user) {}

    void exe(const script_element& step) override {
        const script_element asked = step.first_child();
        const std::string_view command = asked.name();
        if (command == "serial_close")
            close();
        else if (command == "ev")
            test_double::exe(step);
        else
            asked.ignore();
        serial_queue_run();
    }

private:
    void close() {
        if (!call_user_.user() || !user())
            wrong_step(R"(<exe obj="signal_channel_user"><serial_close/></exe>)",
                       "wrong exe, no call or channel");
        close_at(*call_user_.user(), *user());
        unbind();
    }

    const serial& call_user_;
};

class signal_call_user final : public test_double<> {
public:
    using test_double::test_double;

    void exe(const script_element& step) override {
        const script_element asked = step.first_child();
        const std::string_view command = asked.name();
        if (command == "create_channel")
            create_channel(asked);
        else if (command == "serial_close")
            close(signaling_of(asked));
        else if (command == "ev")
            test_double::exe(step);
        else
            asked.ignore();
        serial_queue_run();
    }

private:
    // Creates a media channel. If the step has no "ret" or ret="NULL", the call must refuse the
    // channel.
    void create_channel(const script_element& asked) {
        const char* ret = asked.attribute("ret");
        auto user = std::make_unique<signal_channel_user>(ret, *this);
        call* used = dynamic_cast<call*>(this->user());
        serial* channel = used ? used->create_channel(1, *user, 0, "VOIP-CHANNEL", 0) : nullptr;
        const bool refused = !ret || !strcmp(ret, "NULL");
        if (refused == (channel != nullptr)) {
            remark(channel ? "came: a channel, which needs a name in ret"
                           : "came: no channel, as <create_channel/> without ret expects");
            wrong_step(R"(<chk obj="signal_call_user"><create_channel/></chk>)", "wrong chk");
        }
        if (channel)
            user.release()->play_user_of(*channel);
    }

    void close(signaling* stack) {
        const char* shown = R"(<exe obj="signal_call_user"><serial_close/></exe>)";
        if (!stack)
            wrong_step(shown, "wrong exe, no signal");
        if (!user())
            wrong_step(shown, "wrong exe, no call");
        close_at(*stack, *user());
        unbind();
    }
};

static class test_signal_user final : public test_double<> {
public:
    test_signal_user() : test_double("test_signal_user") {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_call"))
            create_call(asked);
        serial_queue_run();
    }

private:
    static void create_call(const script_element& asked) {
        signaling* stack = signaling_of(asked);
        if (!stack)
            wrong_step(R"(<exe obj="test_signal_user"><create_call/></exe>)",
                       "wrong exe, no signal");
        auto* user = new signal_call_user(asked.attribute("ret"));
        if (call* made = create_call_for(*user, *stack, asked, "SIG-CALL"))
            user->play_user_of(*made);
    }
} test_signal_user;

} // namespace tarv_os
