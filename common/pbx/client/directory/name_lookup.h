// The name of who has a number, from the external directory of a client's user.
#pragma once

#include "common/pbx/client/directory/pbx_client_ldap.h"

#include <functional>

namespace tarv_os {

class pbx_client_session;

// Belongs to who asks; it may be deleted by what it tells.
class name_lookup final : pbx_client_ldap_user {
public:
    // A number as it was received. Nothing comes when nobody is found.
    name_lookup(const pbx_client_session& session, const std::string& number,
                std::function<void(const std::string& name)> tell);
    ~name_lookup();

private:
    void release();
    void search_result(pbx_client_ldap& from,
                       std::vector<pbx_client_directory_entry> found) override;
    void search_closed(pbx_client_ldap&) override { search_ = nullptr; }

    std::function<void(const std::string& name)> tell_;
    std::vector<std::string> forms_; // that a directory may have of the number
    serial_ptr<pbx_client_ldap> search_;
};

} // namespace tarv_os
