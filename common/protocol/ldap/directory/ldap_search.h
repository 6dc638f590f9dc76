// Searches in a naming context, for modules in the device and for LDAP clients.
#pragma once

#include "common/protocol/ldap/directory/naming_context.h"
#include "common/protocol/ldap/ldap_filter.h"

namespace tarv_os {

// Returns entries in the order of their names, or of the attribute that the query sorts by. The
// cookie of a page names its last entry, so a change between two pages hides no other entry.
ldap_event_search_result ldap_search_in(const naming_context& context, const ldap_query& query);

// Reports changed entries that match a search, as long as this object exists. Reports every
// deletion, because the filter can't be applied to a deleted entry.
class ldap_notification {
public:
    using report = std::function<void(ldap_entry)>;
    ldap_notification(naming_context& context, ldap_query query, report changed);

private:
    naming_context::watcher watcher_;
};

} // namespace tarv_os
