// A leg for whoever inside the PBX wants to be a party of a call without being a leg himself.
#pragma once

#include "common/pbx/legs/pbx_connector_api.h"

#include <functional>

namespace tarv_os {

// Its user hears what the other side sends, and speaks by recv(). SIG_REL is the last thing that he
// hears, and ends the leg. Without a user, so does SIG_CONN: the call has reached its party.
class pbx_connector_intern final : public pbx_connector_api {
public:
    MEM_CLASS(pbx_connector_intern, "pbx_connector_intern")
    using receiver = std::function<void(event&)>;

    explicit pbx_connector_intern(pbx_api& pbx, receiver user = {})
        : pbx_connector_api(pbx), receiver_(std::move(user)) {}

    void detach() { attached_ = false; } // before the user ends, if he does so first

private:
    void send(event e) override;
    void on_end() override;

    const receiver receiver_;
    bool attached_ = static_cast<bool>(receiver_);
};

} // namespace tarv_os
