#include "common/voip/signaling.h"
#include "test/doubles/double.h"
#include "test/doubles/test_media_channel.h"
#include "test/unit/hex.h"
#include "test/unit/script_run.h"

using namespace tarv_os;

namespace {

// Plays the code under test: a protocol stack that forwards everything to another stack and back. A
// script plays the call layer on one side and the other stack on the other side.
struct patch {
    virtual ~patch() = default;
    serial* far = nullptr; // the corresponding object of the other stack
};

template <class Interface>
class patched : public Interface, public patch {
public:
    using Interface::Interface;

    void serial_event(serial* sender, event& e) override {
        const auto* close = e.as<serial_event_close>();
        if (auto* closing = close ? dynamic_cast<patch*>(close->closing) : nullptr) {
            this->send(*far, serial_event_close{.closing = closing->far});
            delete closing;
        } else if (sender == far) {
            this->send_bound(std::move(e));
        } else {
            this->send(*far, std::move(e));
        }
    }
};

class patched_call final : public patched<call> {
public:
    using patched::patched;

    serial* create_channel(int kind, serial& user, context_t context, const char* name,
                           uint32_t options) override {
        if (call_id[0] == 0)
            return nullptr;
        auto* made = new patched<serial>(name);
        made->bind(user, context);
        made->far = static_cast<call*>(far)->create_channel(kind, *made, 0, name, options);
        return made;
    }
};

class patched_signaling final : public patched<signaling> {
public:
    using patched::patched;
    signaling& stack() { return static_cast<signaling&>(*far); }

    voip_protocol get_prot() override { return stack().get_prot(); }
    call* create_call(serial& user, context_t context, uint32_t options, const char* name,
                      bool trace) override {
        debug::printf("%s options=%x trace=%u", name, options, trace);
        auto* made = new patched_call(name, 0, trace);
        made->bind(user, context);
        call* other = stack().create_call(*made, 0, options, name, trace);
        made->far = other;
        made->call_id = other->call_id;
        return made;
    }
};

class patched_provider final : public patched<voip_provider>, public module_entity {
public:
    explicit patched_provider(arguments args)
        : patched(args[0]), module_entity(args[0]),
          stack_(*modman::find_interface<voip_provider>(args[1])) {
        far = &stack_;
    }
    serial* get_serial() override { return this; }
    bool cmd(arguments) override {
        debug::printf("protocol %u", get_protocol());
        return true;
    }

    voip_protocol get_protocol() override { return stack_.get_protocol(); }
    signaling* create_voip_signaling(const signaling_config& config) override {
        debug::printf("%s type=%x gk=%s options=%x at %a, %a, alias=%s", config.name,
                      config.voip_type, config.gk_id, config.options, config.addr, config.alt_gk,
                      config.alias ? hex(config.alias.str()) : "none");
        auto* made = new patched_signaling(config.name, 0, config.trace);
        made->bind(*config.user, config.context);
        signaling_config passed = config;
        passed.user = made;
        made->far = stack_.create_voip_signaling(passed);
        return made;
    }
    serial* create_gatekeeper(const char* id, serial& user, context_t context,
                              const char* second_id) override {
        auto* made = new patched<serial>(id);
        made->bind(user, context);
        made->far = stack_.create_gatekeeper(id, *made, 0, second_id);
        return made;
    }
    void set_proxy(signaling&, const char* first, const char* second, const char*,
                   const char*) override {
        debug::printf("proxy %s, %s", first, second);
    }
    void set_password(signaling&, const char* password) override {
        debug::printf("password %s", password);
    }
    void set_stun_server(signaling&, const char* server) override {
        debug::printf("stun server %s", server);
    }
    void set_local_domain(signaling&, const char* domain) override {
        debug::printf("domain %s", domain);
    }
    void set_voip_options(signaling&, uint64_t options) override {
        debug::printf("options %x", options);
    }

private:
    voip_provider& stack_;
};
module_of<patched_provider> patched_provider_kind("test_patched_provider");

// A forwarding signaling that scripts can start as a module.
class patched_line final : public module_entity {
public:
    explicit patched_line(arguments args) : module_entity(args[0]), line_(args[0]) {
        line_.far = modman::find_interface<signaling>(args[1]);
    }
    serial* get_serial() override { return &line_; }
    bool cmd(arguments) override {
        debug::printf("protocol %u", line_.get_prot());
        return true;
    }

private:
    patched_signaling line_;
};
module_of<patched_line> patched_line_kind("test_patched_line");

// Plays code that borrows a media channel, and returns it immediately.
class borrower final : public serial, public module_entity {
public:
    explicit borrower(arguments args) : serial(args[0]), module_entity(args[0]) {}
    serial* get_serial() override { return this; }
    void serial_event(serial*, event& e) override {
        if (const auto* lent = e.as<channel_event_media_bind_complete>())
            lent->channel->media_unbind(*this);
    }

private:
    test_media_channel channel_{"CHANNEL"};
};
module_of<borrower> borrower_kind("test_borrower");

const std::string line =
    start("test_signal STACK /sig_protocol 1") + start("test_patched_line LINE STACK");
const std::string call_of_ann = line + R"(
    <exe obj="test_signal_user"><create_call signal="LINE" ret="ann"/></exe>
    <chk obj="STACK"><create_call ret="call" callIdentifier="01"/></chk>)";
