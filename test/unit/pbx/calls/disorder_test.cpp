// Phones, applications and administrators act at random, networks fail, and observers end calls
// about which they are notified. Connected parties must hear each other. After all have hung up, no
// object may be left.
#include "common/pbx/routing/automatic/wakeup_clock.h"
#include "common/pbx/routing/pbx_transfering.h"
#include "common/pbx/routing/pickup.h"
#include "common/pbx/routing/transfer.h"
#include "common/pbx/users/group_peers.h"
#include "common/pbx/watch/monitors.h"
#include "test/unit/pbx/calls/office.h"
#include "test/unit/rig/disorder.h"

#include <list>

using namespace tarv_os;

namespace {

class pbx_disorder_players : chance {
public:
    explicit pbx_disorder_players(unsigned seed) : chance(seed) {
        for (size_t user = 0; user < std::size(names); ++user) {
            change_user(user);
            phones_.push_back(rig_.register_phone(names[user]));
        }
        rig_.put_user("mobility", "8", {"<pseudo type='mobility'/>"});
        constexpr context_t unknown = 1000000;
        // Calls from an endpoint that the PBX doesn't know.
        phones_.push_back({phones_[0].on, unknown});
    }

    void step() {
        rig_.phones().full = one_in(15);
        rig_.tones().full = one_in(15);
        switch (below(12)) {
        case 0:
        case 1:
            dial();
            break;
        case 2:
        case 3:
            application_acts();
            break;
        case 4:
            one_in(2) ? administer() : observe();
            break;
        case 5:
            rig_.wait(pick({1, 3, 15}));
            break;
        default:
            phone_acts();
        }
        serial_queue_run();
        for (pbx_connector_api* leg : rig_.pbx().legs().all())
            expect_sound(*leg);
    }

    void wind_up() {
        calm_ = true;
        rig_.phones().full = rig_.tones().full = false;
        for (const char* name : names)
            rig_.put_user(name, "", {});
        rig_.play_tones(); // a mobile's number may lead to an announcement, which must answer
        rig_.wait(200);    // until wake-up calls and recalls are over
        for (const pbx_connector_api* leg : rig_.pbx().legs().all())
            EXPECT_FALSE(is_forgotten(*leg)) << leg->state().name() << " " << leg->id();
        hang_up_phones();
        // By now, mobiles have been called again for parties on hold, or have been released.
        rig_.wait(1200);
        hang_up_phones();
        for (const fake_call_ptr& each : rig_.tones().open_calls())
            EXPECT_TRUE(each->is_over()) << "music for nobody";
        for (const fake_call_ptr& each : rig_.tones().open_calls())
            each->hang_up();
        observers_.clear();
        rig_.wait(3600); // until the last request for call completion has expired
    }

private:
    void hang_up_phones() {
        for (int round = 0; round < 5; ++round) { // the end of one call may begin another
            for (const fake_call_ptr& each : rig_.phones().open_calls())
                each->hang_up();
            for (const fake_call_ptr& each : rig_.tones().open_calls())
                if (each->is_over()) // its stack is slow to confirm the release
                    each->hang_up();
        }
    }

    static constexpr const char* names[] = {"anna", "bob", "carol", "line"};

    // Observes legs with all interfaces that the PBX offers, and occasionally ends an observation
    // or a call.
    struct meddler final : pbx_connector_info,
                           pbx_group_connector_info,
                           pbx_transfering_info,
                           pbx_dialog_info,
                           pbx_pickup_req_info {
        struct hook final : pbx_intercept {
            explicit hook(pbx_disorder_players& players) : players(players) {}
            bool intercept_xmit(event&) override { return act(); }
            bool intercept_recv(event&) override { return act(); }
            void new_state(uint16_t, const char*, bool) override { act(); }
            void leg_ended(pbx_connector_api& ended) override { players.meddle(ended); }
            bool act() {
                pbx_connector_api& own = *leg();
                if (players.one_in(20))
                    remove();
                players.meddle(own);
                return true;
            }
            pbx_disorder_players& players;
        };

        explicit meddler(pbx_disorder_players& players) : players(players) {}
        // Deleting the monitor may end a leg, which notifies this object. So it is deleted first.
        ~meddler() { monitor.reset(); }
        void told_of(pbx_connector_api& leg) {
            if (players.one_in(10))
                pbx_connector_info::stop_observing();
            if (players.one_in(10))
                monitor.reset();
            players.meddle(leg);
        }
        void connector_added(pbx_connector_api& leg, const leg_start&) override {
            leg.intercepts().make<hook>(players);
            told_of(leg);
        }
        void connector_deleted(pbx_connector_api& leg) override { told_of(leg); }
        void group_connector_added(pbx_connector_api& leg, const leg_start&) override {
            told_of(leg);
        }
        void transfer_added(pbx_connector_api& leg) override { told_of(leg); }
        void transfer_removed(pbx_connector_api& leg) override { told_of(leg); }
        void monitor_state(const endpoint_addr&, bool, uint32_t) override {}
        void dialog_added(pbx_connector_api& leg, bool) override { told_of(leg); }
        void dialog_deleted(pbx_connector_api& leg) override { told_of(leg); }
        void pickup_result(bool) override { request.reset(); }

        pbx_disorder_players& players;
        monitor_handle monitor;
        std::unique_ptr<pbx_pickup_req> request;
    };

