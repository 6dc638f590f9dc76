// Administrators change a PBX while it runs, with its commands, its options, and in the directory.
// Its pages and calls must then be the same as after a restart.
#include "common/pbx/admin/listings.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_table.h"
#include "test/unit/rig/disorder.h"
#include "test/unit/rig/pbx_admin_client.h"
#include "test/unit/rig/web_admin_client.h"

#include <regex>
#include <set>

namespace tarv_os {
namespace {

class changed_pbx : public chance {
public:
    explicit changed_pbx(unsigned seed) : chance(seed) {
        rig_.kernel.random_step = 1;
        for (const char* name : names)
            rig_.put_user(name, std::string("2") + name[1]);
        register_phones();
    }

    void step() {
        using change = void (changed_pbx::*)();
        (this->*pick<change>({&changed_pbx::command_object, &changed_pbx::command_object,
                              &changed_pbx::command_limits, &changed_pbx::submit_form,
                              &changed_pbx::write_entry, &changed_pbx::change_options}))();
        run_for(pick({0, 1, 500}));
    }

    void wind_up() {
        run_for(10);
        const std::map<std::string, std::string> changed = look();
        configure("");
        configure(line());
        phones_.clear();
        for (const auto& [what, now] : look())
            EXPECT_EQ(changed.contains(what) ? changed.at(what) : "nothing", now)
                << what << " after" << story_;
    }

private:
    // ---- Changes

    void tell(const std::string& what) { story_ += "\n" + what; }
    std::string some(std::initializer_list<const char*> among) {
        std::string all;
        for (const char* each : among)
            if (one_in(6))
                all += each;
        return all;
    }
    std::string attributes() {
        return some({" busy-out='1'", " cd-filter='f'", " cfnr='5'", " config='u4'", " dn='X'",
                     " dnd='true'", " email='.;m'", " fake='99'", " filter='f'", " gi='g'",
                     " hide='true'", " loc='u3'", " node='u3'", " pwd='secret'", " text='t'"});
    }
    std::string elements() { // one per line, as a user's entry in the directory has them
        return some({"<allow name='u1' dialog='true'/>\n",
                     "<cd type='cfb' bool='u2'><ep e164='22'/></cd>\n",
                     "<cd type='cfnr'><ep e164='23'/></cd>\n",
                     "<cd type='cfu'><ep e164='24'/></cd>\n", "<fork e164='21' delay='2'/>\n",
                     "<grp name='g' mode='active'/>\n", "<presence c='tel:' a='away'/>\n",
                     "<wakeup h='23' m='5'/>\n"}) +
               pick({"", "", "", "", "<pseudo type='bool' bool-man='1'/>",
                     "<pseudo type='conference'/>", "<pseudo type='config'/>",
                     "<pseudo type='loc'/>", "<pseudo type='mobility'/>",
                     "<pseudo type='trunk'><loopback e164='21'/></pseudo>"});
    }
    void command(const std::string& words) {
        tell(words);
        pbx_admin_client(rig_).command(words);
    }
    void command_object() {
        const char* const name = one_of(names);
        const char* const what = pick({"add", "add-attrib", "del-attrib", "modify"});
        if (one_in(8))
            return command(lib_string("<del><user cn='%s'/></del>", name));
        command(lib_string("<%s><user cn='%s' h323='%s%s' e164='2%c%s'%s>%s</user></%s>", what,
                           name, name, pick({"", "", "x"}), name[1], pick({"", "", "5"}),
                           attributes(), elements(), what));
    }
    void command_limits() {
        command(pick({"<add><filter name='f'><dest e164='2' next='nok'/></filter></add>",
                      "<add><filter name='f'><dest e164='21' next='ok'/></filter></add>",
                      "<del><filter name='f'/></del>",
                      "<add><access><net addr='192.0.2.0' mask='255.255.255.0'/></access></add>",
                      "<add><access><net addr='10.0.0.0' mask='255.0.0.0'/></access></add>",
                      "<del><access/></del>"}));
    }
    void submit_form() {
        const std::string form =
            pick({"submit-cfs /type cfu /e164 24 /bool u2 /cd-src /cd-end", "submit-cfs",
                  "submit-forks /e164 22 /delay 3 /fork", "submit-forks",
                  "submit-groups /grp-name g /grp-active on /grp", "submit-groups",
                  "submit-object /dnd on", "submit-object /node u3 /loc u3",
                  "submit-object /pwd secret /pwd1 secret",
                  "submit-allows /allow.name u1 /allow.dialog on /allow",
                  "submit-object /busy-out 1 /text x"});
        const std::string name = one_of(names);
        const pbx_user* const user = rig_.pbx().users().find_user_by_cn(name);
        if (!user)
            return;
        tell(form + " " + name);
        web_admin_client(rig_).command(
            lib_string("%s /cn %s /guid %H", form, name, user->record().guid));
    }
    void write_entry() { // by another program
        const char* const name = one_of(names);
        if (one_in(5)) {
            tell(lib_string("%s is deleted", name));
            return rig_.delete_entry(name);
        }
        std::vector<ldap_attribute> values{{"e164", std::string("2") + name[1]}};
        const std::string user = "<user" + attributes() + "/>\n" + elements();
        for (const std::string_view each : str::split(user, '\n'))
            values.push_back({"pbx", std::string(each)});
        tell(lib_string("%s is %s", name, user));
        rig_.put_entry(name, values);
    }
    void change_options() {
        const std::string option =
            pick({"/alert-presence", "/cfnr 5", "/gk-domain", "/incomplete 2", "/int-no-clir",
                  "/no-ext-transfer", "/reg-unknown", "/tones 10", "/_access-online"});
        if (!options_.erase(option))
            options_.insert(option);
        tell(line());
        EXPECT_TRUE(configure(line()));
    }
    std::string line() const {
        std::string all = "/mode master";
        for (const std::string& each : options_)
            all += " " + each;
        return all;
    }
    bool configure(const std::string& options) {
        const std::string start = rig_.pbx().instances().dyn_start_format("PBX0");
        const bool taken =
            rig_.pbx().module().update(packet(start + options + " /gk-id pbx.example"));
        serial_queue_run();
        return taken;
    }

