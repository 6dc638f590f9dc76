// The calls of handsets without a user, which the master serves itself: codes, emergency calls and
// test calls.
#pragma once

#include "common/os/memory.h"
#include "common/voip/sig_event.h"

#include <map>
#include <memory>
#include <string>

namespace tarv_os {

class dectmaster_ep;
class dectmaster_reg;
class dectmaster_sys_call;
struct master_context;

class system_calls {
public:
    explicit system_calls(master_context& master);
    ~system_calls();

    void start(const dectmaster_reg& radio, dectmaster_ep& caller, serial* offered_by,
               sig_event_setup& setup);
    bool serves(const dectmaster_ep& caller) const;
    // Handle of the caller's radio; 0 if the caller has no call.
    context_t radio_of(const dectmaster_ep& caller) const;
    void closed(serial* object); // call when the object has sent SERIAL_CLOSE

private:
    master_context& master_;
    std::map<serial*, std::unique_ptr<dectmaster_sys_call>> calls_;
    std::multimap<std::string, dectmaster_sys_call*, std::less<>> by_ipei_;
    uint16_t last_number_ = 0;
};

} // namespace tarv_os
