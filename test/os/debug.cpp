#include "common/os/debug.h"

#include "common/lib/document/xml.h"
#include "common/lib/packet.h"
#include "test/test.h"

#include <cstdio>
#include <cstdlib>

namespace tarv_os {

constexpr size_t max_line = 1999;
constexpr size_t max_event_line = 4095;
constexpr size_t max_event_text = 7999;

void debug::print(std::string_view text) {
    if (the_test)
        the_test->debug_text(text);
}

void debug::vprintf(const char* format, format_values values) {
    print(lib_vstring(format, values).substr(0, max_line));
}

// ---- Events and packets

static void print_trace(const trace_text& text) {
    if (text.overflowed())
        assertion_failed("Debug buffer overflow");
    debug::print(text.str());
}

template <class Print>
static void dump_lines(const packet& p, Print print) {
    debug::printf("  data(%i)", p.length());
    uint8_t bytes[16];
    packet_cursor at;
    while (const int n = p.read(at, bytes, sizeof bytes))
        print(lib_string("    %.*#H", n, bytes));
}

void debug::trace_event(const serial& sender, const serial& receiver, const event& e) {
    trace_text text(max_event_line);
    text.print("%s -> %s ", sender.name(), receiver.name());
    e.trace(text);
    print_trace(text);
    if (const packet* data = e.data(); data && *data)
        dump_lines(*data, [](const std::string& line) { print(xml_escape(line)); });
}

void debug::print_event(const event& e) {
    trace_text text(max_event_text);
    e.trace(text);
    print_trace(text);
}

bool debug::dump_packet(const packet& p) {
    if (p)
        dump_lines(p, print);
    return static_cast<bool>(p);
}

void debug::hexdump(const void* address, size_t size) {
    const auto* bytes = static_cast<const uint8_t*>(address);
    std::string line;
    for (size_t i = 0; i < size; ++i) {
        if (i % 16 == 0)
            line = lib_string("%8.8x:", static_cast<const void*>(bytes + i));
        line += lib_string(" %2.2x", bytes[i]);
        if (i % 16 == 15 || i + 1 == size)
            print(line);
    }
}

void debug::packet_trace(const traced_packet&, const packet&) {}

// ---- Failures

void fail(const char* error) {
    if (the_test)
        the_test->error(error);
    printf("Error: %s\n", error); // also shown if no script is running
    fflush(nullptr);
    std::_Exit(1);
}

void assertion_failed(const char* tag) {
    debug::printf("ASSERT: %s", tag);
    fail(tag);
}

} // namespace tarv_os
