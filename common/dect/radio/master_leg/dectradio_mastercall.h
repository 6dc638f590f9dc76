// The ordinary leg of a radio call towards the master.
#pragma once

#include "common/dect/radio/master_leg/master_leg.h"

namespace tarv_os {

struct radio_context;

std::unique_ptr<radio_master_leg> make_mastercall(radio_context& radio, master_leg_owner& owner,
                                                  dectradio_reg_if& registration,
                                                  call_direction direction, unsigned number,
                                                  std::unique_ptr<facility_entity> entity);

} // namespace tarv_os
