#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/routing/forwarding.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/settings/dyn_instances.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"
#include "common/pbx/users/user_table.h"
#include "common/pbx/watch/monitors.h"
#include "common/voip/fty_event.h"
#include "test/unit/expect_has.h"
#include "test/unit/rig/client_rig.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/pbx_admin_client.h"

#include <gtest/gtest.h>

namespace tarv_os {
namespace {

// A master, and a slave at another location, connected by LDAP and H.323. Their directories share
// the variables of this process, so the master has the name of a dynamically created PBX.
struct two_boxes {
    explicit two_boxes(std::initializer_list<const char*> users) {
        master.pbx().interfaces().add(master.stack());
        command("<add><admin pwd='shared'/></add>");
        for (const char* user : users)
            command(lib_string("<add>%s</add>", user));
    }
    void command(const std::string& text) { administration.command(text); }

    pbx_surroundings around;
    memory_network net;
    h323_device north{net, "NORTH", ip_addr::v4(192, 0, 2, 1)};
    h323_device south{net, "SOUTH", ip_addr::v4(192, 0, 2, 2)};
    started_pbx master{"PBX0-m", "/mode master /gk-id pbx.example /loc north /client-enabled",
                       "NORTH_TCP", "NORTH"};
    pbx_admin_client administration{master};
};

// The slave, connected to the master and with a copy of all users.
struct copying_slave : started_pbx {
    explicit copying_slave(two_boxes& rig, const std::string& more_options = {})
        : started_pbx("PBX0", options + more_options, "SOUTH_TCP", "SOUTH") {
        pbx().interfaces().add(stack());
        rig.around.kernel.random_step = 1;
        pbx_admin_client(*this).command("<add><admin pwd='shared'/></add>");
        run_for(ticks_per_second);
    }
    void restart() { // keeps its directory
        for (const std::string& mode : {std::string(), options}) {
            pbx().module().update(packet(pbx().instances().dyn_start_format("PBX0") + mode));
            run_for(ticks_per_second);
        }
    }

    static inline const std::string options =
        "/mode slave /gk-id pbx.example /loc south /slave 192.0.2.1 /rep-slave on /rep-slave-id m";
};

// Users and objects of the master's directory.
constexpr const char* southern_pbx =
    "<user cn='South' h323='south' loc='north'><pseudo type='loc'/></user>";
constexpr const char* branch_node =
    "<user cn='Branch' h323='branch' e164='7' node='root' loc='north'><pseudo type='loc' "
    "esc='0'/></user>";
constexpr const char* anna_in_north =
    "<user cn='Anna' h323='anna' e164='10' node='root' loc='north'/>";
constexpr const char* cleo_in_north =
    "<user cn='Cleo' h323='cleo' e164='30' node='root' loc='north'/>";
constexpr const char* ben_in_south =
    "<user cn='Ben' h323='ben' e164='20' node='root' loc='south'/>";

// Two PBXs. The slave's directory contains only the users of its own location.
struct two_offices : two_boxes {
    explicit two_offices(std::initializer_list<const char*> users) : two_boxes(users) {
        slave.pbx().interfaces().add(slave.stack());
        run_for(ticks_per_second);
    }

    started_pbx slave{"PBX0", "/mode slave /gk-id pbx.example /loc south /slave 192.0.2.1",
                      "SOUTH_TCP", "SOUTH"};
};

struct four_phones : two_offices {
    four_phones() : two_offices{southern_pbx, anna_in_north, cleo_in_north, ben_in_south} {}

    const pbx_phone anna = master.register_phone("anna"), cleo = master.register_phone("cleo"),
                    ben = slave.add_phone("ben", "20"), dora = slave.add_phone("dora", "40");
};

struct watcher final : pbx_dialog_info, pbx_presence_info {
    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override {
        log += up ? lib_string("%n:%u ", target.number, rights) : "down ";
    }
    void dialog_added(pbx_connector_api& leg, bool to_endpoint) override {
        log += lib_string("%s%n ", to_endpoint ? "<" : ">", leg.parties().remote.number);
    }
    void dialog_deleted(pbx_connector_api&) override { log += "- "; }
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override {
        for (const fty_event_presence_notify& entry : entries)
            if (entry.contact.view().starts_with("tel:"))
                log += lib_string("%u,%s ", entry.activity, entry.note.view());
    }
    std::string heard() {
        run_for(2 * ticks_per_second);
        return std::exchange(log, {});
    }
    std::string log;
};

} // namespace

TEST(two_pbxs, the_slave_copies_its_master_and_calls_connect_them) {
    two_boxes rig{
        southern_pbx,
        anna_in_north,
        "<user cn='Ben' h323='ben' e164='20' node='root' loc='south'>" // forwards outside callers
        "<cd type='cfu'><ep e164='99'/><src type='do'><ep ext='true'/></src></cd></user>",
        "<user cn='Cleo' h323='cleo' pwd='s3'/>",
    };
    started_pbx& master = rig.master;
    started_pbx slave("PBX0",
                      "/mode slave /gk-id pbx.example /loc south /slave 192.0.2.1 /rep-slave on "
                      "/rep-slave-id m",
                      "SOUTH_TCP", "SOUTH");
    slave.pbx().interfaces().add(slave.stack());
    const auto status = [&] { return rig.around.vars.value("PBX0-DIR", "STATUS"); };
    rig.around.kernel.random += 1; // the slave's first key must differ from the master's
    pbx_admin_client(slave).command("<add><admin pwd='wrong'/></add>");
    EXPECT_EQ(status(), "Down");
    pbx_admin_client(slave).command("<add><admin pwd='shared'/></add>");
    EXPECT_EQ(status(), "Completed");
    EXPECT_TRUE(slave.user("Anna").record() == master.user("Anna").record());
    EXPECT_TRUE(pbx_admin_client(slave, "cleo", "s3").logged_in());

    rig.command("<del><user cn='Cleo'/></del>");
    EXPECT_EQ(slave.pbx().users().find_user_by_cn("Cleo"), nullptr);
    rig.command("<add><admin pwd='renewed'/></add>");
    run_for(11 * ticks_per_second);
    EXPECT_EQ(slave.pbx().secrets().password(), "renewed");
    EXPECT_EQ(status(), "Completed");

    ASSERT_EQ(master.user("South").registrations().count(), 1u);
    const pbx_phone anna = master.register_phone("anna"), ben = slave.register_phone("ben");
    for (const auto& [caller, from, callee, to, legs, name] :
         {std::tuple{anna, "10", ben, "20", &master.user("Anna").calls(), "Ben"},
          {ben, "20", anna, "10", &slave.user("Ben").calls(), "Anna"}}) {
        const fake_call_ptr out = caller.dial(to), in = callee.call();
        ASSERT_TRUE(out && in) << to;
        EXPECT_EQ(in->setup().cgpn.digits(), from);
        in->answer();
        EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), to);
        EXPECT_EQ(legs->legs().front()->parties().remote.cn.view(), name);
        in->hang_up();
        run_for(ticks_per_second);
        EXPECT_EQ(out->cause(), cause_normal);
        EXPECT_EQ(master.pbx().legs().count() + slave.pbx().legs().count(), 0u);
    }
}

