#include "common/lib/str.h"
#include "common/voip/media/remote_media.h"
#include "test/doubles/double.h"

namespace tarv_os {

// Makes a remote media session available to scripts under a name.
class test_remote_media_session final : public test_double<> {
public:
    test_remote_media_session(const char* name, serial& session)
        : test_double(name), session(&session) {}

    static test_remote_media_session* find(const char* name) {
        return name ? dynamic_cast<test_remote_media_session*>(find_test_object(name)) : nullptr;
    }
    void exe(const script_element&) override {}

    const serial_ref session;
};

// The user of all remote media sessions that scripts open.
static class test_remote_media_user final : public test_double<> {
public:
    test_remote_media_user() : test_double("test_remote_media_user") {}

    void exe(const script_element& step) override {
        if (const script_element asked = step.child("create_session"))
            create_session(asked);
        else if (const script_element asked = step.child("delete_session"))
            delete_session(asked);
        else if (const script_element ev = step.child("ev"))
            send_event(ev);
        serial_queue_run();
    }

private:
    static remote_media_provider* provider_of(const script_element& asked) {
        return modman::find_interface<remote_media_provider>(asked.attribute("provider"));
    }

    void create_session(const script_element& asked) {
        remote_media_provider* provider = provider_of(asked);
        serial* made =
            provider && asked.has("ret") && asked.has("id") && asked.has("pwd")
                ? provider->create_session(*this, asked.attribute("id"), asked.attribute("h323"),
                                           asked.attribute("pwd"))
                : nullptr;
        if (!made)
            fail("<create_session />");
        new test_remote_media_session(asked.attribute("ret"), *made);
    }

    static void delete_session(const script_element& asked) {
        remote_media_provider* provider = provider_of(asked);
        const std::unique_ptr<test_remote_media_session> named(
            test_remote_media_session::find(asked.attribute("session")));
        if (!provider || !named || !named->session.get())
            fail("<delete_session />");
        provider->delete_session(*named->session.get());
    }

    void send_event(const script_element& ev) {
        const char* dst = ev.attribute("dst");
        const auto* named = test_remote_media_session::find(dst);
        if (named && named->session.get())
            test_send_event(*this, named->session.get(), ev);
        else
            remark(lib_string("nothing was sent: %s has no session", str::view(dst)));
    }
} test_remote_media_user;

} // namespace tarv_os
