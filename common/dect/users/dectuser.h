// The record of a user in the database.
#pragma once

#include "common/dect/dectendpoint.h"
#include "common/dect/dectuser_if.h"

#include <memory>
#include <vector>

namespace tarv_os {

// What a user may change in the administration. A device's administrator has `none` of these
// limits, and a user with `none` no access.
enum class dect_rights : uint8_t { none, full, all_objects, non_critical, cf_grp };
const char* dect_rights_name(dect_rights rights);
dect_rights dect_rights_from_name(std::string_view name); // none for an unknown one

class dectuser final : public dectuser_if {
public:
    MEM_CLASS(dectuser, "dectuser")

    dect_rights admin = dect_rights::none;
    bool critical = false;
    // The values of "pbx" in his entry, but for the handset. They are the PBX's, so each write
    // passes them on.
    std::vector<std::string> pbx_values;

    // Only the handset_table changes it. Without an IPEI it waits for a handset to log in.
    std::unique_ptr<dectendpoint> handset;
};

inline dectuser* owner_of(const dectendpoint& handset) { // null for none
    return static_cast<dectuser*>(handset.owner());
}

} // namespace tarv_os
