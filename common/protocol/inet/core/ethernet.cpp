#include "common/protocol/inet/core/ethernet.h"

#include "common/protocol/inet/core/packet_head.h"

namespace tarv_os {

void ethernet_prot_if::xmit_frame(const ethernet_header& header, packet data, uint8_t priority) {
    put_header(data, header);
    xmit_data(std::move(data), (mac_is_group(header.dst) ? to_group : 0) | priority);
}

} // namespace tarv_os
