#include "common/os/config.h"

#include "common/lib/str.h"
#include "common/os/module.h"
#include "common/os/vars.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace tarv_os;

namespace {

enum class role { off, active, standby };

struct options final : config_context {
    using config_context::config_context;
    config_unsigned port{this, "port", 5060, "config/@port"};
    config_bool trace{this, "trace"};
    config_bool tunnel{this, "tunnel", true};
    config_text name{this, "name", "x", "name"};
    config_hex mask{this, "mask"};
    config_ip server{this, "server"};
    config_choice<role> mode{this, "mode", {{"OFF", "Off"}, {"ACTIVE", "Active"}, {"STANDBY"}}};
    std::string unknown;

    packet xml_info(arguments words) override {
        xml_io form;
        xml_form(form, form.add_tag(xml_io::none, "info"), words);
        return form.encode();
    }
    void parse_option_unknown(arguments rest) override {
        unknown += lib_string("%s+%u ", rest[0], rest.size() - 1);
    }
    void form_option_unknown(arguments group, config_lines& lines) override {
        if (str::view(group[0]) == "/trunk")
            lines.add += " /trunks 1";
    }

    std::string in_short() const {
        return lib_string("%u %i%i %s %x %a %s", port.value(), trace.value(), tunnel.value(),
                          name.value(), mask.value(), server.value(), mode.chosen());
    }
};

struct words_of {
    std::string line;
    command_words cut;
    explicit words_of(const char* text)
        : line(text), cut(lib_tokenize(line.data(), 100, word_rule::quotes)) {}
    operator arguments() const { return cut.words; }
};

struct user : serial {
    user() : serial("user") {}
    std::vector<std::string> lines;
    std::string answer;
    void serial_event(serial*, event& e) override {
        if (auto* config = e.as<module_event_config>())
            lines.push_back(config->data.str());
        if (auto* result = e.as<module_event_cmd_result>())
            answer = result->data.str();
    }
};

} // namespace

TEST(config, command_line_sets_its_options_and_resets_all_others) {
    options o;
    const struct {
        const char* line;
        const char* result;
    } cases[] = {
        {"/port 0x10 /trace", "16 11 x 0 :: OFF"},
        {"/name a%20b", "5060 01 a b 0 :: OFF"},
        {"/name /tunnel /port", "0 00 a b 0 :: OFF"},
        {"/trace 0 /tunnel false /mask 1f /server 10.0.0.1", "5060 00 x 1f 10.0.0.1 OFF"},
        {"/server 2001%3Adb8%3A%3A1", "5060 01 x 0 2001:db8::1 OFF"},
        {"/mode ACTIVE /name \xfc", "5060 01 \xc3\xbc 0 :: ACTIVE"},
        {"/mode active /tunnel yes /port 010", "8 01 x 0 :: OFF"},
        {"SIP0 xtrace /TRACE 1 \\port 7", "7 01 x 0 :: OFF"},
    };
    for (const auto& c : cases) {
        o.parse(words_of(c.line));
        EXPECT_EQ(o.in_short(), c.result) << c.line;
    }
    EXPECT_EQ(o.unknown, "SIP0+5 /TRACE+3 ");
}

TEST(config, options_know_if_they_were_given_and_changed) {
    options o;
    o.parse(words_of("/port 5060 /trace"));
    EXPECT_TRUE(o.port.given() && !o.port.changed());
    EXPECT_TRUE(o.trace.given() && o.trace.changed());
    o.parse({});
    EXPECT_TRUE(!o.trace.given() && o.trace.changed());
    o.name.set("y");
    EXPECT_TRUE(o.name.given() && o.name.changed());
    o.name.set({});
    EXPECT_EQ(o.name.value(), "x");
    o.mode.set_text("STANDBY");
    EXPECT_EQ(o.mode, role::standby);
}

TEST(config, form_shows_the_options_newest_first) {
    options o;
    o.parse(words_of("/mode ACTIVE /port 0 /mask 1f /trace"));
    o.reset_required = true;
    o.error = "bad";
    EXPECT_EQ(o.xml_info(words_of("/userlevel 2")).str(),
              "<info userlevel=\"2\" mode=\"ACTIVE\" mask=\"0x1f\" name=\"x\" tunnel=\"true\""
              " trace=\"true\" port=\"0\" reset=\"true\" error=\"bad\"><mode>"
              "<option value=\"OFF\" text=\"Off\"/>"
              "<option value=\"ACTIVE\" text=\"Active\" selected=\"true\"/>"
              "<option value=\"STANDBY\" text=\"STANDBY\"/></mode></info>");
}

