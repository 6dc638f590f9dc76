// The sub-object "dectlocalusers" of the module `dectusers`: a radio's copy of the handsets and
// settings of its system, which the masters fill.
//
//     USERS-MODULE dectlocalusers USERS [/OPTION ...]
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/dect/radio/context/radio_system.h"
#include "common/dect/radio/handsets/handset_copy.h"
#include "common/dect/radio/handsets/local_settings.h"
#include "common/os/modular.h"

namespace tarv_os {

class dectlocalusers final : public modular_entity,
                             public radio_system,
                             serial,
                             config_context,
                             dectusers_monitor {
public:
    MEM_CLASS(dectlocalusers, "dectlocalusers")
    dectlocalusers(modular& owner, arguments args);

    // ---- For the radio
    void add_monitor(local_users_monitor& monitor) { monitors_.add(monitor); }
    // Password of the device; none if not set.
    text admin_password() const { return admin_password_; }
    const text& oem_list() const { return settings_.oem_list(); }
    void write_settings_form(xml_io& form, xml_io::index element) const {
        settings_.write_form(form, element);
    }

    // Handles a message from the master of that registration.
    void handle(const users_message& message, context_t registration);

    // Call when the air side has agreed on a subscription with a handset, or when another
    // registration serves the handset. Notifies the masters.
    void update_subscription(users_subscription agreed, context_t registration);
    // Answers a handset's request for access: sends the handset to the air side again. Returns
    // false if the handset is unknown, and only a master can answer.
    bool answer(const radio_request& wanted);

    void remove_for_air_side(dectlocalendpoint& handset);
    void release(dectlocalendpoint& handset) { handsets_.release(handset); }

    // The next handset after that IPEI that belongs to the registration and isn't deleted.
    dectlocalendpoint* next_of(context_t registration, std::string_view ipei) const {
        return handsets_.next_of(registration, ipei);
    }

    // ---- Handsets and settings
    const system_settings& settings() const override { return settings_.in_force(); }
    dectlocalendpoint* find_handset(std::string_view ipei) const { return handsets_.find(ipei); }
    dectlocalendpoint* find_handset_by_cki(std::string_view cki) const {
        return handsets_.find_cki(cki);
    }
    dectlocalendpoint* find_reference(context_t reference) const {
        return handsets_.find_reference(reference);
    }
    dectlocalendpoint* next_handset(std::string_view ipei) const { return handsets_.next(ipei); }
    serial* log() const override;

private:
    bool cmd(bool is_new, arguments args) override;
    packet path_cmd(serial& requester, arguments words, const char* path) override;
    packet xml_info(arguments words) override;
    void serial_event(serial* sender, event& e) override;
    void admin_password_changed() override;

    packet show_endpoints() const;
    packet tunnel_test(arguments words) const;
    void handle(const users_handsets& received, context_t registration);
    void handle(const users_sys_config& received, context_t registration);
    void handle(const users_text& received, context_t registration);
    // Only masters handle subscriptions and requests.
    void handle(const users_subscription&, context_t) {}
    void handle(const users_request&, context_t) {}

    config_bool trace_{this, "trace"};
    local_settings settings_{*this};
    observer_list<local_users_monitor> monitors_;
    handset_copy handsets_{monitors_, trace};
    dectusers_if* const module_; // the owner; null if it has no user database
    text admin_password_;
};

} // namespace tarv_os
