#include "common/protocol/soap/ws_session.h"

#include "common/lib/format.h"
#include "common/os/kernel.h"

namespace tarv_os {

void ws_connection::send_message(packet message, bool close) {
    if (!closing_)
        module_.send(peer_, module_event_message{
                                .data = std::move(message), .close = close, .context = context()});
}

void ws_connection::message(packet message, bool close) {
    if (close)
        close_connection();
    else if (message && !closing_)
        receive(std::move(message));
}

void ws_connection::close_connection() {
    send_message({}, true);
    closing_ = true;
}

std::string ws_connection::new_call_id() {
    const guid b = kernel::create_guid();
    return lib_string("%02X%02X%02X%02X-%02X%02X-%02X%02X-%02X%02X-%02X%02X%02X%02X%02X%02X", b[0],
                      b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12],
                      b[13], b[14], b[15]);
}

} // namespace tarv_os
