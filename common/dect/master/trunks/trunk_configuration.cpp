#include "common/dect/master/trunks/trunk_configuration.h"

namespace tarv_os {

std::vector<trunk_line> read_trunk_lines(std::string_view) {
    return {};
}

} // namespace tarv_os
