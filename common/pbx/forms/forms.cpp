#include "common/pbx/forms/forms.h"

#include "common/os/modular.h"

namespace tarv_os {

forms2* forms_lookup(const modular& module, std::string_view name) {
    return dynamic_cast<forms2*>(module.find_entity(name));
}

} // namespace tarv_os
