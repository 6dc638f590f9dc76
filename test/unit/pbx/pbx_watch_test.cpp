// Phones, and applications on the device, monitor the presence, calls and chats of users.
#include "common/pbx/legs/facility_list.h"
#include "common/pbx/legs/leg_table.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_im.h"
#include "common/pbx/users/user_presence.h"
#include "common/pbx/users/user_watchers.h"
#include "common/pbx/watch/monitors.h"
#include "common/pbx/watch/pbx_im_session.h"
#include "test/unit/rig/pbx_rig.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

const std::string all_for_anna =
    "<allow name='anna' act='true' note='true' dialog='true' ids='true' otf='true'/>";

fake_call_ptr ask_for(const pbx_phone& phone, const char* target, std::vector<event> service,
                      const char* as = "") {
    sig_event_setup setup = pbx_phone::setup_to(target, std::move(service));
    setup.media = {};
    setup.source_email = ucs2_text::from_utf8(as);
    return phone.dial(std::move(setup));
}

fake_call_ptr watch_dialogs(const pbx_phone& phone, const char* target) {
    return ask_for(phone, target, facility_list(fty_event_dialog_info_subscribe{}));
}

int rights_in(const fake_call_ptr& subscription) { // returns -1 if the subscription was refused
    return subscription->is_over() ? -1 : subscription->last<fty_event_monitor_allow>().flags;
}

// An application that records all notifications.
struct watching_app final : pbx_presence_info,
                            pbx_dialog_info,
                            pbx_im_session_info,
                            pbx_im_session_ep,
                            pbx_user_config_info {
    void monitor_state(const endpoint_addr& target, bool up, uint32_t rights) override {
        note(up ? lib_string("up(%n,%u)", target.number, rights) : "down");
    }
    void presence_flags(uint32_t rights) override { note(lib_string("rights(%u)", rights)); }
    void presence_update(const std::vector<fty_event_presence_notify>& entries) override {
        for (const fty_event_presence_notify& entry : entries)
            if (entry.status == presence::open || entry.activity || entry.note)
                note(lib_string("%s%s,%u,%s", entry.contact, presence_status_name(entry.status),
                                entry.activity, entry.note.view()));
        note("|");
    }
    void dialog_added(pbx_connector_api& added, bool to_endpoint) override {
        leg = &added;
        note(to_endpoint ? "+called" : "+calling");
    }
    void dialog_deleted(pbx_connector_api&) override { note("-call"); }
    bool wants_calls() const override { return wish; }
    void im_session_added(pbx_im_session& offered) override {
        (session = &offered)->add_ep(*this);
        note(lib_string("chat(%s)", offered.remote().cn));
    }
    void im_state_changed(pbx_im_session&, im_state state) override {
        note(lib_string("state%u", static_cast<int>(state)));
    }
    void im_recv(const fty_event_im_message& message) override { note(message.message.c_str()); }
    void config_changed() override {}
    void unallowed_changed() override { note("unallowed"); }

    void note(const std::string& what) {
        notes += (notes.empty() ? "" : " ") + what;
        if (what == last_word)
            monitor.reset();
    }
    std::string heard() {
        serial_queue_run();
        return std::exchange(notes, {});
    }

    std::string notes;
    bool wish = true;      // asks for notifications of calls
    std::string last_word; // the application drops its monitor after this notification
    monitor_handle monitor;
    pbx_connector_api* leg = nullptr;
    pbx_im_session* session = nullptr;
};

