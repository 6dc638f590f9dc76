#include "common/pbx/registrar/peer_systems.h"

#include "common/os/debug.h"
#include "common/os/modular.h"
#include "common/os/vars.h"
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/directory/pbx_replication.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/user_signaling.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/settings/pbx_links.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_location_user.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/users/user_watchers.h"
#include "common/voip/voip_options.h"

namespace tarv_os {

static std::string read_text_variable(const char* module, const char* name) {
    const auto variable = the_vars && module ? the_vars->read(module, name) : std::nullopt;
    return variable ? std::string(variable->str()) : "";
}

static pbx_user* if_registered(pbx_user* object) {
    return object && !object->registrations().empty() ? object : nullptr;
}

std::string standby_name(std::string_view location) {
    constexpr size_t max_location = 120;
    return str::copy_utf8(location, max_location) + "_standby";
}

peer_systems::peer_systems(pbx_api& pbx, std::function<void()> state_changed)
    : pbx_(pbx), state_changed_(std::move(state_changed)),
      replication_(std::make_unique<pbx_replication>(pbx, state_changed_)) {}

peer_systems::~peer_systems() = default;

// ---- The PBXs that serve users

pbx_user* peer_systems::resolve_object(const pbx_user& user) const {
    if (pbx_.numbers().is_local(user.location()))
        return nullptr;
    pbx_user* of_location = if_registered(user.location().object());
    return of_location ? of_location : registered_master();
}

pbx_user* peer_systems::registered_master() const {
    return if_registered(pbx_.users().find(built_in::master));
}

bool peer_systems::is_pbx(const pbx_user& object) const {
    return &object == pbx_.users().find(built_in::master) || pbx_location_user::of(object);
}

pbx_address peer_systems::serving_address(const pbx_user& object) const {
    if (const pbx_location_user* location = pbx_location_user::of(object))
        return location->slave();
    const pbx_registration* first = object.registrations().first();
    return {.addr = first ? first->endpoint().addr : ip_addr()};
}

pbx_address peer_systems::location_address(std::string_view name) const {
    const pbx_location* location = pbx_.numbers().locations().find(name);
    return location && location->object() ? serving_address(*location->object()) : pbx_address();
}

// While that PBX was absent, this one served its users. Now their phones must register at their own
// PBX again, and monitors must watch them there.
void peer_systems::pbx_registered(const pbx_user& object) const {
    if (!is_pbx(object))
        return;
    for (pbx_user& user : pbx_.users().all())
        if (resolve_object(user) == &object) {
            pbx_.registrations().verify(user);
            user.watchers().decide_again();
        }
}

bool peer_systems::master_registered() const {
    return standby_ && standby_->registration();
}

bool peer_systems::standby_active() const {
    return standby_ && !standby_->registration();
}

ip_addr peer_systems::master_address() const {
    return master_registered() ? standby_->registration()->endpoint().addr : ip_addr();
}

// ---- This PBX's registrations

void peer_systems::start() {
    replication_->start();
    if (pbx_.settings().is_slave())
        register_as_slave();
    if (pbx_.settings().is_standby())
        register_as_standby();
}

void peer_systems::register_as_slave() {
    const pbx_settings& settings = pbx_.settings();
    voip_interface& interface = *pbx_.interfaces().find("");
    signaling_config config{
        .addr = settings.master,
        .voip_type = voip_type::reg_gateway,
        .gk_id = settings.master_gk_id.empty() ? settings.system_name : settings.master_gk_id,
        .alt_gk = settings.alt_master,
        .key = interface.protect_password(
            read_text_variable(pbx_.module().instance_name(), slave_password_variable)),
        .name = "SLAVE-REG"};
    alias_list_put_h323(config.alias, settings.location);
    slave_ = std::make_unique<user_signaling>(pbx_, interface);
    slave_->open_registration(std::move(config), state_changed_);
    slave_document_ = slave_document();
    if (settings.mode == pbx_mode::slave)
        start_slave();
    else
        slave_->send(ras_event_stop{}); // only the active PBX registers at the master
    slave_->set_user(pbx_.users().add(built_in::master));
    slave_->listen("PBX-SLAVE");
}

std::string peer_systems::slave_document() const {
    const pbx_settings& settings = pbx_.settings();
    const char* http = pbx_.links().http_module.or_null();
    const std::string http_port = read_text_variable(http, "HTTP-PORT");
    const std::string https_port = read_text_variable(http, "HTTPS-PORT");
    return xml_text_of([&](xml_body_node top) {
        top.add("slave")
            .attribute("module", pbx_.module().instance_name())
            .text_if_any("gk-id", settings.master_gk_id.empty() ? "" : settings.system_name.view())
            .text_if_any("http", http_port)
            .text_if_any("https", https_port);
    });
}

void peer_systems::start_slave() {
    constexpr size_t max_document = 255;
    if (slave_document_.size() > max_document)
        return debug::printf("PBX: the names for the slave registration are too long");
    slave_started_ = true;
    slave_->send(ras_event_start{.data = octets(slave_document_.data(), slave_document_.size())});
}

void peer_systems::register_as_standby() {
    const pbx_settings& settings = pbx_.settings();
    voip_interface& interface = *pbx_.interfaces().find("");
    signaling_config config{.addr = settings.standby_for,
                            .voip_type = voip_type::reg_gateway,
                            .gk_id = settings.system_name,
                            .key = interface.protect_password(pbx_.secrets().password().c_str()),
                            .name = "STANDBY-REG"};
    alias_list_put_h323(config.alias, standby_name(settings.location));
    standby_ = std::make_unique<user_signaling>(pbx_, interface);
    is_passive_ = false;
    standby_->open_registration(std::move(config), [this] { active_changed(); });
    standby_->send(ras_event_start{});
    standby_->set_user(pbx_.users().add(built_in::active));
}

// When the active PBX returns, it takes back the phones and the registration at the master. When it
// fails, this PBX takes them over.
void peer_systems::active_changed() {
    if (master_registered())
        pbx_.registrations().verify_all();
    if (is_passive_ != master_registered()) {
        is_passive_ = !is_passive_;
        pbx_.registrations().follow_all_devices();
    }
    if (!slave_ || slave_started_ == standby_active())
        return;
    if (standby_active())
        return start_slave();
    slave_started_ = false;
    // The master's clients subscribe again, now at the active PBX. Here they would see no calls.
    if (const pbx_registration* at_master = slave_->registration())
        at_master->user().release_calls(at_master->setup_reference(),
                                        pbx_user::phone_calls::subscriptions);
    slave_->send(ras_event_stop{});
    slave_->remove_registration();
    state_changed_();
}

void peer_systems::secrets_changed() {
    replication_->password_changed();
    if (standby_)
        update_key(*standby_, pbx_.secrets().password().c_str());
}

void peer_systems::slave_password_changed() {
    if (slave_)
        update_key(*slave_,
                   read_text_variable(pbx_.module().instance_name(), slave_password_variable));
}

void peer_systems::update_key(user_signaling& registration, const std::string& password) const {
    const octets key = pbx_.interfaces().find("")->protect_password(password);
    registration.send(ras_event_update_key{.key{byte_view(key)}});
}

void peer_systems::stop() {
    slave_started_ = false;
    if (!slave_)
        return;
    slave_->close([this] {
        slave_->remove_registration();
        retire(std::move(slave_));
        state_changed_();
    });
}

bool peer_systems::stopped() const {
    return !slave_ && replication_->closed();
}

void peer_systems::stop_standby() {
    if (!standby_)
        return;
    standby_->send(ras_event_stop{});
    standby_->remove_registration();
    standby_.reset();
}

} // namespace tarv_os
