// An endpoint's answers to information requests. A gatekeeper of the same vendor can include a
// command for the endpoint to run.
#pragma once

#include "common/protocol/h323/ras/ras_link.h"

namespace tarv_os {

struct cmd_event_read_result;

class ras_commands {
public:
    ras_commands(h323_signaling& owner, ras_link& link) : owner_(owner), link_(link) {}
    ~ras_commands() { close_stream(); }

    void on_request(uint16_t number, const ras::info_request& request);
    void on_output(const serial* sender, cmd_event_read_result& output);

private:
    void respond(packet output);
    void read();
    void close_stream();

    h323_signaling& owner_;
    ras_link& link_;
    serial_ptr<serial> stream_; // stream of the running command
    uint16_t number_ = 0;       // number of the newest request
    bool answered_ = true;      // the command's first output has been sent
};

} // namespace tarv_os
