// The cost of a call from its setup to its release.
#include "common/pbx/legs/leg_table.h"
#include "test/bench/ratio.h"
#include "test/bench/sip_trunk.h"
#include "test/unit/rig/memory/memory_network.h"
#include "test/unit/rig/pbx_rig.h"

using namespace tarv_os;

namespace {

// A PBX on which all other users are in calls with each other.
class busy_exchange {
public:
    explicit busy_exchange(int others) : pbx_(lib_string("PBX%u", others), "/mode master") {
        for (int n = 0; n < others; n += 2) {
            const pbx_phone caller = add(n), called = add(n + 1);
            caller.dial(number(n + 1));
            called.call()->answer();
        }
    }

    void whole_call() {
        const fake_call_ptr out = anna_.dial("20"), in = bob_.call();
        in->alert();
        in->answer();
        out->hang_up();
        if (!in->closed())
            fail("the call did not end");
    }

private:
    static std::string number(int n) { return std::to_string(300000 + n); }
    pbx_phone add(int n) { return pbx_.add_phone("user" + number(n), number(n)); }

    started_pbx pbx_;
    const pbx_phone anna_ = pbx_.add_phone("anna", "10");
    const pbx_phone bob_ = pbx_.add_phone("bob", "20");
};

class busy_trunk {
public:
    explicit busy_trunk(int lines) : pbx_(lib_string("PBX%u", lines), "/mode master") {
        for (int n = 0; n < lines; ++n)
            connect();
    }

    void whole_call() { connect()->hang_up(); }

private:
    fake_call_ptr connect() {
        fake_call_ptr out = anna_.dial("0123");
        line_.call()->answer();
        return out;
    }

    started_pbx pbx_;
    const pbx_phone anna_ = pbx_.add_phone("anna", "10");
    const pbx_phone line_ = pbx_.add_phone("line", "0", {"<pseudo type='trunk'/>"});
};

constexpr unsigned calls_a_turn = 20;

// Two registered phones, with the real SIP module between them and the PBX.
class sip_exchange {
public:
    sip_exchange() {
        run_for(2 * ticks_per_second);
        pbx_.put_user("anna", "10");
        pbx_.put_user("bob", "20");
    }

    void whole_call() {
        if (calls_++ % calls_a_turn == 0) { // lets old transactions end
            run_for(32 * ticks_per_second);
            register_phone(anna_, "anna");
            register_phone(bob_, "bob");
        }
        const std::string offer = sdp_at("192.0.2.10", "m=audio 6000 RTP/AVP 8");
        request(anna_, "anna", "INVITE", 1, "<sip:20@pbx.example>", {.body = offer});
        answer(bob_, {.body = sdp_at("192.0.2.20", "m=audio 7000 RTP/AVP 8")});
        const std::string to = last_to(anna_).header("To");
        request(anna_, "anna", "ACK", 1, to);
        request(anna_, "anna", "BYE", 2, to);
        answer(bob_);
        if (last_to(anna_).header("CSeq") != "2 BYE" || pbx_.pbx().legs().count())
            fail("the call did not end");
        surroundings_.kernel.debug.clear();
    }

private:
    struct phone : std::unique_ptr<memory_peer> {
        phone(memory_network& net, const char* name, uint8_t host)
            : unique_ptr(
                  std::make_unique<memory_peer>(net.add_host(name, ip_addr::v4(192, 0, 2, host)))),
              addr(lib_string("192.0.2.%u", host)) {
            get()->bind_datagrams(5060);
        }
        void say(const std::string& message) {
            get()->send_to({ip_addr::v4(192, 0, 2, 1), 5060}, message);
        }
        std::string addr;
    };

    static sip_sent last_to(phone& to) {
        const std::vector<memory_datagram> came = to->take_datagrams();
        if (came.empty())
            fail("the phone has got nothing");
        return {came.back().data.str()};
    }

    void register_phone(phone& from, const char* name) {
        request(from, name, "REGISTER", calls_, lib_string("<sip:%s@pbx.example>", name),
                {"Expires: 3600\r\n"});
    }

    void request(phone& from, const char* name, const char* method, unsigned sequence,
                 const std::string& to, const sip_extra& more = {}) {
        from.say(
            lib_string("%s sip:pbx.example SIP/2.0\r\nVia: SIP/2.0/UDP %s;branch=z9hG4bK%s%u\r\n"
                       "From: <sip:%s@pbx.example>;tag=1\r\nTo: %s\r\nCall-ID: %s-%u\r\n"
                       "CSeq: %u %s\r\nContact: <sip:%s@%s>\r\n",
                       method, from.addr, method, calls_, name, to, name,
                       method[0] == 'R' ? 0 : calls_, sequence, method, name, from.addr) +
            more.rest_of_message());
    }

    static void answer(phone& by, const sip_extra& more = {}) {
        const sip_sent asked = last_to(by);
        by.say(lib_string("SIP/2.0 200 OK\r\nVia: %s\r\nFrom: %s\r\nTo: %s%s\r\nCall-ID: %s\r\n"
                          "CSeq: %s\r\nContact: <sip:%s>\r\n",
                          asked.header("Via"), asked.header("From"), asked.header("To"),
                          asked.tag("To").empty() ? ";tag=2" : "", asked.header("Call-ID"),
                          asked.header("CSeq"), by.addr) +
               more.rest_of_message());
    }

    pbx_surroundings surroundings_;
    memory_network net_;
    memory_host& host_ = net_.add_host("NET", ip_addr::v4(192, 0, 2, 1));
    phone anna_{net_, "ANNA", 10};
    phone bob_{net_, "BOB", 20};
    const std::unique_ptr<module_entity> sip_ =
        start_module<module_entity>("sip", "SIP0", "0 NET - - - 1000000");
    started_pbx pbx_{"PBX0", "/mode master /gk-id pbx.example", "", "SIP0"};
    unsigned calls_ = 0;
};

template <class Calls>
void time_calls(stopwatch& time) {
    Calls calls;
    const auto some = [&] {
        for (unsigned n = 0; n < calls_a_turn; ++n)
            calls.whole_call();
    };
    time.turns(20, some);
}

} // namespace

// Compares a call through the PBX with two SIP calls that have no PBX between them.
static void pbx_call_against_a_plain_sip_call(benchmark::State& state) {
    const double seconds =
        compare_in_turns(state, 4, 5, [](stopwatch& through_pbx, stopwatch& plain) {
            time_calls<sip_exchange>(through_pbx);
            time_calls<sip_trunk>(plain);
        });
    state.counters["calls_a_second"] = calls_a_turn / seconds;
}
RATIO_BENCHMARK(pbx_call_against_a_plain_sip_call);

static void pbx_call_among_many_users_and_calls(benchmark::State& state) {
    const pbx_surroundings surroundings;
    busy_exchange many(20000), few(10);
    compare_costs(
        state, 2, [&] { many.whole_call(); }, [&] { few.whole_call(); });
}
RATIO_BENCHMARK(pbx_call_among_many_users_and_calls);

static void pbx_call_over_a_trunk_with_many_busy_lines(benchmark::State& state) {
    const pbx_surroundings surroundings;
    busy_trunk many(2000), few(10);
    compare_costs(
        state, 2, [&] { many.whole_call(); }, [&] { few.whole_call(); });
}
RATIO_BENCHMARK(pbx_call_over_a_trunk_with_many_busy_lines);