TEST(pbx_watching, needs_rights) {
    pbx_rig rig("/_access-online /_access-ids");
    rig.put_user(
        "staff", "",
        {"<pseudo type='config'/>", "<allow name='eva' note='true'/>", "<allow name='anna'/>"});
    rig.put_user("bob", "20",
                 {"<user config='staff'/>", "<grp name='sales'/>",
                  "<allow name='Anna' act='true' _online='true'/>",
                  "<allow name='board' grp='true' dialog='true'/>"});
    rig.put_entry("nameless", {{"e164", "21"}});
    rig.put_entry("also nameless", {{"hw-id", "desk"}});
    rig.put_user("anna", "10", {"<grp name='board'/>"});
    rig.put_user("carl", "11", {"<grp name='board'/>"});
    rig.put_user("dora", "12", {"<grp name='sales'/>"});
    rig.put_user("eva", "13");
    rig.put_user("finn", "14", {"<grp name='sales' dyn='out'/>"});
    rig.put_user("gateway", "0", {"<user type='gw'/>"});
    rig.put_user("north", "7", {"<pseudo type='loc'/>"});

    const struct {
        const char *watcher, *target;
        const char *claimed_name, *claimed_group;
        int rights;
    } cases[] = {
        {"bob", "20", "", "", 47},
        {"anna", "20", "", "", 1},
        {"carl", "bob", "", "", 10},
        {"dora", "20", "", "", 12},
        {"eva", "20", "", "", 40},
        {"finn", "20", "", "", 0},
        {"desk", "21", "", "", 0},
        {"finn", "20", "bob", "board", 0},
        {"gateway", "20", "bob", "board", 0},
        {"north", "20", "anna", "", 1},
        {"north", "20", "nina", "board", 10},
        {"anna", "55", "", "", -1},
        {"anna", ".board", "", "", -1},
    };
    for (const auto& [watcher, target, name, group, rights] : cases)
        EXPECT_EQ(rights_in(ask_for(
                      rig.register_phone(watcher), target,
                      facility_list(fty_event_presence_subscribe{}, fty_event_monitor_group{group}),
                      name)),
                  rights)
            << watcher << " watches " << target;

    // Nina joins a group at her own PBX while she watches, and Bob's template excludes Eva.
    const pbx_phone north = rig.register_phone("north");
    const auto watch_as = [&](const char* name) {
        return ask_for(north, "20", facility_list(fty_event_presence_subscribe{}), name);
    };
    const fake_call_ptr nina = watch_as("nina"), eva = watch_as("eva");
    nina->send_facility(fty_event_monitor_group{"board"});
    EXPECT_EQ(rights_in(nina), 10);
    EXPECT_EQ(rights_in(eva), 40);
    rig.put_user("staff", "", {"<pseudo type='config'/>"});
    EXPECT_EQ(rights_in(eva), 0);
}

TEST(pbx_watching, reports_presence_and_the_rights_to_show_it) {
    pbx_rig rig;
    rig.add_phone("anna", "10");
    watching_app app, bobs_app;
    app.monitor = monitor_presence(rig.user("anna"), app, sig_party::from_text("20"));
    rig.put_user("bob", "20");
    rig.user("bob").add_config_info(bobs_app);
    run_for(999);
    EXPECT_EQ(app.heard(), "");
    run_for(1);
    EXPECT_EQ(app.heard(), "up(20,0) |");
    EXPECT_EQ(bobs_app.heard(), "unallowed");
    EXPECT_EQ(rig.user("bob").watchers().unallowed().at(0).address.cn, "anna");

    const pbx_phone bob = rig.register_phone("bob");
    EXPECT_EQ(
        ask_for(bob, "10",
                facility_list(fty_event_presence_publish{
                    .status = presence::closed, .activity = presence::lunch, .note = "back at 2"}))
            ->cause(),
        16);
    EXPECT_EQ(app.heard(), "tel:open,0, | tel:closed,9,back at 2 |");
    rig.user("bob").watchers().set_allow(
        "anna", false, pbx_right::online | pbx_right::activity | pbx_right::on_the_phone);
    EXPECT_EQ(app.heard(), "rights(25)");
    EXPECT_EQ(bobs_app.heard(), "unallowed");
    EXPECT_TRUE(rig.user("anna").record().presence.empty());

    rig.user("bob").presence().set_presence({});
    const fake_call_ptr call = bob.dial("10");
    call->hang_up();
    EXPECT_EQ(app.heard(), "tel:open,0, | tel:open,12, | tel:open,0, |");
    rig.user("bob").im().add_info(bobs_app, user_im::presence_of::open);
    rig.stack().unregister(bob.reference);
    EXPECT_EQ(app.heard(), "tel:open,0, im:open,0, | im:open,0, |");

    rig.put_entry("bob", {{"e164", "21"}});
    EXPECT_EQ(app.heard(), "down");
}