// When its master is back, and after its own restart, the slave copies all users again.
TEST(two_pbxs, a_forwarding_set_at_the_slave_outlives_outages_and_restarts) {
    two_boxes rig{southern_pbx, ben_in_south};
    copying_slave slave(rig);
    const auto forwardings = [&] { return slave.user("Ben").record().diversions.size(); };

    slave.register_phone("ben")
        .request("20", fty_event_diversion_activate{.diverted_to = {party_number::from_text("30")}})
        ->hang_up();
    run_for(ticks_per_second);
    ASSERT_EQ(forwardings(), 1u);

    rig.net.unplug(rig.south.addr);
    run_for(60 * ticks_per_second);
    rig.net.plug_in(rig.south.addr);
    run_for(60 * ticks_per_second);
    EXPECT_EQ(forwardings(), 1u);
    slave.restart();
    EXPECT_EQ(rig.around.vars.value("PBX0-DIR", "STATUS"), "Completed");
    EXPECT_EQ(forwardings(), 1u);

    rig.command("<modify><user cn='Ben' e164='21'/></modify>");
    EXPECT_EQ(slave.user("Ben").address().number.digits(), "21");
    EXPECT_EQ(forwardings(), 1u);
    for (const char* place : {"north", "south", "north", "south"}) {
        rig.command(lib_string("<modify><user cn='Ben' loc='%s'/></modify>", place));
        EXPECT_EQ(slave.user("Ben").record().loc, place);
    }
}

// With the forwarding, the slave has also stored Ben's name as a device.
TEST(two_pbxs, a_device_taken_away_at_the_master_is_lost_at_the_slave) {
    for (const auto& [change, devices] : {std::pair("h323='benny'", 1u), {"no-dev='true'", 0u}}) {
        two_boxes rig{southern_pbx, ben_in_south};
        copying_slave slave(rig);
        slave.register_phone("ben")
            .request("20",
                     fty_event_diversion_activate{.diverted_to = {party_number::from_text("30")}})
            ->hang_up();
        run_for(ticks_per_second);
        rig.command(lib_string("<modify><user cn='Ben' %s/></modify>", change));
        EXPECT_EQ(slave.user("Ben").record().all_devices().size(), devices) << change;
    }
}

// The phones of a team at both PBXs ring together.
TEST(two_pbxs, forks_that_lead_back_to_each_other_make_few_calls) {
    constexpr const char* to_south = "<fork e164='20'/><fork e164='40'/>";
    two_offices rig{
        southern_pbx,
        lib_string("<user cn='Anna' h323='anna' e164='10' loc='north'>%s</user>", to_south).c_str(),
        lib_string("<user cn='Cleo' h323='cleo' e164='30' loc='north'>%s</user>", to_south).c_str(),
        "<user cn='Ben' h323='ben' e164='20' loc='south'/>",
        "<user cn='Dora' h323='dora' e164='40' loc='south'/>"};
    const pbx_phone cleo = rig.master.register_phone("cleo");
    for (const auto& [name, number] : {std::pair("ben", "20"), {"dora", "40"}})
        rig.slave.add_phone(name, number, {"<fork e164='10'/>", "<fork e164='30'/>"});
    const fake_call_ptr out = cleo.dial("10");
    const size_t ringing = rig.slave.phones().open_calls().size();
    EXPECT_GE(ringing, 2u);
    EXPECT_LT(ringing, 20u);
    out->hang_up();
}

// Ben's phones at the slave and at another system ring each other. The line is at the master.
TEST(two_pbxs, a_fork_that_another_system_leads_back_makes_few_calls) {
    two_boxes rig{southern_pbx, anna_in_north,
                  "<user cn='Ben' h323='ben' e164='20' node='root' loc='south'><fork e164='599'/>"
                  "</user>",
                  "<user cn='Line' h323='line' e164='5' node='root' loc='north' type='gw'/>"};
    copying_slave slave(rig);
    slave.register_phone("ben");
    const pbx_phone line = rig.master.register_phone("line");
    rig.master.register_phone("anna").dial("20");
    int calls = 0;
    for (; calls < 100 && line.call(); ++calls) {
        line.dial("20", "510");
        run_for(1);
    }
    EXPECT_GT(calls, 0);
    EXPECT_LT(calls, 10);
}

TEST(two_pbxs, a_group_whose_members_forward_to_one_phone_calls_it_only_once) {
    constexpr const char* to_ben = "<cd type='cfu'><ep e164='20'/></cd>";
    two_offices rig{
        southern_pbx,
        cleo_in_north,
        ben_in_south,
        lib_string("<user cn='Anna' h323='anna' e164='10' loc='north'>%s</user>", to_ben).c_str(),
        lib_string("<user cn='Dora' h323='dora' e164='40' loc='north'>%s</user>", to_ben).c_str(),
        "<user cn='Shop' h323='shop' e164='50' loc='north'><fork e164='10'/><fork e164='40'/>"
        "</user>"};
    const pbx_phone ben = rig.slave.add_phone("ben", "20");
    const fake_call_ptr out = rig.master.register_phone("cleo").dial("50");
    EXPECT_TRUE(ben.call());
    EXPECT_FALSE(ben.call());
    out->hang_up();
}

