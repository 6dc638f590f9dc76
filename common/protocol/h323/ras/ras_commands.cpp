#include "common/protocol/h323/ras/ras_commands.h"

#include "common/os/command_events.h"
#include "common/protocol/h323/provider/h323.h"
#include "common/protocol/h323/provider/h323_signaling.h"

namespace tarv_os {

// The gatekeeper repeats its request under new numbers until it is answered; the command runs once.
void ras_commands::on_request(uint16_t number, const ras::info_request& request) {
    number_ = number;
    cmdx* service = owner_.provider().commands();
    if (!stream_ && service && !request.own_data.empty()) {
        stream_ = service->create_cmd(owner_, 0, "H323_CMD", owner_.trace);
        answered_ = false;
        owner_.send(stream_.get(), cmd_event_start{.data = request.own_data});
        read();
    }
    if (!stream_ || answered_)
        respond({});
}

void ras_commands::on_output(const serial* sender, cmd_event_read_result& output) {
    constexpr int max_answer = 2028;
    if (!stream_ || stream_ != sender)
        return;
    if (!std::exchange(answered_, true))
        respond(output.data.copy_head(max_answer));
    output.complete ? close_stream() : read();
}

void ras_commands::read() {
    owner_.send(stream_.get(), cmd_event_read{.max = 2048});
}

void ras_commands::respond(packet output) {
    link_.send(link_.encode(
        number_, ras::info_response{std::move(output), owner_.settings().describe_endpoint(),
                                    link_.endpoint_id, link_.ras_address(), link_.call_address()}));
}

void ras_commands::close_stream() {
    if (serial* finished = stream_.take())
        owner_.send(owner_.provider().commands(), serial_event_close{.closing = finished});
}

} // namespace tarv_os
