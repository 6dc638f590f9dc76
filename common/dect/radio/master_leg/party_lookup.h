// The name of a remote party, from the directory that the master has named.
#pragma once

#include "common/dect/radio/master_leg/quickdb.h"
#include "common/voip/party.h"

namespace tarv_os {

struct master_settings;

class party_lookup {
public:
    // Each name that is found is told, unless the search has been given up.
    party_lookup(const serial& owner, bool trace, const master_settings& settings,
                 std::function<void(const std::string& name)> tell);

    void start(const party_number& number); // gives up an earlier one
    void give_up() { ++last_search_; }

private:
    void found(const ldap_event_search_result& result);

    const master_settings& settings_;
    const std::function<void(const std::string& name)> tell_;
    context_t last_search_ = 0;
    quickdb database_;
};

} // namespace tarv_os
