// Doubles of PBX applications that exchange instant messages.
#include "common/os/debug.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/watch/pbx_im_session.h"
#include "test/doubles/pbx/test_pbx_observers.h"
#include "test/values.h"

namespace tarv_os {

namespace {

class test_pbx_im_session_ep final : public pbx_observer_double, public pbx_im_session_ep {
public:
    using pbx_observer_double::pbx_observer_double;
    ~test_pbx_im_session_ep() override {
        if (session())
            session()->leave(*this);
    }

    bool call(pbx_user& user, const sig_party& target) {
        session_ = im_call(user, *this, target);
        return session_ != nullptr;
    }
    void alert(pbx_im_session& offered) { (session_ = &offered)->add_ep(*this); }

private:
    pbx_im_session* session() const { return observing() ? session_ : nullptr; }

    void command(std::string_view name, const script_element& asked) override {
        if (!session())
            return;
        if (name == "alert")
            session()->add_ep(*this);
        else if (name == "connect")
            session()->accept(*this);
        else if (name == "end")
            session()->remove_ep(*this);
        else if (name == "send")
            send(asked);
        else
            asked.ignore();
    }

    void send(const script_element& asked) {
        fty_event_im_message message{.sender = asked.attribute("sender"),
                                     .subject = asked.attribute("subject"),
                                     .participants = asked.attribute("participants"),
                                     .message = asked.attribute("data")};
        test_read_attr_bool(message.typing, asked, "typing");
        if (message.sender &&
            (message.subject || message.participants || message.message || message.typing))
            session()->send(*this, std::move(message));
    }

    void im_state_changed(pbx_im_session&, im_state state) override {
        const auto number = static_cast<uint32_t>(state);
        expect_number(expect("im_state", lib_string("state=\"%u\"", number)), "state", number);
    }

    void im_recv(const fty_event_im_message& message) override {
        const std::pair<const char*, const text&> parts[] = {{"sender", message.sender},
                                                             {"subject", message.subject},
                                                             {"participants", message.participants},
                                                             {"data", message.message}};
        std::string came;
        for (const auto& [attribute, value] : parts)
            if (value)
                came += script_attribute(attribute, value) + ' ';
        came += script_attribute("typing", message.typing ? "true" : "false");

        const script_element step = expect("im_recv", came);
        bool typing = message.typing;
        test_read_attr_bool(typing, step, "typing");
        const auto as_expected = [&](const auto& part) {
            return part.second == step.attribute(part.first);
        };
        if (!step.has("sender") || typing != message.typing ||
            !std::ranges::all_of(parts, as_expected))
            unexpected_call("im_recv", came, "im_recv");
    }

    pbx_im_session* session_ = nullptr; // valid while this double is one of the session's endpoints
};

class test_pbx_im_session_info final : public pbx_observer_double, public pbx_im_session_info {
public:
    test_pbx_im_session_info(const char* name, pbx_user& user)
        : pbx_observer_double(name), user_(user.ref()) {
        user.im().add_info(*this);
    }
    ~test_pbx_im_session_info() override {
        if (user_)
            user_->im().remove_info(*this);
    }

private:
    void im_session_added(pbx_im_session& session) override {
        if (const char* name = expect("im_session_added").attribute("ep"))
            (new test_pbx_im_session_ep(name))->alert(session);
    }

    const user_ref user_;
};

} // namespace

void test_create_im_session(pbx_user& user, const script_element& command) {
    const std::optional<sig_party> target = test_read_target(command);
    if (!target || !command.has("ep"))
        return;
    const bool refused = text(command.attribute("ret")) == "null";
    auto ep = std::make_unique<test_pbx_im_session_ep>(command.attribute("ep"));
    if (!ep->call(user, *target))
        return;
    if (refused)
        fail("create_im_session: wrong return");
    ep.release(); // the script deletes the endpoint later
}

void test_register_im_info(pbx_user& user, const char* name) {
    new test_pbx_im_session_info(name, user);
}

void test_unregister_im_info(pbx_user& user, const char* name) {
    if (auto* info = dynamic_cast<test_pbx_im_session_info*>(find_test_object(name)))
        user.im().remove_info(*info);
}

} // namespace tarv_os
