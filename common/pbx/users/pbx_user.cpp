#include "common/pbx/users/pbx_user.h"

#include "common/pbx/directory/user_store.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/phone_provisioning.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_forks.h"
#include "common/pbx/users/user_identity.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/users/user_locations.h"
#include "common/pbx/users/user_object.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_profiles.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_templates.h"
#include "common/pbx/users/user_watchers.h"
#include "common/pbx/watch/user_completions.h"
#include "common/voip/fty_event.h"

namespace tarv_os {

struct pbx_user::parts {
    pbx_user& user;
    user_identity identity{user.pbx(), user};
    user_templates templates{user};
    user_registrations registrations{user};
    user_calls calls{user};
    user_forks forks{user};
    user_profiles profiles{user};
    user_locations locations{user};
    group_peers peers{user};
    user_presence presence{user};
    user_watchers watchers{user};
    user_completions completions{user};
    user_im im{user};
    user_object object{user};
};

pbx_user::pbx_user(pbx_api& pbx) : pbx_(pbx), parts_(new parts{*this}) {}

pbx_user::~pbx_user() = default;

// clang-format off
user_identity& pbx_user::identity() const { return parts_->identity; }
user_object& pbx_user::object() const { return parts_->object; }
user_templates& pbx_user::templates() const { return parts_->templates; }
user_registrations& pbx_user::registrations() const { return parts_->registrations; }
user_calls& pbx_user::calls() const { return parts_->calls; }
user_forks& pbx_user::forks() const { return parts_->forks; }
user_profiles& pbx_user::profiles() const { return parts_->profiles; }
group_peers& pbx_user::peers() const { return parts_->peers; }
user_presence& pbx_user::presence() const { return parts_->presence; }
user_watchers& pbx_user::watchers() const { return parts_->watchers; }
user_completions& pbx_user::completions() const { return parts_->completions; }
user_im& pbx_user::im() const { return parts_->im; }

const user_settings& pbx_user::settings() const { return templates().effective(); }
const endpoint_addr& pbx_user::address() const { return identity().address(); }
pbx_location& pbx_user::location() const { return identity().location(); }
pbx_location& pbx_user::node() const { return identity().node(); }
pbx_pseudo_user* pbx_user::pseudo() const { return object().pseudo(); }
// clang-format on

user_kind pbx_user::kind() const {
    return record_.is_gateway() || (pseudo() && pseudo()->is_gateway()) ? user_kind::gateway
                                                                        : user_kind::user;
}

bool pbx_user::is_export_skipped() const {
    return (is_reserved() && cn() != admin_cn) || !record_.repsrc.empty();
}

party_number pbx_user::calling_number() const {
    return record_.fake.empty() ? address().number : party_number::from_text(record_.fake);
}

std::string pbx_user::mail_text() const {
    const std::vector<std::string>& emails = identity().emails();
    return record_.h323_email ? identity().h323() : emails.empty() ? "" : emails.front();
}

// ---- Changes

void pbx_user::update(user_record next) {
    // A number or name that another user had first may be free by now.
    if (next != record_ || object().is_outdated() || !identity().has_all_keys())
        return apply(std::move(next), source::directory);
    notify_unchanged();
}

void pbx_user::notify_unchanged() {
    pbx_.registrations().verify(*this);
    peers().notify_changed(pbx_user_info::change::state);
    pbx_.registrations().follow_devices(*this);
}

bool pbx_user::rewrite(const std::function<bool(user_record&)>& change) {
    const bool is_latest = pbx_.store().latest(*this) == record_;
    user_record written = next_record();
    if (ending_ || !change(written))
        return false;
    user_record in_force = is_latest ? written : record_;
    if (!is_latest) // other changes are being written, and take effect when they are read
        change(in_force);
    pbx_.store().write_own(*this, std::move(written), [&] {
        if (in_force != record_)
            apply(std::move(in_force), source::user);
    });
    return true;
}

void pbx_user::store_object() {
    object().set_outdated();
    if (ending_)
        return;
    user_record changed = next_record();
    changed.pseudo = object().stored_element();
    pbx_.store().write_own(*this, std::move(changed), [] {});
}

user_record pbx_user::next_record() const {
    user_record next = pbx_.store().latest(*this);
    if (next.emails == record_.emails && identity().has_all_keys())
        next.emails = identity().emails(); // without the PBX's own domain
    if (next.pseudo == record_.pseudo)
        next.pseudo = object().stored_element();
    next.settings.change({}, inherited_settings(next, finder_of(pbx_.templates())));
    return next;
}

void pbx_user::apply(user_record next, source from) {
    const std::string phone_config = from == source::directory ? provisioning_of(*this) : "";
    const endpoint_addr former = address();
    const user_table::key_list given_up = identity().leave();
    user_record before = std::exchange(record_, std::move(next));
    identity().enter();
    if (address().number && !former.number) // another user had the number until now
        before.e164.clear();
    if (address().h323 && !former.h323)
        before.h323.clear();
    templates().inherit();
    forks().update(record_.forks);
    if (from == source::directory) // the object may have changed itself, and not be stored yet
        object().update();
    if (record_.groups != before.groups || record_.loc != before.loc)
        peers().update_group_peers();
    pbx_.wakeups().update(*this);
    if (from == source::directory)
        pbx_.registrations().verify(*this);

    const bool moved = record_.loc != before.loc && is_served_elsewhere();
    if (moved || record_.password != before.password)
        holders_.notify(&pbx_user_holder::login_changed, *this);
    watchers().update(before);
    // A phone would dial the former number again, which may be somebody else's now.
    if (address().number != former.number || record_.node != before.node)
        completions().end();
    presence().changed();
    parts_->locations.update();
    profiles().notify_differences(before.profiles);
    user_record but_for_presence = before;
    but_for_presence.presence = record_.presence;
    const bool configured = but_for_presence != record_;
    if (configured)
        config_observers_.notify(&pbx_user_config_info::config_changed);
    if (from == source::directory || before != record_)
        peers().notify_changed(configured ? pbx_user_info::change::configuration
                                          : pbx_user_info::change::state);
    templates().publish_template();

    if (from == source::directory) {
        if (provisioning_of(*this) != phone_config)
            provision_all();
        pbx_.registrations().follow_devices(*this);
    }
    pbx_.users().reassign_keys(given_up);
}

void pbx_user::template_changed() {
    templates().inherit();
    watchers().decide_again();
    config_observers_.notify(&pbx_user_config_info::config_changed);
    peers().notify_changed(pbx_user_info::change::configuration);
    provision_all();
}

void pbx_user::provision_all() const {
    for (const pbx_registration* registration : registrations().all())
        provision(*registration);
}

void pbx_user::send_profiles() const {
    for (const pbx_registration* registration : registrations().all())
        provision_profiles(*registration);
}

void pbx_user::state_changed() {
    if (ending_)
        return;
    presence().changed();
    peers().notify_changed(pbx_user_info::change::state);
    completions().check_availability();
}

// ---- The end

void pbx_user::release(with_registrations what) {
    calls().each_leg([](pbx_connector_api& leg, const leg_start&) { leg.release(); });
    if (what == with_registrations::yes)
        pbx_.registrations().release(*this);
}

static bool is_subscription(const pbx_connector_api& leg) {
    return std::ranges::any_of(leg.setup().facilities, [](const event& facility) {
        return facility.is<fty_event_presence_subscribe, fty_event_dialog_info_subscribe>();
    });
}

void pbx_user::release_calls(context_t registration, phone_calls which) {
    calls().each_leg([&](pbx_connector_api& leg, const leg_start&) {
        if (leg.owner().registration() == registration && !leg.state().is_parked() &&
            is_subscription(leg) == (which == phone_calls::subscriptions))
            leg.release();
    });
}

bool pbx_user::talks_at(context_t registration) const {
    return std::ranges::any_of(calls().legs(), [&](pbx_connector_api* leg) {
        return leg->owner().registration() == registration && leg->marks().has_media &&
               leg->state().is(call_state::connected);
    });
}

user_table::key_list pbx_user::end() {
    ending_ = true;
    if (pseudo())
        pseudo()->release();
    while (pbx_user_holder* holder = holders_.first()) {
        holders_.remove(*holder);
        holder->user_ends(*this);
    }
    watchers().end();
    completions().end();
    pbx_.registrations().release(*this);
    object().end();
    pbx_.wakeups().remove(*this);
    peers().end();
    parts_->locations.end();
    forks().update({});
    templates().end();
    *self_ = nullptr;
    return identity().leave();
}

} // namespace tarv_os
