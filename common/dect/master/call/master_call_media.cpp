#include "common/dect/master/call/master_call_media.h"

#include "common/voip/channels.h"

namespace tarv_os {

void master_call_media::leg::take_address(const packet& channels) {
    if (channels)
        channels_packet_media_addr(channels, addr, port);
}

static void take_address(master_call_media::leg& leg, const ip_addr& addr, uint16_t port) {
    if (!ip_addr_is_any(addr)) {
        leg.addr = addr;
        leg.port = port;
    }
}

void master_call_media::take(side reporter, const sig_event_media_info& info) {
    leg& own = reporter == side::pbx ? pbx : radio;
    leg& other = reporter == side::pbx ? radio : pbx;
    tarv_os::take_address(own, info.local_addr, info.local_port);
    tarv_os::take_address(other, info.remote_addr, info.remote_port);

    const sig_event_media_info::direction& flow = info.recv.coder ? info.recv : info.xmit;
    if (!flow.coder)
        return;
    own.flow = flow;
    own.protocol = info.protocol;
    own.mode = info.mode;
    if (reporter == side::pbx && !radio.flow.coder)
        radio.flow = flow;
}

void master_call_media::leg::write_xml(xml_body_node parent) const {
    const xml_body_node media = parent.add("media");
    if (!ip_addr_is_any(addr)) {
        media.attribute("addr", lib_string("%a", addr));
        media.number_attribute("port", port);
    }
    media.attribute("coder", coder_text(flow.coder))
        .attribute("flags",
                   lib_string("%s%s%s", flow.srtp ? "x" : "", flow.silence_compression ? "s" : "",
                              flow.comfort_noise ? "c" : ""));
    if (flow.coder) {
        // RTCP counts the round trip in 1/65536 s and the jitter in samples; fax has milliseconds.
        const bool fax = flow.coder == coder::t38udp;
        media.add("rtp")
            .number_attribute("rt", fax ? flow.round_trip : flow.round_trip * int64_t{1000} / 65536)
            .number_attribute("jitter", fax ? flow.jitter : flow.jitter / 8)
            .number_attribute("loss", flow.packet_loss);
    }
    media.text_if_any("prot", str::view(protocol)).text_if_any("mode", str::view(mode));
}

} // namespace tarv_os
