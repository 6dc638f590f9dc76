// The cost of events, packets, timers and objects of memory classes.
#include "common/lib/packet.h"
#include "common/os/timer.h"
#include "test/bench/ratio.h"
#include "test/os/kernel.h"
#include "test/unit/no_script.h"

using namespace tarv_os;

namespace {

struct tick {
    static constexpr event_type type{0x2100, "TICK"};
    context_t values[4] = {};
};

struct counter : serial {
    size_t events = 0;
    counter() : serial("counter") {}
    void serial_event(serial*, event&) override { ++events; }
};

struct message {
    virtual ~message() = default;
    virtual void handle(size_t& count) { ++count; }
    char content[sizeof(detail::event_of<tick>) - sizeof(void*)] = {};
};

struct item {
    MEM_CLASS(item, "benchmark_item")
    char content[200];
};

} // namespace

static void event_against_new_call_delete(benchmark::State& state) {
    counter from, to;
    size_t handled = 0;
    const auto send = [&] {
        from.send(to, tick{});
        serial_queue_run();
    };
    const auto new_call_delete = [&] {
        auto made = std::make_unique<message>();
        benchmark::DoNotOptimize(made);
        made->handle(handled);
    };
    compare_costs(state, 2, send, new_call_delete);
}
RATIO_BENCHMARK(event_against_new_call_delete);

static void object_of_memory_class_among_many(benchmark::State& state) {
    std::vector<std::unique_ptr<item>> others;
    const auto populate = [&](size_t count) {
        while (others.size() < count)
            others.push_back(std::make_unique<item>());
        others.resize(count);
    };
    const auto alloc_and_free = [] {
        auto made = std::make_unique<item>();
        benchmark::DoNotOptimize(made);
    };
    compare_among_many(state, populate, alloc_and_free);
}
RATIO_BENCHMARK(object_of_memory_class_among_many);

static packet packet_with_key(int32_t key) {
    packet p("x");
    p.set_sort_key(key);
    return p;
}

static void queue_among_many(benchmark::State& state, void (queue::*put)(packet)) {
    queue q;
    int32_t key = 0;
    packet p("x");
    const auto populate = [&](int count) {
        while (q.count() < count)
            q.put_tail(packet_with_key(++key));
        while (q.count() > count)
            q.get();
    };
    const auto queue_one = [&] {
        p.set_sort_key(++key);
        (q.*put)(std::move(p));
        p = q.get();
    };
    compare_among_many(state, populate, queue_one);
}

static void packet_queued_among_many(benchmark::State& state) {
    queue_among_many(state, &queue::put_tail);
}
RATIO_BENCHMARK(packet_queued_among_many);

static void packet_sorted_to_the_end_among_many(benchmark::State& state) {
    queue_among_many(state, &queue::put_sorted);
}
RATIO_BENCHMARK(packet_sorted_to_the_end_among_many);

// ---- Timers and test objects

static void timer_among_many(benchmark::State& state) {
    const no_script quiet;
    the_kernel().automatic = true;
    counter owner;
    std::vector<std::unique_ptr<p_timer>> others;
    uint32_t ticks = 0;
    const auto next_ticks = [&] { return (ticks = ticks * 1103515245 + 12345) >> 8; };
    const auto populate = [&](size_t count) {
        while (others.size() < count)
            others.push_back(std::make_unique<p_timer>(owner, 0, next_ticks()));
        others.resize(count);
    };
    p_timer timer(owner);
    const auto start_and_stop = [&] {
        timer.start(next_ticks());
        timer.stop();
    };
    compare_among_many(state, populate, start_and_stop);
}
RATIO_BENCHMARK(timer_among_many);

static void test_object_found_among_many(benchmark::State& state) {
    struct named : test_object {
        explicit named(size_t number) : test_object(("T" + std::to_string(number)).c_str()) {}
        void exe(const script_element&) override {}
    };
    std::vector<std::unique_ptr<named>> all;
    const auto populate = [&](size_t count) {
        while (all.size() < count)
            all.push_back(std::make_unique<named>(all.size()));
        all.resize(count);
    };
    size_t next = 0;
    const auto find = [&] { benchmark::DoNotOptimize(find_test_object(all[next++ % 10]->name())); };
    compare_among_many(state, populate, find);
}
RATIO_BENCHMARK(test_object_found_among_many);
