#include "common/pbx/watch/subscription.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/voip/signaling.h"

namespace tarv_os {

static std::vector<std::string> groups_among(const std::vector<event>& facilities) {
    std::vector<std::string> groups;
    for (const event& facility : facilities)
        if (const auto* named = facility.as<fty_event_monitor_group>();
            named && !named->group.empty())
            groups.emplace_back(named->group);
    return groups;
}

// Only another PBX may name the watching user and that user's groups.
bool subscription::is_from_pbx() const {
    return leg()->user() && leg()->pbx().peers().is_pbx(*leg()->user());
}

monitor_request subscription::request_of_call() const {
    monitor_request request{.target = party_of(leg()->parties().remote),
                            .retry = monitor_retry::no,
                            .local_only = true};
    if (is_from_pbx())
        request.on_behalf_of = {leg()->parties().own, groups_among(leg()->setup().facilities)};
    else
        // A SIP phone would only notice the end of its subscription when it renews it.
        request.follows_number = true;
    return request;
}

void subscription::start(monitor_handle monitor) {
    monitor_ = std::move(monitor);
    monitor_->connect();
}

void subscription::connect_or_release(const endpoint_addr& target, bool up, uint32_t rights) {
    if (!up)
        return leg()->release();
    if (leg()->state().was_connected()) // the number has passed to another user
        return;
    if (!monitor_->target_user())
        return leg()->xmit(sig_event_conn{});
    const bool asks_for_presence =
        find_facility<fty_event_presence_subscribe>(leg()->setup().facilities);
    const bool from_outside = leg()->user() && leg()->user()->kind() == user_kind::gateway;
    leg()->xmit(sig_event_conn{
        .cn = target.number,
        .facilities = event_to_packet(facility_list(
            fty_event_name_identification{.kind = name_kind::connected,
                                          .name = target.dn.empty() ? target.cn : target.dn},
            fty_event_monitor_allow{.flags = rights})),
        .url = asks_for_presence ? target.extra : text(),
        .cn_name = from_outside ? leg()->pbx().settings().with_domain(target.h323) : target.h323});
}

void subscription::send_rights(uint32_t rights) {
    if (is_from_pbx())
        leg()->xmit_fty(fty_event_monitor_allow{.flags = rights});
}

bool subscription::intercept_recv(event& e) {
    const auto* carrier = e.as<sig_event_facility>();
    if (!carrier)
        return true;
    const std::vector<event> facilities = fty_packets_to_events(carrier->facilities);
    if (is_from_pbx() && find_facility<fty_event_monitor_group>(facilities))
        monitor_->set_groups(groups_among(facilities));
    if (monitor_) // set_groups() may have ended the monitor
        on_facilities(facilities);
    return false;
}

namespace {

class presence_subscription final : public subscription, pbx_presence_info {
public:
    void start() {
        monitor_request request = request_of_call();
        request.groups = false;
        subscription::start(make_presence_monitor(*leg()->user(), *this, std::move(request)));
    }

private:
    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override {
        connect_or_release(target, up, rights);
    }
    void presence_flags(uint32_t rights) override { send_rights(rights); }
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override {
        leg()->xmit(
            sig_event_facility{.facilities = event_to_packet({entries.begin(), entries.end()})});
    }
};

} // namespace

void subscribe_to_presence(pbx_connector_api& leg) {
    leg.intercepts().make<presence_subscription>().start();
}

} // namespace tarv_os
