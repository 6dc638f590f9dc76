// The debug lines of all IPv6 code.
#pragma once

#include "common/os/debug.h"

namespace tarv_os {

struct ip6_trace_switches {
    bool lines = false;   // "/xtrace"
    bool packets = false; // "/ip-trace"
};
inline constinit ip6_trace_switches the_ip6_trace;

// A macro, since some of the values would ask the kernel for the time.
#define IP6_TRACE(...) (the_ip6_trace.lines ? debug::printf(__VA_ARGS__) : void())

// What can't be done, by a number that stays the same from version to version.
inline void ip6_trace_failure(const char* part, int number) {
    IP6_TRACE("ip6:err %s,%i", lib_string("common/protocol/inet/ip6/%s", part), number);
}

} // namespace tarv_os
