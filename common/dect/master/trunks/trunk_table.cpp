#include "common/dect/master/trunks/trunk_table.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

trunk_table::trunk_table(master_context& master)
    : master_(master), supervision_(master.self, [this] { supervision_over(); }) {}

trunk_table::~trunk_table() {}

void trunk_table::clear_configuration() {}

void trunk_table::read_configuration(std::string_view) {}

void trunk_table::set_password(uint16_t, std::string) {}

bool trunk_table::apply_configuration() {
    return {};
}

const dectmaster_ep* trunk_table::serving(const trunk_line&) const {
    return {};
}

dectmaster_ep* trunk_table::next_in_use() {
    return {};
}

dectmaster_ep* trunk_table::at(const signaling&) const {
    return {};
}

bool trunk_table::healthy(const dectmaster_ep&) const {
    return {};
}

bool trunk_table::may_switch_back() const {
    return {};
}

void trunk_table::switch_to_primary() {}

void trunk_table::apply_states() {}

void trunk_table::answer_received(const signaling*) {}

void trunk_table::closed(serial*) {}

void trunk_table::supervision_over() {}

} // namespace tarv_os
