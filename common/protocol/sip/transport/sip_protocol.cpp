#include "common/protocol/sip/transport/sip_protocol.h"

#include "common/lib/str.h"

namespace tarv_os {

const char* sip_transport_name(sip_protocol protocol) {
    switch (protocol) {
    case sip_protocol::udp:
        return "UDP";
    case sip_protocol::tcp:
        return "TCP";
    case sip_protocol::tls:
        return "TLS";
    }
    return "???";
}

sip_protocol sip_transport_from_text(std::string_view text) {
    if (str::n_casecmp(text, "tc", 2) == 0)
        return sip_protocol::tcp;
    return str::n_casecmp(text, "tl", 2) == 0 ? sip_protocol::tls : sip_protocol::udp;
}

} // namespace tarv_os
