#include "common/protocol/tls/dtls/dtls_trace.h"

#include "common/os/debug.h"

namespace tarv_os {

void dtls_trace::print(const char* format, format_values values) const {
    debug::print(lib_string("DTLS.%s.%u: ", name_, id_) + lib_vstring(format, values));
}

} // namespace tarv_os
