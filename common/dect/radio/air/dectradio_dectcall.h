// The leg of a radio call towards its handset.
#pragma once

#include "common/dect/radio/interface/air_leg.h"

namespace tarv_os {

struct radio_context;

// Without an `entity`, the leg creates its own. If no media are available, a call from the handset
// is refused at once, and its leg ends when it gets the setup.
std::unique_ptr<air_leg> make_dectcall(radio_context& radio, air_leg_owner& owner,
                                       std::string_view ipei, call_direction direction,
                                       std::unique_ptr<facility_entity> entity);

} // namespace tarv_os
