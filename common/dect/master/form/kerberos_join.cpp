#include "common/dect/master/form/kerberos_join.h"

namespace tarv_os {

void kerberos_join::read(arguments) {}

std::string kerberos_join::document(password) const {
    return {};
}

} // namespace tarv_os
