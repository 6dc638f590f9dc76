// Handles a master's requests for the handset's calls, which come as facilities.
#pragma once

#include "common/os/event.h"

#include <vector>

namespace tarv_os {

struct fty_event_tarvelonics_remote_control;
struct radio_call_parts;
class radio_master_leg;

class master_requests {
public:
    explicit master_requests(radio_call_parts& parts) : parts_(parts) {}

    void handle(radio_master_leg& leg, const std::vector<event>& facilities);

private:
    void handle(radio_master_leg& leg, const event& facility);
    void remote_control(radio_master_leg& leg, const fty_event_tarvelonics_remote_control& command);
    void connect(radio_master_leg& leg);
    void set_aside(radio_master_leg& active);
    void dial(radio_master_leg& leg, char digit);

    radio_call_parts& parts_;
};

} // namespace tarv_os
