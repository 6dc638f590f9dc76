#include "common/dect/users/dectusers.h"

#include "common/dect/users/admin/dectusers_admin.h"
#include "common/dect/users/handsets/keypad_login.h"
#include "common/dect/users/handsets/radio_requests.h"
#include "common/lib/document/xml_body.h"

namespace tarv_os {

static modular_of<dectusers> dectusers_kind("dectusers");

users_start_line::users_start_line(arguments words) {
    const auto option = std::ranges::find_if(words, [](const char* word) { return *word == '/'; });
    const arguments positions(words.begin(), option);
    const auto word = [&](size_t i) { return i < positions.size() ? positions[i] : nullptr; };
    directory = word(0);
    pbx = word(1);
    log = word(2);
    if (const uint32_t number = str::to_unsigned(word(3)); number <= 2)
        operating_mode = number;
    login_page = word(4);
}

// The module's own arguments follow its name and a number.
dectusers::dectusers(arguments args)
    : modular(args[0], "DECTUSERS"), start_(args.subspan(std::min<size_t>(2, args.size()))),
      log_(modman::find_serial(start_.log.or_null())), context_{.self = *this,
                                                                .instance_name = instance_name(),
                                                                .start = start_,
                                                                .system_name = name_,
                                                                .log = log_,
                                                                .device = device_,
                                                                .monitors = monitors_,
                                                                .secrets = secrets_,
                                                                .replication = replication_,
                                                                .directory = directory_,
                                                                .system = system_,
                                                                .users = users_,
                                                                .writer = writer_,
                                                                .handsets = handsets_,
                                                                .subscriptions = subscriptions_,
                                                                .radios = radios_} {}

dectusers::~dectusers() {
    delete_objects(); // these objects use the database until they are deleted
}

// ---- The start line

bool dectusers::configure(bool is_new, arguments args) {
    const text name_before = name_.value();
    parse(args);
    trace = trace_;
    const bool is_renamed = !is_new && name_.value() != name_before;
    reset_required = is_renamed || admin_.settings.needs_reset();
    if (is_new) {
        handsets_.load_anonymous();
        publish_login();
        trace("DECTUSERS: subscribing is %sallowed.",
              replication_.allows_subscribing() ? "" : "not ");
    } else if (is_renamed) {
        system_.write();
    }
    if (the_vars)
        the_vars->create(instance_name(), "CONFIG-NAME", -1, name_.value().view(), vars_type::text);
    if (reset_required)
        trace("DECTUSERS: reset required.");
    return !reset_required;
}

void dectusers::publish_login() const {
    if (!the_vars)
        return;
    xml_body_writer login(xml_declaration::none, "login");
    login.root()
        .attribute("mod", instance_name())
        .add("if")
        .attribute("if", ".")
        .attribute("file", "dect_admin_users.xml%3fxsl=admin.xsl")
        .attribute("text", "DECT Users Administration");
    the_vars->create("LOGIN", instance_name(), -1, login.str(), vars_type::text);
}

// ---- Events

void* dectusers::get_interface(interface_id wanted) {
    return wanted == dectusers_if::id ? static_cast<dectusers_if*>(this) : nullptr;
}

void dectusers::module_event(serial* sender, event& e) {
    if (!directory_.on_event(sender, e))
        dispatch<&dectusers::on_variable, &dectusers::on_upload, &dectusers::on_config_result>(
            *this, e, sender);
}

void dectusers::on_variable(vars_notify& e, serial*) {
    switch (static_cast<users_variable>(e.context)) {
    case users_variable::key:
    case users_variable::password:
        return secrets_.on_variable(e);
    case users_variable::directory_status:
        return replication_.on_status(e);
    case users_variable::local_attributes:
        return replication_.on_local_attributes(e);
    }
}

void dectusers::on_upload(module_event_upload& e, serial* client) {
    send(*client, admin_.import.on_upload(e));
}

// ---- Administrators

packet dectusers::xml_cmd(serial& requester, arguments words, const char*, const ip_addr&) {
    const bool may_only_look = str::args_value(words, "/userlevel");
    return admin_.run({.requester = requester,
                       .words = words,
                       .rights = may_only_look ? dect_rights::cf_grp : dect_rights::none,
                       .user = str::args_value(words, "/userid")});
}

modular_session* dectusers::login(modular_login& login) {
    auto session = dectusers_admin::create(admin_, login);
    return session ? &add_session(std::move(session)) : nullptr;
}

// Without the key, users' passwords can't be decrypted, so no user can log in.
modular_account dectusers::lookup(const char* name, bool create_session, uint8_t) {
    const dectuser* user = secrets_.has_key() ? users_.find_h323(str::utf8_to_ucs2(name)) : nullptr;
    if (!user)
        return {};
    const bool may =
        user->admin == dect_rights::full || (create_session && user->admin != dect_rights::none);
    if (!may)
        return {};
    return {.name = user->address.cn, .password = user->password, .admin = true};
}

// ---- For the master and the radios of the device

void dectusers::add_users_monitor(dectusers_monitor& monitor) {
    monitors_.add(monitor);
    for (dectendpoint* handset : handsets_.anonymous())
        monitor.handset_added(*handset);
}

void dectusers::radio_message(const users_message& message, context_t radio) {
    handle_users_message(context_, message, radio);
}

std::optional<dect_message> dectusers::handset_response(const radio_request& request) {
    return answer_handset_request(context_, request);
}

dectusers_if::login_result dectusers::keypad_login(const party_number& identity,
                                                   const party_number& dialled) {
    return tarv_os::keypad_login(context_, identity, dialled.digits());
}

void dectusers::set_options(const database_options& of_master) {
    system_.set_inband_dtmf(of_master.inband_dtmf);
    system_.set_short_busy_tone(of_master.short_busy_tone);
    device_.master_id = of_master.id;
    directory_.set_page_size(of_master.users_per_page);
}

} // namespace tarv_os
