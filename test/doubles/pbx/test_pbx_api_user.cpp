// Lets a script be an application inside the PBX: "PBX0 test_pbx_api_user NAME".
#include "common/os/debug.h"
#include "common/os/modular.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "test/doubles/pbx/test_pbx_observers.h"
#include "test/values.h"

namespace tarv_os {

namespace {

void set_presence(pbx_user& user, const script_element& command) {
    uint32_t status = presence::unset, activity = presence::none;
    test_read_attr_flags(status, command, "status");
    test_read_attr_flags(activity, command, "activity");
    const char *note = command.attribute("note"), *contact = command.attribute("contact");
    const char* usual = command.has("im") ? user_presence::chats : user_presence::phones;
    user.presence().set_presence({.contact = contact ? contact : usual,
                                  .status = static_cast<presence::status>(status),
                                  .activity = static_cast<presence::activity>(activity),
                                  .note = note ? note : ""});
}

void register_info(pbx_user& user, const script_element& command) {
    if (const char* name = command.attribute("im-info"))
        test_register_im_info(user, name);
    else if (const char* other = command.attribute("connector-info"))
        test_register_connector_info(user, other);
}

void unregister_info(pbx_user& user, const script_element& command) {
    if (const char* name = command.attribute("im-info"))
        test_unregister_im_info(user, name);
}

void call_device(pbx_user& user, const script_element& command) {
    const char* device = command.attribute("device");
    if (const pbx_registration* to = device ? user.registrations().find_device(device) : nullptr)
        test_create_connector(*to, command);
}

constexpr struct {
    std::string_view name;
    void (*run)(pbx_user&, const script_element&);
} api_user_commands[] = {
    {"create_dialog_monitor", test_create_dialog_monitor},
    {"create_presence_monitor", test_create_presence_monitor},
    {"set_presence", set_presence},
    {"create_im_session", test_create_im_session},
    {"register_info", register_info},
    {"unregister_info", unregister_info},
    {"create_pickup_req", test_create_pickup_req},
    {"create_sig", test_create_sig},
    {"create_connector", call_device},
};

class test_pbx_api_user final : public modular_entity, public test_object {
public:
    test_pbx_api_user(modular& owner, arguments args)
        : modular_entity(owner, args), test_object(modular_entity::name()) {}

private:
    bool cmd(bool, arguments) override {
        pbx_ = modular_to_api(&owner());
        return true;
    }

    void exe(const script_element& step) override {
        const script_element asked = step.first_child();
        const auto known = std::ranges::find_if(api_user_commands, [&](const auto& each) {
            return asked && each.name == asked.name();
        });
        if (known == std::end(api_user_commands)) {
            remark(lib_string("no command <%s>", asked.name()));
            fail("test_pbx_user_api::exe");
        }
        const char* cn = asked.attribute("cn");
        if (pbx_user* user = pbx_ && cn ? pbx_->users().find_user_by_cn(cn) : nullptr)
            known->run(*user, asked);
        else
            remark(lib_string("no user with the cn %s", str::view(cn)));
        serial_queue_run();
    }

    pbx_api* pbx_ = nullptr;
};

modular_handler_of<test_pbx_api_user> test_pbx_api_user_handler("test_pbx_api_user");

} // namespace

} // namespace tarv_os
