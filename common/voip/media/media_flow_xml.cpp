#include "common/voip/media/media_flow_xml.h"

#include "common/voip/media/coder.h"

namespace tarv_os {

void write_media_flow(xml_body_node media, const sig_event_media_info::direction& flow) {
    media.attribute("coder", coder_text(flow.coder))
        .attribute("flags",
                   lib_string("%s%s%s", flow.srtp ? "x" : "", flow.silence_compression ? "s" : "",
                              flow.comfort_noise ? "c" : ""));
    if (!flow.coder)
        return;
    // RTCP has the round trip time in 1/65536 s and the jitter in samples, fax has both in
    // milliseconds.
    const bool fax = flow.coder == coder::t38udp;
    media.add("rtp")
        .number_attribute("rt", fax ? flow.round_trip : flow.round_trip * int64_t{1000} / 65536)
        .number_attribute("jitter", fax ? flow.jitter : flow.jitter / 8)
        .number_attribute("loss", flow.packet_loss);
}

} // namespace tarv_os