const std::string provider_with_ann =
    start("test_voip STACK /voip_protocol 2") + start("test_patched_provider VOIP STACK") + R"(
    <exe obj="test_voip_user"><create_voip_signaling voip="VOIP" ret="ann" alias="ann" gk_id="pbx"
      addr="10.0.0.1" alt_gk="10.0.0.2" voip_type="2" options="0x200000001" proxy="p1"/></exe>
    <chk obj="STACK"><create_voip_signaling ret="line" sig_protocol="1"/></chk>)";

} // namespace

TEST(signal_double, plays_both_ends_of_a_call) {
    EXPECT_EQ("", error_of(call_of_ann + R"(
        <exe obj="ann"><create_channel ret="ann_media"/></exe>
        <chk obj="call"><create_channel ret="media"/></chk>
        <exe obj="ann"><ev><sig_setup cdpn="12" reference="0x123456789"/></ev></exe>
        <chk obj="call"><ev><sig_setup cdpn="12" reference="0x123456789"/></ev></chk>
        <exe obj="call"><ev><sig_alert/></ev></exe>
        <chk obj="ann"><ev><sig_alert/></ev></chk>
        <exe obj="ann_media"><ev><channel_pause/></ev></exe>
        <chk obj="media"><ev><channel_pause/></ev></chk>
        <exe obj="ann_media"><serial_close/></exe>
        <chk obj="call"><ev><serial_close/></ev></chk>
        <chk obj="ann_media"><deleted/></chk>
        <exe obj="ann"><serial_close signal="LINE"/></exe>
        <chk obj="STACK"><ev><serial_close/></ev></chk>
        <chk obj="ann"><deleted/></chk>
        <exe obj="memman"><check-count name="test_serial" count="0"/></exe>)"));
}

TEST(signal_double, accepts_calls_for_its_users) {
    EXPECT_EQ("", error_of(call_of_ann + R"(
        <exe obj="test_signal_user"><create_call signal="LINE" ret="bob"/></exe>
        <chk obj="STACK"><create_call ret="listener"/></chk>
        <exe obj="bob"><create_channel ret="NULL"/></exe>
        <exe obj="bob"><create_channel ret="NULL"/></exe>
        <exe obj="bob"><ev><sig_accept call-user="ann"/></ev></exe>
        <chk obj="listener"><ev><sig_accept/></ev></chk>)"));
}

TEST(signal_double, answers_with_its_protocol) {
    const std::string ask = "<exe obj='modman'><cmd cmdline='LINE protocol'/></exe>";
    const script_run run(line + ask + ask + "<chk obj='STACK'><get_prot ret='7'/></chk>" + ask);
    EXPECT_EQ(run.error, "");
    expect_shown(run, "protocol 1");
    expect_shown(run, "protocol 7");
}

TEST(voip_double, plays_both_sides_of_a_provider) {
    const script_run run(provider_with_ann + R"(
        <exe obj="line"><ev><ras_registration_up/></ev></exe>
        <chk obj="ann"><ev><ras_registration_up/></ev></chk>
        <exe obj="ann"><create_call ret="ann_call" options="SIG_OPTION_NO_EFC" trace="1"/></exe>
        <chk obj="line"><create_call ret="call" callIdentifier="01"/></chk>
        <exe obj="ann_call"><create_channel ret="ann_media"/></exe>
        <chk obj="call"><create_channel ret="media"/></chk>
        <exe obj="ann_call"><ev><sig_setup/></ev></exe>
        <chk obj="call"><ev><sig_setup/></ev></chk>
        <exe obj="media"><ev><ph_dtmf digit="5"/></ev></exe>
        <chk obj="ann_media"><ev><ph_dtmf digit="5"/></ev></chk>
        <exe obj="ann"><ev><ras_unregister/></ev></exe>
        <chk obj="line"><ev><ras_unregister/></ev></chk>
        <exe obj="test_voip_user"><create_gatekeeper voip="VOIP" id="pbx" ret="gk"/></exe>
        <chk obj="STACK"><create_gatekeeper ret="registrar"/></chk>
        <exe obj="gk"><ev><ras_start/></ev></exe>
        <chk obj="registrar"><ev><ras_start/></ev></chk>
        <exe obj="test_voip_user"><set_password voip="VOIP" sig="ann" password="secret"/></exe>
        <exe obj="test_voip_user"><set_stun_server voip="VOIP" sig="ann" stun_server="s1"/></exe>
        <exe obj="test_voip_user"><set_local_domain voip="VOIP" sig="ann" local_domain="d1"/></exe>
        <exe obj="test_voip_user"><set_voip_options voip="VOIP" sig="ann" options="0x300000000"/></exe>
        <exe obj="test_voip_user"><set_password voip="VOIP" sig="bob" password="unused"/></exe>
        <exe obj="test_voip_user"><ev voip="VOIP"><mib_start/></ev></exe>
        <exe obj="test_voip_user"><create_voip_signaling voip="VOIP" ret="carl"/></exe>
        <chk obj="STACK"><create_voip_signaling ret="line_of_carl"/></chk>)");
    EXPECT_EQ(run.error, "");
    expect_shown(run, "VOIP-SIG type=2 gk=pbx options=200000001 at 10.0.0.1, 10.0.0.2, "
                      "alias=0100060061006e006e00");
    for (const char* text : {"proxy p1, ", "password secret", "stun server s1", "domain d1",
                             "options 300000000", "alias=none"})
        expect_shown(run, text);
    EXPECT_EQ(run.report.find("unused</"), run.report.npos);
}

TEST(media_channel_double, must_be_returned) {
    const std::string lend = start("test_borrower B") + start("test_serial LENDER") + R"(
        <exe obj="LENDER"><ev dst="B">
          <channel_media_bind_complete media_channel="CHANNEL"/></ev></exe>)";
    EXPECT_EQ("", error_of(lend + "<chk obj='CHANNEL'><media_unbind/></chk>"));
    EXPECT_EQ("not implemented", error_of(lend));
}

TEST(voip_doubles, show_how_to_correct_a_wrong_script) {
    std::string candidates;
    for (int i = 0; i < 11; ++i)
        candidates += "<candidate/>";
    expect_runs({
        {start("test_signal STACK") + start("test_patched_line LINE STACK") +
             "<exe obj='modman'><cmd cmdline='LINE protocol'/></exe>",
         "chk failed", R"(<chk obj="STACK"><get_prot ret=""/></chk>)"},
        {line + "<exe obj='test_signal_user'><create_call signal='LINE' ret='ann'/></exe>",
         "chk failed", R"(<chk obj="STACK"><create_call ret=""/></chk>)"},
        {line + "<exe obj='test_signal_user'><create_call signal='LINE' ret='ann'/></exe>"
                "<chk obj='STACK'><create_call/></chk>",
         "ret missed", R"(<chk obj="STACK"><create_call ret=""/></chk>)"},
        {line + "<exe obj='test_signal_user'><create_call signal='STACKS' ret='ann'/></exe>",
         "wrong exe, no signal", "    no signaling STACKS\n]]>"},
        {line + "<exe obj='STACK'><ev dst='X'><sig_bind/></ev></exe>", "dst not found", ""},
        {line + "<exe obj='STACK'><ev><sig_bind/></ev></exe>", "serial not bound (up=0)", ""},
        {call_of_ann + "<exe obj='ann'><create_channel ret='NULL'/></exe><chk "
                       "obj='call'><create_channel ret='m'/></chk>",
         "wrong chk", R"(<chk obj="signal_call_user"><create_channel/></chk>)"},
        {start("dummysig MUSIC 0 music") +
             "<exe obj='test_signal_user'><create_call signal='MUSIC' ret='ann'/></exe>"
             "<exe obj='ann'><create_channel ret='m'/></exe>",
         "wrong chk", "came: no channel"},
        {call_of_ann + "<exe obj='ann'><serial_close signal='X'/></exe>", "wrong exe, no signal",
         R"(<exe obj="signal_call_user"><serial_close/></exe>)"},
        {call_of_ann +
             "<exe obj='ann'><ev><sig_rel>"
             "<fty><fty_forked/><fty_mwi_activate number='2'/></fty></sig_rel></ev></exe>"
             "<chk obj='call'><ev><sig_rel><fty><fty_mwi_activate/></fty></sig_rel></ev></chk>",
         "event compare failed",
         "<dbg><![CDATA[facility mismatch\n]]></dbg>\n<dbg><![CDATA[FTY_FORKED\n]]></dbg>\n"
         "<dbg><![CDATA[FTY_MWI_ACTIVATE number=2\n]]></dbg>\n<dbg><![CDATA[fty mismatch\n"},
        {call_of_ann + "<exe obj='ann'><ev><sig_facility><fty>"
                       "<fty_cp_group_indication_off callIdentifier='01'/>"
                       "</fty></sig_facility></ev></exe><chk obj='call'><ev><sig_rel/></ev></chk>",
         "wrong event",
         R"(<fty_cp_group_indication_off callIdentifier="01000000000000000000000000000000"/>)"},
        {call_of_ann + "<exe obj='ann'><ev><sig_setup dest_email='a'/></ev></exe>"
                       "<chk obj='call'><ev><sig_setup dest_email='b'/></ev></chk>",
         "event compare failed", "destination email mismatch"},
        {call_of_ann + "<exe obj='ann'><ev><sig_channels><channels>"
                       "<ch coder='G711A'/><ch coder='G722' port='5000'/></channels>"
                       "</sig_channels></ev></exe>"
                       "<chk obj='call'><ev><sig_channels><channels>"
                       "<ch coder='G711A'/><ch coder='G722' port='5002'/></channels>"
                       "</sig_channels></ev></chk>",
         "event compare failed",
         "        expected: <ch coder=\"G722\" port=\"5002\"/>\n"
         "        but came: <ch coder=\"G722\" port=\"5000\"/>\n"},
        {call_of_ann + "<exe obj='ann'><ev><sig_setup><channels><audio-ice>" + candidates +
             "</audio-ice></channels></sig_setup></ev></exe>",
         "too many candidates", ""},
        {start("test_voip STACK") + start("test_patched_provider VOIP STACK") +
             "<exe obj='modman'><cmd cmdline='VOIP protocol'/></exe>",
         "chk failed", R"(<chk obj="STACK"><get_protocol ret=""/></chk>)"},
    });
}
