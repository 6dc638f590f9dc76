// The party at the other end of a leg, with its name from the directory that the master has
// configured.
#pragma once

#include "common/dect/radio/master_leg/quickdb.h"
#include "common/voip/endpoint_addr.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

struct master_settings;

class remote_party {
public:
    // Calls `on_name` for each name found, unless the search has been given up. Without settings no
    // names are looked up.
    remote_party(const serial& owner, bool trace, const master_settings* settings,
                 std::function<void(const std::string& name)> on_name);

    const endpoint_addr& address() const { return address_; }
    void set(const party_number& number, const ucs2_text& alias); // ignores empty arguments
    void add_digits(std::string_view digits) { address_.number.append(digits); }
    void on_facility(event& facility); // may contain the party's name, or a new party

    void query_directory();
    void query_unknown_name(); // does nothing if the name is known
    void give_up() { ++last_search_; }

private:
    void on_transferred(fty_event_ct_complete& e);
    void on_picked_up(fty_event_cp_pick_exe& e);
    void on_name(fty_event_name_identification& e);
    std::string name_in(const ldap_entry& entry) const;
    void found(const ldap_event_search_result& result);

    endpoint_addr address_;
    const master_settings* const settings_;
    const std::function<void(const std::string& name)> on_name_;
    context_t last_search_ = 0;
    std::vector<std::string> number_attributes_; // those of the last search
    quickdb database_;
};

} // namespace tarv_os
