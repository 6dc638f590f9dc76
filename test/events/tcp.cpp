#include "common/protocol/inet/core/tcp_event.h"

#include "test/events/voip_values.h"

namespace tarv_os {

static const script_form tcp_out([](tcp_event_out& e, script_fields& f) {
    f("ifnum", e.ifnum);
    f("priority", e.priority);
    f("src", e.src);
    f("dst", e.dst);
    const packet sent = e.data;
    f("data", e.data, as::compared_apart);
    f.compare("data", test_same_bytes(sent, e.data));
});

} // namespace tarv_os
