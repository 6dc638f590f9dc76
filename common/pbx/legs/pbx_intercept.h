// Hooks that watch or steer the call of a leg.
#pragma once

#include "common/os/retire.h"
#include "common/voip/endpoint_addr.h"

#include <vector>

namespace tarv_os {

class event;
class pbx_connector_api;

// Owned by its leg. Each operation may end the intercept itself, its leg or other legs. It stays
// valid until the running handler returns.
class pbx_intercept : public retirable {
public:
    enum class divert_reason : uint8_t { incomplete, no_reply };

    pbx_connector_api* leg() const { return leg_; } // null until added, and after removal
    void remove(); // removes the intercept from its leg without calling leg_ended()
    void rehome(pbx_connector_api& to); // moves it to the end of another leg's chain

    // An event on its way to the endpoint, or from it. It may be changed; false consumes it.
    virtual bool intercept_xmit(event&) { return true; }
    virtual bool intercept_recv(event&) { return true; }

    // Gets the state word with all flags, and the name of the change: "x-alert", "update".
    virtual void new_state(uint16_t /*flags*/, const char* /*message*/, bool /*repeat*/) {}
    virtual void conf_changed() {}
    virtual void outside_party_changed() {} // the far end of an outside line has a new party
    // Called when a facility has passed the leg, in either direction.
    virtual void fty_notify(const event& /*facility*/) {}
    virtual void uui_notify(const octets& /*user_user*/) {}
    // Another party of the call: for "ct", the user who transferred it.
    virtual void add_party(const char* /*type*/, const endpoint_addr&) {}

    // The leg's call has reached no party. True if the intercept sent the call elsewhere.
    virtual bool divert_request(divert_reason) { return false; }

    // The last notification, after the leg's observers have got theirs. leg() is already null.
    virtual void leg_ended(pbx_connector_api&) {}

private:
    friend class intercept_chain;
    pbx_connector_api* leg_ = nullptr;
};

// The intercepts of one leg, in the order in which they are called.
class intercept_chain {
public:
    explicit intercept_chain(pbx_connector_api& leg) : leg_(leg) {}

    // Adds an intercept before another, or at the end. If the leg has already ended, the intercept
    // ends at once.
    void add(std::unique_ptr<pbx_intercept> added, const pbx_intercept* before = nullptr);
    template <class Intercept, class... Values>
    Intercept& make(Values&&... values) {
        auto made = std::make_unique<Intercept>(std::forward<Values>(values)...);
        Intercept& kept = *made;
        add(std::move(made));
        return kept;
    }
    std::unique_ptr<pbx_intercept> take(pbx_intercept& taken);
    void end();

    bool empty() const { return all_.empty(); }
    template <class Intercept>
    Intercept* find() const { // the first of that class, or null
        for (const auto& each : all_)
            if (auto* found = dynamic_cast<Intercept*>(each.get()))
                return found;
        return nullptr;
    }

    // False if an intercept has consumed the event.
    bool intercept_xmit(event& e) { return pass(e, &pbx_intercept::intercept_xmit); }
    bool intercept_recv(event& e) { return pass(e, &pbx_intercept::intercept_recv); }
    bool divert_request(pbx_intercept::divert_reason reason);

    // Calls an operation of each present intercept, unless it is removed before its turn.
    template <class Operation, class... Values>
    void notify(Operation operation, const Values&... values) {
        for (pbx_intercept* each : present())
            if (each->leg_ == &leg_)
                (each->*operation)(values...);
    }

private:
    std::vector<pbx_intercept*> present() const;
    bool pass(event& e, bool (pbx_intercept::*hook)(event&));
    void show_contents(event& e);

    pbx_connector_api& leg_;
    std::vector<std::unique_ptr<pbx_intercept>> all_;
};

} // namespace tarv_os
