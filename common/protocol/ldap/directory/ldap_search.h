// Searches in a naming context, for modules in the device and for LDAP clients.
#pragma once

#include "common/protocol/ldap/directory/naming_context.h"
#include "common/protocol/ldap/ldap_filter.h"

namespace tarv_os {

// Returns entries in the order of their names, unless the query sorts them. The cookie of a page is
// the position of its last entry in that order, so that a change between two pages hides no other
// entry.
ldap_event_search_result ldap_search_in(const naming_context& context, const ldap_query& query);

// A notification search that runs for its lifetime. It reports every deletion, because the filter
// can't be applied to an entry that is gone.
class ldap_notification {
public:
    using report = std::function<void(ldap_entry)>;
    ldap_notification(naming_context& context, ldap_query query, report changed);

private:
    naming_context::watcher watcher_;
};

} // namespace tarv_os
