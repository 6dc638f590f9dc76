#include "common/dect/master/trunks/registration_pace.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

registration_pace::registration_pace(master_context& master)
    : master_(master), timer_(master.self, [this] { next(); }) {}

void registration_pace::start(const signaling*) {}

void registration_pace::next() {}

} // namespace tarv_os
