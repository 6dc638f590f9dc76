// The calls that move from one radio to another.
#pragma once

#include "common/os/memory.h"
#include "common/voip/sig_event.h"

#include <map>
#include <memory>
#include <string>

namespace tarv_os {

class dectmaster_handover;
class dectmaster_reg_if;
struct master_context;

class handover_table {
public:
    explicit handover_table(master_context& master);
    ~handover_table();

    // Forwards the setup, which came from the listener `offered_by`, to the radio that has the
    // call.
    void start(const dectmaster_reg_if& from, const dectmaster_reg_if& to, const std::string& ipei,
               serial* offered_by, sig_event_setup& setup);
    void closed(serial* object); // call when the object has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::map<serial*, std::unique_ptr<dectmaster_handover>> handovers_;
    uint16_t last_number_ = 0;
};

} // namespace tarv_os
