#include "test/unit/rig/pbx_rig.h"

#include "common/pbx/users/user_table.h"
#include "common/protocol/ldap/ldap_api.h"

namespace tarv_os {

sig_event_setup pbx_phone::setup_to(std::string_view target, std::vector<event> facilities) {
    const sig_party called = target.empty() ? sig_party() : sig_party::from_text(target);
    return {.cdpn = called.number,
            .sending_complete = true,
            .dest_email = called.name,
            .facilities = event_to_packet(std::move(facilities)),
            .media = app_media(channels_command::proposal)};
}

fake_call_ptr pbx_phone::dial(sig_event_setup setup) const {
    setup.reference = reference;
    return on->offer(std::move(setup));
}

fake_call_ptr pbx_phone::dial(std::string_view target, std::string_view own_number) const {
    sig_event_setup setup = setup_to(target);
    setup.cgpn = party_number::from_text(own_number);
    return dial(std::move(setup));
}

fake_call_ptr pbx_phone::request(std::string_view target, event service,
                                 std::string_view own_number) const {
    sig_event_setup setup = setup_to(target, event_list(std::move(service)));
    setup.cgpn = party_number::from_text(own_number);
    setup.media = {};
    return dial(std::move(setup));
}

started_pbx::started_pbx(const std::string& name, const std::string& options,
                         const std::string& network, const std::string& voip)
    : directory_(start_module<module_entity>("ldapdir", name + "-DIR", "0 " + network)),
      stack_(start_module<fake_stack>("test_fake_stack", name + "-VOIP")),
      tones_(start_module<fake_signaling>("test_fake_signaling", name + "-TONES")),
      log_(start_module<event_recorder<>>("test_recording_log", name + "-LOG")) {
    const std::string directory = name + "-DIR", log = name + "-LOG";
    module_ = start_module<modular>("pbx", name,
                                    lib_string("0 %s %s %s-TONES %s %s %s . . %s . . %s %s",
                                               directory, voip.empty() ? name + "-VOIP" : voip,
                                               name, log, directory, log, log, directory, options));
    writer_.partner =
        get_interface<ldapapi>(*directory_->get_serial())->create_conn({.user = &writer_});
    writer_.send(ldap_event_bind{.dn = "cn=" + name});
}

// Deletes the directory's entries: all directories keep them in one store, which outlives this
// object.
started_pbx::~started_pbx() {
    const text context = module_->instance_name();
    module_.reset();
    writer_.send(ldap_event_ctl{.code = ldap_event_ctl::delete_context, .argument = context});
}

pbx_user& started_pbx::user(std::string_view cn) const {
    pbx_user* found = pbx().users().find_user_by_cn(cn);
    if (!found)
        fail(lib_string("there is no user %s", cn).c_str());
    return *found;
}

void started_pbx::play_tones() const {
    while (const fake_call_ptr next = tones().take_call())
        if (!next->is_over())
            next->answer();
}

void started_pbx::put_entry(const std::string& cn, const std::vector<ldap_attribute>& attributes) {
    ldap_event_tarv_add_replace request{.dn = ldap_dn_of(cn)};
    for (const auto& [name, value] : attributes)
        request.mods.push_back({ldap_mod_op::replace, name, value});
    writer_.send(std::move(request));
    writer_.forget();
}

void started_pbx::delete_entry(const std::string& cn) {
    writer_.send(ldap_event_delete{.dn = ldap_dn_of(cn)});
}

void started_pbx::put_user(const std::string& name, const std::string& number,
                           const std::vector<std::string>& pbx_values) {
    std::vector<ldap_attribute> attributes{{"h323", name}, {"e164", number}};
    for (const std::string& value : pbx_values)
        attributes.push_back({"pbx", value});
    if (pbx_values.empty())
        attributes.push_back({"pbx", "<user/>"});
    put_entry(name, attributes);
}

pbx_phone started_pbx::register_phone(std::string_view alias) {
    static uint16_t last_port = 0;
    return {&phones(),
            stack_->admit(alias, {.addr = ip_addr::v4(192, 0, 2, 9), .port = ++last_port})};
}

pbx_phone started_pbx::add_phone(const std::string& name, const std::string& number,
                                 const std::vector<std::string>& pbx_values) {
    put_user(name, number, pbx_values);
    return register_phone(name);
}

} // namespace tarv_os