    static bool is_forgotten(const pbx_connector_api& leg) {
        return leg.marks().is_ordinary && !leg.released() && !leg.links().far_leg() &&
               !pbx_transfering::of(leg);
    }

    // Expects that a leg is connected to the audio of its peer, or to music if one of the two has
    // the other on hold.
    static void expect_sound(pbx_connector_api& leg) {
        pbx_connector_api* peer = leg.links().peer();
        const auto talks = [](const pbx_connector_api* each) {
            return each && each->marks().is_ordinary && each->marks().has_media &&
                   !each->released() && each->is_media_end() &&
                   each->state().is(call_state::connected);
        };
        if (!talks(&leg) || !talks(peer))
            return;
        const pbx_connector_api* heard = leg.media().partner();
        const bool is_alone = leg.marks().holds_by_pbx || peer->marks().holds_by_pbx;
        EXPECT_TRUE(is_alone ? !heard || heard->marks().plays_tone : heard == peer)
            << leg.id() << (leg.marks().holds_by_pbx ? " holds" : "") << " hears "
            << (heard ? static_cast<int>(heard->id()) : -1) << " not " << peer->id()
            << (peer->marks().holds_by_pbx ? ", which holds" : "");
    }

    std::string any_number() {
        return pick({"10", "20", "30", "0555", "10", "20", "30", "2", "99"});
    }
    sig_party any_party() { return sig_party::from_text(any_number()); }
    pbx_user* any_user() { return rig_.pbx().users().find_user_by_cn(one_of(names)); }
    pbx_connector_api* any_leg() {
        std::vector<pbx_connector_api*> legs = rig_.pbx().legs().all();
        return legs.empty() ? nullptr : one_of(legs);
    }

    void meddle(pbx_connector_api& leg) {
        if (calm_ || !one_in(15))
            return;
        pbx_connector_api* victim = one_in(2) ? &leg : any_leg();
        if (victim)
            one_in(3) ? victim->end() : victim->release();
    }

    std::string any_trunk() {
        std::string element = lib_string(
            "<pseudo type='trunk' auto-hangup='true' %s>",
            pick({"", "fake-conn='true'", "int-loopback='true'", "diverting='1' no-name='1'"}));
        for (const char* name : {"loopback", "incomplete", "invalid", "no-resp", "busy", "rej"})
            if (one_in(2))
                element += lib_string("<%s e164='%s'/>", name, any_number());
        return element + "</pseudo>";
    }

    void change_user(size_t user) {
        std::vector<std::string> values{lib_string(
            "<user %s/>",
            user == 3 ? "type='gw'" : pick({"", "gi='all'", "busy-out='0'", "busy-out='1'"}))};
        for (const char* value :
             {"<cd type='cfu'><ep e164='#'/></cd>", "<cd type='cfb'><ep e164='#'/></cd>",
              "<cd type='cfnr'><ep e164='#'/></cd>", "<fork e164='#'/>",
              "<fork e164='#' delay='2'/>", "<fork e164='#' mobility='mobility'/>",
              "<wakeup h='7' num='#' retry='1'/>"}) {
            std::string filled = value;
            if (one_in(4))
                values.push_back(filled.replace(filled.find('#'), 1, any_number()));
        }
        if (user == 3 && one_in(2))
            values.push_back(any_trunk());
        if (user == 2 && one_in(3))
            values.push_back(pick({"<pseudo type='bool' bool-man='1'/>",
                                   "<pseudo type='bool'><ext-announce e164='20'/></pseudo>"}));
        if (!one_in(4))
            values.push_back("<grp name='all' mode='active'/>");
        rig_.put_user(names[user], user == 3 ? "0" : lib_string("%u0", user + 1), values);
    }

    void administer() {
        const size_t user = below(std::size(names));
        if (one_in(5))
            return rig_.delete_entry(names[user]);
        if (one_in(5))
            return rig_.stack().unregister(one_of(phones_).reference);
        change_user(user);
        if (one_in(2))
            phones_.push_back(rig_.register_phone(names[user]));
    }

