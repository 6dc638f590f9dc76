// Debug text for the report, fatal errors that end the run, and checkpoints that scripts expect.
#pragma once

#include "common/lib/format.h"

#include <cstddef>

namespace tarv_os {

class event;
class packet;
class serial;

namespace debug {

// Prints at most 1999 characters as one block of debug text.
void vprintf(const char* format, format_values values);

template <class... Values>
void printf(format_for<Values...> format, const Values&... values) {
    vprintf(format.text, pack_values(values...));
}

void print(std::string_view text); // unformatted, of any length

// Prints "SENDER -> RECEIVER " with the event's trace text, and the bytes of its packet.
void trace_event(const serial& sender, const serial& receiver, const event& e);
void print_event(const event& e);  // prints its trace text
bool dump_packet(const packet& p); // returns false if there is no packet
void hexdump(const void* address, size_t size);

// Offers an IP packet to a packet capture. The simulated system records nothing.
struct traced_packet {
    ip_addr source, destination;
    uint8_t protocol;
    uint16_t source_port, destination_port;
    bool outgoing;
    unsigned flags;
};
void packet_trace(const traced_packet& header, const packet& bytes);

} // namespace debug

// Ends the run: writes the error to the report and the console, and exits with status 1.
[[noreturn]] void fail(const char* error);

// Reports an internal inconsistency: writes "ASSERT: TAG" to the report, then calls fail(tag).
[[noreturn]] void assertion_failed(const char* tag);

// Reports a checkpoint, which the script must expect at this point. Destructors report the name of
// their class with a leading underscore.
void watch(const char* moment);

} // namespace tarv_os