TEST(two_pbxs, colleagues_who_forward_to_each_other_may_all_be_busy) {
    two_offices rig{southern_pbx, cleo_in_north, ben_in_south,
                    "<user cn='Anna' h323='anna' e164='10' loc='north'>"
                    "<cd type='cfb'><ep e164='20'/></cd></user>"};
    const pbx_phone anna = rig.master.register_phone("anna"),
                    ben = rig.slave.add_phone("ben", "20", {"<cd type='cfb'><ep e164='10'/></cd>"});
    const fake_call_ptr out = rig.master.register_phone("cleo").dial("10");
    for (fake_call_ptr busy; (busy = anna.call()) || (busy = ben.call());)
        busy->hang_up(cause_user_busy);
    EXPECT_EQ(out->cause(), cause_user_busy);
}

// Anna has a phone at each PBX, and both ring for both her numbers. When they are busy, Cleo
// answers. Each phone takes only one call.
TEST(two_pbxs, a_call_that_forks_lead_back_is_not_diverted) {
    constexpr const char* if_busy = "<cd type='cfb'><ep e164='30'/></cd>";
    two_offices rig{southern_pbx, cleo_in_north, "<user cn='Dora' h323='dora' loc='north'/>",
                    lib_string("<user cn='Anna' h323='anna' e164='10' loc='north'>"
                               "<fork e164='20'/>%s</user>",
                               if_busy)
                        .c_str(),
                    "<user cn='Ben' h323='ben' e164='20' loc='south'/>"};
    const pbx_phone cleo = rig.master.register_phone("cleo"),
                    north = rig.master.register_phone("anna"),
                    south = rig.slave.add_phone("ben", "20", {"<fork e164='10'/>", if_busy});
    const fake_call_ptr out = rig.master.register_phone("dora").dial("10"), first = north.call();
    EXPECT_TRUE(south.call());
    EXPECT_FALSE(south.call());
    north.call()->hang_up(cause_user_busy);
    run_for(ticks_per_second);
    EXPECT_FALSE(cleo.call());
    first->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(rig.slave.pbx().legs().count(), 0u);
    out->hang_up();
}

// Ben's phone rings as a fork of Anna's number. If Anna doesn't answer, the call is diverted to
// Ben, and then to Ben's voicemail.
TEST(two_pbxs, a_call_diverted_to_a_phone_that_already_rings_reaches_its_voicemail) {
    two_offices rig{southern_pbx, cleo_in_north, "<user cn='Dora' h323='dora' loc='north'/>",
                    "<user cn='Anna' h323='anna' e164='10' loc='north' cfnr='5'>"
                    "<cd type='cfnr'><ep e164='20'/></cd><fork e164='20'/></user>",
                    "<user cn='Ben' h323='ben' e164='20' loc='south'/>"};
    const pbx_phone cleo = rig.master.register_phone("cleo"),
                    anna = rig.master.register_phone("anna"),
                    ben = rig.slave.add_phone("ben", "20",
                                              {"<user cfnr='10'/>", "<fork e164='50'/>",
                                               "<cd type='cfnr'><ep e164='30'/></cd>"}),
                    home = rig.slave.add_phone("home", "50");
    const fake_call_ptr out = rig.master.register_phone("dora").dial("10");
    anna.call()->alert();
    ben.call()->alert();
    EXPECT_TRUE(home.call());
    run_for(6 * ticks_per_second);
    const fake_call_ptr again = ben.call();
    ASSERT_TRUE(again);
    again->alert();
    EXPECT_TRUE(home.call());
    run_for(11 * ticks_per_second);
    EXPECT_TRUE(cleo.call());
}

// Anna transfers Ben to Cleo. Then Ben transfers Cleo to Dora.
TEST(two_pbxs, a_transfer_at_one_pbx_is_reported_to_the_other) {
    four_phones rig;
    const fake_call_ptr out = rig.anna.dial("20"), in = rig.ben.call();
    in->answer();
    out->transfer_to("30");
    rig.cleo.call()->answer();
    EXPECT_EQ(rig.slave.user("ben").calls().legs().front()->parties().remote.number.digits(), "30");
    in->transfer_to("40");
    EXPECT_EQ(rig.dora.call()->setup().cgpn.digits(), "30");
}

TEST(two_pbxs, a_user_in_a_node_of_the_slave_sees_numbers_that_lead_to_the_master) {
    two_offices rig{southern_pbx, branch_node, anna_in_north, cleo_in_north,
                    "<user cn='Ben' h323='ben' e164='20' node='branch' loc='south'/>"};
    rig.slave.put_entry("branch", {{"h323", "branch"},
                                   {"e164", "7"},
                                   {"node", "root"},
                                   {"pbx", "<pseudo type='loc' esc='0'/>"}});
    rig.slave.put_entry("ben", {{"h323", "ben"}, {"e164", "20"}, {"node", "branch"}});
    const pbx_phone anna = rig.master.register_phone("anna"),
                    cleo = rig.master.register_phone("cleo"), ben = rig.slave.register_phone("ben");

    const fake_call_ptr out = anna.dial("720"), in = ben.call();
    ASSERT_TRUE(in);
    EXPECT_EQ(in->setup().cgpn.digits(), "010");
    in->answer();
    out->transfer_to("30");
    cleo.call()->answer();
    EXPECT_EQ(in->last<fty_event_ct_complete>().redirection.number.digits(), "030");

    const fake_call_ptr second = ben.dial("010");
    anna.call()->answer();
    EXPECT_EQ(second->last<sig_event_conn>().cn.digits(), "010");

    ben.request("010", fty_event_cc_request{.party_a = sig_party::from_text("20"),
                                            .party_b = sig_party::from_text("010")})
        ->hang_up();
    second->hang_up();
    run_for(ticks_per_second);
    EXPECT_EQ(ben.call()->setup().cgpn.digits(), "010"); // Anna is free
}

