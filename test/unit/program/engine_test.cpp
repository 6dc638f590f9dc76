#include "common/os/debug.h"
#include "test/script_form.h"
#include "test/unit/script_run.h"

#include <filesystem>
#include <map>

using namespace tarv_os;
using testing::ExitedWithCode;

namespace {

struct letter {
    static constexpr event_type type{0x21fc, "LETTER"};
    text to;
    uint32_t pages = 0;
    packet data;
};
const script_form letter_form("test_letter", [](letter& e, script_fields& f) {
    f("to", e.to);
    f("pages", e.pages);
    f("data", e.data);
});

// A test object. Records the commands that scripts send to it, and then calls `then`.
struct listener : test_object {
    std::string received;
    std::function<void(const script_element&)> then;

    explicit listener(const char* name) : test_object(name) {}
    void exe(const script_element& step) override {
        received += step.child("say").attribute("what");
        if (then)
            then(step);
    }
    void matched_event(serial&, serial& sender, event& e, const script_element& element) override {
        received += lib_string("%s: %s %i", sender.name(), element.name(), e.as<letter>()->pages);
    }
};

std::string say(std::string_view what) {
    return "<exe obj='A'><say what='" + std::string(what) + "'/></exe>";
}

std::string script_of(const std::string& steps) {
    return "<test><steps>" + steps + "</steps></test>";
}

class engine : public testing::Test {
protected:
    engine() { std::filesystem::create_directories(folder); }
    ~engine() override { std::filesystem::remove_all(folder); }

    std::string file(const char* name, std::string_view content) const {
        std::ofstream(folder + name) << content;
        return folder + name;
    }
    // Runs a script. Returns the commands that the object "A" has received.
    std::string run(std::string_view script) {
        test_engine runner(report_file.c_str());
        listener a("A");
        runner.add_script(file("script.xml", script).c_str());
        runner.run();
        return a.received;
    }
    std::string report() const { return content_of_file(report_file); }
    std::string error_of(std::string_view script) {
        EXPECT_EXIT(run(script), ExitedWithCode(1), "");
        return cause();
    }
    std::string cause() const { return error_in(report()); }

    const std::string folder = testing::TempDir() + "engine_test_" + std::to_string(getpid()) + "/";
    const std::string report_file = folder + "out.xml";
};

} // namespace

TEST_F(engine, runs_the_steps_of_all_scripts_and_includes_in_order) {
    const std::string inner = file("inner.xml", script_of(say("3")));
    std::string as_elsewhere = inner; // the same path with backslashes, as in scripts from Windows
    std::ranges::replace(as_elsewhere, '/', '\\');
    const std::string outer =
        file("outer.xml", script_of(say("2") + "<!-- not a step --><inc file='" + as_elsewhere +
                                    "'/>" + say("4")));
    test_engine runner(report_file.c_str());
    listener a("A");
    runner.add_script(
        file("1.xml", script_of(say("1") + "<inc file='" + outer + "'/>" + say("5"))).c_str());
    runner.add_script(file("2.xml", script_of(say("6"))).c_str());
    runner.run();
    EXPECT_EQ(a.received, "123456");
}

// The engine reads a script piece by piece. A piece may end inside a step or between two steps.
TEST_F(engine, runs_long_scripts_step_by_step) {
    std::string expected, steps;
    for (int i = 0; i < 600; ++i) {
        const std::string what = std::to_string(i) + std::string(700 + i % 3, '.');
        expected += what;
        steps += say(what) + std::string(20, ' ');
    }
    for (size_t shift = 0; shift < 760; shift += 17)
        ASSERT_EQ(run(script_of(std::string(shift, ' ') + steps)), expected) << shift;
}

