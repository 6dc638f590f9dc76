// Diagnostic text for the report, failures that end the run, and reports of notable moments.
#pragma once

#include "common/lib/format.h"

#include <cstddef>

namespace tarv_os {

class event;
class packet;
class serial;

namespace debug {

// One block of debug text of at most 1999 characters.
void vprintf(const char* format, format_values values);

template <class... Values>
void printf(format_for<Values...> format, const Values&... values) {
    vprintf(format.text, pack_values(values...));
}

void print(std::string_view text); // as it is, of any length

// "SENDER -> RECEIVER " with the event's trace text, and the bytes of its packet.
void trace_event(const serial& sender, const serial& receiver, const event& e);
void print_event(const event& e);  // its trace text
bool dump_packet(const packet& p); // false for none
void hexdump(const void* address, size_t size);

// Offers an IP packet for capturing; nothing records it here.
struct traced_packet {
    ip_addr source, destination;
    uint8_t protocol;
    uint16_t source_port, destination_port;
    bool outgoing;
    unsigned flags;
};
void packet_trace(const traced_packet& header, const packet& bytes);

} // namespace debug

// Ends the run with that error in the report and on the console, and exit status 1.
[[noreturn]] void fail(const char* error);

// An inconsistency inside the system: "ASSERT: TAG" in the report, then fail(tag).
[[noreturn]] void assertion_failed(const char* tag);

// Reports a notable moment, which the script must expect at this point. Destructors report the name
// of their class behind an underscore.
void watch(const char* moment);

} // namespace tarv_os