TEST(config, submitted_form_becomes_lines_for_the_store) {
    const struct {
        const char* form;
        const char* rem;
        const char* add;
    } cases[] = {
        {"/save OK /port 5061 /name my%20box /trace x", "rem SIP0 /port /name /trace",
         "add SIP0 /port 5061 /name my+box /trace"},
        {"/save OK /tunnel /trace /trunk /name %20 /del %2Fold%0Aadd",
         "rem SIP0 /tunnel /trace /name /old", "add SIP0 /trunks 1 /tunnel"},
        {"/mode ACTIVE%0Aadd%20/x /port \"1 /trace\" /server 10.0.0.1",
         "rem SIP0 /mode /port /server", "add SIP0 /mode ACTIVE%0Aadd+%2Fx /server 10.0.0.1"},
    };
    for (const auto& c : cases) {
        options o;
        user module, requester;
        EXPECT_TRUE(o.mod_form(module, requester, "SIP0", words_of(c.form)));
        serial_queue_run();
        EXPECT_EQ(requester.lines, (std::vector<std::string>{c.rem, c.add, "write", "activate"}));
    }
}

TEST(config, a_text_is_the_same_after_a_restart) {
    for (const std::string text : {"Head office", "a+b & 100%", "%41%2B", "\"<x>', {y}", "/trace",
                                   "M\xc3\xbcller \xe4\xbd\xa0 \xf0\x9f\x93\x9e", "[", "\\x"}) {
        options before, after;
        user module, requester;
        before.mod_form(module, requester, "SIP0", words_of(lib_string("/name %E", text).c_str()));
        serial_queue_run();
        const words_of stored(requester.lines.at(1).c_str());
        after.parse(arguments(stored).subspan(2));
        EXPECT_EQ(after.name.value().view(), text) << requester.lines[1];
    }
}

TEST(config, long_text_is_stored_whole_or_refused) {
    options o;
    user module, requester;
    const std::string name(3900, 'n');
    EXPECT_TRUE(o.mod_form(module, requester, "SIP0", words_of(("/name " + name).c_str())));
    serial_queue_run();
    EXPECT_EQ(requester.lines[1], "add SIP0 /name " + name);
    for (int i = 0; i < 4; ++i)
        o.config_result(module);
    EXPECT_FALSE(
        o.mod_form(module, requester, "SIP0", words_of(("/name 1" + name + name).c_str())));
    serial_queue_run();
    EXPECT_EQ(requester.lines.size(), 4u);
}

TEST(config, form_is_answered_when_the_store_has_all_lines) {
    options o;
    user module, requester, store;
    EXPECT_TRUE(o.mod_form(module, requester, "SIP0", words_of("/save OK /port 1"), &store));
    EXPECT_FALSE(o.mod_form(module, requester, "SIP0", words_of("/save OK"), &store));
    for (int answers = 1; answers <= 4; ++answers)
        EXPECT_EQ(o.config_result(module), answers == 4);
    EXPECT_FALSE(o.config_result(module));
    serial_queue_run();
    EXPECT_EQ(store.lines.size(), 4u);
    EXPECT_TRUE(requester.answer.starts_with("<info ")) << requester.answer;

    for (const char* refused : {"/save Cancel /port 1", "/userlevel 3 /port 1"}) {
        requester.answer.clear();
        EXPECT_TRUE(o.mod_form(module, requester, "SIP0", words_of(refused), &store));
        serial_queue_run();
        EXPECT_TRUE(requester.answer.starts_with("<info ")) << refused;
    }
    EXPECT_EQ(store.lines.size(), 4u);
}

TEST(config, dynamic_values_are_kept_beside_the_configured_ones) {
    options o;
    o.parse(words_of("/port 1 /name a"));
    const auto arrive = [&](const char* document) {
        o.dyn_config({.record = vars_record{.value = octets(document, std::strlen(document))}});
    };
    arrive("<config port='0x20' name='b '/>");
    EXPECT_EQ(o.port, 1u);
    EXPECT_EQ(o.port.in_force(), 32u);
    EXPECT_EQ(o.name.in_force(), "b");
    EXPECT_TRUE(o.port.changed());
    const std::string form = o.xml_info({}).str();
    EXPECT_NE(form.find(" name=\"a\" dyn-name=\"b\" "), form.npos) << form;
    arrive("<config name='b'/>");
    EXPECT_EQ(o.port.in_force(), 1u);
    arrive("<config");
    EXPECT_EQ(o.name.in_force(), "b");
    o.dyn_config({}); // the document has been deleted
    EXPECT_EQ(o.name.in_force(), "a");
}
