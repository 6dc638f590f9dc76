#include "common/dect/master/handover/handover_table.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

class dectmaster_handover {};

handover_table::handover_table(master_context& master) : master_(master) {}

handover_table::~handover_table() {}

void handover_table::start(const dectmaster_reg_if&, const dectmaster_reg_if&, const std::string&,
                           serial*, sig_event_setup&) {}

void handover_table::closed(serial*) {}

} // namespace tarv_os