TEST_F(engine, makes_room_for_a_long_step) {
    const std::string comment = "<!--" + std::string(500'000, ' ') + "-->";
    const std::string huge(1'000'000, 'x');
    const std::string script = script_of(say("1") + comment + say(huge) + say("2"));
    EXPECT_EQ(run(script), "1" + huge + "2");
}

TEST_F(engine, ends_the_run_with_the_error_of_the_script) {
    struct {
        std::string script;
        const char* error; // null if the script must run, and A receive "1"
    } cases[] = {
        {"", "XML read error"},
        {"<test/>", "top level tag test missing"},
        {"<steps>" + say("1") + "</steps>", "top level tag test missing"},
        {script_of("<exe/>"), "obj missing"},
        {script_of("<exe obj='a'/>"), "obj not found"}, // only "A" exists
        {script_of("<chk obj='A'/>"), "exe expected"},
        {script_of("<inc/>"), "file open failed"},
        {script_of("<inc file='/nowhere.xml'/>"), "file open failed"},
        {script_of("<inc file=''/>"), "file open failed"},
        {script_of("<inc file='" + std::string(300, 'x') + "'/>"), "file open failed"},
        {script_of("<inc file='/'/>"), "XML read error"},
        {script_of("<inc file='" + folder + "script.xml'/>"), "file open failed"},
        {script_of(say("1") + "<exe obj=></exe>"), "XML read error"},
        {script_of("<exe obj='A'><say what='1'></exe>" + say("2")), "XML read error"},
        {script_of("<exe obj='A'><ev><say what='1'/><ev></exe>" + say("2")), "XML read error"},
        // Only the closing tags after the last step may be missing.
        {"<test><steps>" + say("1"), nullptr},
        {"<test><steps>" + say("1") + "\n</ste", nullptr},
        {"<test><steps>" + say("1") + "<", "XML read error"},
        {"<test><steps>" + say("1") + "<exe obj='A", "XML read error"},
        {"<test><steps>" + say("1") + "<exe obj='A'><say what='2'/>", "XML read error"},
        {"<test><steps>" + say("1") + "<!-- " + say("2"), "XML read error"},
        {"<test><steps>" + say("1") + std::string(1, '\0') + say("2"), nullptr},
    };
    for (const auto& c : cases)
        if (c.error)
            EXPECT_EQ(error_of(c.script), c.error) << c.script;
        else
            EXPECT_EQ(run(c.script), "1") << c.script;
}

TEST_F(engine, names_the_line_where_the_run_ended) {
    const std::string long_text(1000, 'x');
    const struct {
        std::string line;
        const char* shown;
    } cases[] = {
        {"  <chk obj='A'/>", "<chk obj='A'/>"},
        {"  <chk obj='A'><long text='" + std::string(500'000, 'x') + "\n'/></chk>",
         "<chk obj='A'>"},
        {"  <exe obj='A", "<exe obj='A"},
    };
    for (const auto& c : cases)
        for (const int lines : {1, 300, 301}) {
            std::string script = "<test><steps>\n";
            for (int i = 0; i < lines; ++i)
                script += say(long_text) + '\n';
            error_of(script + c.line);
            const std::string place = lib_string("script.xml:%i: %s", lines + 2, c.shown);
            EXPECT_NE(report().find(place), std::string::npos) << place;
        }
}

TEST_F(engine, points_to_mistakes_that_show_later) {
    const std::string inner = file("inner.xml", script_of("<exe/>"));
    const std::string complete = file("complete.xml", script_of(""));
    for (const auto& [script, shown] : std::map<std::string, const char*>{
             {"<test><steps>\n<exe obj='A/>\n" + say("1"), "script.xml:2: the mistake"},
             {"<test><steps>\n<exe obj='A'>\n<say what=1 /></exe>", "unreadable from here: 1 />"},
             {"<test><steps>\n" + say("1") + "\n<!--\n\n" + say("2"), "script.xml:3: <!--"},
             {"<test><steps>\n<!--\n" + say("1") + "<!-- -->" + say("2") + "<exe/>",
              "script.xml:2: this comment holds the next one"},
             {"<test><steps>\n<inc file='" + inner + "'/>", "script.xml:2"},
             // After an include, errors name the outer script again.
             {script_of("<inc file='" + complete + "'/><exe/>"), "script.xml\"/></chk>"},
             {script_of(say("1") + "<chk obj='A'/> " + say("2")),
              "script.xml:1: <chk obj='A'/>\n"}, // the script has no line breaks
             {"", "the file is empty"},
             {"<test><steps><inc file='/'/>", "Is a directory"},
             {"\xff\xfe<", "not in UTF-8"}}) {
        error_of(script);
        EXPECT_NE(report().find(shown), std::string::npos) << shown;
    }
}

// The code under test uses up many steps while the object "A" still executes its own step. By then
// the engine has dropped the text of that step.
TEST_F(engine, answers_from_the_steps_that_follow) {
    std::string checks;
    for (int i = 0; i < 500; ++i)
        checks +=
            lib_string("<chk obj='B'><call ret='%i' fill='%s'/></chk>", i, std::string(700, '.'));
    const std::string more = file("more.xml", script_of("<chk obj='B'><call ret='500'/></chk>"));
    test_engine runner(report_file.c_str());
    runner.add_script(file("script.xml", script_of(say("first") + checks + "<inc file='" + more +
                                                   "'/>" + say("last")))
                          .c_str());
    listener a("A"), b("B");
    a.then = [&](const script_element& step) {
        if (a.received != "first")
            return;
        for (int i = 0; i <= 500; ++i) {
            EXPECT_FALSE(b.optional_call("other"));
            EXPECT_EQ(b.expect_call("call").attribute("ret"), std::to_string(i));
        }
        EXPECT_FALSE(b.optional_call("call"));
        EXPECT_STREQ(step.child("say").attribute("what"), "first");
    };
    runner.run();
    EXPECT_EQ(a.received, "firstlast");
}

TEST_F(engine, reports_everything_once_and_well_formed) {
    test_engine runner(report_file.c_str());
    listener a("A"), b("<B>");
    runner.add_script(file("script.xml", script_of("<exe obj='A'><say what='\"&lt;&#1;'>a &amp; b"
                                                   "<t><![CDATA[<i>&]]></t></say></exe>"))
                          .c_str());
    a.then = [&](const script_element&) {
        EXPECT_TRUE(report().ends_with("</exe>\n")); // the program may crash in this step
        runner.put_back();
        EXPECT_FALSE(runner.next_step_of("B"));
        debug::printf("100%% ]]> %s", "\xff\xc3\xa9");
        runner.report_chk("A", packet("<start ticks=\"1\"/>"));
    };
    runner.run();
    EXPECT_EXIT(fail("it's \"over\""), ExitedWithCode(1), "");
    EXPECT_EQ(report(), R"(<?xml version="1.0" encoding="utf-8"?>
<?xml-stylesheet type="text/xsl" href="test.xsl"?>
<test build="1">
<steps>
<exe obj="A"><say what="&quot;&lt;\x01">a &amp; b<t><![CDATA[<i>&]]></t></say></exe>
<dbg><![CDATA[100% ]]]]><![CDATA[> \xffé
]]></dbg>
<chk obj="A"><start ticks="1"/></chk>
<dbg><![CDATA[)" + folder + R"(script.xml:1: ignored: <t>
)" + folder + R"(script.xml: no more steps
]]></dbg>
<chk obj="test-engine"><error cause="it&apos;s &quot;over&quot;" file=")" +
                            folder + R"(script.xml"/></chk>
</steps>
<objects>
<obj name="test-engine" color="ff0000"/>
<obj name="A" color="9090b0"/><obj name="&lt;B&gt;" color="9090f0"/></objects>
</test>
)");
}