TEST(pbx_watching, continues_when_a_deleted_user_is_added_again) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    rig.put_user("bob", "20");
    watching_app app;
    app.monitor = monitor_presence(rig.user("anna"), app, sig_party::from_text("20"));
    EXPECT_EQ(app.heard(), "up(20,0) |");
    rig.delete_entry("bob");
    EXPECT_EQ(app.heard(), "down");
    rig.put_user("bob", "20");
    run_for(20 * ticks_per_second);
    EXPECT_EQ(app.heard(), "up(20,0) |");
}

TEST(pbx_watching, shows_a_conference_as_open_without_a_phone) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    rig.put_user("rooms", "50", {"<pseudo type='conference'/>", "<allow name='anna'/>"});
    rig.put_user("switch", "51", {"<pseudo type='bool'/>", "<allow name='anna'/>"});
    watching_app app;
    app.monitor = monitor_presence(rig.user("anna"), app, sig_party::from_text("50"));
    EXPECT_EQ(app.heard(), "up(50,8) tel:open,0, im:open,0, |");
    app.monitor = monitor_presence(rig.user("anna"), app, sig_party::from_text("51"));
    EXPECT_EQ(app.heard(), "up(51,8) |");
}

TEST(pbx_watching, shows_a_call_once_even_if_several_phones_ring) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10"), carl = rig.add_phone("carl", "30");
    const pbx_phone desk = rig.add_phone("bob", "20", {all_for_anna}),
                    cordless = rig.register_phone("bob");
    const fake_call_ptr lamp = watch_dialogs(anna, "20"), dark = watch_dialogs(carl, "20");
    const auto shown = [&] {
        serial_queue_run();
        const auto& on = lamp->last<fty_event_cp_group_indication_on>();
        return lib_string("%x %n", on.sig_call_state, on.parked_calling.number);
    };
    std::ignore = lamp->received();
    std::ignore = dark->received();

    const fake_call_ptr out = carl.dial("20"), at_desk = desk.call(), at_cordless = cordless.call();
    at_desk->alert();
    at_cordless->alert();
    EXPECT_EQ(shown(), "84 30");
    at_cordless->answer();
    EXPECT_EQ(shown(), "85 30");
    const std::string on = "SIG_FACILITY(FTY_CP_GROUP_INDICATION_ON)";
    EXPECT_EQ(lamp->received(), on + " " + on + " " + on);

    rig.user("bob").watchers().set_allow("anna", false, pbx_right::dialog);
    EXPECT_EQ(shown(), "85 ");
    out->hang_up();
    EXPECT_EQ(lamp->received(), on + " SIG_FACILITY(FTY_CP_GROUP_INDICATION_OFF)");
    EXPECT_EQ(dark->received(), "");

    rig.user("bob").watchers().set_allow("anna", false, pbx_right::ids);
    carl.dial("20", "R30");
    EXPECT_EQ(shown(), "81 ");
    rig.delete_entry("bob");
    EXPECT_TRUE(lamp->closed() && dark->closed());
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_watching, shows_the_calls_of_the_user_who_gets_the_watched_number) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10");
    rig.put_user("bob", "20", {all_for_anna});
    rig.add_phone("carl", "30", {all_for_anna});
    const fake_call_ptr lamp = watch_dialogs(anna, "20");
    rig.put_user("bob", "21", {all_for_anna});
    rig.put_user("carl", "20", {all_for_anna});
    run_for(20 * ticks_per_second);
    EXPECT_EQ(lamp->received(), "SIG_CONN(FTY_NAME_IDENTIFICATION FTY_MONITOR_ALLOW)");
    anna.dial("20");
    EXPECT_EQ(lamp->last<fty_event_cp_group_indication_on>().member.name.utf8(), "carl");
    rig.delete_entry("carl");
    EXPECT_TRUE(lamp->closed());
}

