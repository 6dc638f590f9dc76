// Doubles of PBX applications that take part in calls.
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "test/doubles/pbx/test_pbx_observers.h"
#include "test/script_form.h"
#include "test/values.h"

namespace tarv_os {

namespace {

class test_pbx_connector final : public pbx_observer_double, public pbx_intercept {
public:
    using pbx_observer_double::pbx_observer_double;

private:
    bool intercept_xmit(event& e) override { return passes("intercept_xmit", e); }
    bool intercept_recv(event& e) override { return passes("intercept_recv", e); }

    bool passes(const char* notification, const event& e) {
        bool answer = true;
        test_read_attr_unless_false(answer, expect_event(notification, e), "ret");
        return answer;
    }

    void remove() override { pbx_intercept::remove(); }
    void command(std::string_view name, const script_element& asked) override {
        if (!leg() || !asked.first_child())
            return;
        if (name == "xmit")
            leg()->xmit(read_event(asked.first_child()));
        else if (name == "xmit_sig_facility")
            leg()->xmit_fty(read_event(asked.first_child()));
        else
            asked.ignore();
    }
};

class test_pbx_connector_info final : public test_object, public pbx_connector_info {
public:
    using test_object::test_object;

private:
    void exe(const script_element&) override {}
    void connector_added(pbx_connector_api& leg, const leg_start&) override {
        const script_element step = expect_call("connector_added", "connector_added");
        if (const char* name = step.attribute("intercept"))
            leg.intercepts().make<test_pbx_connector>(name);
    }
};

class test_pbx_pickup_req_info final : public pbx_observer_double, pbx_pickup_req_info {
public:
    test_pbx_pickup_req_info(const char* name, pbx_user& user, const sig_party& at)
        : pbx_observer_double(name), request_(user, *this, {.at = at}) {}

private:
    void pickup_result(bool ok) override { expect_flag("pickup_result", "ok", ok); }

    pbx_pickup_req request_;
};

void create_connector(const pbx_registration& to, const char* name, const script_element& setup,
                      const script_element& facility) {
    event first = setup ? read_event(setup) : event();
    if (!first.is<sig_event_setup>())
        return;
    std::vector<event> facilities;
    if (const event second = facility ? read_event(facility) : event();
        second.is<sig_event_facility>())
        facilities = fty_packets_to_events(second.as<sig_event_facility>()->facilities);
    if (pbx_connector_api* leg = to.user().pbx().router().api_call(
            to, std::move(*first.as<sig_event_setup>()), std::move(facilities)))
        leg->intercepts().make<test_pbx_connector>(name);
}

// Observes a registration. Destroying this observer leaves the registration unchanged.
class test_pbx_sig_info final : public pbx_observer_double, pbx_sig_info {
public:
    test_pbx_sig_info(const script_element& command, pbx_user& user)
        : pbx_observer_double(command.attribute("info")), registrar_(user.pbx().registrations()) {
        ip_addr addr;
        test_read_attr_addr(addr, command, "addr");
        const char* phys = command.attribute("phys");
        if (const pbx_registration* line = registrar_.register_sig(
                *this, user, command.attribute("device"), phys ? phys : "", addr))
            reference_ = line->reference();
    }

private:
    void recv(pbx_registration&, event& e) override { expect_event("recv_sig", e); }
    void registration_gone() override { expect("removed"); }

    void command(std::string_view name, const script_element& asked) override {
        const pbx_registration* line = registrar_.find(reference_);
        if (!line)
            return;
        if (name == "create_connector")
            create_connector(*line, asked.attribute("info"), asked.first_child(), {});
        else if (name == "kill")
            registrar_.release_sig(reference_);
        else if (name == "xmit_sig" && asked.first_child())
            line->send(read_event(asked.first_child()));
        else
            asked.ignore();
    }

    registrar& registrar_;
    context_t reference_ = 0;
};

} // namespace

void test_create_connector(const pbx_registration& to, const script_element& command) {
    const script_element setup = command.first_child();
    create_connector(to, command.attribute("info"), setup, setup ? setup.next_sibling() : setup);
}

void test_create_pickup_req(pbx_user& user, const script_element& command) {
    if (const std::optional<sig_party> at = test_read_target(command))
        new test_pbx_pickup_req_info(command.attribute("info"), user, *at);
}

void test_create_sig(pbx_user& user, const script_element& command) {
    if (command.has("device"))
        new test_pbx_sig_info(command, user);
}

void test_register_connector_info(pbx_user& user, const char* name) {
    user.calls().add_connector_info(*new test_pbx_connector_info(name));
}

} // namespace tarv_os
