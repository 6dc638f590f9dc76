#include "common/os/debug.h"
#include "common/os/kernel.h"
#include "common/os/timer.h"
#include "test/os/kernel.h"
#include "test/unit/script_run.h"

#include <gtest/gtest.h>
#include <random>

using namespace tarv_os;

namespace {

// Plays the code under test: at each command "go" it makes the call that the test has set, and
// answers with all results so far.
struct code : test_object {
    std::function<std::string()> call;
    std::string results;

    explicit code(std::function<std::string()> call) : test_object("CODE"), call(std::move(call)) {}
    void exe(const script_element&) override {
        results += " " + call();
        debug::print("results:" + results);
        serial_queue_run();
    }
};

const std::string go = "<exe obj='CODE'><go/></exe>";

std::string kernel_step(const std::string& content) {
    return "<chk obj='kernel'><" + content + "/></chk>";
}

std::string kernel_command(const std::string& content) {
    return "<exe obj='kernel'><" + content + "/></exe>";
}

template <auto Service>
std::string number() {
    return std::to_string(Service());
}

std::string local_date() {
    const std::tm t = kernel::get_local_date();
    return lib_string("%D/%i/%i", t, t.tm_wday, t.tm_yday);
}

std::string new_guid() {
    return lib_string("%.*H", 16, kernel::create_guid().data());
}

std::string mac_addr_text() {
    return lib_string("%m", kernel::get_mac_addr().data());
}

std::string mode_of_cpu() {
    return kernel::get_mode("CPU", "ADMIN").value_or("none");
}

std::string announce_mode() {
    kernel::mode("PBX0", "started");
    return "announced";
}

std::string ask_for_a_mode_and_announce() {
    return mode_of_cpu() + " " + announce_mode();
}

std::string date_set_to_5() {
    kernel::set_date(5);
    return number<kernel::get_date>();
}

} // namespace

TEST(kernel, steps_answer_its_services) {
    the_kernel().next_guid = 0; // earlier tests in this process may have made GUIDs
    const std::string ends_the_run;
    const struct {
        std::string (*call)();
        std::string step;
        std::string answer;
        std::string answer_without_step;
    } services[] = {
        {number<kernel::get_random>, "get_random ret='7'", "7", ends_the_run},
        {number<kernel::get_random>, "get_random ret-hex='ff00ff00'", "4278255360", ends_the_run},
        {number<kernel::get_timestamp>, "get_timestamp ret='160'", "160", ends_the_run},
        {number<kernel::box_unique_id>, "box_unique_id ret='9'", "9", ends_the_run},
        {number<kernel::srtp_mips>, "srtp_mips ret='12'", "12", ends_the_run},
        {announce_mode, "mode mod='PBX0' name='started'", "announced", ends_the_run},
        {ask_for_a_mode_and_announce, "mode mod='PBX0' name='started'", "none announced",
         ends_the_run},
        {mode_of_cpu, "mode mod='CPU' name='ADMIN' ret='on'", "on", "none"},
        {number<kernel::get_uptime>, "get_uptime ret='3'", "3", "0"},
        {number<kernel::get_date>, "get_date ret='-5'", "-5", "0"},
        {date_set_to_5, "set_date time='5'", "5", "5"},
        {number<kernel::get_local_date64>, "get_local_date ret='60'", "60", "0"},
        {local_date, "get_local_date ret='86399'", "19700101-235959/4/0", "19700101-000000/4/0"},
        {local_date,
         "get_local_date year='110' mon='1' mday='3' hour='4' min='5' sec='6' wday='2' yday='33'",
         "20100203-040506/2/33", "19700101-000000/4/0"},
        {new_guid, "create_guid ret='0102'", "01020000000000000000000000000000",
         "00000000000000000000000000000000 00000001000000000000000000000000"},
        {mac_addr_text, "get_mac_addr ret='0a0b0c0d0e0f'", "0a-0b-0c-0d-0e-0f",
         "00-00-00-00-00-00"},
    };
    for (const auto& service : services) {
        SCOPED_TRACE(service.step);
        code under_test(service.call);
        const script_run run(go + kernel_step(service.step) + go + go);
        expect_shown(run, "results: " + service.answer + "\n");
        if (service.answer_without_step == ends_the_run) {
            EXPECT_EQ(run.error, "wrong chk");
            expect_shown(run, "<chk obj=\"kernel\"><" + service.step.substr(0, 4));
        } else {
            EXPECT_EQ(run.error, "");
            expect_shown(run, "results: " + service.answer + " " + service.answer_without_step);
        }
    }
    code sets_its_clock(date_set_to_5);
    EXPECT_EQ(error_of(go + kernel_step("set_date time='6'")), "wrong chk");
}

