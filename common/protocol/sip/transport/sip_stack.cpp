#include "common/protocol/sip/transport/sip_stack.h"

#include "common/os/log_events.h"

namespace tarv_os {

template <class Report>
static Report fault_report(const sip_stack& stack, uint32_t code, const char* message,
                           std::string_view details) {
    return {.code = code,
            .message = message,
            .source = stack.stack_name(),
            .number = 1,
            .details = details.empty() ? packet() : packet(details),
            .style_sheet = "fault_sip.xsl"};
}

void sip_stack::raise_alarm(serial& sender, uint32_t code, const char* message,
                            std::string_view details) {
    sender.send(log_provider, fault_report<log_event_alarm>(*this, code, message, details));
}

void sip_stack::clear_alarm(serial& sender, uint32_t code) {
    sender.send(log_provider, log_event_clear_alarm{.code = code, .source = stack_name()});
}

void sip_stack::log_error(serial& sender, uint32_t code, const char* message,
                          std::string_view details) {
    sender.send(log_provider, fault_report<log_event_error>(*this, code, message, details));
}

} // namespace tarv_os
