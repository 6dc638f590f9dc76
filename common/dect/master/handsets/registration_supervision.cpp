#include "common/dect/master/handsets/registration_supervision.h"

#include "common/dect/master/context/master_context.h"

namespace tarv_os {

registration_supervision::registration_supervision(master_context& master)
    : master_(master), timer_(
                           master.self, [this] { check(); }, 15000) {}

void registration_supervision::check() {
    if (master_.role.acting() && failed_)
        any_down_.raise(master_.log, "PBX registration of any user is down.", master_.name);
    else
        any_down_.clear(master_.log);
}

void registration_supervision::check_later() {
    if (!timer_.running())
        timer_.start(9000);
}

void registration_supervision::emergency_down() {
    emergency_down_.raise(master_.log, "Emergency registration is down.", master_.name);
}

void registration_supervision::emergency_up() {
    emergency_down_.clear(master_.log);
}

} // namespace tarv_os
