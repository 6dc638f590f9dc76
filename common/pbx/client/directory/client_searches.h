// A client's directory searches, and their results.
#pragma once

#include "common/pbx/client/directory/pbx_client_ldap.h"

#include <map>

namespace tarv_os {

class pbx_client_request;
class pbx_client_session;

// One search runs at a time, in both directories at once. Of the requests that arrive meanwhile,
// only the latest is run.
class pbx_client_searches final : pbx_client_ldap_user {
public:
    explicit pbx_client_searches(pbx_client_session& session);
    ~pbx_client_searches();

    void search(const pbx_client_request& request); // the client later receives "dirsearch-result"

    // A separate search in the external directory, such as for the name of a caller. `user` must
    // release it. Null without an external directory.
    pbx_client_ldap* create_external(pbx_client_ldap_user& user) const;

private:
    struct side {
        std::unique_ptr<const pbx_client_ldap_config> config; // null if the user has none
        serial_ptr<pbx_client_ldap> search;
        bool busy = false;
    };
    struct wanted {
        directory_query query;
        bool internal, external;
    };
    struct by_name {
        bool operator()(const std::string& a, const std::string& b) const;
    };

    void start();
    bool prepare(side& in);
    void search_result(pbx_client_ldap& from,
                       std::vector<pbx_client_directory_entry> found) override;
    void search_closed(pbx_client_ldap& closed) override;
    std::string dialled_from_user(const std::string& number) const;
    void add(pbx_client_directory_entry entry);
    void finish_if_idle();

    pbx_client_session& session_;
    side internal_;
    side external_;
    std::optional<wanted> wanted_;
    bool running_ = false;
    std::map<std::string, pbx_client_directory_entry, by_name,
             counted_as<"pbx_client_directory_entry",
                        std::pair<const std::string, pbx_client_directory_entry>>>
        found_;
};

} // namespace tarv_os
