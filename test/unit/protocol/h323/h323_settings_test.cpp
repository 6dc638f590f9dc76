// Settings of an H.323 module and of its gatekeeper that change while phones are registered and
// talk.
#include "test/unit/rig/changed_settings.h"
#include "test/unit/rig/h323_rig.h"
#include "test/unit/rig/memory/memory_vars.h"
#include "test/unit/rig/relay_rig.h"

namespace tarv_os {
namespace {

// Three phones and an unregistered line in the device `a`. Their gatekeeper is a relay in `b`.
struct gatekeeper_with : h323_rig {
    static inline const settings_options options{
        {"/v4", "/fix 0", "/ice-disabled", "/ras-port-alt 1729", "/sig-port-tcp 1721"},
        {"/gk a.example", "/gk a.example", "/gk b.example"},
        {"/alias 20:anna", "/alias 20:bob,21:anna", "/alias 20:anna,21:bob,23", "/pwd *"},
        {"/addr 192.0.2.9", "/addr 192.0.2.0 /mask 255.255.255.0", "/port 1730", "/disabled"},
        {"/no-faststart", "/no-h245-tunneling", "/suppress-hlc", "/suppress-fty", "/cgpn-in ->0",
         "/srtp aes128_32"},
        {"/disabled", "/addr 192.0.2.9", "/port 1725", "/no-faststart", "/cgpn-in ->9"}};

    explicit gatekeeper_with(const settings_lines& lines) : h323_rig(lines[0]) {
        kernel.random_step = 1;
        vars.create("GW1", "AUTH", -1, "secret", vars_type::password);
        for (const char* name : {"anna", "bob", "carl"})
            a.add_line({.addr = b.addr,
                        .voip_type = voip_type::reg_endpoint,
                        .alias = h323_aliases(name)});
        a.add_line({.addr = b.addr, .port = 1720});
        change(lines);
    }
    ~gatekeeper_with() {
        relay.reset();
        close_all();
    }

    bool change(const settings_lines& lines) {
        for (const char* device : {"A", "B"}) {
            std::string start_line = lib_string("%s 0 - - - - - - %s", device, lines[0]);
            if (!module::find("h323")->update(lib_tokenize(start_line.data(), 50).words,
                                              *modman::find(device)))
                return false;
        }
        const std::vector<std::string> interfaces{
            "gateway GW1 - /type ep /alias 20:anna,21:bob,22:carl" + lines[2] + lines[3] + lines[4],
            "gateway GW2 - /type gw /addr 192.0.2.1" + lines[5], "route R1 /from GW1 /to GW1 2->2",
            "route R2 /from GW2 /to GW1 2->2"};
        if (!relay)
            relay.emplace(interfaces, started_relay::start{.voip = "B"});
        relay->update(interfaces, lines[1]);
        run_for(60 * ticks_per_second);
        call(a.lines.front(), "21");
        return true;
    }
    // Returns the registrations, and what the messages of calls say.
    std::string look() {
        run_for(300 * ticks_per_second);
        std::string all = relay->command("regs");
        for (app_line& from : a.lines)
            for (const char* number : {"20", "21", "22"})
                all += call(from, number);
        return all;
    }

private:
    std::string call(app_line& from, const char* number) {
        for (app_line& line : a.lines) {
            for (app_call& former : line.calls)
                former.send(sig_event_rel{});
            line.listener.forget();
        }
        run_for(ticks_per_second);
        q931_seen.clear();
        from.dial({.cdpn = party_number::from_text(number),
                   .sending_complete = true,
                   .media = app_media(channels_command::proposal)});
        run_for(ticks_per_second);
        for (app_line& line : a.lines)
            if (str::contains(line.listener.received(), "SIG_SETUP"))
                line.accept().send(sig_event_conn{.media = app_media(channels_command::select)});
        run_for(ticks_per_second);
        std::string all = lib_string("to %s\n", number);
        for (const q931_message& each : q931_seen)
            all += lib_string("%u %H %H %u\n", static_cast<unsigned>(each.type),
                              each.first(q931_ie::called_number),
                              each.first(q931_ie::calling_number), each.user_user().length());
        return all;
    }

    memory_vars vars;
    std::optional<started_relay> relay;
};

TEST(h323_settings, hold_while_phones_are_registered_and_talk) {
    expect_changes_hold<gatekeeper_with>(60);
}

} // namespace
} // namespace tarv_os
