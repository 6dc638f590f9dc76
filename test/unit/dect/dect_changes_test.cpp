// Administrators change a DECT system while it runs. Its pages and calls must then be the same as
// after a restart, or its page must say that the change needs one.
#include "common/pbx/admin/listings.h"
#include "test/unit/dect/dect_office.h"
#include "test/unit/rig/dect/users_admin_client.h"
#include "test/unit/rig/disorder.h"

#include <regex>
#include <set>

namespace tarv_os {
namespace {

class changed_dect : public chance {
public:
    explicit changed_dect(unsigned seed) : chance(seed) {
        office_.kernel.random_step = 1;
        configure_codes();
    }

    void step() {
        using change = void (changed_dect::*)();
        (this->*pick<change>({&changed_dect::change_options, &changed_dect::change_codes,
                              &changed_dect::submit_settings, &changed_dect::replace_anna}))();
        run_for(5 * ticks_per_second);
    }

    void wind_up() {
        if (needs_restart_)
            return;
        run_for(200 * ticks_per_second);
        const std::map<std::string, std::string> changed = look();
        office_.stop();
        run_for(100);
        office_.start(line());
        configure_codes();
        run_for(200 * ticks_per_second);
        for (const auto& [what, now] : look())
            EXPECT_EQ(changed.at(what), now) << what << " after" << story_;
    }

private:
    // ---- Changes

    using options = std::set<std::string>;
    static std::string line_of(const options& chosen) {
        std::string all;
        for (const std::string& each : chosen)
            all += " /" + each;
        return all;
    }
    std::string line() const {
        return dect_system::master_options + std::string(over_sip_ ? "/prot SIP" : "") +
               line_of(options_);
    }
    void tell(const std::string& what) { story_ += "\n" + what; }
    void toggle(options& among, const char* option) {
        if (!among.erase(option))
            among.insert(option);
        tell(line_of(among));
    }

    // Without reg-system-password and verify-pbx-conn, which count only for new registrations.
    void change_options() {
        toggle(options_, pick({"auth-name", "check-cdpn", "discard-gk-display", "dtmf-as-keypad",
                               "em-reg-number 99", "enbloc", "enbloc-send-key", "id 7",
                               "int-num-len 2", "no-faststart", "no-h245-tunneling",
                               "prefix-ars 07", "prefix-int 07", "prefix-nat 07", "region-code 3",
                               "rejected-mode REJECTED", "response-timeout 4", "short-busy-tone"}));
        needs_restart_ |= !office_.update(line());
        EXPECT_EQ(str::contains(office_.command("xml-info"), "reset=\"true\""), needs_restart_);
    }
    void change_codes() {
        toggle(codes_, pick({"cfb *68*$#", "cfu *22*$#", "cfu0 .", "clr *01#", "dnd .",
                             "mwi-mode INTERROGATE-NOTIFY", "mwi-interrogate 99"}));
        configure_codes();
    }
    void configure_codes() const {
        EXPECT_TRUE(modman::cmd_cmdline(
            lib_string("DECT dectfty FTY 0 * DS MASTER - /enable%s", line_of(codes_)).c_str()));
    }
    void submit_settings() {
        const char* const form =
            pick({"form /ac 1234 /ac-mode USER", "form /coder.model G729A /coder.frame 40",
                  "form /disc-no-ct on /oem1 a", "form /display-leg-original on", "form /kp on",
                  "form /no-time-display on", "form /sys-mask ff /tones 4"});
        tell(form);
        users_admin_client(dynamic_cast<dectusers&>(office_.users())).command(form);
    }
    void replace_anna() {
        number_ = pick({"10", "11", "120"});
        const char *const name = pick({"anna", "ann"}), *const user = pick({"", " fake='77'"});
        tell(lib_string("%s %s%s", name, number_, user));
        if (one_in(3))
            office_.delete_entry("anna");
        run_for(pick({0, 50, 1000}));
        office_.put_entry("anna", {{"h323", name},
                                   {"e164", number_},
                                   {"pbx", lib_string("<user%s/>", user)},
                                   {"pbx", lib_string("<gw name='%s' ipei='%s' subs='01'/>",
                                                      office_.users().system_name(), ipei)}});
    }

    // ---- Pages, phones and calls

    static std::string lasting(const std::string& page) {
        static const std::regex changing(
            " (bhca-time|port|src|time|uptime)=\"[^\"]*\"|<(count|option|stats) [^>]*/>");
        return std::regex_replace(page, changing, "");
    }
    std::map<std::string, std::string> look() {
        std::map<std::string, std::string> all;
        for (const char* page : {"bc-regs", "endpoints", "xml-info", "xml-radios"})
            all[page] = lasting(office_.command(page));
        all["codes"] = office_.command("xml-info", "FTY");
        all["settings"] =
            users_admin_client(dynamic_cast<dectusers&>(office_.users())).command("xml-info");
        all["handsets"] = office_.kitchen.known_handsets();
        packet phones;
        xml_regs(phones, office_.pbx(), "", "", with_secrets::no);
        all["phones"] = lasting(phones.str());
        for (const char* dialled : {"20", "0720", "*21*30#", "*22*30#", "*00#", "*01#", "*42#"}) {
            all[std::string("anna dials ") + dialled] = anna_dials(dialled);
            all[std::string("bob calls anna after ") + dialled] = bob_calls_anna();
        }
        for (const char* off : {"*00#", "*01#", "#42#"})
            anna_dials(off);
        return all;
    }
    // Returns what the phone hears, and refuses its call.
    std::string heard_by(app_line& phone) {
        std::string heard = phone.listener.received();
        if (!str::contains(heard, "SIG_SETUP"))
            return heard;
        heard += lib_string(" from %n ", phone.offer().cgpn);
        phone.listener.send(sig_event_accept{.cause = cause_ie::of(cause_user_busy)});
        office_.wait(100);
        return heard;
    }
    std::string anna_dials(const char* number) {
        const fake_call_ptr anna = office_.kitchen.dial(ipei, number);
        if (!anna)
            return "refused";
        office_.wait(300);
        const std::string heard = heard_by(office_.bob) + anna->received();
        anna->hang_up();
        office_.wait(100);
        return heard;
    }
    std::string bob_calls_anna() {
        agreeing_party& bob = office_.dial(office_.bob, number_.c_str());
        std::string heard = heard_by(office_.carl);
        if (const fake_call_ptr anna = office_.kitchen.ringing(ipei)) {
            heard += lib_string("from %n ", anna->setup().cgpn) + anna->received();
            anna->alert();
            office_.wait(30);
            anna->hang_up(cause_call_rejected);
            office_.wait(100);
        }
        const std::string told = bob.call.received_until_release();
        str::contains(told, "SIG_REL") ? bob.call.close() : office_.hangs_up(bob);
        return heard + told;
    }

    static constexpr const char* ipei = dect_office::annas_handset;
    const bool over_sip_ = one_in(2);
    dect_office office_{over_sip_ ? "/prot SIP" : "",
                        over_sip_ ? dect_office::stacks::sip : dect_office::stacks::h323};
    options options_, codes_;
    std::string number_ = "10", story_;
    bool needs_restart_ = false;
};

} // namespace

TEST(dect_system, works_after_changes_as_after_a_restart) {
    play_at_random<changed_dect>(15, 4, {});
}

} // namespace tarv_os
