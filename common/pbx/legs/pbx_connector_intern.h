// A leg for an object of the PBX that sends and receives the events of a call, but isn't a leg
// itself.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

#include <functional>

namespace tarv_os {

// The receiver gets the events from the other side, and sends its own by recv(). SIG_REL ends the
// leg. Without a receiver, SIG_CONN ends it, too: the call has reached its party.
class pbx_connector_intern final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_connector_intern, "pbx_connector_intern")
    using receiver = std::function<void(event&)>;

    explicit pbx_connector_intern(pbx_api& pbx, receiver user = {})
        : pbx_connector_api(pbx), receiver_(std::move(user)) {}

    void detach() { attached_ = false; } // needed if the receiver's owner ends before the leg

private:
    void send(event e) override;
    void on_end() override;

    const receiver receiver_;
    bool attached_ = static_cast<bool>(receiver_);
};

} // namespace tarv_os
