#include "common/dect/users/handsets/handset_table.h"

#include "common/dect/dect_text.h"
#include "common/dect/handset_checks.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/gw_value.h"
#include "common/dect/users/handsets/anonymous_store.h"
#include "common/dect/users/handsets/handset_subscriptions.h"
#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/user_writer.h"
#include "common/dect/users/users_context.h"
#include "common/os/debug.h"
#include "common/os/kernel.h"

namespace tarv_os {

// Changes to report when a handset loses its user or gets one.
constexpr uint16_t lost_user = handset_change::display_changed | handset_change::ac_changed |
                               handset_change::assignment | handset_change::user_number;
constexpr uint16_t got_user = handset_change::assignment | handset_change::user_h323 |
                              handset_change::user_number | handset_change::user_password;

// ---- Lookup

dectendpoint* handset_table::find(std::string_view ipei) const {
    const auto found = handsets_.find(ipei);
    return found == handsets_.end() ? nullptr : found->second.handset;
}

dectendpoint* handset_table::find_cki(std::string_view cki) const {
    const auto found = by_cki_.find(cki);
    return found == by_cki_.end() ? nullptr : found->second;
}

dectendpoint* handset_table::find_number(const party_number& number) const {
    const dectuser* user = database_.users.find_number(number.digits());
    return user ? user->handset.get() : nullptr;
}

dectendpoint* handset_table::next(std::string_view ipei) const {
    const auto next = handsets_.upper_bound(ipei);
    return next == handsets_.end() ? nullptr : next->second.handset;
}

dectendpoint* handset_table::before(std::string_view ipei) const {
    const auto next = ipei.empty() ? handsets_.end() : handsets_.lower_bound(ipei);
    return next == handsets_.begin() ? nullptr : std::prev(next)->second.handset;
}

std::vector<dectendpoint*> handset_table::anonymous() const {
    std::vector<dectendpoint*> all;
    for (const auto& [number, handset] : anonymous_)
        all.push_back(handset);
    return all;
}

// ---- Reports

void handset_table::report_added(dectendpoint& handset) {
    database_.monitors.notify(&dectusers_monitor::handset_added, handset);
    database_.radios.queue_change(users_command::add, handset);
}

// A handset that loses its subscription is reported as removed and added again.
void handset_table::report_changed(dectendpoint& handset, uint16_t changes) {
    if (!(changes & handset_change::subscription_removed)) {
        database_.monitors.notify(&dectusers_monitor::handset_changed, handset, changes);
        return database_.radios.queue_change(users_command::update, handset);
    }
    database_.radios.queue_change(users_command::remove, handset);
    database_.monitors.notify(&dectusers_monitor::handset_removed, handset);
    database_.radios.queue_change(users_command::add, handset);
    database_.monitors.notify(&dectusers_monitor::handset_added, handset);
}

// ---- Indexes and owners

std::unique_ptr<dectendpoint> handset_table::make(const dectendpoint::source& from) {
    auto made = std::make_unique<dectendpoint>(from);
    made->set_removal_timer(std::make_unique<callback_timer>(
        database_.self, [this, handset = made.get()] { drop(*handset); }));
    return made;
}

handset_table::known_handset& handset_table::enter(dectendpoint& handset) {
    known_handset& known = handsets_[handset.ipei];
    known.handset = &handset;
    enter_cki(handset);
    return known;
}

void handset_table::enter_cki(dectendpoint& handset) {
    if (!handset.cki.empty() && !by_cki_.try_emplace(handset.cki, &handset).second)
        debug::printf("DECTUSERS: warning: add PP with IPEI %s, cki exists in endpoint list, can "
                      "not add.",
                      handset.ipei);
}

void handset_table::forget_cki(const dectendpoint& handset) {
    if (find_cki(handset.cki) == &handset)
        by_cki_.erase(handset.cki);
}

std::unique_ptr<dectendpoint> handset_table::take(dectendpoint& handset) {
    if (dectuser* user = owner_of(handset))
        return std::move(user->handset);
    known_handset& known = handsets_.find(handset.ipei)->second;
    anonymous_.erase(known.number);
    return std::move(known.anonymous);
}

void handset_table::assign(dectendpoint& handset, dectuser& user) {
    std::unique_ptr<dectendpoint> taken = take(handset);
    if (handset.assign_to(user))
        forget_anonymous(handset.ipei);
    user.handset = std::move(taken);
}

std::string handset_table::anonymous_text() const {
    const char* shown =
        dect_text(static_cast<uint8_t>(database_.system.settings().language_of_texts()),
                  dect_text_id::please_login);
    return shown ? shown : "";
}

void handset_table::unassign(dectendpoint& handset, std::string_view code) {
    std::unique_ptr<dectendpoint> taken = take(handset);
    handset.unassign(anonymous_text(), str::copy(code, gw_value::max_code));
    known_handset& known = handsets_.find(handset.ipei)->second;
    anonymous_[known.number = ++last_number_] = &handset;
    known.anonymous = std::move(taken);
}

// A handset leaves its user. Until the directory has stored that, the user's entry is out of date.
directory_link::ended handset_table::remember_release(const dectendpoint& handset) {
    if (!database_.directory.connected())
        return {}; // without a connection, the directory won't store the release
    const auto released = *released_.emplace(handset.ipei, handset.get_user()->guid).first;
    return [this, released](bool) { released_.erase(released); };
}

// Monitors may still use the handset and its user during the report.
void handset_table::drop(dectendpoint& handset) {
    database_.radios.queue_change(users_command::remove, handset);
    const std::unique_ptr<dectendpoint> dropped = take(handset);
    forget_cki(handset);
    handsets_.erase(handset.ipei);
    database_.monitors.notify(&dectusers_monitor::handset_removed, handset);
    if (handset.is_anonymous())
        forget_anonymous(handset.ipei);
    database_.subscriptions.end_request(handset.ipei);
}

// ---- Changes from the directory

void handset_table::release_handset(dectuser& user) {
    if (user.handset && !user.handset->ipei.empty())
        unassign(*user.handset, "");
    else
        user.handset.reset();
}

// Keeps the user's former handset for a while: the entry of its new user may come later.
void handset_table::replace(dectuser& user, std::unique_ptr<dectendpoint> read, uint16_t changes) {
    constexpr uint32_t patience = 2250;
    claimed_.erase(user.guid);
    if (released_.contains({read->ipei, user.guid}))
        return; // the directory hasn't stored yet that the user has lost this handset
    const std::string before = user.handset ? user.handset->ipei : "";
    const bool loses_handset = before != read->ipei;
    give(user, std::move(read), changes);
    if (dectendpoint* const leaving = loses_handset ? find(before) : nullptr)
        leaving->start_removal(patience);
}

void handset_table::give(dectuser& user, std::unique_ptr<dectendpoint> read, uint16_t changes) {
    read->assign_to(user);
    const auto known = handsets_.find(read->ipei);
    if (known == handsets_.end()) {
        release_handset(user);
        user.handset = std::move(read);
        if (user.handset->ipei.empty())
            return;
        enter(*user.handset);
        return report_added(*user.handset);
    }

    dectendpoint& handset = *known->second.handset;
    if (user.handset.get() != &handset) {
        release_handset(user);
        if (handset.is_anonymous())
            handset.cancel_removal();
        else
            claimed_[owner_of(handset)->guid] = handset.ipei;
        assign(handset, user);
        changes |= got_user;
    }
    forget_cki(handset);
    changes |= handset.update_from(*read);
    enter_cki(handset);
    if (changes)
        report_changed(handset, changes);
}

void handset_table::remove_user(dectuser& user) {
    if (user.handset && !user.handset->ipei.empty())
        drop(*user.handset);
    claimed_.erase(user.guid);
    database_.users.remove(user);
}

// A handset that was logged out isn't free: it stays without a user.
std::vector<std::string> handset_table::take_claimants() {
    std::vector<std::string> names;
    std::erase_if(claimed_, [&](const auto& each) {
        const dectendpoint* const handset = find(each.second);
        const bool is_free = !handset || handset->is_being_removed();
        if (is_free)
            names.emplace_back(database_.users.find(each.first)->address.cn);
        return is_free;
    });
    return names;
}

// ---- Changes by users and administrators

std::unique_ptr<dectendpoint> handset_table::make_anonymous(std::string_view ipei) {
    std::string shown = anonymous_text();
    std::unique_ptr<dectendpoint> made = make({.ipei = ipei});
    made->unassign(std::move(shown), str::copy(database_.system.settings().ac, gw_value::max_code));
    return made;
}

bool handset_table::add_anonymous(std::string_view ipei) {
    if (ipei.empty() || find(ipei))
        return false;
    std::unique_ptr<dectendpoint> added = make_anonymous(ipei);
    added->subscribed_at(static_cast<uint64_t>(kernel::get_date()));
    if (!store_anonymous(*added)) {
        forget_anonymous(ipei);
        return false;
    }
    report_added(add(std::move(added)));
    return true;
}

dectendpoint& handset_table::add(std::unique_ptr<dectendpoint> handset) {
    known_handset& known = enter(*handset);
    anonymous_[known.number = ++last_number_] = handset.get();
    known.anonymous = std::move(handset);
    return *known.handset;
}

bool handset_table::unassign_handset(std::string_view ipei) {
    if (!database_.replication.allows_subscribing()) {
        database_.self.trace("DECTUSERS: unassign: subscribing not allowed");
        return false;
    }
    dectendpoint* const handset = find(ipei);
    dectuser* const user = handset ? owner_of(*handset) : nullptr;
    if (!user || (user->repsrc == "ad" && database_.replication.is_ipei_local()))
        return false;

    // A hot-desk user exists only while logged in, so the user's entry is removed. The handset
    // stays.
    const uint16_t changes = lost_user | (handset->fc ? handset_change::fc : 0);
    const auto ended = remember_release(*handset);
    const guid id = user->guid;
    const bool is_hot_desk = user->hot_desk;
    if (!is_hot_desk)
        database_.writer.release_handset(*handset, ended);
    unassign(*handset, database_.system.settings().ac);
    handset->subscribed_at(static_cast<uint64_t>(kernel::get_date()));
    if (!handset->subscription.empty())
        store_anonymous(*handset);
    report_changed(*handset, changes);
    if (is_hot_desk)
        database_.writer.remove(id, ended);
    return true;
}

void handset_table::exchange(dectendpoint& of_user, dectendpoint& anonymous) {
    dectuser& user = *owner_of(of_user);
    const std::string shown = of_user.display_name, code = of_user.authentication_code;
    const auto ended = remember_release(of_user);
    unassign(of_user, database_.system.settings().ac);
    of_user.subscribed_at(static_cast<uint64_t>(kernel::get_date()));
    store_anonymous(of_user);

    if (anonymous.is_being_removed())
        anonymous.cancel_removal();
    assign(anonymous, user);
    anonymous.display_name = shown;
    anonymous.authentication_code = code;
    database_.writer.save_handset(anonymous, gw_value::in_exchange, ended);
    report_changed(of_user, lost_user);
    report_changed(anonymous, got_user);
}

void handset_table::delete_handset(std::string_view ipei) {
    dectendpoint* const handset = find(ipei);
    if (!handset)
        return;
    if (handset->get_user())
        database_.writer.release_handset(*handset, remember_release(*handset));
    drop(*handset);
}

void handset_table::remove_anonymous(dectendpoint& handset) {
    drop(handset);
}

void handset_table::remove_all_anonymous() {
    std::vector<std::string> ipeis;
    for (const auto& [ipei, known] : handsets_)
        if (known.anonymous)
            ipeis.push_back(ipei);
    for (const std::string& ipei : ipeis)
        if (dectendpoint* handset = find(ipei); handset && handset->is_anonymous())
            drop(*handset);
}

// ---- Changes by subscriptions

static uint64_t time_of(const users_subscription& agreed, uint64_t given) {
    return given || agreed.subscription.empty() ? given : static_cast<uint64_t>(kernel::get_date());
}

// Copies a subscription into the handset's record. Returns the changes as bits of handset_change.
static uint16_t apply_subscription(dectendpoint& handset, const users_subscription& agreed,
                                   uint64_t time) {
    using namespace handset_change;
    uint16_t changes = 0;
    if (handset.subscription != agreed.subscription)
        changes |= of_subscription(handset.subscription, agreed.subscription);
    if (handset.cki != agreed.cki)
        changes |= handset_change::cki;
    if (handset.cipher_key != agreed.cipher_key)
        changes |= handset_change::cipher_key;
    handset.subscription = agreed.subscription;
    handset.cki = agreed.cki;
    handset.cipher_key = agreed.cipher_key;
    handset.subscribed_at(time);
    return changes;
}

void handset_table::load_anonymous() {
    for (const auto& [agreed, time] : read_anonymous_handsets()) {
        std::string checked = agreed.ipei;
        if (dect_ipei_check(checked) != dect_check::ok || find(checked))
            continue;
        std::unique_ptr<dectendpoint> handset = make_anonymous(checked);
        apply_subscription(*handset, agreed, time);
        database_.monitors.notify(&dectusers_monitor::handset_added, add(std::move(handset)));
    }
}

void handset_table::add_subscribed(const users_subscription& agreed, context_t radio,
                                   uint64_t time) {
    std::unique_ptr<dectendpoint> handset = make_anonymous(agreed.ipei);
    apply_subscription(*handset, agreed, time_of(agreed, time));
    handset->set_reg_ref(radio);
    store_anonymous(*handset);
    report_added(add(std::move(handset)));
}

void handset_table::update_anonymous(dectendpoint& handset, const users_subscription& agreed,
                                     uint64_t time) {
    handset.cancel_removal();
    forget_cki(handset);
    const uint16_t changes = apply_subscription(handset, agreed, time_of(agreed, time));
    enter_cki(handset);
    store_anonymous(handset);
    report_changed(handset, changes);
}

// ---- Changes by the master

void handset_table::store_handset_fc(std::string_view ipei, text state) {
    dectendpoint* const handset = find(ipei);
    if (!handset)
        return;
    handset->fc = std::move(state);
    report_changed(*handset, handset_change::fc);
    database_.writer.save_attribute(*handset, "fc");
}

void handset_table::store_handset_ac(std::string_view ipei, std::string_view code) {
    dectendpoint* const handset = find(ipei);
    if (!handset)
        return;
    handset->authentication_code = str::copy(code, gw_value::max_code);
    report_changed(*handset, handset_change::ac_changed);
    database_.writer.save_attribute(*handset, "ac");
}

void handset_table::store_handset_master_id(std::string_view ipei, text id) {
    dectendpoint* const handset = find(ipei);
    if (!handset || !id || handset->get_master_id() == id)
        return;
    handset->set_master_id(std::move(id));
    report_changed(*handset, handset_change::master_id);
    database_.writer.save_attribute(*handset, "master-id");
}

} // namespace tarv_os