TEST(two_pbxs, a_slave_whose_object_is_in_a_node_uses_numbers_of_the_root) {
    two_offices rig{branch_node,
                    "<user cn='South' h323='south' node='branch' loc='north'><pseudo type='loc'/>"
                    "</user>",
                    "<user cn='Otto' h323='otto' e164='10' node='branch' loc='north'/>",
                    anna_in_north, cleo_in_north};
    const pbx_phone anna = rig.master.register_phone("anna"),
                    cleo = rig.master.register_phone("cleo"),
                    ben = rig.slave.add_phone("ben", "20");
    const fake_call_ptr from_ben = ben.dial("10"), at_anna = anna.call();
    ASSERT_TRUE(at_anna);
    at_anna->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(from_ben->last<sig_event_conn>().cn.digits(), "10");
    at_anna->transfer_to("30");
    cleo.call()->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(from_ben->last<fty_event_ct_complete>().redirection.number.digits(), "30");
}

// The slave doesn't know Cleo. Ben calls her and transfers her to Dora.
TEST(two_pbxs, a_user_of_the_master_is_not_named_after_it) {
    four_phones rig;
    const fake_call_ptr out = rig.ben.dial("30");
    rig.cleo.call()->answer();
    run_for(ticks_per_second);
    out->transfer_to("40");
    const sig_event_setup& setup = rig.dora.call()->setup();
    EXPECT_EQ(setup.cgpn.digits(), "30");
    EXPECT_FALSE(
        find_facility<fty_event_name_identification>(fty_packets_to_events(setup.facilities)));
}

TEST(two_pbxs, a_number_from_a_line_in_a_node_leads_back_from_the_other) {
    two_offices rig{southern_pbx, branch_node,
                    "<user cn='Line' h323='line' e164='9' node='branch' loc='north'><pseudo "
                    "type='trunk'/></user>",
                    ben_in_south};
    rig.slave.put_entry("ben", {{"h323", "ben"}, {"e164", "20"}, {"node", "root"}});
    const pbx_phone line = rig.master.register_phone("line"), ben = rig.slave.register_phone("ben");
    const fake_call_ptr from_line = line.dial("020", "0711999"), in = ben.call();
    ASSERT_TRUE(in);
    EXPECT_EQ(in->setup().cgpn.digits(), "790711999");
    in->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(from_line->last<sig_event_conn>().cn.digits(), "020");
    from_line->send_facility(
        fty_event_ct_complete{.redirection = {party_number::from_text("0711888")}});
    run_for(ticks_per_second);
    EXPECT_EQ(in->last<fty_event_ct_complete>().redirection.number.digits(), "790711888");
    from_line->hang_up();
    run_for(ticks_per_second);

    const fake_call_ptr out = ben.dial("790711999"), at_line = line.call();
    ASSERT_TRUE(at_line);
    EXPECT_EQ(at_line->setup().cdpn.digits(), "0711999");
    EXPECT_EQ(at_line->setup().cgpn.digits(), "020");
    at_line->send(sig_event_conn{.cn = party_number::from_text("0711777"),
                                 .media = app_media(channels_command::select)});
    run_for(ticks_per_second);
    EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "790711777");
}

TEST(two_pbxs, a_number_dialled_digit_by_digit_at_the_others_line_stays_with_its_party) {
    two_boxes rig{southern_pbx, ben_in_south,
                  "<user cn='Line' h323='line' e164='0' node='root' loc='north' type='gw'/>"};
    copying_slave slave(rig);
    const pbx_phone line = rig.master.register_phone("line"), ben = slave.register_phone("ben");
    sig_event_setup setup = pbx_phone::setup_to("0");
    setup.sending_complete = false;
    const fake_call_ptr out = ben.dial(std::move(setup)), at_line = line.call();
    ASSERT_TRUE(at_line);
    at_line->send(sig_event_setup_ack{});
    out->send(sig_event_info{.cdpn = party_number::from_text("40777")});
    at_line->answer();
    EXPECT_EQ(slave.user("Ben").calls().legs().back()->parties().remote.number.digits(), "040777");
}

TEST(two_pbxs, a_caller_is_told_who_has_picked_up_at_the_other) {
    four_phones rig;
    constexpr const char* in_team = "<grp name='team' mode='active'/>";
    rig.slave.put_user("ben", "20", {in_team});
    rig.slave.put_user("dora", "40", {in_team});
    const fake_call_ptr out = rig.cleo.dial("20");
    rig.ben.call()->alert();
    ASSERT_TRUE(pick_up(rig.slave.user("dora"), {}));
    serial_queue_run();
    rig.dora.call()->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "40");
    const endpoint_addr& shown = rig.master.user("Cleo").calls().legs().front()->parties().remote;
    EXPECT_EQ(shown.number.digits(), "40");
    EXPECT_NE(shown.h323.utf8(), "ben");
}

// Ben forwards his calls to Cleo, or transfers Anna to her. Only Cleo's number comes back.
TEST(two_pbxs, a_caller_is_told_the_name_of_a_colleague_whom_the_other_connects) {
    for (const bool forwards : {true, false}) {
        four_phones rig;
        if (forwards)
            set_forward(rig.slave.user("ben"), diversion_kind::cfu, sig_party::from_text("30"));
        serial_queue_run();
        const fake_call_ptr out = rig.anna.dial("20"), in = rig.ben.call();
        ASSERT_EQ(in == nullptr, forwards);
        if (in)
            in->answer(), in->transfer_to("30");
        const fake_call_ptr at_cleo = rig.cleo.call();
        ASSERT_TRUE(at_cleo);
        at_cleo->answer();
        run_for(ticks_per_second);
        const endpoint_addr& shown =
            rig.master.user("Anna").calls().legs().front()->parties().remote;
        EXPECT_EQ(shown.number.digits(), "30");
        EXPECT_EQ(shown.h323.utf8(), "cleo");
        // Her phone shows the same as her clients.
        EXPECT_EQ(forwards ? out->last<sig_event_conn>().cn_name
                           : out->last<fty_event_ct_complete>().redirection.name,
                  shown.h323);
        if (!forwards) { // SIP phones display only this
            EXPECT_EQ(out->last<fty_event_ct_complete>().redirection_info.utf8(), "Cleo");
        }
    }
}

