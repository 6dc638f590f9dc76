// A radio whose masters come and go and announce other masters, while handsets subscribe, move and
// disappear.
#include "test/unit/rig/dect/dect_radio_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

class masters_disorder : public chance {
public:
    explicit masters_disorder(unsigned seed)
        : chance(seed), rig_(dect_radio_rig::one_master, one_in(3) ? "0" : "1") {
        rig_.master().come_up();
        rig_.master().send(users_message(users_sys_config{packet("<dect sys-id='1'/>")}));
    }

    void step() {
        if (one_in(4))
            master_comes_or_goes();
        else if (one_in(2))
            master_speaks();
        else
            handset_acts();
        if (one_in(3))
            confirm_deletions();
        for (const dectlocalendpoint* each = rig_.users().next_handset(""); each;
             each = rig_.users().next_handset(each->ipei))
            EXPECT_TRUE(is_deleted(*each) || rig_.radio().masters.find(each->get_reg_ref()))
                << each->ipei;
    }

    // The masters delete all handsets and leave. Afterwards only the configured master is known.
    void wind_up() {
        for (const dect_test_master& each : masters())
            each.come_up({.addr = each.signaling.config.addr});
        for (const dect_test_master& each : masters())
            each.send(users_message(
                users_handsets{.command = users_command::overwrite, .first = true, .last = true}));
        confirm_deletions();
        for (const dect_test_master& each : masters())
            each.go_down();
        // A radio that knows all handsets keeps waiting for lost masters.
        EXPECT_TRUE(masters().size() == 1 || rig_.radio().knows_all_handsets()) << masters().size();
        EXPECT_EQ(rig_.users().next_handset(""), nullptr);
    }

private:
    std::vector<dect_test_master> masters() const {
        std::vector<dect_test_master> all;
        for (const auto& each : rig_.stack().signalings)
            if (std::string_view(each->name()) == "DECTRADIO-SIG-MASTER")
                all.push_back({*each});
        return all;
    }
    ip_addr any_address() { return ip_addr::v4(192, 0, 2, 1 + below(4)); }
    std::string any_ipei() { return lib_string("00001000000%u", below(5)); }
    context_t any_reference() {
        const dectlocalendpoint* const known = rig_.users().find_handset(any_ipei());
        return known ? known->reference : 99;
    }
    static bool is_deleted(const dectlocalendpoint& handset) { return handset.is_deleted(); }
    void confirm_deletions() {
        for (const event& e : rig_.air().events)
            if (const auto* deleted = e.as<sig_event_dect_del>())
                deleted_.push_back(deleted->ref);
        rig_.air().forget();
        for (const context_t each : std::exchange(deleted_, {}))
            rig_.send_from_air(sig_event_dect_del_ack{each});
    }

    void master_comes_or_goes() {
        const std::vector<dect_test_master> all = masters();
        const dect_test_master& one = one_of(all);
        if (one_in(2))
            one.come_up({.addr = one.signaling.config.addr, .standby = one_in(4)});
        else
            one.go_down();
    }

    void master_speaks() {
        const std::vector<dect_test_master> all = masters();
        const dect_test_master& from = one_of(all);
        const std::string ipei = any_ipei();
        switch (below(9)) {
        case 0:
        case 1:
        case 2: {
            users_handsets message{
                .command = pick({users_command::response, users_command::add, users_command::update,
                                 users_command::remove, users_command::overwrite}),
                .first = one_in(2),
                .last = one_in(2)};
            message.handsets = {{.ipei = ipei, .anonymous = one_in(4)}};
            if (!one_in(4))
                message.handsets[0].subscription = octets("key", 3);
            return from.send(users_message(std::move(message)));
        }
        case 3:
        case 4:
            return from.send(referral_message{
                .handsets = {
                    {.ipei = ipei, .ar_request = one_in(2), .name = "X", .addr = any_address()}}});
        case 5:
            return from.send(
                referral_message{.masters = {{.id = "2", .name = "X", .addr = any_address()}}});
        case 6:
            return from.send(handset_reject{{ipei}});
        case 7:
            return from.send(radio_info{.id = pick({"1", "2", "3"})});
        case 8:
            return from.send(location_cancel{.ipei = ipei});
        }
    }

    void handset_acts() {
        const std::string ipei = any_ipei();
        switch (below(6)) {
        case 0:
            return rig_.send_from_air(sig_event_dect_req{.ipei = ipei, .ar_request = one_in(2)});
        case 1:
            return rig_.send_from_air(sig_event_dect_subscription{
                .ipei = ipei, .subscription = byte_view(pick({"key", "new"}), 3)});
        case 2:
            return rig_.send_from_air(sig_event_dect_location_update{.ref = any_reference()});
        case 3:
            return rig_.send_from_air(sig_event_dect_location_cancel{any_reference()});
        case 4:
            return rig_.send_from_air(sig_event_dect_location_cancel_cfm{any_reference()});
        case 5:
            rig_.radio().masters.select_master(pick({"1", "2", "3"}), ipei);
            return serial_queue_run();
        }
    }

    dect_radio_rig rig_;
    std::vector<context_t> deleted_;
};

} // namespace

TEST(dect_radio_masters, only_the_configured_master_remains_after_random_events) {
    play_at_random<masters_disorder>(200, 100, {"dectlocalendpoint"});
}

} // namespace tarv_os
