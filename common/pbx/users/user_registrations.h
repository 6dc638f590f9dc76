// The registrations of one user.
#pragma once

#include "common/pbx/pbx_observers.h"
#include "common/pbx/registrar/pbx_registration.h"

#include <map>

namespace tarv_os {

// The registrar owns the registrations, and adds and removes them here.
class user_registrations {
public:
    explicit user_registrations(pbx_user& user) : user_(user) {}

    bool empty() const { return by_reference_.empty(); }
    size_t count() const { return by_reference_.size(); }
    std::vector<pbx_registration*> all() const; // the oldest first
    pbx_registration* first() const;            // null if there is none
    pbx_registration* find_device(std::string_view hw) const;

    void add_info(pbx_registration_info& info); // reports the present registrations at once

    void add(pbx_registration& added);
    void remove(pbx_registration& removed);
    void changed(pbx_registration& registration);

private:
    pbx_user& user_;
    std::map<context_t, pbx_registration*> by_reference_;
    observer_list<pbx_registration_info> observers_;
};

} // namespace tarv_os
