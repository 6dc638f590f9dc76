// Stands in for the media descriptor until it lands.
#include "common/voip/channels.h"

namespace tarv_os {

[[gnu::weak]] void channels_trace(trace_text& out, const packet&) {
    out.print("\r\n      CHANNELS:-");
}

} // namespace tarv_os
