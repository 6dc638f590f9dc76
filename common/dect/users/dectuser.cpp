#include "common/dect/users/dectuser.h"

namespace tarv_os {

static constexpr const char* rights_names[] = {"none", "full", "all-objects", "non-critical",
                                               "cf-grp"};

const char* dect_rights_name(dect_rights rights) {
    return rights_names[static_cast<size_t>(rights)];
}

dect_rights dect_rights_from_name(std::string_view name) {
    for (size_t i = 0; i < std::size(rights_names); ++i)
        if (name == rights_names[i])
            return static_cast<dect_rights>(i);
    return dect_rights::none;
}

} // namespace tarv_os
