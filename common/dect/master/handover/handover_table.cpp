#include "common/dect/master/handover/handover_table.h"

#include "common/dect/master/handover/dectmaster_handover.h"

namespace tarv_os {

handover_table::handover_table(master_context& master) : master_(master) {}

handover_table::~handover_table() = default;

void handover_table::start(const dectmaster_reg_if& from, const dectmaster_reg_if& to,
                           const std::string& ipei, serial* offered_by, sig_event_setup& setup) {
    auto made = std::make_unique<dectmaster_handover>(master_, ipei, ++last_number_, from, to);
    dectmaster_handover& handover = *made;
    handovers_.emplace(&handover, std::move(made));
    handover.start(from, to, offered_by, setup);
}

void handover_table::closed(serial* object) {
    handovers_.erase(object);
}

} // namespace tarv_os
