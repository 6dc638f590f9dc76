#include "test/doubles/test_socket.h"

namespace tarv_os {

void test_socket::matched_event(serial&, serial&, event& e, const script_element& element) {
    if (const auto* connect = e.as<socket_event_connect>()) {
        test_read_attr_addr(local_addr, element, "local_addr");
        test_read_attr_u16(local_port, element, "local_port");
        remote_addr = connect->addr;
        remote_port = connect->port;
    } else if (e.is<socket_event_bind>()) {
        local_port = 0;
        test_read_attr_u16(local_port, element, "local_port");
    } else if (e.is<socket_event_accept>()) {
        test_read_attr_addr(remote_addr, element, "remote_addr");
        test_read_attr_u16(remote_port, element, "remote_port");
    }
}

// A socket provider that replaces the IP stack.
class test_socket_provider final : public module_double<socket_provider> {
public:
    explicit test_socket_provider(arguments args) : module_double(args, "SOCKET-PROVIDER") {}

    socket* create_socket(socket_type type, uint32_t options, serial& user, context_t context,
                          const char* name, bool) override {
        const script_element step = optional_call("create_socket");
        auto expected_type = static_cast<uint32_t>(socket_type::datagram);
        uint32_t expected_options = options;
        test_read_attr_flags(expected_type, step, "type");
        test_read_attr_flags(expected_options, step, "options");
        const std::string difference =
            static_cast<uint32_t>(type) != expected_type ? lib_string("type=\"%u\"", type)
            : options != expected_options                ? lib_string("options=\"0x%x\"", options)
            : !step.has("ret")                           ? "ret"
                                                         : "";
        if (!difference.empty()) {
            if (step)
                remark("difference: " + difference);
            const std::string call =
                lib_string("<chk obj=\"%s\"><create_socket type=\"%u\"", this->name(), type);
            debug::printf("%s options=\"%x\" name=\"%s\"/></chk>", call, options, name);
            // Shows the actual call as text that the author can copy into the script.
            remark(lib_string("came: %s options=\"0x%x\" ret=\"%s\"/></chk>", call, options, name));
            fail("chk failed");
        }
        auto* made = new test_socket(step.attribute("ret"), options);
        made->bind(user, context);
        return made;
    }

    void exe(const script_element&) override { serial_queue_run(); }

private:
    void matched_event(serial&, serial&, event& e, const script_element& element) override {
        delete_closed(e);
        if (auto* question = e.as<socket_event_get_local_addr>()) {
            question->addr = {};
            question->if_unknown = false;
            test_read_attr_addr(question->addr, element, "addr");
            test_read_attr_unless_false(question->if_unknown, element, "if_unknown");
            if (!element.has("addr") && !question->if_unknown)
                remark("without addr the answer is that there is no local address");
        }
    }
};

static module_of<test_socket_provider> test_socket_provider_kind("test_socket_provider");

socket_user* socket_user::find(const char* name) {
    return name ? dynamic_cast<socket_user*>(find_test_object(name)) : nullptr;
}

// Uses the sockets of a real provider.
static class test_socket_user final : public test_double<> {
public:
    test_socket_user() : test_double("test_socket_user") {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_socket"))
            create_socket(asked);
        if (const script_element closing = step.child("serial_close"))
            close(closing);
        else if (const script_element ev = step.child("ev"); ev.has("dst"))
            send_event(ev);
        serial_queue_run();
    }

private:
    static void create_socket(const script_element& asked) {
        const char* name = asked.attribute("provider");
        auto* provider = modman::find_interface<socket_provider>(name);
        if (!provider)
            return remark(lib_string("no socket provider %s", name));
        auto type = static_cast<uint32_t>(socket_type::stream);
        uint32_t options = 0;
        test_read_attr_flags(type, asked, "type");
        test_read_attr_flags(options, asked, "options");
        auto* user = new socket_user(asked.attribute("ret"));
        if (socket* made = provider->create_socket(static_cast<socket_type>(type), options, *user,
                                                   0, "SOCKET", false))
            user->bind(*made, 0);
    }

    void close(const script_element& closing) {
        serial* provider = modman::find_serial(closing.attribute("provider"));
        socket_user* user = socket_user::find(closing.attribute("serial"));
        if (!provider || !user || !user->user())
            fail("<serial_close />");
        send(*provider, serial_event_close{.closing = user->user()});
        delete user;
    }

    void send_event(const script_element& ev) {
        const char* dst = ev.attribute("dst");
        serial* instance = modman::find_serial(dst);
        socket_user* user = instance ? nullptr : socket_user::find(dst);
        if (instance)
            test_send_event(*this, instance, ev);
        else if (user && user->user())
            test_send_event(*user, user->user(), ev);
        else
            remark(lib_string("nothing was sent: %s has no socket", dst));
    }
} test_socket_user;

} // namespace tarv_os
