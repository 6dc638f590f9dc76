// The module "dectusers": the users and handsets of a DECT system, which live in the PBX's
// directory. The master, the radio and the display of the device are its sub-objects. The folders:
//     .          reading, merging and writing the directory's entries; the system's settings;
//                the state that the parts share (users_context.h)
//     handsets/  the handsets, their subscriptions, and their distribution to the radios
//     admin/     the administration pages
#pragma once

#include "common/dect/users/admin/users_admin.h"
#include "common/dect/users/credentials.h"
#include "common/dect/users/directory_link.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/handsets/handset_subscriptions.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/user_writer.h"
#include "common/dect/users/users_context.h"
#include "common/os/modular.h"

namespace tarv_os {

class dectusers final : public modular, public dectusers_if, config_context {
public:
    MEM_CLASS(dectusers, "dectusers")
    explicit dectusers(arguments args);
    ~dectusers() override;

    // ---- As a module
    bool configure(bool is_new, arguments args) override;
    modular_account lookup(const char* user, bool create_session, uint8_t level) override;
    modular_session* login(modular_login& login) override;
    void* get_interface(interface_id wanted) override;
    void serial_timeout(context_t timer) override { callback_timer::expire(timer); }

    // ---- For the master and the radios of the device
    const system_settings& settings() const override { return system_.settings(); }
    const char* system_name() const override { return name_.c_str(); }
    const char* pbx_name() const override { return start_.pbx.c_str(); }
    text admin_password() const override { return secrets_.password(); }
    serial* log() const override { return log_.get(); }
    bool loaded() const override { return directory_.loaded(); }

    void add_users_monitor(dectusers_monitor& monitor) override;
    void connect() override { directory_.connect(); }

    handset_table& handsets() override { return handsets_; }
    handset_subscriptions& subscriptions() override { return subscriptions_; }
    radio_distribution& radios() override { return radios_; }

    void radio_message(const users_message& message, context_t radio) override;
    std::optional<dect_message> handset_response(const radio_request& request) override;
    login_result keypad_login(const party_number& identity, const party_number& dialled) override;

    const dect_roles& roles() const override { return device_.roles; }
    void set_roles(const dect_roles& of_master) override { device_.roles = of_master; }
    void set_protocol(text name) override { device_.protocol = std::move(name); }
    void set_location_provider(location_provider* master) override { device_.master = master; }
    void set_options(const database_options& of_master) override;
    void radio_started() override { device_.radio = true; }

    users_context& context() { return context_; } // shared by all parts

private:
    void module_event(serial* sender, event& e) override;
    void on_variable(vars_notify& e, serial*);
    void on_upload(module_event_upload& e, serial* client);
    void on_config_result(module_event_config_result&, serial*) { config_result(*this); }
    packet xml_info(arguments words) override { return admin_.settings.show(words); }
    packet xml_cmd(serial& requester, arguments words, const char* path,
                   const ip_addr& client) override;
    void publish_login() const;

    config_bool trace_{this, "trace"};
    config_text name_{this, "name", "DECT"};
    const users_start_line start_;
    serial_ptr<serial> log_;
    device_state device_;
    observer_list<dectusers_monitor> monitors_;
    users_context context_;

    directory_link directory_{context_};
    radio_distribution radios_{context_};
    handset_subscriptions subscriptions_{context_};
    credentials secrets_{context_};
    directory_status replication_{context_};
    system_object system_{context_};
    user_writer writer_{context_};
    handset_table handsets_{context_};
    dectuser_table users_;
    users_admin admin_{context_, *this};
};

} // namespace tarv_os