static void join(fake_call& held, fake_call& active) {
    held.transfer_to(active);
    run_for(ticks_per_second);
}

// Ben transfers Anna to Cleo, who forwards her calls to Ben, and then to Dora, who declines.
TEST(two_pbxs, a_withheld_user_stays_unnamed_when_the_other_returns_the_party) {
    four_phones rig;
    set_forward(rig.master.user("Cleo"), diversion_kind::cfu, sig_party::from_text("20"));
    const fake_call_ptr out = rig.ben.dial("10", "R20"), anna = rig.anna.call();
    anna->answer();
    out->transfer_to("30");
    const fake_call_ptr again = rig.ben.call();
    ASSERT_TRUE(again);
    again->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(anna->last<fty_event_ct_complete>().redirection, fty_party());

    again->transfer_to("40");
    again->hang_up();
    rig.dora.call()->hang_up(cause_call_rejected);
    rig.ben.call()->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(anna->last<fty_event_ct_complete>().redirection, fty_party());
}

// Anna withholds her number from Cleo. She connects her with a call that has just been answered at
// the other PBX, but now rings at Dora's phone there. Dora deflects Cleo to Anna.
TEST(two_pbxs, a_withheld_user_stays_unnamed_when_the_others_ringing_phone_returns_the_party) {
    four_phones rig;
    const fake_call_ptr to_cleo = rig.anna.dial("30", "R10"), cleo = rig.cleo.call();
    cleo->answer();
    const fake_call_ptr to_ben = rig.anna.dial("20"), ben = rig.ben.call();
    ben->answer();
    run_for(ticks_per_second);
    ben->transfer_to("40");
    const fake_call_ptr dora = rig.dora.call();
    run_for(ticks_per_second);
    to_cleo->transfer_to(*to_ben);
    run_for(ticks_per_second);
    dora->send_facility(fty_event_diversion_callreroute{.called = {party_number::from_text("10")}});
    run_for(ticks_per_second);
    const fake_call_ptr again = rig.anna.call();
    ASSERT_TRUE(again);
    again->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(cleo->last<fty_event_ct_complete>().redirection, fty_party());
}

// Anna transfers Cleo to Ben while Ben's phone rings. Then Ben transfers Cleo to Dora.
TEST(two_pbxs, a_party_that_answers_later_is_notified_of_the_new_caller) {
    four_phones rig;
    rig.cleo.dial("10");
    const fake_call_ptr held = rig.anna.call();
    held->answer();
    const fake_call_ptr out = rig.anna.dial("20"), ringing = rig.ben.call();
    ringing->alert();
    join(*held, *out);
    ringing->send_facility(
        fty_event_diversion_callreroute{.called = {party_number::from_text("40")}});
    EXPECT_EQ(rig.dora.call()->setup().cgpn.digits(), "30");
}

// Ben forwards to Anna, who calls him.
TEST(two_pbxs, a_call_diverted_back_to_its_caller_cannot_be_joined_with_itself) {
    four_phones rig;
    rig.slave.put_user("ben", "20", {"<cd type='cfu'><ep e164='10'/></cd>"});
    const fake_call_ptr out = rig.anna.dial("20"), in = rig.anna.call();
    in->answer();
    join(*out, *in);
    EXPECT_EQ(out->last<fty_event_ct_initiate_result>().cause, cause_facility_rejected);
    in->hang_up();
    run_for(ticks_per_second);
    EXPECT_TRUE(out->is_over());
}

// Anna and Ben have two calls with each other, and each connects their own ends.
TEST(two_pbxs, a_call_that_both_parties_have_left_ends) {
    four_phones rig;
    const fake_call_ptr out = rig.anna.dial("20"), in = rig.ben.call();
    in->answer();
    const fake_call_ptr second_out = rig.anna.dial("20"), second_in = rig.ben.call();
    second_in->answer();
    join(*in, *second_in);
    join(*out, *second_out);
    EXPECT_EQ(rig.master.pbx().legs().count() + rig.slave.pbx().legs().count(), 0u);
}

// Anna transfers Ben to Ben's own number, and Ben connects these two calls with each other. An
// application holds the call for the object of the other PBX, so offers go round, too.
TEST(two_pbxs, a_call_without_a_phone_ends_if_its_media_go_round) {
    four_phones rig;
    const fake_call_ptr out = rig.ben.dial("10"), anna = rig.anna.call();
    anna->answer();
    rig.master.user("South").calls().legs().front()->hold_request();
    anna->transfer_to("20");
    run_for(ticks_per_second);
    const fake_call_ptr in = rig.ben.call();
    ASSERT_TRUE(in);
    out->send_facility(fty_event_hold_notify{});
    in->answer();
    run_for(ticks_per_second);
    join(*out, *in);
    EXPECT_EQ(rig.master.pbx().legs().count() + rig.slave.pbx().legs().count(), 0u);
}

// If the conference got music on hold, all participants would hear it.
TEST(two_pbxs, a_conference_at_the_other_pbx_gets_no_music_on_hold) {
    four_phones rig;
    rig.command("<add><user cn='Rooms' h323='rooms' e164='5' node='root' loc='south'>"
                "<pseudo type='conference'/></user></add>");
    const pbx_phone rooms = rig.slave.add_phone("rooms", "5"); // plays the conference object
    for (const auto& [phone, number, hears] :
         {std::tuple(&rig.ben, "20", true), {&rooms, "5", false}}) {
        const fake_call_ptr out = rig.anna.dial(number);
        phone->call()->answer();
        rig.master.user("Anna").calls().legs().back()->hold_request();
        EXPECT_EQ(rig.master.tones().take_call() != nullptr, hears) << number;
    }
}

