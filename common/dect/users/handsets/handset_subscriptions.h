// Which handsets may subscribe, and what comes of it when they do.
#pragma once

#include "common/dect/dectusers_if.h"
#include "common/os/part_timer.h"

#include <list>
#include <map>

namespace tarv_os {

struct users_context;

// Somebody wants the handset to subscribe with its own code.
struct dectusers_subscription_request {
    MEM_CLASS_DESCRIBED(dectusers_subscription_request, "dectusers_subscription_request", describe)
    static void describe(const void* request, packet& into);

    std::string ipei;
    bool confirmed = false; // it has subscribed, and still has to agree on a cipher key
    part_timer ends;
};

// A radio has a handset without user that has one here. What it told counts if he lets it go soon.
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
    part_timer next_try;
};

class handset_subscriptions final : public dect_subscriptions {
public:
    explicit handset_subscriptions(users_context& database);

    bool allowed() const;               // the directory can take them, or doesn't matter
    dect_ac_mode mode_in_force() const; // as radios are told

    // ---- Requests, which count only while handsets subscribe with codes of their own. They end
    // by themselves; then the handset isn't subscribing any more. A new one opens the system.
    void subscription_request(std::string_view ipei) override;
    void expect_key(std::string_view ipei);
    void end_request(std::string_view ipei) override;

    // ---- What radios report
    // With `login`, what nobody waits for counts too.
    void update_subscription(const users_subscription& agreed, context_t radio) override {
        take(agreed, radio, 0);
    }
    void add_anonymous(const handset_entry& told, context_t radio);

private:
    using request_ptr = std::unique_ptr<dectusers_subscription_request>;

    void add_request(std::string_view ipei, bool confirmed);
    void end(std::map<std::string, request_ptr, std::less<>>::iterator request);
    void close_if_idle();
    void open(bool on);
    void close_all();

    // Without a time it is now.
    void take(const users_subscription& agreed, context_t radio, uint64_t time);
    bool is_wanted(dectendpoint& handset, const users_subscription& agreed);
    void try_again(dectusers_delayed_anon_creator& creator);

    users_context& database_;
    std::map<std::string, request_ptr, std::less<>> requests_;
    part_timer window_;
    bool open_ = false;
    std::list<std::unique_ptr<dectusers_delayed_anon_creator>> creators_;
};

} // namespace tarv_os
