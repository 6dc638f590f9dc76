#include "common/protocol/httpclient/httpclient_i.h"
#include "common/protocol/httpclient/httpclient_session.h"
#include "test/doubles/double.h"
#include "test/doubles/test_serial.h"

namespace tarv_os {

// Plays the user of a real HTTP session, and owns that session.
class test_httpclient final : public test_double<> {
public:
    test_httpclient(httpclient_provider& provider, const char* name)
        : test_double(name), session_(std::make_unique<httpclient_session>(
                                 provider, *this, "HTTPCLIENT_SESSION", false)) {}

private:
    serial* receiver(const script_element&) override { return session_.get(); }

    const std::unique_ptr<httpclient_session> session_;
};

// Replaces the HTTP client module. The script plays the sessions that the firmware asks for. It can
// also start real sessions of its own:
//     test_httpclient_provider NAME [TCP [TLS [DNS]]]
class test_httpclient_provider final : public module_double<httpclient_provider> {
public:
    explicit test_httpclient_provider(arguments args)
        : module_double(args, args[0]), services_(args.subspan(1)) {
        the_httpclient_provider = this;
    }

    httpclient_ptr create_httpclient(httpclient& user, const char* name) override {
        return httpclient_i::create(*this, services_, user, name);
    }
    serial* create_httpclient_session(serial& user, const char*) override {
        return create<test_serial>("create_httpclient_session", user, 0);
    }
    void delete_httpclient_session(serial* session) override { delete_closed({session}); }

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_httpclient_session"))
            new test_httpclient(*this, name_in(asked));
        if (const script_element closing = step.child("serial_close")) {
            test_object* user = find_test_object(name_in(closing));
            if (!user)
                refuse(closing, "not found");
            delete_httpclient_session(user->get_serial());
        }
        serial_queue_run();
    }

private:
    static const char* name_in(const script_element& command) {
        if (!command.has("name"))
            refuse(command, "name needed");
        return command.attribute("name");
    }
    [[noreturn]] static void refuse(const script_element& command, const char* error) {
        debug::printf("<%s name=\"%s\"/>", command.name(), command.attribute("name"));
        fail(error);
    }

    void matched_event(serial&, serial&, event& e, const script_element& element) override {
        auto* question = e.as<httpclient_event_get_config>();
        if (!question)
            return;
        question->user = element.attribute("ret-user");
        question->password = element.attribute("ret-pass");
        question->proxy_name = element.attribute("ret-proxy-domain");
        test_read_attr_unless_false(question->use_proxy, element, "ret-proxy");
        test_read_attr_addr(question->proxy_addr, element, "ret-proxy-addr");
        test_read_attr_u16(question->proxy_port, element, "ret-proxy-port");
        question->tls_unchecked = true; // scripted sockets present no certificate
    }

    const httpclient_services services_;
};

static module_of<test_httpclient_provider>
    test_httpclient_provider_kind("test_httpclient_provider");

} // namespace tarv_os
