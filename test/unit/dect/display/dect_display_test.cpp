#include "common/dect/display/dectdisplay_call.h"

#include "common/dect/display/dectdisplay.h"
#include "common/dect/protocol/radio_messages.h"
#include "common/dect/system_settings.h"
#include "test/unit/no_script.h"
#include "test/unit/rig/memory/memory_vars.h"

#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

// Makes control characters visible: "^" clears the display, "|" ends a line.
std::string look(std::string_view shown) {
    std::string plain;
    for (const char c : shown)
        if (c != '\r')
            plain += c == '\f' ? '^' : c == '\n' ? '|' : c;
    return plain;
}
std::string look(const octets& shown) {
    return shown ? look(byte_view(shown).characters()) : "none";
}

struct settings_store final : modular_entity, system_settings_source {
    using modular_entity::modular_entity;
    system_settings of_system;
    bool cmd(bool, arguments) override { return true; }
    const system_settings& settings() const override { return of_system; }
};
modular_handler_of<settings_store> store_handler("test_settings_store");

struct dect_module final : modular {
    dect_module() : modular("DECT", "DECT") {
        const char* const store[] = {"test_settings_store", "USERS"};
        const char* const display[] = {"dectdisplay", "DISPLAY", "USERS"};
        cmd(store);
        cmd(display);
    }
    using modular::cmd;
    bool configure(bool, arguments) override { return true; }
    packet xml_cmd(serial&, arguments, const char*, const ip_addr&) override { return {}; }
    template <class Entity>
    Entity& entity(const char* name) {
        return dynamic_cast<Entity&>(*find_entity(name));
    }
};

displaying_handset handset(uint8_t lines = 4, uint8_t columns = 16, uint8_t coding = 1) {
    return {.lines = lines,
            .columns = columns,
            .language = dect_unknown,
            .char_coding = coding,
            .number = "23"};
}

struct displays {
    no_script quiet;
    dect_module module;
    dectdisplay& service = module.entity<dectdisplay>("DISPLAY");
    system_settings& settings = module.entity<settings_store>("USERS").of_system;

    std::unique_ptr<dectdisplay_call_if> of(const displaying_handset& handset) {
        return service.create_display_record(handset);
    }
};

octets bytes(std::string_view from) {
    return octets(from.data(), from.size());
}

template <class... Events>
std::vector<event> list(Events... events) {
    std::vector<event> all;
    (all.push_back(std::move(events)), ...);
    return all;
}

party_number number(const char* digits) {
    return party_number::from_text(digits);
}

std::string network(dectdisplay_call_if& display, unsigned call, event e,
                    std::vector<event> facilities = {}) {
    return look(display.network_event(call, e, facilities));
}

} // namespace

TEST(dect_display, wraps_lines) {
    const struct {
        const char* text;
        unsigned lines, columns;
        const char* shown;
    } rows[] = {
        {"hello", 1, 16, "^hello|"},
        {"hello world", 2, 5, "^hello|world|"},
        {"hello world", 1, 5, "^hello|"},
        {"hello worlds", 3, 5, "^hello| worl|ds|"},
        {"ice-cream", 2, 5, "^ice-|cream|"},
        {"ice-cream", 1, 5, "^ice-c|"},
        {"a\nbcdef", 2, 3, "^a|bcd|"},
        {"a\nbcdef", 3, 3, "^a|bcd|ef|"},
        {"a\n", 2, 1, "^a|"},
        {"a\n\nb", 3, 1, "^a|b|"},
        {"\xc3\xa4\xc3\xb6\xc3\xbc", 2, 2, "^\xc3\xa4\xc3\xb6|\xc3\xbc|"},
        {"a\xff\xc3\xa4z", 1, 2, "^az|"},
        {"", 2, 5, ""},
        {"\xff", 2, 5, ""},
        {"a", 0, 5, ""},
        {"a", 5, 0, ""},
    };
    for (const auto& [text, lines, columns, shown] : rows)
        EXPECT_EQ(look(dect_display_wrap(text, lines, columns, display_characters::utf8)), shown)
            << text << " " << lines << " " << columns;
    EXPECT_EQ(look(dect_display_wrap("\xc3\xa4", 2, 1, display_characters::bytes)), "^\xc3|\xa4|");
}

