// The record of a user in the database.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"

#include <memory>
#include <vector>

namespace tarv_os {

// A user's rights in the administration. For an administrator of the device `none` means no limits,
// for a user no access.
enum class dect_rights : uint8_t { none, full, all_objects, non_critical, cf_grp };
const char* dect_rights_name(dect_rights rights);
dect_rights dect_rights_from_name(std::string_view name); // none for an unknown one

class dectuser final : public dectuser_if {
public:
    MEM_CLASS(dectuser, "dectuser")

    dect_rights admin = dect_rights::none;
    bool critical = false;
    // The values of "pbx" in the user's entry, except the handset. They belong to the PBX, so each
    // write must keep them.
    std::vector<std::string> pbx_values;

    // Only handset_table changes this record. A record without an IPEI waits for a handset to log
    // in.
    std::unique_ptr<dectendpoint> handset;
};

inline dectuser* owner_of(const dectendpoint& handset) { // null if the handset has no user
    return static_cast<dectuser*>(handset.owner());
}

} // namespace tarv_os
