// What hooks into a leg, to watch its call or to steer it.
#pragma once

#include "common/os/retire.h"
#include "common/voip/endpoint_addr.h"

#include <vector>

namespace tarv_os {

class event;
class pbx_connector_api;

// Belongs to its leg. It may end itself, the leg or any other in each of its operations, and stays
// valid until the handler that is running has returned.
class pbx_intercept : public retirable {
public:
    enum class divert_reason : uint8_t { incomplete, no_reply };

    pbx_connector_api* leg() const { return leg_; } // null before it is added and when it is gone
    void remove();                                  // from its leg, which ends it without a word
    void rehome(pbx_connector_api& to);             // moves it to the tail of another leg's

    // An event on its way to the endpoint, or from it. It may be changed; false consumes it.
    virtual bool intercept_xmit(event&) { return true; }
    virtual bool intercept_recv(event&) { return true; }

    // The state word with all its flags, and the name of what has happened: "x-alert", "update".
    virtual void new_state(uint16_t /*flags*/, const char* /*message*/, bool /*repeat*/) {}
    virtual void conf_changed() {}
    virtual void fty_notify(const event& /*facility*/) {} // one that passes, in either direction
    virtual void uui_notify(const octets& /*user_user*/) {}
    virtual void add_party(const char* /*type*/, const endpoint_addr&) {} // "ct": who transferred

    // The leg's call has got nowhere. True when this has sent it somewhere else.
    virtual bool divert_request(divert_reason) { return false; }

    // The last thing that it hears, before the leg's observers do; leg() is null by now.
    virtual void leg_ended(pbx_connector_api&) {}

private:
    friend class intercept_chain;
    pbx_connector_api* leg_ = nullptr;
};

// The intercepts of one leg, in the order in which they are asked.
class intercept_chain {
public:
    explicit intercept_chain(pbx_connector_api& leg) : leg_(leg) {}

    // Before the other one, else at the tail. A leg that has ended ends it at once.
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

    // Each is false when an intercept has consumed the event.
    bool intercept_xmit(event& e) { return pass(e, &pbx_intercept::intercept_xmit); }
    bool intercept_recv(event& e) { return pass(e, &pbx_intercept::intercept_recv); }
    bool divert_request(pbx_intercept::divert_reason reason);

    // Calls an operation of those that are there now and still there at their turn.
    template <class Operation, class... Values>
    void tell(Operation operation, const Values&... values) {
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