TEST(kernel, scripts_set_its_date_and_its_budget) {
    const auto spend = [] {
        const bool granted = kernel::alloc_mips(6);
        return lib_string("%i@%i", granted, kernel::get_date());
    };
    code under_test(spend);
    const script_run run(go + go + kernel_command("set-mips-max value='20'") + go + go +
                         kernel_command("set-date date='24.12.2019' time='18:30'") + go);
    expect_shown(run, "kernel: date set 24.12.2019-18:30:00");
    expect_shown(run, "results: 1@0 1@0 1@0 0@0 0@1577212200");
}

// ---- Timers

namespace {

struct timer_owner : serial {
    std::map<char, std::unique_ptr<p_timer>> timers;
    std::map<char, std::function<void()>> then; // the action after each time-out
    std::string expired;

    timer_owner() : serial("owner") {}
    void start(char name, uint32_t ticks) {
        auto& timer = timers[name];
        if (!timer)
            timer = std::make_unique<p_timer>(*this, name);
        timer->start(ticks);
    }
    void serial_timeout(context_t context) override {
        const char name = static_cast<char>(context);
        expired += name;
        if (const auto reaction = then.extract(name))
            reaction.mapped()();
    }
    void serial_timeoutx(p_timer& timer, context_t context) override {
        expired += &timer == timers['x'].get() ? 'X' : '?';
        serial_timeout(context);
    }
    std::string state() const {
        return lib_string("%s@%u", expired, kernel::get_timestamp() / 160);
    }
};

const std::string automatic = kernel_command("set-timer auto='true'");

std::string within(int ticks) {
    return kernel_command("next-timers within='" + std::to_string(ticks) + "'");
}

} // namespace

TEST(timer, of_timers_with_the_same_expiry_the_last_started_is_first) {
    timer_owner owner;
    std::list<std::vector<std::pair<char, int>>> starts{
        {{'A', 10}, {'B', 25}, {'C', 25}, {'D', 5}}, {{'E', 18}}, {}};
    code under_test([&] {
        const std::string state = owner.state();
        for (const auto& [name, ticks] : starts.front())
            owner.start(name, ticks);
        starts.pop_front();
        return state;
    });
    const script_run run(automatic + go + within(7) + go + within(18) + go +
                         kernel_command("next-timer"));
    expect_shown(run, "results: @0 D@7 DAECB@25");
    expect_shown(run, "<start ticks=\"7\"/>");
    expect_shown(run, "<serial_timeout ticks=\"25\"/>");
    EXPECT_EQ(run.error, "no timer running");
}

TEST(timer_queue, expires_timers_like_a_sorted_list) {
    struct timer : queued_timer {
        uint64_t expiry = 0;
        int start = 0;
    };
    std::mt19937 random(1);
    std::vector<timer> timers(60);
    timer_queue queue;
    uint64_t now = 0;
    for (int i = 0; i < 20000; ++i) {
        timer& t = timers[random() % timers.size()];
        if (t.in_list()) {
            t.remove();
        } else {
            const uint32_t ticks = random() >> random() % 32;
            queue.start(t, ticks);
            t.expiry = now + ticks;
            t.start = i;
        }
        if (i % 10)
            continue;
        const uint64_t until = now + (random() >> random() % 32);
        while (true) {
            const timer* expected = nullptr;
            for (const timer& other : timers)
                if (other.in_list() && other.expiry <= until &&
                    (!expected || other.expiry < expected->expiry ||
                     (other.expiry == expected->expiry && other.start > expected->start)))
                    expected = &other;
            ASSERT_EQ(queue.advance(until), expected);
            now = expected ? expected->expiry : until;
            ASSERT_EQ(queue.now(), now);
            if (!expected)
                break;
        }
    }
}