    // ---- Phones, pages and calls

    // Each phone keeps the name that it is configured with. Phones that are registered repeat their
    // registration, as a protocol stack does when the PBX verifies them.
    void register_phones() {
        uint16_t port = 0;
        for (const char* name : names) {
            pbx_phone& phone = phones_[name];
            const bool is_known = rig_.pbx().registrations().find(phone.reference);
            phone = {&rig_.phones(),
                     rig_.stack().admit(name, {.addr = ip_addr::v4(192, 0, 2, 9),
                                               .port = ++port,
                                               .verify = is_known,
                                               .refreshed = is_known ? phone.reference : 0})};
        }
    }
    std::map<std::string, std::string> look() {
        // Twice, because a phone may be another PBX, with users of its own.
        for (int rounds = 0; rounds < 2; ++rounds)
            register_phones();
        pbx_api& pbx = rig_.pbx();
        std::map<std::string, std::string> all;
        static const std::regex guid(" guid=\"[^\"]*\"");
        const auto add = [&](const char* name, const auto& write) {
            packet page;
            write(page);
            all[name] = std::regex_replace(page.str(), guid, "");
        };
        add("users",
            [&](packet& to) { xml_users(to, pbx, "", user_view::effective, with_secrets::no); });
        add("entries",
            [&](packet& to) { xml_users(to, pbx, "", user_view::stored, with_secrets::no); });
        add("phones", [&](packet& to) { xml_regs(to, pbx, "", "", with_secrets::no); });
        add("nodes", [&](packet& to) { xml_locs(to, pbx, ""); });
        add("filters", [&](packet& to) { xml_filters(to, pbx, ""); });
        add("booleans", [&](packet& to) { xml_bools(to, pbx, ""); });
        add("templates", [&](packet& to) { xml_templates(to, pbx, ""); });
        for (const auto& [name, phone] : phones_)
            for (const char* number : {"21", "22", "23", "24", "245", "021"})
                if (phone.reference)
                    all[name + " dials " + number] = call(phone, number);
        return all;
    }
    // Rings for a while at all phones that are called. Returns all that they and the caller hear.
    std::string call(const pbx_phone& from, const char* number) {
        std::string heard;
        const fake_call_ptr caller = from.dial(number);
        std::vector<fake_call_ptr> rung;
        for (int round = 0; caller && round < 3; ++round) {
            for (const auto& [name, phone] : phones_)
                while (const fake_call_ptr called = phone.reference ? phone.call() : nullptr) {
                    if (!called->setup().media.channel) { // it reports the calls of a group
                        called->answer();
                        continue;
                    }
                    heard += lib_string(" %s from %n", name, called->setup().cgpn);
                    called->alert();
                    rung.push_back(called);
                }
            run_for(8 * ticks_per_second);
            heard += "; " + caller->received();
        }
        if (caller)
            caller->hang_up();
        for (const fake_call_ptr& called : rung)
            called->hang_up();
        run_for(50);
        return heard;
    }

    static constexpr const char* names[] = {"u1", "u2", "u3", "u4"};
    web_admin_rig rig_;
    std::map<std::string, pbx_phone> phones_;
    std::set<std::string> options_;
    std::string story_;
};

} // namespace

TEST(pbx_module, works_after_changes_as_after_a_restart) {
    play_at_random<changed_pbx>(30, 8, {});
}

} // namespace tarv_os
