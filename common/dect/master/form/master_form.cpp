#include "common/dect/master/form/master_form.h"

namespace tarv_os {

packet master_form::xml_info(arguments, const write_options&) {
    return {};
}

bool master_form::is_button(arguments) {
    return {};
}

void master_form::begin(arguments) {}

void master_form::row_field(arguments, config_lines&) {}

} // namespace tarv_os
