// Creates the legs of a radio call.
#pragma once

#include "common/dect/radio/interface/master_leg.h"

namespace tarv_os {

class radio_call;

class radio_leg_factory {
public:
    // Without an `entity`, the leg creates its own. If no media are available, a call from the
    // handset is refused at once, and its leg is released.
    virtual std::unique_ptr<air_leg> make_air_leg(radio_call& owner, call_direction direction,
                                                  std::unique_ptr<facility_entity> entity) = 0;
    virtual std::unique_ptr<radio_master_leg>
    make_master_leg(radio_call& owner, dectradio_reg_if& registration, call_direction direction,
                    unsigned number, std::unique_ptr<facility_entity> entity) = 0;

protected:
    ~radio_leg_factory() = default;
};

// The base of a radio call, with the interfaces that its legs use.
class radio_call : public serial, public air_leg_owner, public master_leg_owner {
public:
    void fault(log_event_error fault) override = 0; // reports a fault of a leg of either side

protected:
    using serial::serial;
};

} // namespace tarv_os