// If both PBXs could park the same call, both would play music, and no one would hear it.
TEST(two_pbxs, a_party_parked_at_one_pbx_cannot_park_at_the_other) {
    four_phones rig;
    const fake_call_ptr out = rig.anna.dial("20"), in = rig.ben.call();
    in->answer();
    const auto bens_error = [&] {
        in->send_facility(fty_event_cp_park{});
        return in->last<fty_event_cp_park_result>().error;
    };
    out->send_facility(fty_event_cp_park{});
    run_for(ticks_per_second);
    EXPECT_NE(bens_error(), 0);
    // The phone gets no notification of the park, as if both users were at one PBX.
    EXPECT_LACKS(in->received(), "FTY_CP_PARK_NOTIFY");
    ASSERT_TRUE(pick_up(rig.master.user("Anna"), {}));
    rig.anna.call()->answer();
    run_for(ticks_per_second);
    EXPECT_EQ(bens_error(), 0);
}

TEST(two_pbxs, a_call_that_both_park_at_once_ends) {
    four_phones rig;
    rig.anna.dial("20");
    rig.ben.call()->answer();
    for (pbx_user* each : {&rig.master.user("Anna"), &rig.slave.user("ben")})
        EXPECT_TRUE(park(*each->calls().legs().front(), *each, 0));
    run_for(ticks_per_second);
    EXPECT_EQ(rig.master.pbx().legs().count() + rig.slave.pbx().legs().count(), 0u);
}

// Ben parks Anna. She can neither join that call with another nor send it on, because Ben could
// park it a second time, and nobody would be left to end it.
TEST(two_pbxs, a_call_parked_at_the_other_cannot_be_transferred) {
    four_phones rig;
    const auto park = [&](const fake_call_ptr& in) {
        if (!in)
            return;
        in->answer();
        in->send_facility(fty_event_cp_park{});
        run_for(ticks_per_second);
    };
    for (const bool joins : {true, false}) {
        const fake_call_ptr parked = rig.anna.dial("20");
        park(rig.ben.call());
        const fake_call_ptr second = rig.anna.dial("20"), in = rig.ben.call();
        in->answer();
        if (joins)
            join(*parked, *second);
        else
            parked->transfer_to("20");
        run_for(ticks_per_second);
        park(in);
        park(rig.ben.call());
        for (const fake_call_ptr& each : {parked, second})
            each->hang_up();
        run_for(ticks_per_second);
        EXPECT_EQ(rig.master.pbx().legs().count() + rig.slave.pbx().legs().count(), 0u) << joins;
    }
}

// The other PBX knows only afterwards that somebody has parked its announcement.
TEST(two_pbxs, an_announcement_that_the_other_parks_ends) {
    four_phones rig;
    rig.command("<add><user cn='Night' h323='night' e164='50' node='root' loc='south'>"
                "<pseudo type='bool'/></user></add>");
    rig.slave.put_user("night", "50", {"<pseudo type='bool'/>"});
    run_for(ticks_per_second);
    const fake_call_ptr out = rig.anna.dial("50");
    run_for(ticks_per_second);
    rig.slave.play_tones();
    run_for(ticks_per_second);
    EXPECT_FALSE(out->is_over());
    out->send_facility(fty_event_cp_park{});
    run_for(ticks_per_second);
    EXPECT_TRUE(rig.master.user("Anna").calls().legs().empty());
}

TEST(two_pbxs, a_call_cannot_be_parked_at_a_user_of_the_other) {
    four_phones rig;
    const fake_call_ptr out = rig.anna.dial("30"), in = rig.cleo.call();
    in->answer();
    for (const auto& [number, parks] : {std::pair("20", false), {"30", true}}) {
        out->send_facility(fty_event_cp_park{.parked_to = sig_party::from_text(number)});
        EXPECT_EQ(out->last<fty_event_cp_park_result>().error == 0, parks) << number;
    }
}

TEST(two_pbxs, a_pbx_between_them_passes_on_the_notice_of_parking) {
    pbx_rig rig;
    constexpr const char* location = "<pseudo type='loc'/>";
    const pbx_phone north = rig.add_phone("north", "7", {location}),
                    south = rig.add_phone("south", "8", {location}),
                    anna = rig.add_phone("anna", "10");
    rig.put_entry("ben", {{"h323", "ben"}, {"e164", "20"}, {"loc", "south"}});
    for (const auto& [called, number, hears] :
         {std::tuple(&south, "20", true), {&anna, "10", false}}) {
        const fake_call_ptr out = north.dial(number), in = called->call();
        ASSERT_TRUE(in) << out->cause();
        in->answer();
        out->send_facility(fty_event_cp_park_notify{});
        EXPECT_EQ(str::contains(in->received(), "FTY_CP_PARK_NOTIFY"), hears) << number;
    }
}

// While the other PBX is absent, the phones of its users register here.
TEST(two_pbxs, a_user_who_has_returned_to_the_other_gets_parties_there) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10", {"<allow name='ben' dialog='true'/>"}),
                    cleo = rig.add_phone("cleo", "30");
    rig.put_user("south", "8", {"<pseudo type='loc'/>"});
    rig.put_entry("ben", {{"h323", "ben"}, {"e164", "20"}, {"loc", "south"}});
    const pbx_phone ben = rig.register_phone("ben");
    const fake_call_ptr out = anna.dial("20"), in = ben.call();
    in->answer();
    in->transfer_to("30");
    in->hang_up();
    rig.stack().unregister(ben.reference);
    const pbx_phone south = rig.register_phone("south");
    cleo.call()->hang_up(cause_user_busy);
    const fake_call_ptr back = south.call();
    ASSERT_TRUE(back);
    EXPECT_EQ(back->setup().cdpn.digits(), "20");
    out->hang_up();

    cleo.dial("10");
    anna.call()->alert();
    EXPECT_TRUE(pick_up(rig.user("ben"), {.at = sig_party::from_text("10")}));
    EXPECT_TRUE(south.call());
}

