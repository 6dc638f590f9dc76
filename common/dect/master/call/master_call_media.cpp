#include "common/dect/master/call/master_call_media.h"

#include "common/voip/media/channels.h"
#include "common/voip/media/media_flow_xml.h"

namespace tarv_os {

void master_call_media::leg::read_address(const packet& channels) {
    if (channels)
        channels_packet_media_addr(channels, addr, port);
}

static void read_address(master_call_media::leg& leg, const ip_addr& addr, uint16_t port) {
    if (!ip_addr_is_any(addr)) {
        leg.addr = addr;
        leg.port = port;
    }
}

void master_call_media::record(side reporter, const sig_event_media_info& info) {
    leg& own = reporter == side::pbx ? pbx : radio;
    leg& other = reporter == side::pbx ? radio : pbx;
    tarv_os::read_address(own, info.local_addr, info.local_port);
    tarv_os::read_address(other, info.remote_addr, info.remote_port);

    const sig_event_media_info::direction& flow = info.recv.coder ? info.recv : info.xmit;
    if (!flow.coder)
        return;
    own.flow = flow;
    if (*info.protocol) { // later statistics name neither
        own.protocol = info.protocol;
        own.mode = info.mode;
    }
    if (reporter == side::pbx && !radio.flow.coder)
        radio.flow = flow;
}

void master_call_media::leg::write_xml(xml_body_node parent) const {
    const xml_body_node media = parent.add("media");
    if (!ip_addr_is_any(addr)) {
        media.attribute("addr", lib_string("%a", addr));
        media.number_attribute("port", port);
    }
    write_media_flow(media, flow);
    media.text_if_any("prot", str::view(protocol)).text_if_any("mode", str::view(mode));
}

} // namespace tarv_os
