#include "common/feature_codes/feature_user.h"

namespace tarv_os {

std::vector<serial_ptr<dtmffty_call>> feature_user::present_calls() const {
    std::vector<serial_ptr<dtmffty_call>> present;
    for (dtmffty_call& call : calls)
        present.emplace_back(&call);
    return present;
}

sig_event_setup feature_user::own_setup() const {
    return {.cdpn = own.number, .sending_complete = true, .dest_email = own.name};
}

} // namespace tarv_os