TEST(two_pbxs, a_slave_asks_its_master_about_unknown_users) {
    two_offices rig{southern_pbx, anna_in_north,
                    "<user cn='Cleo' h323='cleo' e164='30' node='root' loc='south'/>"};
    ASSERT_EQ(rig.master.user("South").registrations().count(), 1u);
    const pbx_phone anna = rig.master.register_phone("anna"),
                    ben = rig.slave.add_phone("ben", "20");
    rig.slave.put_user("dora", "101");

    sig_event_setup first_digit = pbx_phone::setup_to("1");
    first_digit.sending_complete = false;
    const fake_call_ptr by_number = ben.dial("10"), by_name = ben.dial("anna"),
                        by_digits = ben.dial(std::move(first_digit));
    by_digits->send(sig_event_info{.cdpn = party_number::from_text("0")});
    run_for(5 * ticks_per_second); // more digits could follow: "10" could become "101"
    for (const fake_call_ptr& out : {by_number, by_name, by_digits}) {
        const fake_call_ptr in = anna.call();
        ASSERT_TRUE(in);
        EXPECT_EQ(in->setup().cgpn.digits(), "20");
        in->answer();
        EXPECT_EQ(out->last<sig_event_conn>().cn.digits(), "10");
        in->hang_up();
    }

    // Neither PBX can reach these numbers: the first belongs to nobody, and the second to a user
    // whom the master expects at the slave's location.
    const fake_call_ptr nobody = ben.dial("77"), lost = ben.dial("30");
    run_for(ticks_per_second);
    EXPECT_EQ(nobody->cause(), cause_unallocated_number);
    EXPECT_EQ(lost->cause(), cause_unallocated_number);
    EXPECT_EQ(rig.master.pbx().legs().count() + rig.slave.pbx().legs().count(), 0u);
}

TEST(two_pbxs, digits_after_the_name_of_a_line_at_the_master_do_not_pass_the_filter) {
    two_offices rig{southern_pbx, "<user cn='Line' h323='line' e164='0' node='root' type='gw'/>"};
    rig.slave.put_entry("_ADMIN_",
                        {{"pbx", "<filter name='f'><dest e164='09' next='nok'/></filter>"}});
    const pbx_phone line = rig.master.register_phone("line"),
                    ben = rig.slave.add_phone("ben", "20", {"<user filter='f'/>"});
    sig_event_setup setup = pbx_phone::setup_to("line");
    setup.sending_complete = false;
    const fake_call_ptr out = ben.dial(std::move(setup)), at_line = line.call();
    at_line->send(sig_event_setup_ack{});
    out->send(sig_event_info{.cdpn = party_number::from_text("9")});
    EXPECT_EQ(at_line->received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION)");
}

TEST(two_pbxs, a_user_of_the_slave_monitors_a_user_of_the_master) {
    two_offices rig{
        southern_pbx,
        "<user cn='Anna' h323='anna' e164='10' node='root' loc='north'>"
        "<allow name='ben' act='true' note='true' dialog='true' ids='true' otf='true'/></user>",
        ben_in_south};
    const pbx_phone anna = rig.master.register_phone("anna");
    rig.slave.add_phone("ben", "20");
    watcher calls, presence;
    const monitor_handle of_calls =
        monitor_dialog(rig.slave.user("ben"), calls, sig_party::from_text("10"));
    const monitor_handle of_presence =
        monitor_presence(rig.slave.user("ben"), presence, sig_party::from_text("10"));
    EXPECT_EQ(calls.heard(), "10:63 ");
    EXPECT_EQ(presence.heard(), "10:63 0, ");
    const fake_call_ptr out = anna.dial("20");
    EXPECT_EQ(calls.heard(), ">20 ");
    EXPECT_EQ(presence.heard(), "12, "); // activity 12: on the phone
    out->hang_up();
    EXPECT_EQ(calls.heard(), "- ");
    EXPECT_EQ(presence.heard(), "0, ");
}

// During an outage each PBX serves all users. Afterwards they return to their own PBX.
TEST(two_pbxs, monitored_users_are_found_at_their_own_pbx_after_an_outage) {
    two_boxes rig{southern_pbx,
                  "<user cn='Anna' h323='anna' e164='10' node='root' loc='north'>"
                  "<allow name='ben' dialog='true' ids='true'/></user>",
                  "<user cn='Ben' h323='ben' e164='20' node='root' loc='south'>"
                  "<allow name='anna' dialog='true' ids='true'/></user>"};
    copying_slave slave(rig);
    const pbx_phone anna = rig.master.register_phone("anna");
    slave.register_phone("ben");
    watcher of_anna, of_ben;
    const monitor_handle from_south =
        monitor_dialog(slave.user("Ben"), of_anna, sig_party::from_text("10"));
    const monitor_handle from_north =
        monitor_dialog(rig.master.user("Anna"), of_ben, sig_party::from_text("20"));

    rig.net.unplug(rig.south.addr);
    run_for(300 * ticks_per_second);
    rig.net.plug_in(rig.south.addr);
    run_for(300 * ticks_per_second);
    std::ignore = of_anna.heard();
    std::ignore = of_ben.heard();
    const fake_call_ptr out = anna.dial("20");
    EXPECT_EQ(of_anna.heard(), ">20 ");
    EXPECT_EQ(of_ben.heard(), "<10 ");
    out->hang_up();
}

TEST(two_pbxs, a_phone_returns_to_its_own_pbx_after_an_outage) {
    two_boxes rig{southern_pbx, ben_in_south};
    copying_slave slave(rig);
    h323_device phones{rig.net, "PHONES", ip_addr::v4(192, 0, 2, 3)};
    phones.add_line({.addr = rig.south.addr,
                     .voip_type = voip_type::reg_endpoint,
                     .gk_id = "pbx.example",
                     .alt_gk = rig.north.addr,
                     .alias = h323_aliases("ben")});
    for (const bool outage : {false, true, false}) {
        outage ? rig.net.unplug(rig.south.addr) : rig.net.plug_in(rig.south.addr);
        run_for(600 * ticks_per_second);
        EXPECT_EQ(rig.master.user("Ben").registrations().count(), outage);
        EXPECT_EQ(slave.user("Ben").registrations().count(), !outage);
    }
}

