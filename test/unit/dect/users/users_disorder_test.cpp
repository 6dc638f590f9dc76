#include "test/unit/rig/dect/dect_users_rig.h"
#include "test/unit/rig/disorder.h"

namespace tarv_os {
namespace {

// Administrators, handsets and radios act at random.
class users_disorder : public chance {
public:
    explicit users_disorder(unsigned seed) : chance(seed) {}

    void step() {
        using deed = void (users_disorder::*)();
        (this->*pick<deed>({&users_disorder::write_user, &users_disorder::write_user,
                            &users_disorder::delete_user, &users_disorder::subscribe,
                            &users_disorder::subscribe, &users_disorder::log_out,
                            &users_disorder::log_in, &users_disorder::store,
                            &users_disorder::delete_handset, &users_disorder::add_radio,
                            &users_disorder::remove_radio, &users_disorder::ask_for_all,
                            &users_disorder::import_anonymous, &users_disorder::wait}))();
        if (one_in(2))
            run_for(1);
    }

    // The database and all radios must know each handset as the directory describes it.
    void wind_up() {
        run_for(10000);
        for (auto* each = rig_->users().handsets().next(""); each;
             each = rig_->users().handsets().next(each->ipei)) {
            const dectuser_if* user = each->get_user();
            EXPECT_EQ(each->is_anonymous(), !user);
            const std::string gw =
                user ? rig_->entry(std::string(user->address.cn.view())).values("pbx").back() : "";
            EXPECT_TRUE(!user || str::contains(gw, each->ipei)) << gw;
            const bool is_stored = rig_->vars.value("GW-DECT/PP", each->ipei.c_str()) != "(none)";
            EXPECT_FALSE(is_stored && user);
            EXPECT_TRUE(is_stored || user || each->subscription.empty());
        }
        for (const auto& [radio, copy] : rig_->master.radios)
            EXPECT_EQ(described(copy.handsets), described(rig_->known_handsets())) << radio;
        rig_.reset();
    }

private:
    std::string name() { return lib_string("User %u", below(6)); }
    std::string ipei() { return lib_string("00001000000%u", below(8)); }

    void write_user() {
        const size_t user = below(6);
        const std::string handset = one_in(3) ? "" : lib_string("ipei=\"%s\" subs=\"01\"", ipei());
        // Skips the change if another entry names the same handset, because then the handset would
        // belong to the first entry.
        for (size_t other = 0; other < 6 && !handset.empty(); ++other)
            if (str::contains(gw_of(lib_string("User %u", other)), handset.substr(0, 19)))
                return;
        rig_->put_dect_user(lib_string("User %u", user), std::to_string(10 + user),
                            handset + " ac=\"12\"");
    }
    std::string gw_of(const std::string& user) {
        const std::vector<std::string> values = rig_->entry(user).values("pbx");
        return values.empty() ? "" : values.back();
    }
    void delete_user() { rig_->delete_entry(name()); }
    void subscribe() {
        const octets key = one_in(3) ? octets() : octets("\1\2", 1 + below(2));
        rig_->users().radio_message(
            users_subscription{.ipei = ipei(), .login = one_in(2), .subscription = key}, below(4));
    }
    void log_out() { rig_->users().handsets().unassign_handset(ipei()); }
    void log_in() {
        rig_->users().keypad_login(party_number(0x80, ipei()),
                                   party_number(0x80, lib_string("*%u*12#", 10 + below(6))));
    }
    void store() {
        if (auto* handset = rig_->users().handsets().find(ipei()))
            rig_->users().handsets().store_handset_fc(handset->ipei, one_in(2) ? "cw" : "dnd");
    }
    void delete_handset() { rig_->users().handsets().delete_handset(ipei()); }
    void add_radio() {
        const context_t radio = ++last_radio_;
        rig_->master.radios[radio];
        rig_->users().radios().radio_registered(radio, dect_radios::kind::configured);
        rig_->users().radio_message(users_request{.all = true}, radio);
    }
    void remove_radio() {
        if (rig_->master.radios.empty())
            return;
        const context_t radio = one_of(rig_->master.radios).first;
        rig_->users().radios().radio_unregistered(radio);
        rig_->master.radios.erase(radio);
    }
    void ask_for_all() {
        if (!rig_->master.radios.empty())
            rig_->users().radio_message(users_request{.all = true},
                                        one_of(rig_->master.radios).first);
    }
    void import_anonymous() {
        const handset_entry handset{
            .ipei = ipei(), .subscription = octets("\3", 1), .time_stamp = below(2) * 0xffffffff};
        rig_->users().radio_message(
            users_handsets{.command = one_in(3) ? users_command::del_anon : users_command::add_anon,
                           .handsets = {handset}},
            0);
    }
    void wait() { run_for(static_cast<uint32_t>(below(3000))); }

    std::unique_ptr<dect_users_rig> rig_ = std::make_unique<dect_users_rig>();
    context_t last_radio_ = 0;
};

} // namespace

TEST(dectusers, agree_with_the_directory_after_random_changes) {
    play_at_random<users_disorder>(300, 60,
                                   {"dectuser", "dectendpoint", "dectradio_agent", "dectusers"});
}

} // namespace tarv_os