TEST_F(engine, reports_an_incomplete_report) {
    EXPECT_EXIT(test_engine("/dev/full").exit(0), ExitedWithCode(0), "report is incomplete");
}

// ---- Test objects

TEST_F(engine, finds_objects_by_their_exact_names) {
    listener a("a"), upper("A");
    auto late = std::make_unique<listener>(nullptr);
    EXPECT_EQ(find_test_object("b"), nullptr);
    late->set_name("b");
    late->set_name("c");
    EXPECT_EQ(find_test_object("a"), &a);
    EXPECT_EQ(find_test_object("A"), &upper);
    EXPECT_EQ(find_test_object("b"), late.get());
    EXPECT_EQ(find_test_object("c"), nullptr);
    late.reset();
    EXPECT_EQ(find_test_object("b"), nullptr);

    std::make_unique<listener>("").reset(); // a step with ret='' creates an object without a name
    EXPECT_EQ(find_test_object(""), nullptr);
}

TEST_F(engine, compares_events_for_watched_serials_with_the_next_step) {
    const auto deliver = [&](const std::string& next_step) {
        test_engine runner(report_file.c_str());
        runner.add_script(file("script.xml", script_of(say("") + next_step)).c_str());
        listener a("A");
        serial sender("S"), watched("W");
        watched.watcher = &a;
        a.then = [&](const script_element&) {
            sender.send(watched, letter{.to = "Ann", .pages = 2, .data = packet("hi")});
        };
        runner.run();
        return a.received;
    };
    for (const char* fields : {"", " to='Ann' pages='2'"})
        EXPECT_EQ(deliver(lib_string("<chk obj='A'><ev><test_letter%s/></ev></chk>", fields)),
                  "S: test_letter 2");

    struct {
        const char* next_step;
        const char* error;
        std::vector<const char*> remarks;
    } cases[] = {
        {"",
         "check missed",
         {"A: check missed for event letter(21fc):", "LETTER", "A is listener"}},
        {"<chk obj='B'/>", "check missed", {}},
        {"<chk obj='A'><letter/></chk>",
         "wrong check",
         {"A: wrong check, check for event missed, received event letter(21fc):", "LETTER",
          "A is listener"}},
        {"<chk obj='A'><ev><test_leter/></ev></chk>",
         "unkown event",
         {"A: no event has the name in the check, received event letter(21fc):", "LETTER"}},
        {"<chk obj='A'><ev><serial_close/></ev></chk>",
         "wrong event",
         {"A: event type compare failed, received event letter(21fc):", "LETTER", "A is listener"}},
        {"<chk obj='A'><ev><test_letter to='Ann' pages='3'/></ev></chk>",
         "event compare failed",
         {"A: event compare failed, received event and read event from test script:", "LETTER",
          "  data(2)", "    68 69", "LETTER", "  data(2)", "A is listener", "difference: pages"}},
    };
    for (const auto& c : cases) {
        EXPECT_EXIT(deliver(c.next_step), ExitedWithCode(1), "") << c.next_step;
        EXPECT_EQ(cause(), c.error);
        const std::string all = report();
        size_t at = 0;
        for (const char* text : c.remarks) {
            at = all.find(std::string("<dbg><![CDATA[") + text, at + 1);
            EXPECT_NE(at, all.npos) << c.error << ": " << text;
        }
    }
}