TEST(pbx_watching, shows_the_user_to_whom_the_number_leads_after_a_move_to_another_node) {
    pbx_rig rig;
    rig.put_user("north", "8", {"<pseudo type='loc' esc='0'/>"});
    const pbx_phone anna = rig.add_phone("anna", "10");
    rig.put_user("bob", "20", {all_for_anna});
    rig.put_entry("carl",
                  {{"h323", "carl"}, {"e164", "20"}, {"node", "north"}, {"pbx", all_for_anna}});
    const fake_call_ptr lamp = watch_dialogs(anna, "20");
    rig.put_entry("anna", {{"node", "north"}});
    rig.register_phone("carl").dial("10");
    EXPECT_EQ(lamp->last<fty_event_cp_group_indication_on>().member.name.utf8(), "carl");
}

// The phone subscribes again, and the PBX then forwards the subscription.
TEST(pbx_watching, ends_when_another_pbx_gets_the_watched_number) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10");
    rig.add_phone("south", "8", {"<pseudo type='loc'/>"});
    rig.put_user("bob", "20", {all_for_anna});
    const fake_call_ptr lamp = watch_dialogs(anna, "20");
    rig.put_user("bob", "21", {all_for_anna});
    EXPECT_FALSE(lamp->is_over());
    rig.put_entry("carl", {{"h323", "carl"}, {"e164", "20"}, {"loc", "south"}});
    run_for(20 * ticks_per_second);
    EXPECT_TRUE(lamp->is_over());
}

TEST(pbx_watching, shows_a_group_to_its_active_members) {
    const std::string active = "<grp name='sales' mode='active'/>", passive = "<grp name='sales'/>";
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10", {active}),
                    bob = rig.add_phone("bob", "20", {passive});
    EXPECT_TRUE(watch_dialogs(bob, ".sales")->is_over());
    const fake_call_ptr lamp = watch_dialogs(anna, ".sales");
    EXPECT_EQ(lamp->received(), "SIG_CONN");

    watching_app app;
    app.monitor = monitor_dialog(rig.user("anna"), app, sig_party::from_text(".sales"));
    rig.add_phone("carl", "30").dial("20");
    rig.put_user("carl", "30", {passive});
    EXPECT_EQ(app.heard(), "up(,6) +called +calling");
    EXPECT_EQ(lamp->last<fty_event_cp_group_indication_on>().member.number.digits(), "30");
    rig.put_user("bob", "20");
    EXPECT_EQ(app.heard(), "-call");

    app.last_word = "-call";
    rig.put_user("anna", "10", {passive});
    EXPECT_EQ(app.heard(), "-call");
    EXPECT_TRUE(lamp->closed());
}

TEST(pbx_watching, goes_on_showing_a_group_whose_member_stays_in_the_call) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10", {"<grp name='sales' mode='active'/>"}),
                    bob = rig.add_phone(
                        "bob", "20",
                        {"<grp name='sales'/>", "<fork e164='30'/>", "<fork e164='50'/>"}),
                    carl = rig.add_phone("carl", "30", {"<grp name='sales'/>"}),
                    dora = rig.add_phone("dora", "40");
    rig.add_phone("emil", "50", {"<grp name='sales'/>"});
    const fake_call_ptr lamp = watch_dialogs(anna, ".sales");
    const std::string on = " SIG_FACILITY(FTY_CP_GROUP_INDICATION_ON)",
                      off = " SIG_FACILITY(FTY_CP_GROUP_INDICATION_OFF)";

    const fake_call_ptr out = dora.dial("20"), at_bob = bob.call(), at_carl = carl.call();
    EXPECT_EQ(lamp->received(), "SIG_CONN" + on + on + on);
    at_carl->answer();
    // Two phones have stopped ringing.
    EXPECT_EQ(lamp->received(), (on + off + on + off + on).substr(1));
    out->hang_up();
    EXPECT_EQ(lamp->received(), off.substr(1));

    const fake_call_ptr inside = bob.dial("30");
    carl.call()->answer();
    std::ignore = lamp->received();
    inside->hang_up();
    EXPECT_EQ(lamp->received(), (off + off).substr(1));
}

