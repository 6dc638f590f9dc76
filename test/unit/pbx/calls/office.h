// Three users with one phone each, for tests of calls at a PBX.
#pragma once

#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/pbx_registration.h"
#include "common/pbx/routing/call_router.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/rig/pbx_rig.h"

#include <gtest/gtest.h>

namespace tarv_os {

// Both ends of a call through the PBX.
struct conversation {
    fake_call_ptr caller, called;
};

// A PBX with three users. At the end of a test all parties hang up, and no object may be left.
struct office : pbx_rig {
    explicit office(const std::string& options = {}) : pbx_rig(options) {}
    ~office() {
        for (fake_signaling* on : {&phones(), &tones()})
            for (const fake_call_ptr& each : on->open_calls())
                each->hang_up();
        EXPECT_EQ(pbx().legs().count(), 0u);
        EXPECT_EQ(phones().open_calls().size() + tones().open_calls().size(), 0u);
        for (const pbx_user& each : pbx().users().all()) {
            EXPECT_EQ(each.calls().busy() + each.calls().alerting(), 0u) << each.cn();
            for (const pbx_registration* phone : each.registrations().all())
                EXPECT_FALSE(phone->has_calls()) << each.cn();
        }
    }

    const pbx_phone anna = add_phone("anna", "10");
    const pbx_phone bob = add_phone("bob", "20");
    const pbx_phone carol = add_phone("carol", "30");

    pbx_phone add_gateway(const std::string& name = "line", const std::string& number = "0") {
        return add_phone(name, number, {"<user type='gw'/>"});
    }
    // Defines the filter "local", which bars Carol's number and all numbers that begin with 00.
    void define_filter() {
        put_entry("_ADMIN_",
                  {{"pbx", "<filter name='local'><dest e164='00' next='nok'/>"
                           "<dest e164='30' next='nok'/><dest e164='' next='ok'/></filter>"}});
    }

    static conversation ring(const pbx_phone& from, const char* number, const pbx_phone& at) {
        const conversation made{from.dial(number), at.call()};
        if (!made.called)
            throw std::logic_error(
                lib_string("%s doesn't ring: cause %i", number, made.caller->cause()));
        made.called->alert();
        made.caller->received(), made.called->received();
        return made;
    }
    static conversation connect(const pbx_phone& from, const char* number, const pbx_phone& at) {
        const conversation made = ring(from, number, at);
        made.called->answer();
        std::ignore = made.caller->received();
        return made;
    }

    pbx_connector_api& leg_of(const char* cn) { return *user(cn).calls().legs().back(); }
    static void wait(uint32_t seconds) { run_for(seconds * ticks_per_second); }
};

// Records the states reported by a user's legs.
struct state_log final : pbx_connector_info {
    struct line final : pbx_intercept {
        explicit line(std::string& log) : log(log) {}
        void new_state(uint16_t flags, const char* message, bool) override {
            log += lib_string("%s:%x ", message, flags);
        }
        void leg_ended(pbx_connector_api&) override { log += "ended "; }
        std::string& log;
    };

    void connector_added(pbx_connector_api& leg, const leg_start&) override {
        leg.intercepts().make<line>(log);
    }
    void connector_deleted(pbx_connector_api&) override { log += "deleted "; }
    std::string take() { return std::exchange(log, {}); }

    std::string log;
};

} // namespace tarv_os
