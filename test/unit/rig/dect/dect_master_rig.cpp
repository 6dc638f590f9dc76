#include "test/unit/rig/dect/dect_master_rig.h"

#include "common/os/log_events.h"
#include "common/protocol/ldap/ldap_api.h"

namespace tarv_os {

static module_of<recording_module<dect_stack>> dect_stack_kind("test_dect_stack");

// ---- The stack

event_recorder<>& dect_stack::gatekeeper_of(const std::string& id) {
    return gatekeepers_.try_emplace(id, "GK").first->second;
}

serial* dect_stack::create_gatekeeper(const char* id, serial& user, context_t context,
                                      const char*) {
    std::string name = id;
    while (gatekeeper_of(name).user())
        name += '+';
    event_recorder<>& made = gatekeeper_of(name);
    made.bind(user, context);
    return &made;
}

fake_signaling& dect_stack::signaling_of(std::string_view name) {
    for (auto at = signalings.rbegin(); at != signalings.rend(); ++at)
        if ((*at)->name() == name)
            return **at;
    fail(lib_string("there is no signaling %s", name).c_str());
}

size_t dect_stack::count(std::string_view name) const {
    return std::ranges::count_if(signalings, [&](const auto& s) { return s->name() == name; });
}

// ---- A radio

static constexpr const char* radio_signaling = "DECTMASTER-SIG-RADIOS";

void dect_test_radio::send(dect_message message) const {
    say_text(write_dect_message(std::move(message)).str());
}

void dect_test_radio::say_text(std::string_view xml) const {
    stack->signaling_of(radio_signaling)
        .send_bound(ras_event_tarvelonics_data{.reference = reference, .data = packet(xml)});
    serial_queue_run();
}

std::string dect_test_radio::received() const {
    std::string all;
    for (event& e : stack->signaling_of(radio_signaling).events)
        if (auto* data = e.as<ras_event_tarvelonics_data>();
            data && data->reference == reference && data->data) {
            all += data->data.str() + '\n';
            data->data = {};
        }
    return all;
}

void dect_test_radio::leave() const {
    stack->gatekeeper_of(gatekeeper).send_bound(ras_event_unregistration{.reference = reference});
    serial_queue_run();
}

// ---- The master

constexpr ip_addr master_address = ip_addr::v4(192, 0, 2, 1);

std::unique_ptr<module_entity> dect_master_rig::start_directory() {
    net.add_host("IP4", master_address);
    net.add_host("IP4_TLS", master_address).tls = true;
    return start_module<module_entity>("ldapdir", "LDAPDIR0", "0 IP4 IP4_TLS");
}

dect_master_rig::dect_master_rig(const std::string& options, stacks how, const std::string& words,
                                 const std::map<std::string, std::string>& remembered)
    : directory_(start_directory()),
      log_(start_module<event_recorder<>>("test_recording_log", "LOG0")),
      airsync_(start_module<event_recorder<>>("test_recording_log", "AIRSYNC")),
      test_calls_(start_module<fake_signaling>("test_fake_signaling", "TEST")) {
    if (how == stacks::sip)
        sip_ = start_module<module_entity>("sip", "SIP", "0 IP4");
    if (how != stacks::played) {
        // A stack not named "H323" belongs to this master alone, which then uses it for the PBX
        // too.
        box_ = std::make_unique<h323_device>(net, "MASTER_H323", master_address);
        words_ = "MASTER_H323 " + words + " LDAPDIR0 LDAPDIR0";
        operation_ = words[0]; // the start argument that all DECT modules share
    } else {
        radios_ = start_module<dect_stack>("test_dect_stack", "RADIOS");
        const bool is_sip = str::contains(options, "/prot SIP") && !modman::find("SIP");
        pbx_ = start_module<dect_stack>("test_dect_stack", is_sip ? "SIP" : "H323");
        words_ = "RADIOS " + words;
    }
    client_ = std::make_unique<module_command_client>(stored);
    writer_.partner =
        get_interface<ldapapi>(*directory_->get_serial())->create_conn({.user = &writer_});
    writer_.send(ldap_event_bind{.dn = "cn=PBX0"});
    put_entry("DECT", {{"pbx", "<dect/>"}});
    for (const auto& [name, value] : remembered)
        vars.create("MASTER", name.c_str(), -1, value);
    start(options);
}

dect_master_rig::~dect_master_rig() {
    stop();
    writer_.send(ldap_event_ctl{.code = ldap_event_ctl::delete_context, .argument = "PBX0"});
}

void dect_master_rig::start(const std::string& options) {
    if (box_)
        box_->start();
    module_ = start_module<modular>("dectusers", "DECT",
                                    lib_string("0 LDAPDIR0 PBX0 LOG0 %c", operation_).c_str());
    update(options);
}

void dect_master_rig::stop() {
    module_.reset();
    serial_queue_run();
    if (box_)
        box_->stop();
}

bool dect_master_rig::update(const std::string& options) {
    const bool applied =
        modman::cmd_cmdline(lib_string("DECT dectmaster MASTER %s %s", words_, options).c_str());
    serial_queue_run();
    return applied;
}

dectmaster_if& dect_master_rig::master() const {
    return *dectmaster_if::find(*module_, "MASTER");
}

dectusers_if& dect_master_rig::users() const {
    return *get_interface<dectusers_if>(*module_);
}

std::string dect_master_rig::command(const std::string& words, const std::string& object) {
    client_->send(*module_, module_event_cmd{.data = packet(object + " " + words)});
    serial_queue_run();
    return std::exchange(client_->answer, {});
}

dect_test_radio dect_master_rig::register_at(const std::string& gatekeeper,
                                             const std::string& alias,
                                             ras_event_registration request) {
    event_recorder<>& at = radios_->gatekeeper_of(gatekeeper);
    if (!request.alias)
        alias_list_put_h323(request.alias, alias);
    const size_t heard_before = at.events.size();
    at.send_bound(std::move(request));
    serial_queue_run();
    dect_test_radio made{.stack = radios_.get(), .gatekeeper = gatekeeper};
    for (const event& e : std::span(at.events).subspan(heard_before)) {
        if (const auto* confirm = e.as<ras_event_registration_confirm>())
            made.reference = confirm->reference;
        else if (const auto* reject = e.as<ras_event_registration_reject>())
            made.reason = reject->reason;
    }
    return made;
}

dect_test_radio dect_master_rig::add_radio(const std::string& name, const std::string& fields,
                                           const ip_addr& from) {
    return register_at(users().system_name(), "RADIO:" + name + fields,
                       {.addr = from, .port = 1718, .authenticated = 1});
}

std::string dect_master_rig::alarms() {
    std::string all;
    for (const event& e : log_->events) {
        if (const auto* raised = e.as<log_event_alarm>())
            all += lib_string("+%x %s\n", raised->code, raised->source);
        else if (const auto* cleared = e.as<log_event_clear_alarm>())
            all += lib_string("-%x %s\n", cleared->code, cleared->source);
        else if (const auto* error = e.as<log_event_error>())
            all += lib_string("!%x %s\n", error->code, error->source);
    }
    log_->forget();
    return all;
}

// ---- The directory

void dect_master_rig::put_entry(const std::string& cn,
                                const std::vector<ldap_attribute>& attributes) {
    ldap_event_tarv_add_replace request{.dn = ldap_dn_of(cn)};
    for (const auto& [name, value] : attributes)
        request.mods.push_back({ldap_mod_op::replace, name, value});
    writer_.send(std::move(request));
    writer_.forget();
}

void dect_master_rig::delete_entry(const std::string& cn) {
    writer_.send(ldap_event_delete{.dn = ldap_dn_of(cn)});
}

void dect_master_rig::add_handset(const std::string& user, const std::string& number,
                                  const std::string& ipei) {
    put_entry(user, {{"h323", user},
                     {"e164", number},
                     {"pbx", lib_string("<gw name='%s' ipei='%s' subs='0102'/>",
                                        users().system_name(), ipei)}});
}

} // namespace tarv_os
