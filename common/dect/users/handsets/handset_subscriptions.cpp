#include "common/dect/users/handsets/handset_subscriptions.h"

#include "common/dect/handset_checks.h"
#include "common/dect/users/directory_status.h"
#include "common/dect/users/handsets/handset_table.h"
#include "common/dect/users/handsets/radio_distribution.h"
#include "common/dect/users/system_object.h"
#include "common/dect/users/user_writer.h"
#include "common/dect/users/users_context.h"
#include "common/lib/packet.h"

namespace tarv_os {

constexpr uint32_t request_time = 6000;
constexpr uint32_t key_time = 1500; // longest time from the subscription to the cipher key

void dectusers_subscription_request::describe(const void* request, packet& into) {
    const auto& self = *static_cast<const dectusers_subscription_request*>(request);
    into.put_tail(
        byte_view(lib_string("ipei=%s%s ", self.ipei, self.confirmed ? " cipher key mode" : "")));
}

handset_subscriptions::handset_subscriptions(users_context& database)
    : database_(database), window_(database.self, [this] { close_all(); }) {}

bool handset_subscriptions::allowed() const {
    return !database_.start.radios_know_all_handsets() ||
           database_.replication.allows_subscribing();
}

dect_ac_mode handset_subscriptions::mode_in_force() const {
    const dect_ac_mode mode = database_.system.settings().ac_mode;
    return allowed() && (mode != dect_ac_mode::user || open_) ? mode : dect_ac_mode::none;
}

// ---- Requests

dectusers_subscription_request& handset_subscriptions::add_request(std::string_view ipei) {
    const std::string key(ipei);
    const auto expired = [this, key] { end(requests_.find(key)); };
    auto& added = requests_[key];
    added.reset(new dectusers_subscription_request{
        key, callback_timer(database_.self, expired, request_time)});
    window_.start(request_time);
    return *added;
}

void handset_subscriptions::end(decltype(requests_)::iterator request) {
    if (request == requests_.end())
        return;
    if (dectendpoint* handset = database_.handsets.find(request->first))
        handset->set_subscribing(false);
    requests_.erase(request);
}

void handset_subscriptions::subscription_request(std::string_view ipei) {
    if (database_.system.settings().ac_mode != dect_ac_mode::user)
        return;
    end(requests_.find(ipei));
    add_request(ipei);
    set_open(true);
}

void handset_subscriptions::end_request(std::string_view ipei) {
    if (database_.system.settings().ac_mode != dect_ac_mode::user)
        return;
    end(requests_.find(ipei));
    close_if_idle();
}

void handset_subscriptions::expect_key(std::string_view ipei) {
    if (database_.system.settings().ac_mode != dect_ac_mode::user)
        return;
    const auto known = requests_.find(ipei);
    dectusers_subscription_request& request =
        known == requests_.end() ? add_request(ipei) : *known->second;
    request.confirmed = true;
    request.ends.start(key_time);
    close_if_idle();
}

void handset_subscriptions::close_if_idle() {
    if (std::ranges::any_of(requests_, [](const auto& each) { return !each.second->confirmed; }))
        return;
    window_.stop();
    set_open(false);
}

void handset_subscriptions::set_open(bool open) {
    if (std::exchange(open_, open) != open)
        database_.radios.send_system_config();
}

void handset_subscriptions::close_all() {
    while (!requests_.empty())
        end(requests_.begin());
    if (database_.system.settings().ac_mode == dect_ac_mode::user)
        set_open(false);
}

// ---- Reports from radios

// Confirms a subscription that was requested, or the cipher key that follows it. Returns false for
// any other.
bool handset_subscriptions::confirm_requested(dectendpoint& handset,
                                              const users_subscription& agreed) {
    if (handset.is_subscribing()) {
        handset.confirm_subscription();
        expect_key(handset.ipei);
        database_.monitors.notify(&dectusers_monitor::subscription_progress, handset.ipei, true);
        return true;
    }
    if (!handset.is_subscription_confirmed() || handset.subscription != agreed.subscription)
        return false;
    handset.set_subscribing(false);
    end_request(handset.ipei);
    return true;
}

void handset_subscriptions::on_subscription(const users_subscription& agreed, context_t radio,
                                            uint64_t time) {
    dectendpoint* const handset = database_.handsets.find(agreed.ipei);
    const dect_ac_mode mode = database_.system.settings().ac_mode;
    if (!handset) {
        std::string checked = agreed.ipei;
        if (dect_ipei_check(checked) != dect_check::ok || checked != agreed.ipei)
            return;
        if (database_.system.exists() && (mode != dect_ac_mode::user || agreed.login))
            database_.handsets.add_subscribed(agreed, radio, time);
        return;
    }
    if (handset->is_anonymous() && agreed.subscription.empty())
        return database_.handsets.remove_anonymous(*handset);

    const bool is_known = handset->subscription == agreed.subscription &&
                          handset->cipher_key == agreed.cipher_key && handset->time_stamp() > time;
    if (is_known && !handset->is_subscribing() && !handset->is_subscription_confirmed())
        return;
    const bool needs_request = !agreed.login && mode != dect_ac_mode::system;
    if (needs_request && !confirm_requested(*handset, agreed))
        return;
    if (handset->is_anonymous())
        database_.handsets.update_anonymous(*handset, agreed, time);
    else
        database_.writer.save_subscription(*handset, agreed);
}

// Time stamps can be equal: a subscription and its cipher key often come within one second, and a
// device may have no clock.
static bool is_newer(const handset_entry& received, const dectendpoint& known) {
    if (received.time_stamp != known.time_stamp())
        return received.time_stamp > known.time_stamp();
    if (known.subscription.empty())
        return !received.subscription.empty();
    const bool adds_key = known.cipher_key.empty() && !received.cipher_key.empty();
    return adds_key && received.subscription == known.subscription;
}

void handset_subscriptions::add_anonymous(const handset_entry& received, context_t radio) {
    users_subscription agreed{.ipei = received.ipei,
                              .subscription = received.subscription,
                              .cki = received.cki,
                              .cipher_key = received.cipher_key};
    dectendpoint* const handset = database_.handsets.find(received.ipei);
    if (!handset) {
        agreed.login = true;
        on_subscription(agreed, radio, received.time_stamp);
    } else if (handset->is_anonymous()) {
        if (is_newer(received, *handset))
            database_.handsets.update_anonymous(*handset, agreed, received.time_stamp);
    } else { // the handset's user may be about to lose it
        constexpr uint32_t first_wait = 250;
        creators_.push_front(std::make_unique<dectusers_delayed_anon_creator>(
            database_.self, agreed, [this](auto& creator) { try_again(creator); }, first_wait));
    }
}

void handset_subscriptions::try_again(dectusers_delayed_anon_creator& creator) {
    const dectendpoint* handset = database_.handsets.find(creator.agreed.ipei);
    const bool has_user = handset && !handset->is_anonymous();
    if (has_user && creator.retries_left)
        return creator.next_try.start(1000 - 250 * creator.retries_left--);
    if (!has_user)
        update_subscription(creator.agreed, 0);
    std::erase_if(creators_, [&](const auto& each) { return each.get() == &creator; });
}

} // namespace tarv_os
