#include "common/pbx/admin/listings.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/voip/media/coder.h"
#include "common/voip/media/media_flow_xml.h"

namespace tarv_os {

static void write_media(xml_body_node parent, const pbx_connector_api& leg) {
    const sig_event_media_info none;
    const sig_event_media_info& info = leg.media_info() ? *leg.media_info() : none;
    const sig_event_media_info::direction& flow = info.recv.coder ? info.recv : info.xmit;
    const xml_body_node media = parent.add("media");
    write_media_flow(media, flow);
    media.text_if_any("prot", str::view(info.protocol))
        .text_if_any("mode", str::view(info.mode))
        .attribute("video", flow.video_coder ? coder_name(flow.video_coder) : nullptr);
}

static void write_leg_party(xml_body_node leg, const endpoint_addr& party) {
    leg.text_if_any("e164", party.number ? lib_string("%n", party.number) : "")
        .text_if_any("h323", party.h323.utf8());
}

static const char* direction_mark(const pbx_connector_api& leg) {
    static constexpr const char* marks[2][3] = {{">.", ">>", "><"}, {"<.", "<>", "<<"}};
    const pbx_connector_api* peer = leg.links().peer();
    return marks[leg.state().to_endpoint()][!peer ? 0 : peer->state().to_endpoint() ? 1 : 2];
}

static void append_call(packet& out, const pbx_connector_api& leg) {
    append_xml(out, "call", [&](xml_body_node call) {
        call.attribute("state", leg.state().name())
            .attribute("ch", leg.marks().has_media ? "true" : "false")
            .attribute("conf", hex_of_bytes(leg.ids().conference))
            .attribute("dir", direction_mark(leg));

        const xml_body_node own = call.add("a-leg");
        own.attribute("state", leg.state().name()).number_attribute("id", leg.id());
        write_leg_party(own, leg.parties().own);
        own.attribute("dir", leg.state().to_endpoint() ? "Out" : "In")
            .number_attribute("time", leg.start_time());
        write_media(own, leg);

        const xml_body_node other = call.add("b-leg");
        write_leg_party(other, leg.parties().remote);
        if (const pbx_connector_api* peer = leg.links().peer(); peer && peer->is_media_end())
            write_media(other, *peer);
        else
            other.add("media");
    });
}

void xml_calls(packet& out, pbx_api& pbx, uint32_t flags) {
    for (const pbx_connector_api* leg : pbx.legs().all()) {
        const leg_marks& marks = leg->marks();
        if (flags & call_listing::ordinary_only && !marks.is_ordinary)
            continue;
        if (marks.has_media || !(flags & call_listing::with_media_only))
            append_call(out, *leg);
    }
}

bool xml_call(packet& out, pbx_api& pbx, uint32_t leg_id, const guid* conference) {
    pbx_connector_api* leg = pbx.legs().find(leg_id);
    if (!leg)
        return false;
    append_call(out, *leg);
    if (!conference || *conference != leg->ids().conference)
        return false;
    leg->release();
    return true;
}

} // namespace tarv_os
