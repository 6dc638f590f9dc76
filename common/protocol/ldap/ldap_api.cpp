#include "common/protocol/ldap/ldap_api.h"

#include "common/os/module.h"

namespace tarv_os {

ldapapi* ldapapi::find_for_replication(const char* instance_name) {
    serial* module = modman::find_serial(instance_name);
    if (!module)
        return nullptr;
    if (void* service = module->get_interface(interface_id::directory_replication))
        return static_cast<ldapapi*>(service);
    return tarv_os::get_interface<ldapapi>(*module);
}

} // namespace tarv_os
