// Registrations at the PBX: which are permitted, to which user they belong, and how they end.
#include "common/pbx/admin/pbx_secrets.h"
#include "common/pbx/legs/pbx_connector_api.h"
#include "common/pbx/record/record_xml.h"
#include "common/pbx/registrar/registrar.h"
#include "common/pbx/registrar/voip_interfaces.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_calls.h"
#include "common/pbx/users/user_registrations.h"
#include "common/voip/fty_event.h"
#include "common/voip/ph_event.h"
#include "test/unit/rig/pbx_admin_client.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

constexpr ip_addr phone_addr = ip_addr::v4(192, 0, 2, 9);

struct registrar_rig : pbx_rig {
    explicit registrar_rig(const std::string& options = {}) : pbx_rig(options) {
        pbx().secrets().create("pbx-secret");
    }
    std::string with_password(const char* password) {
        return lib_string("<user pwd='%s'/>", hex_of_bytes(*pbx().secrets().encipher(password)));
    }
    event_recorder<>& gatekeeper() { return stack().gatekeeper; }
    void tell(event e) {
        std::ignore = gatekeeper().received();
        gatekeeper().send_bound(std::move(e));
        serial_queue_run();
    }

    // Returns the password that the endpoint must use, "-" if it is refused, or the address to
    // which it is redirected.
    std::string discover(const char* alias) {
        ras_event_discovery discovery{.context = 5, .addr = phone_addr};
        if (sig_party::from_text(alias).name)
            alias_list_put_h323(discovery.alias, alias);
        else
            alias_list_put_e164(discovery.alias, alias);
        tell(discovery);
        if (gatekeeper().received() == "RAS_DISCOVERY_CONFIRM")
            return std::string(
                byte_view(gatekeeper().last<ras_event_discovery_confirm>().password).characters());
        const ip_addr other = gatekeeper().last<ras_event_discovery_reject>().addr;
        return ip_addr_is_any(other) ? "-" : lib_string("%a", other);
    }
    // Returns "user/device", or "-" if there is no such registration.
    std::string owner_of(context_t reference) {
        const pbx_registration* found = pbx().registrations().find(reference);
        return found ? found->user().cn() + "/" + found->endpoint().hw : "-";
    }
    std::string admit(const char* alias, bool authenticated, const ip_addr& from = phone_addr) {
        return owner_of(
            stack().admit(alias, {.addr = from, .port = 5060, .authenticated = authenticated}));
    }
    // The stack repeats a phone's registration because the PBX wants to verify it.
    context_t repeat(const char* alias, const pbx_phone& phone) {
        return stack().admit(
            alias,
            {.addr = phone_addr, .verify = true, .authenticated = 1, .refreshed = phone.reference});
    }
};

TEST(pbx_registrar, decides_who_may_register) {
    registrar_rig rig;
    rig.put_user("open", "10");
    rig.put_user(
        "anna", "20",
        {rig.with_password("secret"), "<device hw='desk'/>", "<device hw='box' admin='true'/>"});
    rig.put_user("bare", "30", {"<user no-dev='true'/>"});
    // A password enciphered with another key.
    rig.put_user("foreign", "40", {"<user pwd='" + std::string(48, '7') + "'/>"});
    rig.put_user("staff", "", {"<pseudo type='config'/>"});
    rig.put_entry("_ADMIN_", {{"h323", "admin"}});
    rig.put_user("north", "7", {"<pseudo type='loc'/>"});
    rig.stack().admit("north", {.addr = ip_addr::v4(192, 0, 2, 70)});
    rig.put_entry("nina", {{"h323", "nina"}, {"loc", "north"}});
    rig.put_entry("sven", {{"h323", "sven"}, {"loc", "south"}});

    const struct {
        const char *alias, *asked, *without_password, *with_password;
    } cases[] = {
        {"open", "", "open/open", "open/open"},
        {"10", "", "open/open", "open/open"},
        {"ANNA", "secret", "-", "anna/anna"},
        {"anna@pbx.example", "secret", "-", "anna/anna"},
        {"desk", "secret", "-", "anna/desk"},
        {"20", "secret", "-", "anna/anna"},
        {"box", "pbx-secret", "-", "anna/box"},
        {"bare", "", "bare/", "bare/"},
        {"_MOH_", "pbx-secret", "-", "_MOH_/"},
        {"._standby", "pbx-secret", "-", "_STANDBY_/"},
        {"sven", "", "sven/sven", "sven/sven"}, // the PBX of Sven's location is down
        {"nina", "192.0.2.70", "-", "-"},
        {"foreign", "-", "-", "-"},
        {"staff", "-", "-", "-"},
        {"admin", "-", "-", "-"},
        {"_UNKNOWN_", "-", "-", "-"},
        {"_HTTP_", "-", "-", "-"},
        {"nobody", "-", "-", "-"},
        {"2", "-", "-", "-"},
    };
    for (const auto& [alias, asked, without_password, with_password] : cases) {
        EXPECT_EQ(rig.discover(alias), asked) << alias;
        EXPECT_EQ(rig.admit(alias, false), without_password) << alias;
        EXPECT_EQ(rig.admit(alias, true), with_password) << alias;
    }
    // A certificate proves only the first name.
    for (const auto& [certified, owner] : {std::pair("anna", "anna/anna"), {"bare", "-"}}) {
        ras_event_registration request{.addr = phone_addr,
                                       .authenticated = ras_proof::by_certificate};
        alias_list_put_h323(request.alias, certified);
        EXPECT_EQ(rig.owner_of(rig.stack().admit("desk", std::move(request))), owner);
    }
    EXPECT_EQ(rig.admit("desk", false, str::to_ip("::1").address), "anna/desk");
    const auto& confirm = rig.gatekeeper().last<ras_event_registration_confirm>();
    EXPECT_EQ(confirm.sig, &rig.phones());
    EXPECT_EQ(alias_list_entries(confirm.alias),
              (std::vector{alias_entry::of_name(u"anna"), {alias_type::e164, "20"}}));
}

