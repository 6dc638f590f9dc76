// Doubles for both sides of the VoIP interface: a provider that the script plays, and a call layer
// that uses a real provider.

#include "common/lib/str.h"
#include "common/voip/ras_event.h"
#include "test/doubles/test_serial.h"
#include "test/doubles/test_signal.h"

namespace tarv_os {

// ---- The provider

// A protocol stack that the script plays. Events sent to it aren't checked. Scripts start it:
//     test_voip NAME /voip_protocol NUMBER
class test_voip final : public module_double<voip_provider> {
public:
    explicit test_voip(arguments start_line)
        : module_double(start_line, "VOIP"),
          protocol_(str::args_value(start_line, "/voip_protocol")) {
        watcher = nullptr;
        if (!str::args_value(start_line, "/voip_protocol"))
            debug::print("use /voip_protocol option to set the voip protocol");
    }

    voip_protocol get_protocol() override {
        return static_cast<voip_protocol>(protocol_.answer(*this, "get_protocol"));
    }

    signaling* create_voip_signaling(const signaling_config& config) override {
        const script_element step = creating_step("create_voip_signaling", empty_ret);
        auto* made = new test_signal(step.attribute("ret"), step.attribute("sig_protocol"));
        if (config.user)
            bind_for_life(*made, *config.user, config.context);
        return made;
    }

    serial* create_gatekeeper(const char*, serial& user, context_t context, const char*) override {
        return create<test_serial>("create_gatekeeper", user, context, empty_ret);
    }

    void exe(const script_element&) override { serial_queue_run(); }

private:
    scripted_protocol protocol_;
};

static module_of<test_voip> test_voip_kind("test_voip");

// ---- The call layer

// The user of one object of the provider. Events that the script sends from it go to that object,
// and in scripts its name means that object.
class voip_user : public test_double<> {
public:
    using test_double::test_double;
    serial* get_serial() override { return user(); }
    void use(serial* object) {
        if (object)
            bind_for_life(*this, *object);
    }
};

class voip_channel_user final : public voip_user {
    using voip_user::voip_user;
};

class voip_gk_user final : public voip_user {
public:
    using voip_user::voip_user;
    serial* get_serial() override { return nullptr; }
};

class voip_call_user final : public voip_user {
public:
    using voip_user::voip_user;

    void exe(const script_element& step) override {
        const script_element asked = step.child("create_channel");
        if (call* used = dynamic_cast<call*>(user()); used && asked) {
            auto* channel_user = new voip_channel_user(asked.attribute("ret"));
            channel_user->use(used->create_channel(1, *channel_user, 0, "VOIP-CHANNEL", 0));
        }
        test_double::exe(step);
    }
};

class voip_sig_user final : public voip_user {
public:
    using voip_user::voip_user;

    void exe(const script_element& step) override {
        const script_element asked = step.child("create_call");
        if (auto* used = dynamic_cast<signaling*>(user()); used && asked) {
            auto* call_user = new voip_call_user(asked.attribute("ret"));
            call_user->use(create_call_for(*call_user, *used, asked, "VOIP-CALL"));
        }
        test_double::exe(step);
    }
};

// The call layer above a real provider. A command that names no provider, or no signaling where it
// needs one, does nothing.
static class test_voip_user final : public test_double<> {
public:
    test_voip_user() : test_double("test_voip_user") {}
    serial* get_serial() override { return nullptr; }

    void exe(const script_element& step) override {
        const script_element command = step.first_child();
        const char* instance = command.attribute("voip");
        if (auto* provider = modman::find_interface<voip_provider>(instance))
            run_command(*provider, command, step);
        else
            remark(lib_string("no VoIP provider %s", str::view(instance)));
        serial_queue_run();
    }

private:
    void run_command(voip_provider& provider, const script_element& command,
                     const script_element& step) {
        const std::string_view name = command.name();
        if (name == "create_voip_signaling")
            return create_signaling(provider, command, step.attribute("proxy2"));
        if (name == "create_gatekeeper")
            return create_gatekeeper(provider, command);
        if (name == "ev")
            return test_send_event(*this, &provider, command);

        signaling* used = object_of_user<signaling>(command.attribute("sig"));
        if (!used)
            return command.ignore();
        if (name == "set_password")
            provider.set_password(*used, command.attribute("password"));
        else if (name == "set_stun_server")
            provider.set_stun_server(*used, command.attribute("stun_server"));
        else if (name == "set_local_domain")
            provider.set_local_domain(*used, command.attribute("local_domain"));
        else if (name == "set_voip_options")
            provider.set_voip_options(*used, test_read_flags64(command.attribute("options")));
        else
            command.ignore();
    }

    static void create_signaling(voip_provider& provider, const script_element& asked,
                                 const char* second_proxy) {
        auto* user = new voip_sig_user(asked.attribute("ret"));
        signaling_config config{.options = test_read_flags64(asked.attribute("options")),
                                .user = user,
                                .name = "VOIP-SIG"};
        test_read_attr_addr(config.addr, asked, "addr");
        test_read_attr_flags(config.voip_type, asked, "voip_type");
        test_read_attr_text(config.gk_id, asked, "gk_id");
        test_read_attr_addr(config.alt_gk, asked, "alt_gk");
        if (const char* alias = asked.attribute("alias"))
            alias_list_put_h323(config.alias, alias);
        test_read_attr_unless_false(config.trace, asked, "trace");
        const char* proxy = asked.attribute("proxy");
        signaling* made = provider.create_voip_signaling(config);
        user->use(made);
        if (made && proxy)
            provider.set_proxy(*made, proxy, second_proxy, nullptr, nullptr);
    }

    static void create_gatekeeper(voip_provider& provider, const script_element& asked) {
        auto* user = new voip_gk_user(asked.attribute("ret"));
        user->use(provider.create_gatekeeper(asked.attribute("id"), *user, 0, nullptr));
    }
} test_voip_user;

} // namespace tarv_os
