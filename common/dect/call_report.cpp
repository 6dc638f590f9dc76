#include "common/dect/call_report.h"

namespace tarv_os {

void call_report::fault(log_event_error fault, const char* side,
                        const std::function<void(xml_body_node)>& describe) const {
    if (!log.get())
        return;
    xml_body_writer frame(xml_declaration::none, "dect");
    const xml_body_node call = frame.root().add(side);
    describe(call);
    call.document().add_packet(call.index(), std::move(fault.details));
    fault.details = frame.to_packet();
    fault.style_sheet = "fault_dect.xsl";
    from.send(log, std::move(fault));
}

std::string call_duration(uint32_t seconds) {
    const struct {
        uint32_t length;
        const char* name;
    } units[] = {{86400, "d "}, {3600, "h "}, {60, "min "}, {1, "s"}};
    std::string duration;
    for (const auto& [length, name] : units) {
        if (const uint32_t n = seconds / length)
            duration += std::to_string(n) + name;
        seconds %= length;
    }
    return duration.empty() ? "0s" : duration;
}

} // namespace tarv_os