TEST(pbx_registrar, obeys_the_access_lists) {
    registrar_rig rig;
    rig.add_phone("anna", "10");
    std::ignore = rig.gatekeeper().received();
    rig.put_entry(
        "_ADMIN_",
        {{"pbx", "<access><net addr='192.0.2.0' mask='255.255.255.0'/></access>"},
         {"pbx", "<access-pwd><net addr='198.51.100.0' mask='255.255.255.0'/></access-pwd>"}});
    EXPECT_EQ(rig.gatekeeper().received(), ""); // the lists admit Anna's phone
    EXPECT_EQ(rig.admit("anna", false), "anna/anna");
    EXPECT_EQ(rig.admit("anna", false, ip_addr::v4(198, 51, 100, 1)), "-");
    EXPECT_EQ(rig.admit("anna", true, ip_addr::v4(198, 51, 100, 1)), "anna/anna");
    EXPECT_EQ(rig.admit("anna", true, ip_addr::v4(203, 0, 113, 1)), "-");
    EXPECT_EQ(rig.admit("anna", false, str::to_ip("2001:db8::ffff:192.0.2.1").address), "-");
}

TEST(pbx_registrar, assigns_an_unknown_phone_to_the_user_who_claims_it) {
    registrar_rig rig("/reg-unknown");
    const pbx_phone desk = rig.register_phone("desk"), other = rig.register_phone("other");
    EXPECT_EQ(rig.owner_of(desk.reference), "_UNKNOWN_/");
    std::ignore = rig.gatekeeper().received();

    rig.put_user("anna", "10", {"<device hw='Desk'/>"});
    EXPECT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY");
    EXPECT_EQ(rig.repeat("desk", desk), desk.reference);
    EXPECT_EQ(rig.owner_of(desk.reference), "anna/Desk");

    // The phone has proved its identity before, but not with Bob's new password.
    rig.put_user("bob", "20", {rig.with_password("secret"), "<device hw='other'/>"});
    EXPECT_EQ(rig.repeat("other", other), 0u);
    EXPECT_TRUE(rig.gatekeeper().last<ras_event_registration_reject>().verify);
    EXPECT_EQ(rig.pbx().registrations().count(), 1u);
}

// The stack would forget the call if the phone's names changed.
TEST(pbx_registrar, a_phone_in_a_call_gets_the_number_of_its_new_user_later) {
    registrar_rig rig("/reg-unknown");
    const pbx_phone desk = rig.register_phone("desk"), bob = rig.add_phone("bob", "20");
    const fake_call_ptr out = desk.dial("20"), in = bob.call();
    in->answer();
    rig.put_user("anna", "10", {"<device hw='desk'/>"});
    const auto names = [&] {
        rig.repeat("desk", desk);
        const auto& confirm = rig.gatekeeper().last<ras_event_registration_confirm>();
        return alias_list_entries(confirm.alias).size();
    };
    EXPECT_EQ(names(), 1u);
    EXPECT_EQ(names(), 1u);
    std::ignore = rig.gatekeeper().received();
    in->hang_up();
    EXPECT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY");
    EXPECT_EQ(names(), 2u);
}

