#include "common/dect/master/admin/dectmaster_session.h"

#include "common/lib/document/xml.h"
#include "common/os/debug.h"

namespace tarv_os {

constexpr int max_session_request = 4095;

packet dectmaster_session::cmd(packet request) {
    const std::string text = request.str().substr(0, max_session_request);
    if (text.empty())
        return packet::empty_packet();
    if (!xml_io(text).decode())
        debug::printf("XML error %s", text);
    return packet("<error/>\r\n");
}

} // namespace tarv_os
