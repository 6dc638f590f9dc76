#include "common/pbx/module/pbx.h"

#include "common/lib/str.h"
#include "common/os/log_events.h"
#include "common/os/vars.h"
#include "common/pbx/admin/admin_commands.h"
#include "common/pbx/admin/phonebook.h"
#include "common/pbx/directory/pbx_replication.h"
#include "common/pbx/registrar/user_login.h"
#include "common/pbx/soap/pbx_soap_methods.h"
#include "common/pbx/soap/pbx_soap_session.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_watchers.h"

namespace tarv_os {

static modular_of<pbx> pbx_kind("pbx");
static const soap_method pbx_admin_method(pbx_soap_methods, "Admin", soap_admin);

pbx_api* modular_to_api(modular* module) {
    return dynamic_cast<pbx*>(module);
}

pbx_api* pbx_api_from_soap_appl(soap_appl* appl) {
    return dynamic_cast<pbx*>(appl);
}

pbx::pbx(arguments args)
    : modular(args[0], "PBX"),
      soap_appl(*this, "http://www.tarvelonics.example/pbx", pbx_soap_methods) {}

pbx::~pbx() {
    delete_sessions();
    delete_objects();
    legs_.end_all();
    users_.remove_all();
}

// ---- Command lines

static bool needs_restart(const pbx_settings& running, const pbx_settings& wanted) {
    const auto fixed = [](const pbx_settings& of) {
        return std::tie(of.mode, of.system_name, of.location, of.master, of.alt_master,
                        of.standby_for, of.static_user_db);
    };
    return fixed(running) != fixed(wanted);
}

bool pbx::configure(bool is_new, arguments args) {
    const arguments positions = before_options(args);
    options_.read(args);
    if (is_new) {
        kernel::mode("PBX0", "started");
        settings_.is_dyn_instance = instances_.store_start_line(instance_name(), positions);
    }
    pbx_settings wanted = options_.settings();
    const bool to_run = wanted.mode != pbx_mode::off;
    if (!links_.directory && (is_new || to_run)) {
        const bool complete = links_.resolve(positions);
        if (links_.provider)
            interfaces_.add(*links_.provider);
        if (!complete && to_run)
            return false;
    }

    if (lifecycle_.running() && to_run && needs_restart(settings_, wanted)) {
        options_.reset_required = true;
        return false;
    }
    options_.reset_required = false;
    const bool starts = to_run && lifecycle_.may_start();
    if (lifecycle_.running() && !to_run) {
        lifecycle_.stop();
    } else if (!lifecycle_.running() && !starts) { // the PBX is still stopping
        options_.switch_off();
        wanted.mode = pbx_mode::off;
    }
    if (!is_new && wanted.mode != settings_.mode)
        options_.request_refresh();
    apply_settings(std::move(wanted));
    if (starts)
        lifecycle_.start();
    if (lifecycle_.running()) {
        apply_runtime_settings();
        report_obsolete_pickup(str::args_value(args, "/pickup"));
        peers_.replication().replication_setup();
    }
    lifecycle_.write_info();
    return true;
}

// The line is "start pbx NAME 0", followed by the words for configure().
bool pbx::update(const packet& start_line) {
    constexpr size_t head = 4;
    constexpr size_t max_words = 1024;
    std::string line = start_line.str();
    const command_words cut = lib_tokenize(line.data(), max_words);
    return cut.words.size() >= head && configure(false, arguments(cut.words).subspan(head));
}

void pbx::apply_settings(pbx_settings next) {
    next.is_dyn_instance = settings_.is_dyn_instance;
    const pbx_settings before = std::exchange(settings_, std::move(next));
    if (settings_.default_rights != before.default_rights)
        for (pbx_user* user = users_.first_user_from(""); user;
             user = users_.next_user_by_cn(user->cn()))
            user->watchers().decide_again();
}

void pbx::apply_dynamic_options() {
    pbx_settings next = settings_;
    next.default_rights = options_.settings().default_rights;
    apply_settings(std::move(next));
}

void pbx::apply_runtime_settings() {
    if (!settings_.is_dyn_instance)
        trace = options_.trace();
    if (!settings_.reg_unknown)
        registrar_.verify_unknown_regs();
    log_to(options_.log_soap() ? links_.log.get() : nullptr);
}

void pbx::secrets_changed(pbx_secrets::change what) {
    peers_.secrets_changed();
    registrar_.verify_admin_devices();
    if (what == pbx_secrets::change::key) // devices register elsewhere with their users' passwords
        registrar_.follow_all_devices();
    else if (settings_.is_standby())
        secrets_.store_password(); // a standby registers before it has read its directory
}

void pbx::report_obsolete_pickup(bool configured) {
    constexpr uint32_t code = 0x20002;
    if (configured)
        send(links_.log, log_event_alarm{.code = code,
                                         .message = "Obsolete Pickup Prefix configured",
                                         .source = instance_name()});
    else if (pickup_alarm_)
        send(links_.log, log_event_clear_alarm{.code = code, .source = instance_name()});
    pickup_alarm_ = configured;
}

// ---- Events

void pbx::module_event(serial* sender, event& e) {
    if (pbx_receiver* receiver = receivers_.find(e.context()))
        receiver->on_event(sender, e);
    else if (const auto* tracing = e.as<pbx_event_set_tracing>())
        trace = tracing->on;
    else if (const auto* notice = e.as<vars_notify>())
        notice->context == pbx_secrets::notices ? secrets_.on_notice()
                                                : options_.dyn_config(*notice);
    else if (e.is<module_event_config_result>())
        options_.config_result(*this);
    else
        lifecycle_.on_event(e);
}

void pbx::serial_timeout(context_t context) {
    if (pbx_receiver* receiver = receivers_.find(context))
        receiver->on_timeout();
}

// ---- Clients

modular_account pbx::lookup(const char* name, bool, uint8_t) {
    const pbx_user* user = users_.find_user_by_h323(str::view(name));
    if (!user || user->is_reserved())
        return {};
    return {.name = user->cn(),
            .password = login_password(*user),
            .admin = user->record().admin == admin_level::full};
}

modular_session* pbx::login(modular_login& login) {
    if (!login.account)
        return get_http_session(login);
    const pbx_user* user = users_.find_user_by_cn(login.account);
    return get_http_session(login, [this, id = user ? user->record().guid : guid()] {
        const pbx_user* administrator = users_.find_user_by_guid(id);
        return administrator && administrator->record().admin == admin_level::full;
    });
}

packet pbx::xml_cmd(serial& requester, arguments words, const char*, const ip_addr&) {
    return admin_cmd(requester, words, admin_level::none);
}

packet pbx::admin_cmd(serial& requester, arguments words, admin_level level) {
    const str::view command = words.empty() ? nullptr : words[0];
    if (str::equal_nocase(command, "xml-info") || str::equal_nocase(command, "form"))
        return options_.form_command(requester, words, level);
    if (str::equal_nocase(command, "xml-phonebook"))
        return xml_phonebook(*this, words);
    return packet::empty_packet();
}

const char* pbx::admin(soap_http_session& session, xml_io& command, packet text) {
    return admin_command(*this, session, command, std::move(text));
}

std::unique_ptr<soap_handle_session> pbx::create_session(soap_message& request) {
    return pbx_soap_session::create(*this, request);
}

void pbx::version(soap_writer& answer) {
    write_soap_version(*this, answer);
}

} // namespace tarv_os