TEST(pbx_registrar, a_phone_stays_for_a_call_but_not_for_its_lamps) {
    for (const bool talks : {true, false}) {
        registrar_rig rig;
        const pbx_phone anna = rig.add_phone("anna", "10");
        rig.add_phone("bob", "20");
        rig.add_phone("south", "8", {"<pseudo type='loc'/>"});
        sig_event_setup setup = pbx_phone::setup_to("20");
        if (!talks)
            setup = {.cdpn = setup.cdpn,
                     .facilities = {{event_to_packet(fty_event_dialog_info_subscribe{})}}};
        const fake_call_ptr call = anna.dial(std::move(setup));
        ASSERT_FALSE(call->is_over());
        rig.put_entry("anna", {{"h323", "anna"}, {"e164", "10"}, {"loc", "south"}});
        EXPECT_EQ(rig.repeat("anna", anna) != 0, talks);
    }
}

TEST(pbx_registrar, verifies_a_phone_each_time_its_user_is_read) {
    registrar_rig rig;
    rig.add_phone("anna", "10");
    std::ignore = rig.gatekeeper().received();

    rig.put_user("anna", "10");
    EXPECT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY");
    rig.user("anna").rewrite([](user_record& record) {
        record.dn = "Anna";
        return true;
    });
    EXPECT_EQ(rig.gatekeeper().received(), "");
    serial_queue_run(); // The directory reports the changed entry, and the PBX reads it once more.
    EXPECT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY RAS_REGISTRATION_VERIFY");
}

TEST(pbx_registrar, a_new_password_of_the_pbx_unregisters_its_own_devices) {
    registrar_rig rig;
    rig.put_user("anna", "20", {"<device hw='desk'/>", "<device hw='box' admin='true'/>"});
    rig.admit("desk", true);
    const context_t box = rig.stack().admit("box", {.addr = phone_addr, .authenticated = 1});
    EXPECT_EQ(rig.owner_of(box), "anna/box");
    std::ignore = rig.gatekeeper().received();

    rig.pbx().secrets().create("renewed");
    serial_queue_run();
    // The only message is for the device that uses the PBX's password.
    EXPECT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY");
    EXPECT_EQ(
        rig.stack().admit(
            "box", {.addr = phone_addr, .verify = true, .authenticated = 1, .refreshed = box}),
        0u);
}

TEST(pbx_registrar, ends_the_registrations_of_a_deleted_device_or_user) {
    registrar_rig rig;
    rig.put_user("anna", "10", {"<device hw='desk'/>"});
    rig.put_user("bob", "20");
    rig.admit("desk", false);
    rig.admit("bob", false); // another line of the same phone
    rig.admit("bob", false, {});
    const auto unregisters = [&] {
        return rig.gatekeeper().last<ras_event_registration_verify>().unregister;
    };

    rig.put_user("anna", "10");
    EXPECT_TRUE(rig.user("anna").registrations().empty());
    EXPECT_FALSE(unregisters());

    rig.gatekeeper().forget();
    rig.delete_entry("bob");
    ASSERT_EQ(rig.gatekeeper().received(), "RAS_REGISTRATION_VERIFY RAS_REGISTRATION_VERIFY");
    // An event without an address goes to all endpoints, so it must not unregister them.
    for (const event& e : rig.gatekeeper().events) {
        const auto& verify = *e.as<ras_event_registration_verify>();
        EXPECT_EQ(verify.unregister, !ip_addr_is_any(verify.addr));
    }
    EXPECT_EQ(rig.pbx().registrations().count(), 0u);
}

TEST(pbx_registrar, ends_the_calls_of_a_phone_that_it_turns_away) {
    registrar_rig rig;
    rig.put_user("anna", "10", {rig.with_password("old"), "<device hw='desk'/>"});
    const auto register_phone = [&](const char* hw, context_t before = 0) {
        return pbx_phone{&rig.phones(), rig.stack().admit(hw, {.addr = phone_addr,
                                                               .verify = before != 0,
                                                               .authenticated = 1,
                                                               .refreshed = before})};
    };
    const pbx_phone desk = register_phone("desk"), cell = register_phone("anna"),
                    tablet = register_phone("anna");
    rig.add_phone("bob", "20").dial("10");
    const fake_call_ptr at_desk = desk.call(), at_cell = cell.call();

    rig.put_user("anna", "10", {rig.with_password("old")});
    EXPECT_TRUE(at_desk->is_over());
    EXPECT_FALSE(at_cell->is_over());
    at_cell->answer();

    const fake_call_ptr of_tablet = tablet.dial("20");
    rig.put_entry("_ADMIN_", {{"pbx", "<access><net addr='10.0.0.0' mask='255.0.0.0'/></access>"}});
    EXPECT_EQ(register_phone("anna", cell.reference).reference, 0u);
    EXPECT_TRUE(at_cell->is_over());
    EXPECT_FALSE(of_tablet->is_over());
}

