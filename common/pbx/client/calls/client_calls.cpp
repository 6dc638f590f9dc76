#include "common/pbx/client/calls/client_calls.h"

#include "common/pbx/client/calls/client_makecall.h"
#include "common/pbx/client/client_session.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/routing/pbx_mobility_api.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"

namespace tarv_os {

pbx_client_calls::pbx_client_calls(pbx_client_session& session) : session_(session) {}

pbx_client_calls::~pbx_client_calls() {
    stop_observing();
}

void pbx_client_calls::observe() {
    session_.user().calls().add_connector_info(*this);
}

// ---- Calls

void pbx_client_calls::connector_added(pbx_connector_api& leg, const leg_start& start) {
    if (const uint32_t replaced = leg.parties().replaced_leg)
        for (const auto& [id, call] : calls_)
            if (call->leg() && call->leg()->id() == replaced)
                return call->follow(leg);
    if (!leg.marks().is_ordinary)
        return;
    const uint32_t id = next_call_++;
    auto& call = *(calls_[id] = std::make_unique<pbx_client_call>(
                       session_, id, leg,
                       start.to_endpoint ? pbx_client_call::direction::incoming
                                         : pbx_client_call::direction::outgoing));
    call.observe_leg(leg);
}

pbx_client_call* pbx_client_calls::find(uint32_t id) const {
    const auto found = calls_.find(id);
    return found == calls_.end() ? nullptr : found->second.get();
}

pbx_client_call* pbx_client_calls::connected_at(std::string_view device) const {
    for (const auto& [id, call] : calls_)
        if (call->leg()->parties().device == device &&
            call->leg()->state().is(call_state::connected))
            return call.get();
    return nullptr;
}

void pbx_client_calls::remove(const pbx_client_call& call) {
    calls_.extract(call.id());
}

pbx_connector_api* pbx_client_calls::initiate(std::string_view device, std::string_view number,
                                              std::string_view name) {
    const sig_party target = session_.phone_settings().party(number, name);
    pbx_user& user = session_.user();
    if (const pbx_registration* phone = user.registrations().find_device(device))
        return pbx_client_makecall::place(*phone, target);
    return device_call(user, device,
                       {.cgpn = user.address().number,
                        .cdpn = target.number,
                        .source_email = user.address().h323,
                        .dest_email = target.name});
}

} // namespace tarv_os