TEST(timer, a_time_out_may_start_stop_and_destroy_timers) {
    timer_owner owner;
    code under_test([&] {
        if (!owner.timers.empty())
            return owner.state();
        owner.then = {
            {'a', [&] { owner.start('a', 2); }}, // expires again in the same step
            {'b', [&] { owner.timers.erase('b'); }},
            {'c', [&] { owner.timers.erase('d'); }},
            {'e', [&] { owner.expired += std::to_string(owner.timers['f']->stop()); }},
            {'g', [&] { owner.start('h', 9); }},
        };
        for (int i = 0; i < 8; ++i)
            owner.start(static_cast<char>('a' + i), i + 1);
        owner.timers['x'] = std::make_unique<p_timer>(owner, 'x', 8, p_timer::calls::timeoutx);
        return owner.state();
    });
    const script_run run(automatic + go + within(10) + go + within(6) + go);
    expect_shown(run, "results: @0 abace5gXx@10 abace5gXxh@16");
}

TEST(timer, does_not_expire_again_after_a_step_let_it_expire_early) {
    timer_owner owner;
    code under_test([&] {
        if (owner.timers.empty())
            owner.start('a', 5);
        return owner.state();
    });
    const script_run run(automatic + go + kernel_step("p_timer ret='T'") +
                         "<exe obj='T'><serial_timeout/></exe>" + within(9) + go);
    expect_shown(run, "results: @0 a@9");
}

TEST(timer, a_system_timer_knows_its_end_in_seconds) {
    timer_owner owner;
    code under_test([&] {
        sys_timer timer(owner);
        timer.start(149);
        return lib_string("%u %u", timer.interval(), timer.expiry());
    });
    expect_shown(script_run(go + kernel_step("get_uptime ret='7'")), "results: 2 9");
}

TEST(timer, needs_steps_outside_automatic_mode) {
    const std::string named = go + kernel_step("p_timer ret='T'");
    const std::string expires = "<exe obj='T'><serial_timeout/></exe>";
    const std::string runs = "<chk obj='T'><running/></chk>";
    const struct {
        std::string steps;
        const char* error;
        const char* report;
    } cases[] = {
        {go + kernel_step("p_timer"), "timer needs name", ""},
        {go + kernel_step("p_timer ret='T' started='true'"), "timer not started", ""},
        {named + go, "wrong chk", "<chk obj=\"T\"><start/></chk>"},
        {named + go + "<chk obj='T'><start timeout='6'/></chk>", "wrong chk",
         "<chk obj=\"T\"><start timeout=\"5\"/></chk>"},
        {named + go + "<chk obj='T'><start/></chk>" + go, "wrong chk",
         "<chk obj=\"T\"><running/></chk>"},
        {named + go + "<chk obj='T'><start timeout='5'/></chk>" + go + runs + expires + go + runs,
         "", "results: made started true t false"},
        {go + kernel_step("p_timer ret='T' skip='true'") + go + go + expires + go, "",
         "results: made started true t false"},
        {go + go + go, "", "results: made started true"},
    };
    for (const auto& [steps, error, report] : cases) {
        SCOPED_TRACE(steps);
        timer_owner owner;
        int calls = 0;
        code under_test([&]() -> std::string {
            if (calls++ == 0) {
                owner.timers['t'] = std::make_unique<p_timer>(owner, 't');
                return "made";
            }
            if (calls == 2) {
                owner.timers['t']->start(5);
                return "started";
            }
            const char* running = owner.timers['t']->running() ? "true" : "false";
            return owner.expired.empty() ? running : owner.expired + " " + running;
        });
        const script_run run(steps);
        EXPECT_EQ(run.error, error);
        expect_shown(run, report);
    }
    timer_owner owner;
    code starts_a_timer_at_once([&] {
        p_timer(owner, 't', 5);
        return "";
    });
    EXPECT_EQ(error_of(go + kernel_step("p_timer ret='T'")), "timer wrongly started");
}