TEST(pbx_watching, shows_a_group_while_it_is_wanted) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10", {"<grp name='sales' mode='active'/>"}),
                    bob = rig.add_phone("bob", "20", {"<grp name='sales'/>"});
    rig.add_phone("carl", "30");
    const fake_call_ptr lamp =
        ask_for(anna, ".sales", facility_list(fty_event_dialog_info_subscribe{.off = true}));
    const fake_call_ptr call = bob.dial("30");
    EXPECT_EQ(lamp->received(), "SIG_CONN");
    lamp->send_facility(fty_event_dialog_info_subscribe{});
    lamp->send_facility(fty_event_dialog_info_subscribe{});
    EXPECT_EQ(lamp->received(), "SIG_FACILITY(FTY_CP_GROUP_INDICATION_ON)");
    lamp->send_facility(fty_event_dialog_info_subscribe{.off = true});
    EXPECT_EQ(lamp->received(), "SIG_FACILITY(FTY_CP_GROUP_INDICATION_OFF)");
    call->hang_up();
    EXPECT_EQ(lamp->received(), "");
}

TEST(pbx_watching, asks_the_pbx_that_serves_the_target) {
    pbx_rig rig;
    rig.put_user("anna", "10", {"<grp name='sales'/>"});
    const pbx_phone north = rig.add_phone("north", "7", {"<pseudo type='loc'/>"});
    rig.put_entry("nina", {{"h323", "nina"}, {"e164", "70"}, {"loc", "north"}});
    watching_app app;
    app.monitor = monitor_dialog(rig.user("anna"), app, sig_party::from_text("70"));

    fake_call_ptr there = north.call();
    EXPECT_EQ(there->received(),
              "SIG_SETUP(FTY_DIALOG_INFO_SUBSCRIBE FTY_MONITOR_GROUP FTY_NAME_IDENTIFICATION)");
    EXPECT_EQ(there->setup().source_email.utf8(), "anna");
    app.wish = false;
    there->send(
        sig_event_conn{.facilities = event_to_packet(facility_list(fty_event_monitor_allow{5}))});
    there->send_facility(fty_event_cp_group_indication_on{
        .call_id{1}, .parked_calling = sig_party::from_text("99"), .sig_call_state = 0x84});
    EXPECT_TRUE(there->last<fty_event_dialog_info_subscribe>().off);
    EXPECT_EQ(app.heard(), "up(70,5) +called");
    EXPECT_TRUE(app.leg->state().is_ringing() && app.leg->parties().remote.number.digits() == "99");
    there->send_facility(fty_event_cp_group_indication_off{.call_id{2}, .full = true});
    EXPECT_EQ(app.heard(), "-call");

    there->send_facility(fty_event_cp_group_indication_on{.call_id{3}});
    EXPECT_EQ(app.heard(), "+calling");
    rig.put_user("anna", "10", {"<grp name='board'/>"});
    EXPECT_EQ(there->last<fty_event_monitor_group>().group, "board");
    std::ignore = there->received();
    rig.put_entry("anna", {{"h323", "anne"}, {"e164", "10"}, {"pbx", "<grp name='board'/>"}});
    EXPECT_EQ(there->received(), "");
    there->hang_up();
    EXPECT_EQ(app.heard(), "-call down");
    run_for(1000);
    there = north.call();
    app.monitor.reset();
    EXPECT_EQ(app.heard(), "");
    EXPECT_TRUE(there->closed());
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_watching, follows_the_users_own_presence_to_another_pbx) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    const pbx_phone north = rig.add_phone("north", "7", {"<pseudo type='loc'/>"});
    watching_app app;
    app.monitor = monitor_presence(rig.user("anna"), app, sig_party::from_text("anna"));
    rig.put_entry("anna", {{"loc", "north"}});
    EXPECT_TRUE(north.call());
}

