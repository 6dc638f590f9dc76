// Searches in a naming context, for users in the device and for peers on the network alike.
#pragma once

#include "common/protocol/ldap/directory/naming_context.h"
#include "common/protocol/ldap/ldap_filter.h"

namespace tarv_os {

// The entries come in the order of their names unless the query sorts them. The cookie of a page is
// the place of its last entry in that order, so no change between two pages hides another entry.
ldap_event_search_result ldap_search_in(const naming_context& context, const ldap_query& query);

// A notification search, for as long as it lives. Every deletion is reported: the entry that the
// filter could judge is gone.
class ldap_notification {
public:
    using report = std::function<void(ldap_entry)>;
    ldap_notification(naming_context& context, ldap_query query, report changed);

private:
    naming_context::watcher watcher_;
};

} // namespace tarv_os
