// Decides which handsets may subscribe, and handles their subscriptions.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/os/callback_timer.h"

#include <list>
#include <map>

namespace tarv_os {

struct users_context;

// Lets a handset subscribe with its own code.
struct dectusers_subscription_request {
    MEM_CLASS_DESCRIBED(dectusers_subscription_request, "dectusers_subscription_request", describe)
    static void describe(const void* request, packet& into);

    std::string ipei;
    callback_timer ends;
    bool confirmed = false; // subscribed, still without a cipher key
};

// A radio has reported a handset without a user, but in this database it has one. Tries again for a
// while: the user may be about to lose the handset.
struct dectusers_delayed_anon_creator {
    MEM_CLASS(dectusers_delayed_anon_creator, "dectusers_delayed_anon_creator")
    using attempt = std::function<void(dectusers_delayed_anon_creator&)>;
    dectusers_delayed_anon_creator(serial& owner, users_subscription agreed, attempt again,
                                   uint32_t wait)
        : agreed(std::move(agreed)),
          next_try(
              owner, [this, again = std::move(again)] { again(*this); }, wait) {}

    const users_subscription agreed;
    uint32_t retries_left = 3;
    callback_timer next_try;
};

class handset_subscriptions final : public dect_subscriptions {
public:
    explicit handset_subscriptions(users_context& database);

    bool allowed() const; // true if the directory can store subscriptions, or isn't needed
    dect_ac_mode mode_in_force() const; // the mode that radios receive

    // ---- Requests

    // These three functions do nothing unless handsets subscribe with codes of their own. After a
    // subscription request, handsets may subscribe for a while. At the end of the request, its
    // handset is no longer marked as subscribing.
    void subscription_request(std::string_view ipei) override;
    void expect_key(std::string_view ipei);
    void end_request(std::string_view ipei) override;

    // ---- Reports from radios
    // A subscription with `login` is accepted even without an earlier subscription_request().
    void update_subscription(const users_subscription& agreed, context_t radio) override {
        on_subscription(agreed, radio, 0);
    }
    void add_anonymous(const handset_entry& received, context_t radio);

private:
    using request_ptr = std::unique_ptr<dectusers_subscription_request>;

    dectusers_subscription_request& add_request(std::string_view ipei);
    void end(std::map<std::string, request_ptr, std::less<>>::iterator request);
    void close_if_idle();
    void set_open(bool open);
    void close_all();

    // `time` 0 stands for the present time.
    void on_subscription(const users_subscription& agreed, context_t radio, uint64_t time);
    bool confirm_requested(dectendpoint& handset, const users_subscription& agreed);
    void try_again(dectusers_delayed_anon_creator& creator);

    users_context& database_;
    std::map<std::string, request_ptr, std::less<>> requests_;
    callback_timer window_;
    bool open_ = false;
    std::list<std::unique_ptr<dectusers_delayed_anon_creator>> creators_;
};

} // namespace tarv_os