    void observe() {
        if (!observers_.empty() && one_in(4))
            return observers_.pop_front();
        pbx_user* user = any_user();
        if (!user)
            return;
        meddler& added = observers_.emplace_back(*this);
        user->calls().add_connector_info(added);
        user->calls().add_transfering_info(added);
        user->peers().add_group_connector_info(added);
        added.monitor = monitor_dialog(*user, added, any_party());
    }

    void dial() {
        std::vector<event> facilities;
        if (const pbx_connector_api* wanted = any_leg(); wanted && one_in(5))
            facilities.emplace_back(fty_event_cp_pick_direct{wanted->ids().call});
        else if (one_in(8))
            facilities.emplace_back(fty_event_ct_setup{identity_});
        const bool has_media = !facilities.empty() || !one_in(6);
        if (!has_media)
            facilities.push_back(one_in(2) ? event(fty_event_dialog_info_subscribe{})
                                           : any_word_on_completion());
        sig_event_setup setup = pbx_phone::setup_to(any_number(), std::move(facilities));
        if (!has_media)
            setup.media = {};
        setup.sending_complete = one_in(2);
        one_of(phones_).dial(std::move(setup));
    }

    event any_word_on_completion() {
        switch (below(8)) {
        case 0:
            return fty_event_cc_suspend{};
        case 1:
            return fty_event_cc_resume{};
        case 2:
            return fty_event_cc_cancel{};
        case 3:
            return fty_event_cc_exec_possible{};
        default:
            return fty_event_cc_request{
                .no_reply = one_in(2), .party_a = any_party(), .retain_signalling = one_in(2)};
        }
    }

    void phone_acts() {
        std::vector<fake_call_ptr> calls = (one_in(8) ? rig_.tones() : rig_.phones()).open_calls();
        if (calls.empty())
            return;
        fake_call& call = *one_of(calls);
        call.slow = one_in(4);
        call.unreachable = one_in(20);
        const bool called = !call.events.empty() && call.events[0].is<sig_event_setup>();
        switch (below(called ? 16 : 10)) {
        case 0:
            return call.hang_up(
                pick({cause_normal, cause_user_busy, cause_no_answer, cause_no_circuit}));
        case 1:
            return call.send(sig_event_disc{.in_band_info = one_in(2)});
        case 2:
            return call.send(sig_event_info{.cdpn = party_number::from_text("0")});
        case 3:
            return call.send_facility(one_in(2) ? event(fty_event_hold_notify{})
                                                : event(fty_event_retrieve_notify{}));
        case 4:
            call.send_facility(fty_event_ct_identify{});
            if (str::contains(call.received(), "IDENTIFY_RESULT"))
                identity_ = call.last<fty_event_ct_identify_result>().id;
            return;
        case 5:
        case 6:
            return call.send_facility(fty_event_ct_initiate{identity_, any_party().number});
        case 7:
            return call.send_facility(
                one_in(2) ? event(fty_event_cp_park{})
                          : event(fty_event_diversion_callreroute{.called = {any_party().number}}));
        case 8:
            call.press('1');
            return call.send(sig_event_channels{.media = app_media(channels_command::proposal)});
        case 9:
            return call.send_facility(any_word_on_completion());
        case 10:
            return call.send(sig_event_alert{.media = app_media(channels_command::select)});
        case 11:
            return call.send(sig_event_conn{}); // an answer without media rejects the offer
        default:
            return call.answer();
        }
    }

    void application_acts() {
        pbx_connector_api *leg = any_leg(), *other = any_leg();
        pbx_user* user = any_user();
        if (!leg || !user)
            return;
        switch (below(7)) {
        case 0:
            return leg->hold_request();
        case 1:
            return leg->retrieve_request();
        case 2:
            return void(park(*leg, *user));
        case 3:
            return void(transfer(*leg, *other));
        case 4:
            if (leg->marks().is_ordinary && leg->links().peer_or_caller())
                redirect(*leg->links().peer_or_caller(), *user, any_party());
            return;
        case 5:
            return void(rig_.pbx().wakeups().run_wakeup(*user, "7"));
        default:
            if (!observers_.empty())
                observers_.back().request =
                    std::make_unique<pbx_pickup_req>(*user, observers_.back(), pickup_selector{});
        }
    }

    office rig_;
    std::vector<pbx_phone> phones_;
    std::list<meddler> observers_;
    uint32_t identity_ = 0;
    bool calm_ = false;
};

} // namespace

TEST(pbx_disorder, leaves_no_leg_and_no_user_busy) {
    play_at_random<pbx_disorder_players>(
        300, 150,
        {"pbx_connector", "call_attempt", "pbx_trunk_call", "pbx_transfering", "pbx_dialtone",
         "pbx_parked", "pbx_automatic_call", "pbx_bool_call", "pbx_bool_api_conn", "pbx_gi_call",
         "pbx_gi_send", "pbx_cc_monitor", "pbx_mobility_cc", "pbx_mobility_call"});
}
