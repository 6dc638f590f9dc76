// Finds the name for a number in the external directory of a client's user.
#pragma once

#include "common/pbx/client/directory/pbx_client_ldap.h"

#include <functional>

namespace tarv_os {

class pbx_client_session;
struct number_settings;

// Owned by the requester, which may delete it from within the callback.
class name_lookup final : pbx_client_ldap_user {
public:
    // Looks up the number of a call. `report` is called only if a name is found.
    name_lookup(const pbx_client_session& session, const std::string& number,
                std::function<void(const std::string& name)> report);
    ~name_lookup();

private:
    void release();
    void search_result(pbx_client_ldap& from,
                       std::vector<pbx_client_directory_entry> found) override;
    void search_closed(pbx_client_ldap&) override { search_ = nullptr; }

    const number_settings& dialling_;
    const std::string number_;
    std::function<void(const std::string& name)> report_;
    serial_ptr<pbx_client_ldap> search_;
};

} // namespace tarv_os
