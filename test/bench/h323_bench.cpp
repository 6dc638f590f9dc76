// The cost of a call and of a registration on an H.323 module that has many others.
#include "test/bench/ratio.h"
#include "test/unit/rig/h323_rig.h"

using namespace tarv_os;

static void stop_recording(h323_rig& rig) {
    rig.net.fate = nullptr;
    rig.net.watch_streams = nullptr;
}

// The measured call uses fast start. The others share its connection.
static void time_h323_calls(stopwatch& among_many, stopwatch& among_few) {
    h323_rig rig;
    stop_recording(rig);
    app_line& from = rig.a.add_line({.addr = rig.b.addr, .port = 1720});
    app_line& to = rig.b.add_line({.port = 1720});
    rig.a.provider().tune(from.sig(), {.connections = connection_policy::keep_outgoing});

    const auto populate = [&](size_t count) {
        while (from.calls.size() < count) {
            from.dial({.media = {.channel = any_channel}}, with_channel::no);
            to.accept(with_channel::no).send(sig_event_conn{});
            to.listener.forget();
        }
    };
    auto call = [&] {
        app_call& caller = from.dial({.media = app_media(channels_command::proposal)});
        app_call& callee = to.accept();
        callee.send(sig_event_conn{.media = app_media(channels_command::select)});
        caller.send(sig_event_rel{});
        for (app_line* line : {&from, &to}) {
            if (!line->calls.back().received_until_release().ends_with("SIG_REL"))
                fail("the call was not released");
            line->calls.back().close();
            line->calls.pop_back();
        }
        to.listener.forget();
    };

    populate(10);
    among_few.turns(500, call);
    populate(20000);
    among_many.turns(500, call);
}

static void h323_call_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 3, time_h323_calls);
}
RATIO_BENCHMARK(h323_call_among_many);

// The endpoints take turns, so that none of them is in the processor's cache.
static void time_h323_keep_alives(stopwatch& among_many, stopwatch& among_few) {
    h323_rig rig;
    stop_recording(rig);
    h323_registrar& gatekeeper = rig.b.add_gatekeeper();
    size_t confirms = 0;
    rig.net.fate = [&](memory_datagram&) {
        ++confirms;
        return datagram_fate::lost;
    };
    const auto request = [&](context_t n, const ras::registration_request& rrq) {
        const size_t before = confirms;
        rig.net.deliver(
            {{ip_addr::v4(10, n >> 16, n >> 8, n), 1719}, {rig.b.addr, 1719}, ras_encode(1, rrq)});
        serial_queue_run();
        if (confirms == before)
            fail("the request was not confirmed");
    };

    const auto populate = [&](context_t count) {
        for (context_t n = gatekeeper.last_reference + 1; n <= count; ++n) {
            request(n, {.ras_address = {ip_addr::v4(10, n >> 16, n >> 8, n)},
                        .aliases = h323_aliases(lib_string("user%u", n).c_str())});
            gatekeeper.forget();
        }
    };
    context_t turn = 0;
    auto keep_alive = [&] {
        const context_t n = (turn += 7919) % gatekeeper.last_reference + 1;
        request(n,
                {.keep_alive = true, .endpoint_id = ucs2_text::from_utf8(lib_string("%08x", n))});
    };

    populate(10);
    among_few.turns(500, keep_alive);
    populate(100000);
    among_many.turns(500, keep_alive);
}

static void h323_keep_alive_among_many(benchmark::State& state) {
    compare_in_turns(state, 2, 2, time_h323_keep_alives);
}
RATIO_BENCHMARK(h323_keep_alive_among_many);
