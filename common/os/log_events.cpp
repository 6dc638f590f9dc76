#include "common/os/log_events.h"

#include "common/lib/str.h"
#include "common/os/debug.h"

namespace tarv_os {

static std::string line_prefix(const char* source, uint32_t number) {
    return lib_string("%s %u ", source, static_cast<uint16_t>(number));
}

log_event_packet log_event_packet_va(const char* source, uint32_t number, const char* format,
                                     format_values values) {
    constexpr size_t max_line = 999;
    const std::string line = line_prefix(source, number) + lib_vstring(format, values);
    return {.data = packet(str::copy_utf8(line, max_line))};
}

log_event_packet log_event_packet_vprintf(const char* source, uint32_t number, const char* format,
                                          format_values values) {
    log_event_packet made = log_event_packet_va(source, number, format, values);
    debug::printf("LOG %s", made.data.str());
    return made;
}

log_event_packet log_event_packet_prefix(const char* source, uint32_t number, packet line) {
    line.put_head(line_prefix(source, number));
    debug::printf("LOG %s", line.copy_head(511).str());
    return {.data = std::move(line)};
}

} // namespace tarv_os