TEST(dect_display, formats_by_coding_and_vendor) {
    using std::string;
    const handset_display latin{4, 16, 0}, utf8{4, 16, 1}, kelto{4, 4, 0, true},
        kelto_utf8{4, 4, 1, true};
    const struct {
        string formatted, shown;
    } rows[] = {
        {dect_display_text_adapt("\xc3\xa4<nl>", latin), "^\xe4<nl>|"},
        {dect_display_text_adapt("\xc3\xa4", utf8), "^\xc3\xa4|"},
        {dect_display_text_adapt("\xc3\xa4<nl>b", kelto), "^\xe1|b|"},
        {dect_display_text_adapt("", utf8), "^"},
        {dect_display_text_adapt("a", {4, 16, 2}), ""},
        {dect_display_text_adapt("a", {4, 16, dect_unknown}), ""},
        {dect_display_text_adapt("a", {4, 0, 1, true}), ""},
        {dect_display_text_adapt("a", {4, 0, 1}), "^"},
    };
    for (const auto& [formatted, shown] : rows)
        EXPECT_EQ(look(formatted), shown) << &formatted - &rows[0].formatted;
    const string longest = dect_display_text_adapt(string(400, 'x') + "\xc3\xa4", {20, 127, 1});
    EXPECT_EQ(longest.size(), max_display_text);
    string wide;
    for (int i = 0; i < 200; ++i)
        wide += "\xc3\xa4";
    EXPECT_TRUE(str::is_utf8(dect_display_text_adapt(wide, {2, 200, 1})));

    string digits = "123";
    EXPECT_EQ(look(dect_display_format_call("\\x03", kelto, digits)), "^123");
    EXPECT_EQ(look(dect_display_format_call("\\x02", kelto, digits)), "^ ");
    EXPECT_EQ(digits, "");
    EXPECT_EQ(look(dect_display_format_call("abc", kelto, digits)), "^abc");
    EXPECT_EQ(look(dect_display_format_call("abcdefghij", kelto, digits)), "^abcd|efgh");
    EXPECT_EQ(look(dect_display_format_call("\xa4\n1", kelto_utf8, digits)), "^\xc3\xa0|1|");
}

TEST(dect_display, callers) {
    displays rig;
    const fty_event_name_identification ann{.name = "Ann"};
    const fty_event_diverting_leg2 diverted{.diverting = {number("31"), ucs2_text(u"Bob")},
                                            .original_called = {number("32")}};
    fty_event_diverting_leg2 diverted_by_us = diverted;
    diverted_by_us.diverting.number = number("23");
    const fty_event_ct_setup transferred{.transferring = number("41"), .name = ucs2_text(u"Eve")};
    const auto from = [](const char* digits) { return sig_event_setup{.cgpn = number(digits)}; };
    const struct {
        sig_event_setup setup;
        std::vector<event> facilities;
        const char* shown;
    } rows[] = {
        {from("12"), list(ann), "^Ann|12|"},
        {from("I12"), list(ann), "^Ann|+12|"},
        {from("R12"), list(ann), "^Ann|************|"},
        {{.cgpn = number("12"), .display = bytes("Door")}, {}, "^Door|12|"},
        {from("12"), list(ann, diverted), "^Ann|12|>Bob|>31|"},
        {from("12"), list(ann, diverted_by_us), "^Ann|12|>32|"},
        {from("12"), list(ann, transferred), "^Ann|12|>Eve|>41|"},
        {from("12"), {}, "none"}, // without a name the handset shows the number itself
    };
    for (const auto& row : rows) {
        const auto display = rig.of(handset());
        std::vector<event> facilities;
        for (const event& f : row.facilities)
            facilities.push_back(f.clone());
        EXPECT_EQ(network(*display, 0, row.setup, std::move(facilities)), row.shown) << &row - rows;
    }
    const auto small = rig.of(handset(2));
    EXPECT_EQ(network(*small, 0, from("12"), list(ann)), "^Ann|");
    const auto original = rig.of(handset());
    original->set_diversion_mode(true);
    EXPECT_EQ(network(*original, 0, from("12"), list(ann, diverted)), "^Ann|12|>32|");

    const auto latin = rig.of(handset(4, 16, 0));
    std::vector<event> joerg = list(fty_event_name_identification{.name = "J\xc3\xb6rg"});
    event setup = from("12");
    EXPECT_EQ(look(latin->network_event(0, setup, joerg)), "^J\xf6rg|12|");
    EXPECT_EQ(joerg[0].as<fty_event_name_identification>()->name, "J\xf6rg");
    EXPECT_EQ(look(latin->echo_key(0, '5')), "^J\xf6rg|5|");
    EXPECT_EQ(look(rig.of(handset(4, 16, dect_unknown))->take_display(0)), "");
}

TEST(dect_display, ends_of_calls) {
    displays rig;
    const auto disc = [](uint8_t cause, std::initializer_list<uint8_t> signal = {}) {
        return sig_event_disc{.cause = cause_ie::of(cause), .signal = signal};
    };
    const struct {
        event end;
        const char* shown;
    } rows[] = {
        {disc(17), "^Busy|"},
        {disc(18), "^Not reachable|"},
        {disc(27), "^Dest.|out of serv.|"},
        {disc(16), "^Hung up|"},
        {disc(16, {5}), "^Executed|"},
        {disc(16, {12}), "^Not allowed|"},
        {sig_event_disc{.signal = {5}}, "^Executed|"},
        {disc(1), "^Vacant|"},
        {disc(28), "^Wrong format|"},
        {disc(34), "^All lines busy|"},
        {disc(41), "^Temporary|failure|"},
        {disc(99), "^Hung up|"},
        {sig_event_disc{.cause = cause_ie::of(17), .display = bytes("Bye")}, "^Bye|"},
        {sig_event_rel{.cause = cause_ie::of(17)}, "^Busy|"},
        {sig_event_rel{}, "^Hung up|"},
    };
    for (const auto& [end, shown] : rows) {
        const auto display = rig.of(handset());
        EXPECT_EQ(network(*display, 0, end.clone()), shown);
        EXPECT_EQ(network(*display, 1, end.clone()), "none"); // the handset shows another call
    }
    const auto display = rig.of(handset());
    EXPECT_EQ(look(display->show_conference(0)), "^Conference|");
    EXPECT_EQ(network(*display, 0, disc(17)), "^Conference|failure|");
    EXPECT_EQ(network(*display, 0, sig_event_rel{}), "^Conference|failure|");
    EXPECT_EQ(network(*display, 0, sig_event_rel{}), "^Hung up|");
    EXPECT_EQ(look(display->conference_result(0, 2)), "^Conference|failure|");
    EXPECT_EQ(look(display->conference_result(0, 1)), "none");
}

