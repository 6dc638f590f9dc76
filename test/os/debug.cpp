#include "common/os/debug.h"
#include <cstdio>
#include <cstdlib>
namespace tarv_os {
void debug::vprintf(const char* f, format_values v) { puts(lib_vstring(f, v).c_str()); }
void debug::trace_event(const serial&, const serial&, const event&) {}
void fail(const char* error) { puts(error); _Exit(1); }
void assertion_failed(const char* tag) { debug::printf("ASSERT: %s", tag); fail(tag); }
}
