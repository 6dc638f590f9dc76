#include "common/dect/master/call/paging.h"

#include "common/dect/master/master_context.h"

namespace tarv_os {

paging::paging(master_context& master)
    : master_(master), timer_(master.self, [this] { next_turn(); }) {}

void paging::start(dectmaster_call_if&, dectmaster_ep*, const sig_event_setup&,
                   const std::vector<event>&) {}

void paging::call_ended(const dectmaster_call_if&) {}

void paging::next_turn() {}

} // namespace tarv_os
