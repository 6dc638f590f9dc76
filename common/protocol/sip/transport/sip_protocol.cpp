#include "common/protocol/sip/transport/sip_protocol.h"

#include "common/lib/enum_words.h"
#include "common/lib/str.h"

namespace tarv_os {

const char* sip_transport_name(sip_protocol protocol) {
    constexpr enum_words<sip_protocol> names{"UDP", "TCP", "TLS"};
    return names.word_of(protocol, "???");
}

sip_protocol sip_transport_from_text(std::string_view text) {
    if (str::n_casecmp(text, "tc", 2) == 0)
        return sip_protocol::tcp;
    return str::n_casecmp(text, "tl", 2) == 0 ? sip_protocol::tls : sip_protocol::udp;
}

} // namespace tarv_os
