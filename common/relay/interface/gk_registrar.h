// Admits the endpoints that register at the relay's interfaces.
#pragma once

#include "common/relay/interface/gk_interface_table.h"

namespace tarv_os {

// Owns the registrations. Stacks and aliases refer to them by handle.
class gk_registrar {
public:
    gk_registrar(serial& gk, gk_interface_table& interfaces) : gk_(gk), interfaces_(interfaces) {}

    void discovery(ras_event_discovery& e, serial* gatekeeper);
    void registration(ras_event_registration& e, serial* gatekeeper);
    void unregistration(ras_event_unregistration& e, serial*) { registrations_.erase(e.reference); }

    const gk_registration* find(context_t handle) const; // null if unknown
    // Of the registration's aliases, the one configured first at the interface gives the name.
    ucs2_text name_of(const gk_interface& interface, context_t handle) const;

    struct called_endpoint {
        context_t handle = 0; // 0 if no endpoint is registered
        bool incomplete = false;
    };
    called_endpoint find_called(const gk_interface& interface, const party_number& number,
                                const ucs2_text& name) const;

private:
    struct alias_match {
        gk_interface* interface = nullptr;         // null if no interface has all of these aliases
        std::vector<gk_alias*> aliases;            // without duplicates
        std::optional<interface_alias> new_number; // accepted because of a wildcard
        packet confirmed() const;
    };

    alias_match match(const packet& alias_list) const;
    bool may_register(const gk_interface& at, const ras_event_registration& e,
                      const serial* gatekeeper) const;
    bool is_registered_by_another(const alias_match& wanted, context_t own) const;

    serial& gk_;
    gk_interface_table& interfaces_;
    std::map<context_t, std::unique_ptr<gk_registration>> registrations_;
    context_t last_handle_ = 0;
};

} // namespace tarv_os
