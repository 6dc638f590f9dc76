// The options of the module "pbx", as set by its last command line, and the form that shows them.
#pragma once

#include "common/os/config.h"
#include "common/pbx/settings/pbx_settings.h"

#include <functional>

namespace tarv_os {

class pbx_api;
enum class admin_level : uint8_t;

class pbx_options final : public config_context {
public:
    pbx_options(pbx_api& pbx, std::function<void()> changed_dynamically);

    void read(arguments args);
    pbx_settings settings() const;
    bool trace() const { return trace_; }
    bool log_soap() const { return log_soap_; }
    void switch_off() { mode_.set(pbx_mode::off); }
    void request_refresh() { refresh_ = true; } // clients must read the form again

    // Runs the command "xml-info" or "form". Returns packet() if the answer follows later.
    packet form_command(serial& requester, arguments words, admin_level level);

private:
    packet xml_info(arguments words) override;
    void form_option_unknown(arguments group, config_lines& lines) override;
    void dyn_config_changed() override { changed_dynamically_(); }

    void write_state(xml_io& form, xml_io::index info) const;
    // Returns false for the stars that a form shows instead of the stored password.
    bool store_password(const char* variable, std::string_view password) const;
    uint32_t default_rights() const;

    pbx_api& pbx_;
    const std::function<void()> changed_dynamically_;
    admin_level form_level_{};
    bool refresh_ = false;

    config_choice<pbx_mode> mode_;
    config_bool trace_{this, "trace"};
    config_text gk_id_;
    config_bool gk_domain_{this, "gk-domain"};
    config_text loc_{this, "loc", "."};
    config_bool static_user_db_{this, "static-user-db"};

    config_ip slave_{this, "slave"};
    config_ip alt_slave_{this, "alt-slave"};
    config_text slave_gk_id_{this, "slave-gk-id"};
    enum class replicated : uint8_t { nothing, all, local_users };
    config_choice<replicated> rep_slave_{this, "rep-slave", {{"off"}, {"on"}, {"local"}}};
    config_bool rep_slave_tls_{this, "rep-slave-tls"};
    config_text rep_slave_id_{this, "rep-slave-id"};
    config_ip standby_{this, "standby"};
    config_bool rep_standby_{this, "rep-standby"};
    config_bool rep_standby_tls_{this, "rep-standby-tls"};
    config_text rep_standby_id_{this, "rep-standby-id"};

    config_unsigned cfnr_{this, "cfnr", 15};
    config_unsigned incomplete_{this, "incomplete", 4};
    config_bool reg_unknown_{this, "reg-unknown"};
    config_bool reg_unknown_admin_{this, "reg-unknown-admin"};
    config_bool int_no_clir_{this, "int-no-clir"};
    config_bool no_external_transfer_{this, "no-ext-transfer"};
    config_bool alert_presence_{this, "alert-presence"};
    config_text prefix_intl_{this, "prefix-intl"}; // the prefixes are stored, but not used
    config_text prefix_ntl_{this, "prefix-ntl"};
    config_text prefix_subs_{this, "prefix-subs"};
    config_text moh_h323_{this, "moh-h323"};
    config_choice<> tones_;
    config_bool log_soap_{this, "log-soap"};

    config_bool access_online_{this, "_access-online", false, "pbx/@access-online"};
    config_bool access_presence_{this, "_access-presence", false, "pbx/@access-presence"};
    config_bool access_act_{this, "_access-act", false, "pbx/@access-act"};
    config_bool access_dialog_{this, "_access-dialog", false, "pbx/@access-dialog"}; // not used
    config_bool access_ids_{this, "_access-ids", false, "pbx/@access-ids"};
    config_bool access_otf_{this, "_access-otf", false, "pbx/@access-otf"};
    config_bool access_note_{this, "_access-note", false, "pbx/@access-note"};

    config_bool client_enabled_{this, "client-enabled"};
    config_text logo_{this, "logo"};
    config_text audioconf_{this, "audioconf"};
    config_ip ldap_server_{this, "ldap-server"};
    config_unsigned ldap_port_{this, "ldap-port"};
    config_choice<meeting_service> appshare_type_{
        this, "appshare-type", {{"none"}, {"livemeeting"}, {"webex"}, {"static"}}};
    config_text appshare_url_{this, "appshare-url"};
    config_text appshare_audience_url_{this, "appshare-audience-url"};
    config_text appshare_site_id_{this, "appshare-siteid"};
    config_text appshare_user_{this, "appshare-user"};
    config_choice<reporting_server> reporting_type_{
        this,
        "reporting-type",
        {{"off"}, {"local-ap"}, {"local-ap-s"}, {"remote-ap"}, {"remote-ap-s"}, {"local-cf"}}};
    config_text reporting_host_{this, "reporting-host"};
    config_text reporting_user_{this, "reporting-user"};
};

const char* pbx_mode_text(pbx_mode mode); // such as "Master"

} // namespace tarv_os