TEST(dect_display, notices) {
    displays rig;
    const auto display = rig.of(handset());
    const auto facility = [&](event e) {
        return network(*display, 0, sig_event_facility{}, list(std::move(e)));
    };
    EXPECT_EQ(facility(fty_event_remote_hold{}), "^On hold|");
    EXPECT_EQ(facility(fty_event_remote_retrieve{}), "^");
    rig.settings.oem[3] = "0x1";
    EXPECT_EQ(facility(fty_event_remote_hold{}), "none");
    EXPECT_EQ(network(*display, 0, sig_event_info{.signal = {5}}), "^Executed|");
    EXPECT_EQ(network(*display, 0, sig_event_info{.display = bytes("news")}), "^news|");
    EXPECT_EQ(facility(fty_event_ct_complete{.redirection = {number("12")}}), "^12|");
    EXPECT_EQ(facility(fty_event_ct_complete{}), "^************|");
    EXPECT_EQ(facility(fty_event_cp_park_notify{{.name = ucs2_text(u"7@east")}}),
              "^Parked @east@7|");
    EXPECT_EQ(facility(fty_event_remote_hold{}), "none");
    // Ignored, because the call is parked.
    EXPECT_EQ(facility(fty_event_ct_complete{.redirection = {number("12")}}), "none");
    EXPECT_EQ(network(*display, 7, sig_event_info{.display = bytes("news")}), "none");
}

TEST(dect_display, dialled_digits) {
    displays rig;
    const auto display = rig.of(handset());
    const auto dial = [&](std::string_view keys) {
        octets shown;
        for (const char key : keys)
            shown = display->echo_key(0, static_cast<uint8_t>(key));
        return look(shown);
    };
    constexpr std::string_view keys = "1234567890123456789012345";
    EXPECT_EQ(dial(keys.substr(0, 14)), "^12345678901234|");
    EXPECT_EQ(dial(keys.substr(14)), "^<3456789012345|");
    EXPECT_EQ(look(display->echo_key(0, recall_key)), "^");
    EXPECT_EQ(dial("12"), "^                |12|");

    const auto narrow = rig.of(handset(4, 2));
    for (const char key : std::string(100, '1'))
        narrow->echo_key(0, static_cast<uint8_t>(key));
    EXPECT_EQ(look(narrow->take_display(0)), "^<1|11|11|");

    const auto marked = rig.of(handset());
    EXPECT_EQ(look(marked->mark_call(1, true)), "^>>|");
    EXPECT_EQ(look(marked->call_notice(1)), "^!>>>|");
    EXPECT_EQ(look(marked->mark_call(1, false)), "");
    EXPECT_EQ(look(marked->mark_call(9, true)), "none");

    memory_vars vars;
    vars.create_text("RADIO", "PBX-TYPE", -1, "ZUK");
    dectdisplay_call kelto(rig.service, {2, 8, 0, true}, 0, "23");
    kelto.echo_key(0, '1');
    EXPECT_EQ(look(kelto.echo_key(0, recall_key)), "^1R|");
    vars.create_text("RADIO", "PBX-TYPE", -1, "WEX");
    EXPECT_EQ(look(kelto.echo_key(0, recall_key)), "^        |R|");
}

TEST(dect_display, limits_repetitions_of_a_display) {
    displays rig;
    const auto display = rig.of(handset());
    const event setup = sig_event_setup{.cdpn = number("12")}, alert = sig_event_alert{};
    EXPECT_EQ(look(display->handset_event(0, setup, {})), "^12|");
    for (int i = 0; i < 50; ++i)
        EXPECT_EQ(look(display->take_display(0)), "^12|");
    EXPECT_EQ(look(display->take_display(0)), "none");
    EXPECT_EQ(look(display->handset_event(0, alert, {})), "^12|");
    EXPECT_EQ(look(display->take_display(0)), "^12|");
    display->handset_event(0, sig_event_facility{}, fty_event_remote_hold{});
    EXPECT_EQ(look(display->take_display(0)), "none");
    EXPECT_EQ(look(display->take_display(1)), "");
    EXPECT_EQ(look(display->take_display(0)), "^12|");
}