TEST(two_pbxs, the_master_sends_a_phone_to_its_own_pbx) {
    two_boxes rig{southern_pbx,
                  "<user cn='Ben' h323='ben' e164='20' node='root' loc='south' pwd='his'/>"};
    copying_slave slave(rig);
    h323_device phones{rig.net, "PHONES", ip_addr::v4(192, 0, 2, 3)};
    phones.add_line({.addr = rig.north.addr,
                     .voip_type = voip_type::reg_endpoint,
                     .gk_id = "pbx.example",
                     .alias = h323_aliases("ben"),
                     .key = phones.provider().protect_password("his"),
                     .options = voip_option::ras_over_h225}); // the connection must move, too
    run_for(10 * ticks_per_second);
    EXPECT_EQ(slave.user("Ben").registrations().count(), 1);
}

TEST(two_pbxs, a_client_logs_in_again_when_its_user_has_moved) {
    two_boxes rig{
        southern_pbx,
        "<user cn='Anna' h323='anna' e164='10' pwd='secret-anna' node='root' loc='north'/>"};
    copying_slave slave(rig, " /client-enabled");
    modman::cmd_cmdline("PBX0-m pbx_client CLIENT PBX0-m-DIR PBX0-m-DIR");
    pbx_client_app anna(rig.master, "anna");
    rig.command("<modify><user cn='Anna' loc='south' pwd='********'/></modify>");
    EXPECT_EQ(anna.ask("call-clear", {{"id", "7"}}), "<error/>");
    EXPECT_TRUE(pbx_client_app(rig.master).log_in("anna", "secret-anna").starts_with("<redirect "));
}

TEST(two_pbxs, clients_of_both_pbxs_chat) {
    two_boxes rig{
        southern_pbx,
        "<user cn='Anna' h323='anna' e164='10' pwd='secret-anna' node='root' loc='north'/>",
        "<user cn='Ben' h323='ben' e164='20' pwd='secret-ben' node='root' loc='south'/>"};
    copying_slave slave(rig, " /client-enabled");
    modman::cmd_cmdline("PBX0-m pbx_client CLIENT PBX0-m-DIR PBX0-m-DIR");
    modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR");
    pbx_client_app anna(rig.master, "anna"), ben(slave, "ben");
    anna.updates(), ben.updates();

    std::string id = "0";
    for (const auto& [caller, number, called] :
         {std::tuple{&anna, "20", &ben}, {&ben, "10", &anna}}) {
        const auto say = [&](pbx_client_app& from, pbx_client_app& to) {
            from.ask("im-send", {{"id", id}, {"text", "hi"}});
            EXPECT_HAS(to.updates(), "text='hi' direction='incoming'/>") << number;
        };
        caller->ask("im-add", {{"pseudo", ""}});
        caller->ask("im-subject", {{"id", id}, {"text", "plan"}});
        caller->ask("im-call-initiate", {{"im", id}, {"number", number}, {"name", ""}});
        EXPECT_HAS(called->updates(), "subject='plan'") << number;
        called->ask("im-call-connect", {{"im", id}, {"id", "0"}});
        say(*caller, *called);
        say(*called, *caller);
        called->ask("im-remove", {{"id", id}});
        EXPECT_TRUE(caller->updates().ends_with("<remove-im id='" + id + "'/>")) << number;
        id = "1";
    }
    EXPECT_EQ(rig.master.pbx().legs().count() + slave.pbx().legs().count(), 0u);
}

TEST(two_pbxs, a_client_sees_the_new_party_of_a_contact_at_the_other) {
    two_boxes rig{southern_pbx,
                  "<user cn='Anna' h323='anna' e164='10' pwd='secret-anna' node='root' loc='north'>"
                  "<profile id='1' name='.'><c id='1' num='20'/></profile></user>",
                  "<user cn='Ben' h323='ben' e164='20' node='root' loc='south'>"
                  "<allow name='anna' dialog='true' ids='true'/></user>",
                  cleo_in_north, "<user cn='Dora' h323='dora' e164='40' node='root' loc='south'/>"};
    copying_slave slave(rig);
    modman::cmd_cmdline("PBX0-m pbx_client CLIENT PBX0-m-DIR PBX0-m-DIR");
    const pbx_phone cleo = rig.master.register_phone("cleo"), ben = slave.register_phone("ben"),
                    dora = slave.register_phone("dora");
    pbx_client_app anna(rig.master, "anna");
    run_for(ticks_per_second);
    const fake_call_ptr out = ben.dial("30"), in = cleo.call();
    in->answer();
    in->transfer_to("40");
    dora.call()->answer();
    run_for(ticks_per_second);
    EXPECT_HAS(anna.updates(), "<update-contact-call contact='1' id='0' "
                               "state='connected' number='40' name='Dora'/>");
}

// The slave's directory contains only the users of its own location.
TEST(two_pbxs, a_client_of_the_slave_searches_the_directory_of_the_master) {
    two_boxes rig{southern_pbx, anna_in_north};
    started_pbx slave("PBX0",
                      "/mode slave /gk-id pbx.example /loc south /slave 192.0.2.1 /client-enabled "
                      "/ldap-server 192.0.2.1 /ldap-port 389",
                      "SOUTH_TCP", "SOUTH");
    rig.around.kernel.random_step = 1;
    pbx_admin_client administration(slave);
    administration.command("<add><admin pwd='local'/></add>");
    administration.command(
        "<add><user cn='Ben' h323='ben' e164='20' pwd='secret-ben' node='root' loc='south'><phone>"
        "<ldap id='2' dn='cn=_PBX_,cn=pbx.example' pw='shared' base='cn=pbx.example' attr='cn' "
        "phone='e164:D'/></phone></user></add>");
    modman::cmd_cmdline("PBX0 pbx_client CLIENT PBX0-DIR PBX0-DIR");
    pbx_client_app ben(slave, "ben");
    std::ignore = ben.updates();
    ben.ask("dirsearch-request", {{"filter", "an"}, {"type", ""}});
    EXPECT_EQ(ben.updates(), "<dirsearch-result><result name='Anna'><dial type='ext' "
                             "description='D' number='10'/></result></dirsearch-result>");
}

} // namespace tarv_os
