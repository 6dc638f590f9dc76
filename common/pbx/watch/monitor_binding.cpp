#include "common/pbx/watch/monitor_binding.h"

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/pbx_pseudo.h"
#include "common/pbx/registrar/peer_systems.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/routed_setup.h"
#include "common/pbx/routing/visible_parties.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/user_identity.h"

namespace tarv_os {

// Carries a monitor's subscription to another system. SIG_REL is the last event that it reports.
class remote_monitor_leg final : public pbx_connector_api {
public:
    remote_monitor_leg(pbx_api& pbx, std::function<void(event&)> tell)
        : pbx_connector_api(pbx), tell_(std::move(tell)) {}

    void hang_up() {
        told_last_ = true;
        end();
    }

private:
    void send(event e) override {
        if (e.is<sig_event_rel>())
            end();
        else
            tell_(e);
    }
    void on_end() override {
        if (event release = sig_event_rel{}; !told_last_)
            tell_(release);
    }

    const std::function<void(event&)> tell_;
    bool told_last_ = false;
};

constexpr uint32_t monitor_retry_time = 20 * ticks_per_second;
constexpr uint32_t all_rights = 0x3f;

void monitor_closer::operator()(pbx_monitor* monitor) const {
    monitor->end();
    retire(std::unique_ptr<retirable>(monitor));
}

pbx_monitor::pbx_monitor(pbx_user& owner, monitor_request request, uint32_t group_rights)
    : pbx_(owner.pbx()), owner_(owner.ending() ? nullptr : &owner), request_(std::move(request)),
      group_rights_(group_rights),
      identity_(request_.on_behalf_of.value_or(watcher_identity::of(owner))),
      address_{.number = request_.target.number, .h323 = request_.target.name},
      retry_(request_.retry), retry_timer_(pbx_, [this] { connect(); }) {
    if (owner_)
        owner.watchers().add_own(*this);
}

// ---- Finding the target

pbx_monitor::target pbx_monitor::look_up() const {
    const sig_party& wanted = request_.target;
    if (wanted.name.view().starts_with(u'.'))
        return look_up_group(wanted.name.utf8().substr(1));
    const pbx_destination found = dialled_by(*owner_, wanted.number, wanted.name);
    if (!found) {
        const pbx_user* master = pbx_.peers().registered_master();
        return {.elsewhere = master && master != owner_};
    }
    if (found.object->ending())
        return {};
    if (!pbx_.peers().resolve_object(*found.object) && found.rest.empty() && !found.by_domain)
        return {.user = found.object};
    const pbx_pseudo_user* object = found.object->pseudo();
    return {.elsewhere = !(object && object->refuses_subscriptions())};
}

pbx_monitor::target pbx_monitor::look_up_group(const std::string& name) const {
    named_table<pbx_group>& groups = pbx_.numbers().local().groups();
    const bool may = owner_->peers().is_active_in(name) || pbx_.peers().is_pbx(*owner_) ||
                     (owner_->pseudo() && owner_->pseudo()->may_watch_any_group());
    return {.group = request_.groups && may && groups.find(name) ? groups.get(name) : nullptr};
}

void pbx_monitor::connect() {
    if (ended())
        return;
    bound_ = look_up();
    if (bound_.user)
        return bind_user();
    if (bound_.group)
        return bind_group();
    if (bound_.elsewhere && !request_.local_only && forward())
        return;
    // Another PBX has the number now. A phone's monitor doesn't wait for the number to return, but
    // ends, so that the phone subscribes there.
    if (bound_.elsewhere)
        retry_ = request_.retry;
    bound_ = {};
    if (retry_ == monitor_retry::no)
        report_down();
    try_later();
}

void pbx_monitor::bind_user() {
    pbx_user& user = *bound_.user;
    const std::string mail = user.mail_text();
    address_ = user.address();
    address_.number = user_seen_by(user, owner_).number;
    address_.extra = pbx_.settings().with_domain(mail.empty() ? user.identity().h323() : mail);
    rights_ = user.watchers().evaluate(identity_).value_or(0);
    user.watchers().add(*this);
    if (bound_.user == &user)
        report_up();
    if (bound_.user == &user)
        watch(user);
}

void pbx_monitor::bind_group() {
    const named_ref<pbx_group> group = bound_.group;
    address_ = {.h323 = ucs2_text::from_utf8(group->name())};
    rights_ = group_rights_;
    group->add_info(*this);
    members_wanted_ = wants_members();
    report_up();
    watch_members();
}

void pbx_monitor::watch_members() {
    const named_ref<pbx_group> group = bound_.group;
    if (!group || !members_wanted_)
        return;
    for (const auto& [number, member] : std::map(group->members()))
        if (bound_.group == group)
            watch(*member.user);
}

// ---- At another system

bool pbx_monitor::forward() {
    remote_monitor_leg& leg =
        pbx_.legs().make<remote_monitor_leg>(pbx_, [this](event& e) { on_forwarded(e); });
    leg_ = &leg;
    leg.owner().set(*owner_);
    leg.parties().own = identity_.address;
    routed_setup routed{.facilities = group_facilities()};
    routed.facilities.insert(routed.facilities.begin(), subscribe_facility());
    routed.set_calling(leg);
    routed.set_called(request_.target);
    leg.state().set_call_state(call_message::x_setup);
    members_wanted_ = wants_members();
    if (pbx_.router().route(*owner_, leg, std::move(routed.setup), std::move(routed.facilities)))
        return true;
    unbind();
    return false;
}

std::vector<event> pbx_monitor::group_facilities() const {
    std::vector<event> facilities;
    for (const std::string& group : identity_.groups)
        facilities.emplace_back(fty_event_monitor_group{.group = group});
    return facilities;
}

void pbx_monitor::on_forwarded(event& e) {
    if (e.is<sig_event_rel>()) {
        leg_ = nullptr;
        unbind();
        try_later();
        return report_down();
    }
    if (const auto* conn = e.as<sig_event_conn>())
        return on_connected(*conn);
    const auto* carrier = e.as<sig_event_facility>();
    if (!carrier || !leg_->state().was_connected())
        return;
    std::vector<event> facilities = fty_packets_to_events(carrier->facilities);
    if (const auto* allow = find_facility<fty_event_monitor_allow>(facilities))
        set_rights(allow->flags);
    if (leg_)
        handle_notifications(std::move(facilities));
}

// A system that reports no rights has granted all.
void pbx_monitor::on_connected(const sig_event_conn& conn) {
    std::vector<event> facilities = fty_packets_to_events(conn.facilities);
    const auto* allow = find_facility<fty_event_monitor_allow>(facilities);
    const auto* name = find_facility<fty_event_name_identification>(facilities);
    rights_ = allow ? allow->flags : all_rights;
    address_ = {.number = request_.target.number ? request_.target.number : conn.cn,
                .h323 = conn.cn_name ? conn.cn_name : request_.target.name,
                .dn = !name                ? text()
                      : name->name.empty() ? text(name->name_ucs2.utf8())
                                           : name->name,
                .extra = conn.url};
    report_up();
    members_wanted_changed();
    if (leg_)
        handle_notifications(std::move(facilities));
}

// ---- Changes

void pbx_monitor::target_changed() {
    // A user who watches themselves by name goes on doing so when their name has changed.
    const bool watches_owner = bound_.user && bound_.user == owner_ && !request_.target.number &&
                               !pbx_.peers().resolve_object(*owner_);
    const target now = look_up();
    if (!watches_owner && now != bound_) { // the name has a new owner, or is elsewhere
        const bool keeps_silent = request_.follows_number && bound_.user && !now.elsewhere;
        unbind();
        if (keeps_silent)
            retry_ = monitor_retry::yes;
        else
            report_down();
        if (retry_ == monitor_retry::yes)
            connect();
    } else if (bound_.user) {
        set_rights(bound_.user->watchers().evaluate(identity_).value_or(0));
    }
}

void pbx_monitor::set_names(bool regrouped) {
    if (request_.on_behalf_of)
        return;
    identity_ = watcher_identity::of(*owner_);
    if (!leg_ || regrouped) // another PBX needs only the groups
        identity_changed();
}

void pbx_monitor::set_groups(std::vector<std::string> groups) {
    identity_.groups = std::move(groups);
    identity_changed();
}

void pbx_monitor::identity_changed() {
    if (leg_) {
        std::vector<event> groups = group_facilities();
        if (groups.empty())
            groups.emplace_back(fty_event_monitor_group{.group = ""});
        return leg_->recv(sig_event_facility{.facilities = event_to_packet(std::move(groups))});
    }
    if (bound_.user)
        bound_.user->watchers().watcher_changed(*this);
    if (bound_.user || bound_.group)
        target_changed();
}

void pbx_monitor::members_wanted_changed() {
    const bool wanted = wants_members();
    if (leg_ && !leg_->state().was_connected())
        return;
    if (std::exchange(members_wanted_, wanted) == wanted)
        return;
    if (leg_)
        leg_->recv(sig_event_facility{.facilities = {{event_to_packet(subscribe_facility())}}});
    else if (wanted)
        watch_members();
    else if (bound_.group)
        unwatch_all();
}

void pbx_monitor::set_rights(uint32_t rights) {
    if (const uint32_t before = std::exchange(rights_, rights); before != rights)
        report_rights(before);
}

// ---- The end

void pbx_monitor::unbind() {
    const target was = std::exchange(bound_, {});
    pbx_group_info::stop_observing();
    if (leg_)
        std::exchange(leg_, nullptr)->hang_up();
    if (was.user)
        was.user->watchers().remove(*this);
    unwatch_all();
}

void pbx_monitor::target_lost() {
    unbind();
    report_down();
    try_later();
}

void pbx_monitor::try_later() {
    if (!ended() && retry_ == monitor_retry::yes)
        retry_timer_.start(monitor_retry_time);
}

void pbx_monitor::owner_ends() {
    unbind();
    report_down();
    end();
}

void pbx_monitor::end() {
    owner_ = nullptr;
    pbx_own_monitor::stop_observing();
    retry_timer_.stop_receiving();
    unbind();
}

} // namespace tarv_os
