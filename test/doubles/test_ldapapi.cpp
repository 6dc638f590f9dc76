#include "common/protocol/ldap/ldap_api.h"
#include "test/doubles/double.h"

namespace tarv_os {

// A directory that the script plays. Its connections continue to exist after their user has closed
// them.
class test_ldapapi final : public module_double<ldapapi> {
public:
    explicit test_ldapapi(arguments args) : module_double(args, "LDAPAPI") {}

    ldap_conn* create_conn(const ldap_conn_config& config) override {
        return create<test_double<ldap_conn>>("create_conn", *config.user, config.context);
    }

    void exe(const script_element&) override { serial_queue_run(); }
};

static module_of<test_ldapapi> test_ldapapi_kind("test_ldapapi");
static module_of<test_ldapapi> test_ldaprep_kind("test_ldaprep");

} // namespace tarv_os