TEST(pbx_registrar, provisions_phones) {
    registrar_rig rig;
    const auto provisioned = [&] {
        std::string sent;
        for (const event& e : std::exchange(rig.gatekeeper().events, {}))
            if (const auto* data = e.as<ras_event_tarvelonics_data>())
                sent += lib_string("%u:%s ", data->cmd, data->data.str());
        return sent;
    };
    rig.put_user("all", "", {"<pseudo type='config'/>", "<phone a=\"0\"/>"});
    rig.put_user("staff", "",
                 {"<user phone-config='true' config='all'/>", "<pseudo type='config'/>",
                  "<phone a=\"1\"/>"});
    rig.add_phone("plain", "20", {"<phone/>"});
    const pbx_phone anna =
        rig.add_phone("anna", "10", {"<user config='staff'/>", "<phone b=\"2\"/>"});
    // Of two values for one setting, the phone uses the last.
    EXPECT_EQ(provisioned(), "1:<phone a=\"0\"/><phone a=\"1\"/><phone b=\"2\"/> 2: ");

    rig.put_entry("anna", {{"dn", "Anna"}});
    EXPECT_EQ(provisioned(), "");
    rig.gatekeeper().send_bound(
        ras_event_tarvelonics_data{anna.reference, packet("<add_profile name='work'/>"), 3});
    serial_queue_run();
    EXPECT_EQ(provisioned(), "2:<profile id=\"1\" name=\"work\"/> ");
}

TEST(pbx_registrar, registers_at_another_pbx_for_a_device) {
    registrar_rig rig;
    rig.put_user("anna", "10",
                 {rig.with_password("secret"), "<grp name='sales' mode='active'/>",
                  "<device hw='far'><reg prim='192.0.2.50' gk-id='far.example'/></device>"});
    const pbx_phone bob = rig.add_phone("bob", "20", {"<grp name='sales'/>"});
    fake_signaling& far = *rig.stack().signalings.at(1);
    EXPECT_STREQ(far.name(), "PBX-OUT-REG");
    EXPECT_EQ(far.config.addr, ip_addr::v4(192, 0, 2, 50));
    EXPECT_EQ(byte_view(far.config.key).characters(), "secret");
    EXPECT_EQ(bob.dial("10")->cause(), 20);

    far.send_bound(ras_event_registration_up{.addr = far.config.addr});
    const fake_call_ptr out = far.offer(pbx_phone::setup_to("20"));
    const fake_call_ptr in = bob.call();
    EXPECT_EQ(in->setup().cgpn.digits(), "10");
    in->alert();

    // A caller from that address isn't Anna. They can't see calls of others, or change Anna's
    // settings.
    const event requests[] = {
        fty_event_dialog_info_subscribe{}, fty_event_presence_subscribe{},
        fty_event_presence_publish{.activity = presence::holiday},
        fty_event_cp_pick_direct{rig.user("bob").calls().legs().back()->ids().call},
        fty_event_diversion_activate{.diverted_to = fty_party(party_number::from_text("20"))}};
    for (const event& request : requests) {
        SCOPED_TRACE(request.type()->name);
        std::vector<event> facilities;
        facilities.push_back(request.clone());
        sig_event_setup setup = pbx_phone::setup_to("10", std::move(facilities));
        setup.media = {};
        EXPECT_EQ(far.offer(std::move(setup))->cause(), cause_call_rejected);
    }
    EXPECT_TRUE(rig.user("anna").record().presence.empty());
    EXPECT_TRUE(rig.user("anna").record().diversions.empty());

    rig.put_user("anna", "10");
    EXPECT_TRUE(rig.user("anna").registrations().empty());
    // The second signaling remains until the call has ended.
    EXPECT_EQ(rig.stack().signalings.size(), 2u);
    out->hang_up();
    EXPECT_EQ(rig.stack().signalings.size(), 1u);
}

