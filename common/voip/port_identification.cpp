#include "common/voip/port_identification.h"

namespace tarv_os {

static octets mark() {
    return octets("", 1);
}

sig_event_setup port_identification() {
    return {.sending_complete = true, .user_user = mark()};
}

bool is_port_identification(const sig_event_setup& setup) {
    return !setup.cdpn && !setup.dest_email && setup.user_user == mark();
}

} // namespace tarv_os
