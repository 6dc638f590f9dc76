// Debug output of the IPv6 code.
#pragma once

#include "common/os/debug.h"

namespace tarv_os {

struct ip6_trace_switches {
    bool lines = false;   // the option "/xtrace"
    bool packets = false; // the option "/ip-trace"
};
inline constinit ip6_trace_switches the_ip6_trace;

// A macro, so that arguments that ask the kernel for the time are evaluated only while tracing.
#define IP6_TRACE(...) (the_ip6_trace.lines ? debug::printf(__VA_ARGS__) : void())

// Traces a failure as a number, which is the same in all versions.
inline void ip6_trace_failure(const char* part, int number) {
    IP6_TRACE("ip6:err %s,%i", lib_string("common/protocol/inet/ip6/%s", part), number);
}

} // namespace tarv_os