TEST(pbx_registrar, registers_elsewhere_with_the_new_password_of_a_user) {
    registrar_rig rig;
    const auto put_line = [&](started_pbx& at, const char* password) {
        at.put_user("line", "0",
                    {rig.with_password(password), "<device hw='account'><reg/></device>"});
    };
    put_line(rig, "old");
    fake_signaling& registration = *rig.stack().signalings.back();
    registration.come_up({});
    std::ignore = registration.received();
    for (int round = 0; round < 2; ++round)
        put_line(rig, "new");
    EXPECT_EQ(registration.received(), "RAS_UPDATE_KEY"); // without a new signaling, so calls go on
    EXPECT_EQ(byte_view(registration.last<ras_event_update_key>().key.view()).characters(), "new");

    // A new PBX gets the entries of this one before it gets the password to read them.
    started_pbx other("PBX1", "/mode master");
    const stored_secrets sealed = rig.pbx().secrets().seal({}, "pbx-secret", std::nullopt);
    other.put_entry("_ADMIN_",
                    {{"pbx", lib_string("<user pwd='%s' key='%s'/>", hex_of_bytes(*sealed.pwd),
                                        hex_of_bytes(*sealed.key))}});
    put_line(other, "new");
    const auto key = [&] { return byte_view(other.stack().signalings.back()->config.key); };
    EXPECT_EQ(key().characters(), "");
    pbx_admin_client(other).command("<add><admin pwd='pbx-secret'/></add>");
    EXPECT_EQ(key().characters(), "new");
    const fake_signaling* const before = &*other.stack().signalings.back();
    pbx_admin_client(other).command("<modify><admin pwd='next'/></modify>");
    EXPECT_EQ(&*other.stack().signalings.back(), before);
}

TEST(pbx_registrar, registers_elsewhere_from_a_standby_only_while_the_active_pbx_is_down) {
    registrar_rig rig("/mode standby /standby 192.0.2.2");
    const auto find = [&](std::string_view name) -> fake_signaling* {
        for (const auto& each : rig.stack().signalings)
            if (each->name() == name)
                return each.get();
        return nullptr;
    };
    rig.put_user("line", "0", {"<device hw='account'><reg/></device>"});
    EXPECT_TRUE(find("PBX-OUT-REG"));
    find("STANDBY-REG")->come_up({.addr = ip_addr::v4(192, 0, 2, 2)});
    EXPECT_FALSE(find("PBX-OUT-REG"));
    find("STANDBY-REG")->send_bound(ras_event_registration_down{});
    serial_queue_run();
    EXPECT_TRUE(find("PBX-OUT-REG"));
}

// With the old password, it would serve the outside lines beside the active PBX for a minute.
TEST(pbx_registrar, a_standby_restarts_with_the_new_password) {
    const pbx_surroundings around;
    std::optional<started_pbx> standby;
    const auto restart = [&] {
        standby.reset();
        standby.emplace("PBX0", "/mode standby /standby 192.0.2.2");
    };
    restart();
    for (const char* password : {"first", "second"})
        pbx_admin_client(*standby).command(lib_string("<add><admin pwd='%s'/></add>", password));
    restart();
    const fake_signaling& registration = *standby->stack().signalings.back();
    ASSERT_STREQ(registration.name(), "STANDBY-REG");
    EXPECT_EQ(byte_view(registration.config.key).characters(), "second");
}

TEST(pbx_registrar, creates_lines_for_devices_without_a_protocol) {
    struct line_owner final : pbx_sig_info {
        void recv(pbx_registration&, event& e) override { heard += e.type()->name; }
        void registration_gone() override { heard += "gone"; }
        std::string heard;
    } first, second;
    const auto lines = start_module<fake_stack>("test_fake_stack", "LINES");
    lines->protocol = voip_protocol::none;
    registrar_rig rig;
    rig.pbx().interfaces().add(*lines);
    rig.put_user("anna", "10", {"<device hw='web'><reg voip='LINES'/></device>"});
    registrar& all = rig.pbx().registrations();
    EXPECT_EQ(all.register_sig(first, rig.user("anna"), "anna", "", phone_addr), nullptr);
    const context_t line =
        all.register_sig(first, rig.user("anna"), "web", "", phone_addr)->reference();
    all.register_sig(second, rig.user("anna"), "web", "", phone_addr);
    ASSERT_EQ(lines->signalings.size(), 3u);

    const fake_call_ptr call = rig.add_phone("bob", "20").dial("10");
    EXPECT_TRUE(lines->signalings[1]->take_call() && lines->signalings[2]->take_call());
    lines->signalings[1]->send_bound(sig_event_channels{});
    call->hang_up();

    all.release_sig(line);
    rig.delete_entry("anna");
    EXPECT_EQ(first.heard, "SIG_CHANNELS");
    EXPECT_EQ(second.heard, "gone");
    EXPECT_EQ(lines->signalings.size(), 1u);
}

} // namespace