TEST(pbx_watching, does_not_pass_on_forged_pbx_rights_to_another_pbx) {
    pbx_rig rig;
    const pbx_phone anna = rig.add_phone("anna", "10");
    const pbx_phone north = rig.add_phone("north", "7", {"<pseudo type='loc'/>"});
    rig.put_entry("nina", {{"h323", "nina"}, {"e164", "70"}, {"loc", "north"}});
    const fake_call_ptr here =
        ask_for(anna, "70",
                facility_list(fty_event_tarvelonics_pbx_control{}, fty_event_presence_subscribe{},
                              fty_event_monitor_group{"board"}));
    const fake_call_ptr there = north.call();
    there->answer();
    here->send_facility(fty_event_monitor_group{"board"});
    EXPECT_EQ(there->received(), "SIG_SETUP(FTY_NAME_IDENTIFICATION) SIG_FACILITY");
}

TEST(pbx_chats, go_to_the_application_that_accepts_them) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    const pbx_phone bobs_phone = rig.add_phone("bob", "20");
    watching_app anna, bob, bobs_other;
    rig.user("bob").im().add_info(bob);
    rig.user("bob").im().add_info(bobs_other);
    EXPECT_EQ(im_call(rig.user("anna"), anna, sig_party::from_text("55")), nullptr);

    pbx_im_session* chat = im_call(rig.user("anna"), anna, sig_party::from_text("bob"));
    chat->send(anna, {.message = "hello"});
    bob.session->accept(bob);
    bob.session->send(bob, {.message = "hi"});
    bob.session->send(bobs_other, {.message = "not his"});
    chat->remove_ep(anna);
    EXPECT_EQ(anna.heard(), "state1 state2 hi state0");
    EXPECT_EQ(bob.heard(), "chat(anna) hello state2 state0");
    EXPECT_EQ(bobs_other.heard(), "chat(anna) hello state0");
    EXPECT_FALSE(bobs_phone.call());
    EXPECT_EQ(rig.pbx().legs().count(), 0u);
}

TEST(pbx_chats, reach_phones_and_come_from_phones) {
    pbx_rig rig;
    rig.put_user("anna", "10");
    const pbx_phone bob = rig.add_phone("bob", "20");
    watching_app anna;
    pbx_im_session* chat = im_call(rig.user("anna"), anna, sig_party::from_text("20"));
    const fake_call_ptr in = bob.call();
    in->answer();
    chat->send(anna, {.message = "hello"});
    serial_queue_run();
    EXPECT_EQ(in->received(),
              "SIG_SETUP(FTY_IM_SETUP FTY_NAME_IDENTIFICATION) SIG_FACILITY(FTY_IM_MESSAGE)");
    EXPECT_EQ(rig.user("bob").calls().busy(), 0u);
    in->hang_up();
    EXPECT_EQ(anna.heard(), "state2 state0");

    rig.user("anna").im().add_info(anna);
    const fake_call_ptr out = ask_for(bob, "10", facility_list(fty_event_im_setup{}));
    anna.session->accept(anna);
    out->send_facility(fty_event_im_message{.message = "hi"});
    rig.delete_entry("anna");
    EXPECT_EQ(anna.heard(), "chat(bob) state2 hi state0");
    EXPECT_EQ(out->received(), "SIG_ALERT SIG_CONN SIG_REL");
}

} // namespace
