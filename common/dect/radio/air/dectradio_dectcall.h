// The leg of a radio call towards its handset.
#pragma once

#include "common/dect/radio/interface/air_leg.h"

namespace tarv_os {

struct radio_context;

// Without `entity` the leg creates one. A handset's call that gets no media is refused at once; its
// leg then ends when it takes the setup.
std::unique_ptr<air_leg> make_dectcall(radio_context& radio, air_leg_owner& owner,
                                       std::string_view ipei, call_direction direction,
                                       std::unique_ptr<facility_entity> entity);

} // namespace tarv_os
