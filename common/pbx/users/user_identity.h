// The names, devices and number under which a user is found. A user waits for a name or number that
// another user already has.
#pragma once

#include "common/pbx/record/user_record.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/user_table.h"
#include "common/voip/endpoint_addr.h"

namespace tarv_os {

class pbx_api;

class user_identity {
public:
    user_identity(pbx_api& pbx, pbx_user& user) : pbx_(pbx), user_(user) {}

    // Claims the names and numbers in the user's present record. Location and node stay valid after
    // leave().
    void enter();
    user_table::key_list leave(); // returns the keys for which other users wait

    const endpoint_addr& address() const { return address_; }
    const std::string& h323() const { return h323_; }
    const std::vector<device_record>& devices() const { return devices_; }
    const device_record* find_device(std::string_view hw) const;
    const std::vector<std::string>& emails() const { return emails_; } // without our own domain
    pbx_location& location() const { return *location_; }
    pbx_location& node() const { return *node_; }

    const std::string& fault() const { return fault_; } // first conflict in the record, or empty
    // The user has every name and number in the record.
    bool has_all_keys() const { return refused_.empty(); }

private:
    using index = user_table::index;

    void enter_h323();
    void enter_devices();
    void enter_emails();
    void enter_number();
    bool enter(index where, std::string_view name);
    void wait(user_table::unique_key key);
    user_table::unique_key number_key() const;
    void set_fault(std::string fault);
    named_ref<pbx_location> location_named(const std::string& name) const;

    pbx_api& pbx_;
    pbx_user& user_;
    endpoint_addr address_;
    std::string h323_;
    std::vector<device_record> devices_;
    std::vector<std::string> emails_;
    named_ref<pbx_location> location_;
    named_ref<pbx_location> node_;
    std::string fault_;
    bool entered_ = false;
    user_table::key_list refused_;
};

} // namespace tarv_os
