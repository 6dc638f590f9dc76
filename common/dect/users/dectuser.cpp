#include "common/dect/users/dectuser.h"

#include "common/lib/enum_words.h"

namespace tarv_os {

constexpr enum_words<dect_rights> rights_names{"none", "full", "all-objects", "non-critical",
                                               "cf-grp"};

const char* dect_rights_name(dect_rights rights) {
    return rights_names[rights];
}

dect_rights dect_rights_from_name(std::string_view name) {
    return rights_names.value_of(name).value_or(dect_rights::none);
}

} // namespace tarv_os
