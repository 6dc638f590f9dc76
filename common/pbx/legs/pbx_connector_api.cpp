#include "common/pbx/legs/pbx_connector_api.h"

#include "common/os/kernel.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/call_flow.h"
#include "common/voip/ph_event.h"
#include "common/voip/signaling.h"

namespace tarv_os {

pbx_connector_api::pbx_connector_api(pbx_api& pbx)
    : pbx_(pbx), id_(pbx.legs().new_id()), start_time_(kernel::get_uptime()) {}

pbx_connector_api::~pbx_connector_api() = default;

void pbx_connector_api::set_ids(const call_ids& ids) {
    if (!ended_)
        pbx_.legs().index(*this, ids.call);
    if (std::exchange(ids_, ids).conference != ids.conference)
        intercepts_.notify(&pbx_intercept::conf_changed);
}

// ---- Release

void pbx_connector_api::release(const cause_ie& cause) {
    xmit(sig_event_rel{.cause = cause});
}

void pbx_connector_api::end() {
    if (std::exchange(ended_, true))
        return;
    released_ = true;
    release_peers(*this, {.cause = state_.cause()});
    links_.leave_all();
    media_.leave();
    owner_.leave();
    intercepts_.end();
    on_end();
    intercepts_.end(); // also ends intercepts that were added meanwhile
    retire(pbx_.legs().take(*this));
}

// ---- Events

void pbx_connector_api::xmit(event e) {
    if (released_ || !intercepts_.intercept_xmit(e))
        return;
    if (released_) // by an intercept
        return;
    released_ = e.is<sig_event_rel>();
    on_xmit(e);
}

void pbx_connector_api::on_xmit(event& e) {
    state_.update(e, message_to_endpoint(e));
    if (!ended_)
        send(std::move(e));
}

void pbx_connector_api::xmit_fty(event facility) {
    sig_event_facility carrier;
    carrier.facilities.add(event_to_packet(std::move(facility)));
    xmit(std::move(carrier));
}

void pbx_connector_api::send(event e) {
    if (e.is<sig_event_rel>())
        end();
}

void pbx_connector_api::recv(event e) {
    if (ended_)
        return;
    const bool last = e.is<sig_event_rel>();
    const bool crossed = released_ && !last; // the event crossed our release
    released_ |= last;
    if (!crossed && intercepts_.intercept_recv(e) && !ended_) {
        state_.update(e, message_from_endpoint(e));
        if (!ended_ && (last || !released_))
            pass_received(*this, e);
    }
    if (last)
        end();
}

void pbx_connector_api::media_peer_xmit(event e) {
    if (pbx_connector_api* source = media_.partner())
        source->xmit(std::move(e));
}

void pbx_connector_api::receive_dtmf(char digit) {
    event key = ph_event_dtmf{.digit = digit};
    media_.pass_on(key);
}

} // namespace tarv_os
