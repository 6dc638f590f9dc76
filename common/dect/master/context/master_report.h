// The log lines and fault records of the master's calls.
#pragma once

#include "common/dect/call_report.h"
#include "common/dect/master/context/master_context.h"

namespace tarv_os {

// Callers write lines only if the option "log" is on.
inline call_report master_report(const master_context& master, const char* part, uint32_t number) {
    return {.from = master.self,
            .log = master.log.receiver(),
            .source = lib_string("%s/%s", master.name, part).substr(0, 15),
            .number = number,
            .with_lines = true};
}

} // namespace tarv_os
