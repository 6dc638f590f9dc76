// The module "pbx". It owns the parts of a PBX, and hands them its command lines and events.
// All other files use it through pbx_api.
#pragma once

#include "common/os/modular.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/user_store.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/module/pbx_lifecycle.h"
#include "common/pbx/module/pbx_options.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/pbx_filter.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/users/user_templates.h"
#include "common/protocol/soap/soap_appl.h"

namespace tarv_os {

class pbx final : public modular, public soap_appl, public pbx_api {
public:
    explicit pbx(arguments args);
    ~pbx() override;

    // ---- As a module
    bool configure(bool is_new, arguments args) override;
    bool update(const packet& start_line) override;
    modular_account lookup(const char* user, bool create_session, uint8_t level) override;
    modular_session* login(modular_login& login) override;
    void serial_timeout(context_t context) override;

    // ---- As a SOAP application
    const char* admin(soap_http_session& session, xml_io& command, packet text) override;
    void version(soap_writer& answer) override;
    std::unique_ptr<soap_handle_session> create_session(soap_message& request) override;

    // ---- Its parts
    modular& module() override { return *this; }
    serial& own_serial() override { return *this; }
    pbx_receivers& receivers() override { return receivers_; }
    soap_appl& soap() override { return *this; }
    const pbx_settings& settings() const override { return settings_; }
    pbx_links& links() override { return links_; }
    pbx_secrets& secrets() override { return secrets_; }
    bool is_started() const override { return lifecycle_.running() && store_.users_read(); }
    dyn_instances& instances() override { return instances_; }
    packet admin_cmd(serial& requester, arguments words, admin_level level) override;
    user_table& users() override { return users_; }
    number_plan& numbers() override { return numbers_; }
    filter_table& filters() override { return filters_; }
    named_table<pbx_config_template>& templates() override { return templates_; }
    named_table<pbx_bool>& booleans() override { return booleans_; }
    named_table<pbx_mobility>& mobilities() override { return mobilities_; }
    user_store& store() override { return store_; }
    voip_interfaces& interfaces() override { return interfaces_; }
    registrar& registrations() override { return registrar_; }
    peer_systems& peers() override { return peers_; }
    leg_table& legs() override { return legs_; }
    call_router& router() override { return router_; }
    wakeup_clock& wakeups() override { return wakeups_; }

private:
    void module_event(serial* sender, event& e) override;
    packet xml_cmd(serial& requester, arguments words, const char* path,
                   const ip_addr& client) override;

    void apply_settings(pbx_settings next);
    void apply_dynamic_options();
    void apply_runtime_settings();
    void secrets_changed(pbx_secrets::change what);
    void report_obsolete_pickup(bool configured);

    pbx_receivers receivers_;
    pbx_links links_;
    pbx_settings settings_;
    pbx_options options_{*this, [this] { apply_dynamic_options(); }};
    pbx_secrets secrets_{*this, [this](pbx_secrets::change what) { secrets_changed(what); }};
    dyn_instances instances_;
    pbx_lifecycle lifecycle_{*this};
    bool pickup_alarm_ = false;

    named_table<pbx_config_template> templates_;
    named_table<pbx_bool> booleans_;
    named_table<pbx_mobility> mobilities_;
    filter_table filters_{[this](const std::string& name) { return bool_value(booleans_, name); }};
    user_table users_{*this};
    number_plan numbers_{users_};
    user_store store_{*this, [this] { lifecycle_.proceed(); }};

    voip_interfaces interfaces_{*this};
    registrar registrar_{*this};
    peer_systems peers_{*this, [this] { lifecycle_.proceed(); }};

    wakeup_clock wakeups_{*this};
    call_router router_{*this};
    leg_table legs_{*this};
};

} // namespace tarv_os
