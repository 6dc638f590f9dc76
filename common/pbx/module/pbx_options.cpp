#include "common/pbx/module/pbx_options.h"

#include "common/lib/str.h"
#include "common/os/hidden_password.h"
#include "common/os/modular.h"
#include "common/os/vars.h"
#include "common/pbx/directory/pbx_replication.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/protocol/inet/socket_event.h"

namespace tarv_os {
namespace {

constexpr config_word mode_words[] = {{"off", "OFF"},
                                      {"master", "Master"},
                                      {"slave", "Slave"},
                                      {"standby", "Standby"},
                                      {"stdby-slv", "Standby-Slave"}};

constexpr config_word tone_plans[] = {
    {"0", "EUROPE-PBX"},   {"1", "EUROPE-PUBLIC"}, {"2", "US"},        {"3", "UK"},
    {"10", "ITALY-PBX"},   {"4", "ITALY-PUBLIC"},  {"5", "CZECH-PBX"}, {"6", "CZECH-PUBLIC"},
    {"7", "SWEDEN"},       {"8", "FRANCE"},        {"9", "SWISS"},     {"11", "BELGIUM"},
    {"12", "NETHERLANDS"}, {"13", "NORWAY"},       {"14", "DENMARK"},  {"15", "GERMANY"},
    {"16", "SPAIN"},       {"17", "FINLAND"},      {"18", "AUSTRIA"},  {"19", "IRELAND"},
    {"20", "AUSTRALIA"},   {"21", "NEWZEALAND"},   {"22", "MALAYSIA"}, {"23", "TURKEY"},
    {"24", "RUSSIA"},      {"25", "SOUTH AFRICA"}, {"26", "BRAZIL"}};

// Passwords are kept in variables, not in the stored command line, and the form never shows them.
struct password_field {
    const char* name;
    const char* variable;
};
constexpr password_field password_fields[] = {
    {"slave-pwd", slave_password_variable},
    {"appshare-pwd", appshare_password_variable},
    {"appshare-meeting-pwd", appshare_meeting_password_variable},
    {"reporting-pwd", reporting_password_variable}};

uint32_t ticks_of_seconds(uint32_t seconds) {
    return std::min(seconds, UINT32_MAX / ticks_per_second) * ticks_per_second;
}

} // namespace

const char* pbx_mode_text(pbx_mode mode) {
    return mode_words[static_cast<size_t>(mode)].text;
}

pbx_options::pbx_options(pbx_api& pbx, std::function<void()> changed_dynamically)
    : config_context(&pbx.own_serial()), pbx_(pbx),
      changed_dynamically_(std::move(changed_dynamically)), mode_(this, "mode", mode_words),
      gk_id_(this, "gk-id", pbx.module().instance_name()), tones_(this, "tones", tone_plans) {}

// ---- Command lines

void pbx_options::read(arguments args) {
    parse(args);
    error = {};
    if (!reg_unknown_)
        reg_unknown_admin_.set(false);
    if (str::contains(gk_id_.value(), "@")) {
        error = "'@' not allowed in System Name";
        gk_id_.set({});
    }
    if (str::args_value(args, "/start") && mode_.value() == pbx_mode::off)
        mode_.set(!ip_addr_is_any(slave_)     ? pbx_mode::slave
                  : !ip_addr_is_any(standby_) ? pbx_mode::standby
                                              : pbx_mode::master);
    for (const auto& [option, variable] :
         {password_field{"/appshare-pwd", appshare_password_variable},
          {"/reporting-pwd", reporting_password_variable}})
        if (const str::view password = str::args_value(args, option); !password.empty())
            store_password(variable, password);
}

bool pbx_options::store_password(const char* variable, std::string_view password) const {
    const char* instance = pbx_.module().instance_name();
    if (!the_vars || password == hidden_password)
        return false;
    if (password.empty())
        the_vars->remove(instance, variable);
    else
        the_vars->create(instance, variable, -1, password, vars_type::password);
    return true;
}

uint32_t pbx_options::default_rights() const {
    const auto right = [](const config_bool& option, uint32_t bit) {
        return option.in_force() ? bit : 0;
    };
    const uint32_t presence =
        right(access_act_, pbx_right::activity) | right(access_note_, pbx_right::note);
    return right(access_online_, pbx_right::online) | right(access_ids_, pbx_right::ids) |
           right(access_otf_, pbx_right::on_the_phone) | right(access_presence_, presence);
}

pbx_settings pbx_options::settings() const {
    return {
        .mode = mode_,
        .system_name = gk_id_,
        .location = loc_,
        .master = slave_,
        .alt_master = alt_slave_,
        .standby_for = standby_,
        .static_user_db = static_user_db_,
        .has_domain = gk_domain_ && !gk_id_.empty(),
        .master_gk_id = slave_gk_id_,
        .cfnr = ticks_of_seconds(cfnr_),
        .incomplete = ticks_of_seconds(incomplete_),
        .default_rights = default_rights(),
        .reg_unknown = reg_unknown_,
        .reg_unknown_admin = reg_unknown_admin_,
        .int_no_clir = int_no_clir_,
        .no_external_transfer = no_external_transfer_,
        .alert_presence = alert_presence_,
        .moh_h323 = ucs2_text::from_utf8(moh_h323_.value()),
        .tones = tones_,
        .from_master{rep_slave_ != replicated::nothing, rep_slave_ == replicated::local_users,
                     rep_slave_tls_, rep_slave_id_},
        .from_active{rep_standby_, false, rep_standby_tls_, rep_standby_id_},
        .client_enabled = client_enabled_,
        .logo = logo_,
        .audioconf_format = audioconf_,
        .ldap_server = ldap_server_,
        .ldap_port = static_cast<uint16_t>(ldap_port_),
        .appshare{appshare_type_, appshare_url_, appshare_audience_url_, appshare_site_id_,
                  appshare_user_},
        .reporting{reporting_type_, reporting_host_, reporting_user_},
    };
}

// ---- The form

packet pbx_options::form_command(serial& requester, arguments words, admin_level level) {
    form_level_ = level;
    if (str::equal_nocase(words[0], "xml-info"))
        return xml_info(words.subspan(1));
    const bool taken = mod_form(pbx_.own_serial(), requester, pbx_.module().instance_name(),
                                words.subspan(1), pbx_.links().admin.get());
    return taken ? packet() : packet::empty_packet();
}

void pbx_options::form_option_unknown(arguments group, config_lines&) {
    for (const password_field& field : password_fields)
        if (str::view(group[0] + 1) == field.name &&
            store_password(field.variable, group.size() > 1 ? str::url_decode(group[1]) : "") &&
            str::view(field.variable) == slave_password_variable)
            pbx_.peers().slave_password_changed();
}

packet pbx_options::xml_info(arguments words) {
    xml_io form;
    const xml_io::index info = form.add_tag(xml_io::none, "info");
    form.add_attrib(info, "admin", admin_level_name(form_level_));
    form.add_flag(info, "dyn", pbx_.settings().is_dyn_instance);
    form.add_flag(info, "refresh", std::exchange(refresh_, false));
    xml_form(form, info, words);
    write_state(form, info);
    return form.encode();
}

void pbx_options::write_state(xml_io& form, xml_io::index info) const {
    const char* instance = pbx_.module().instance_name();
    form.add_flag(info, "linux-available", kernel::linux_available());
    form.add_attrib(info, "mod", instance);
    if (serial* sockets = pbx_.links().sockets.get())
        form.add_attrib_ip(info, "local-addr",
                           pbx_.own_serial().ask(*sockets, socket_event_get_local_addr{}).addr);
    for (const password_field& field : password_fields)
        if (the_vars && the_vars->read(instance, field.variable))
            form.add_attrib(info, field.name, hidden_password);
    for (const auto& [name, which] :
         {std::pair("active", built_in::active), {"master", built_in::master}}) {
        const pbx_user* object = pbx_.users().find(which);
        if (const pbx_registration* first = object ? object->registrations().first() : nullptr)
            form.add_attrib_ip(info, name, first->endpoint().addr);
    }
    form.add_attrib(info, "rep-state", pbx_.peers().replication().state_name());
}

} // namespace tarv_os
