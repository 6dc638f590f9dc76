// The cost of connections and locks on the web server.
#include "test/bench/ratio.h"
#include "test/unit/protocol/http/web_rig.h"

#include <list>

using namespace tarv_os;
using namespace tarv_os::web_test;

template <class Populate>
static void compare_requests(benchmark::State& state, web_rig& rig, const std::string& request,
                             int many, Populate populate) {
    auto call = [&] {
        if (status_of(rig.ask(request)) / 100 != 2)
            fail("the request was refused");
    };
    compare_in_turns(state, 1.5, 3, [&](stopwatch& among_many, stopwatch& among_few) {
        populate(10);
        among_few.turns(200, call);
        populate(many);
        among_many.turns(200, call);
    });
}

static void http_request_among_connections(benchmark::State& state) {
    web_rig rig;
    std::list<memory_peer> others;
    compare_requests(state, rig, request("GET /static.txt"), 4000, [&](size_t count) {
        while (others.size() > count)
            others.pop_back();
        while (others.size() < count)
            others.emplace_back(rig.pc).connect({box_addr, 80});
    });
}
RATIO_BENCHMARK(http_request_among_connections);

static void webdav_put_among_locks(benchmark::State& state) {
    web_rig rig;
    compare_requests(state, rig, request("PUT /DRIVE/CF0/a", anna, "x"), 10000, [&](int count) {
        rig.start_server("NET - - CMD"); // drops the locks of the last run
        while (count--)
            rig.ask(request(lib_string("LOCK /DRIVE/CF0/%i", count),
                            anna + "Timeout: Second-600\r\n", "<lockinfo/>"));
    });
}
RATIO_BENCHMARK(webdav_put_among_locks);