// If there are too many remarks, the first and the latest are shown, because these probably explain
// the error.
TEST_F(engine, shows_the_first_and_the_latest_of_many_remarks) {
    std::string steps;
    for (int i = 1; i <= 30; ++i)
        steps += lib_string("<exe obj='A'><say what='' slip%i='1'/></exe>\n", i);
    EXPECT_EQ(error_of(script_of(steps + "<exe/>")), "obj missing");
    for (const auto& [slip, shown] :
         {std::pair("slip1", true), {"slip15", false}, {"slip30", true}})
        EXPECT_EQ(report().find(lib_string("ignored: %s=", slip)) != std::string::npos, shown)
            << slip;
}

TEST_F(engine, expects_the_deletion_of_objects_that_it_gave_out) {
    const auto destroy = [&](const std::string& next_step) {
        test_engine runner(report_file.c_str());
        runner.add_script(file("script.xml", script_of(say("") + next_step)).c_str());
        listener a("A");
        auto given = std::make_unique<serial>("G");
        given->delete_watcher = &a;
        a.then = [&](const script_element&) { given.reset(); };
        runner.run();
    };
    destroy("<chk obj='A'><deleted/></chk>");
    EXPECT_EXIT(destroy("<chk obj='A'><ev/></chk>"), ExitedWithCode(1), "");
    EXPECT_EQ(cause(), "wrong delete");
}

TEST_F(engine, program_accepts_reports_and_scripts_on_its_command_line) {
    const std::string program =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("module_test");
    const auto call = [&](const char* arguments) {
        return std::system(
            ("cd '" + folder + "' && '" + program + "' " + arguments + " >console").c_str());
    };
    for (const char* name : {"1", "2", "3"})
        file(name, script_of(lib_string("<exe obj='test_watch' n='%s'/>", name)));
    EXPECT_EQ(call("-out first.xml -out out.xml -in 1 2 -more 3 -in 3 -out"), 0);
    EXPECT_FALSE(std::filesystem::exists(folder + "first.xml"));
    const std::string begin = "<test build=\"1\">\n<steps>\n";
    const std::string end = "</steps>\n<objects>\n<obj name=\"test-engine\" color=\"ff0000\"/>\n"
                            "</objects>\n</test>\n";
    const auto behind_head = [&] { return report().substr(report().find("<test ")); };
    EXPECT_EQ(behind_head(), begin +
                                 "<exe obj=\"test_watch\" n=\"1\"/>\n"
                                 "<exe obj=\"test_watch\" n=\"2\"/>\n" +
                                 end);
    EXPECT_EQ(call(""), 0); // writes out.xml
    EXPECT_EQ(behind_head(), begin + end);
    EXPECT_NE(call("-in"), 0);
    EXPECT_NE(call("-out /nowhere/out.xml"), 0);

    // Objects and the mode of the timers carry over from script to script.
    file("start", script_of("<exe obj='modman'><start cmdline='test_serial S'/></exe>"
                            "<exe obj='kernel'><set-timer auto='true'/></exe>"));
    file("call", script_of("<exe obj='S'/><exe obj='kernel'><next-timers within='1'/></exe>"));
    EXPECT_EQ(call("-in start call call 2>remarks"), 0);
    EXPECT_EQ(content_of_file(folder + "remarks"), "");

    // The program never replaces a script by a report, nor a report that it is to run again.
    EXPECT_NE(call("-out 1 2"), 0);
    EXPECT_NE(content_of_file(folder + "1").find("test_watch"), std::string::npos);
    EXPECT_NE(call("-in ./out.xml"), 0);
    EXPECT_EQ(call("-out 1.report -in out.xml"), 0);

    // The report is complete even if nothing reads the program's output any more.
    file("wrong", script_of("<exe/>"));
    call("-in wrong 2>&1 | true");
    EXPECT_EQ(cause(), "obj missing");
    EXPECT_TRUE(report().ends_with(end));
}
