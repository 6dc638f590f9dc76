#include "common/dect/radio/air/air_log.h"

namespace tarv_os {

void log_step(const call_report& report, std::string_view ipei, char direction, const event& e) {
    if (const auto* disc = e.as<sig_event_disc>())
        report.line("%s %c Disc %.0u", ipei, direction, disc->cause.value());
    else if (const auto* rel = e.as<sig_event_rel>())
        report.line("%s %c Rel %.0u", ipei, direction, rel->cause.value());
    else if (e.is<sig_event_setup, sig_event_alert, sig_event_conn>())
        report.line("%s %c %s", ipei, direction,
                    e.is<sig_event_setup>()   ? "Setup"
                    : e.is<sig_event_alert>() ? "Alert"
                                              : "Conn");
}

} // namespace tarv_os
