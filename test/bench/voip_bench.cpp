// The cost of a call on a VoIP provider that has many others.
#include "common/os/module.h"
#include "common/voip/signaling.h"
#include "test/bench/ratio.h"
#include "test/unit/no_script.h"
#include "test/unit/rig/call_layer.h"

using namespace tarv_os;

namespace {

// Replaces a script: accepts the deletion of every object and answers no other call.
class any_script final : public no_script {
public:
    script_element next_step_of(const char* object) override {
        return std::string_view(object) == "test_watch" ? deletions_ : script_element();
    }

private:
    const script_element deletions_ =
        element_of("<chk><_dummyvoip_call_user/><_dummyvoip_call_state/>"
                   "<_dummyvoip_media_channel/><_dummyvoip_channel/><_dummyvoip_signaling/></chk>");
};

struct call_layer : serial {
    call_layer() : serial("call layer") {}
};

// A call from the first ring until it is cleared.
class live_call {
public:
    live_call(call_layer& user, signaling& line)
        : user_(user), line_(line), call_(*line.create_call(user, 0, 0, "CALL", false)),
          channel_(call_.create_channel(1, user, 0, "CHANNEL", 0)) {
        user_.send(call_, sig_event_setup{});
        serial_queue_run();
    }
    ~live_call() {
        user_.send(call_, sig_event_rel{});
        user_.send(call_, serial_event_close{channel_});
        user_.send(line_, serial_event_close{&call_});
        serial_queue_run();
    }

private:
    call_layer& user_;
    signaling& line_;
    call& call_;
    serial* channel_;
};

} // namespace

static void call_among_many(benchmark::State& state) {
    constexpr size_t calls_of_a_line = 10000;
    any_script script;
    call_layer user;
    const char* const start_line[] = {"VOIP"};
    const std::unique_ptr<module_entity> module(module::find("dummyvoip")->create(start_line));
    auto& provider = provider_in(*module);
    std::vector<signaling*> lines;
    std::vector<std::unique_ptr<live_call>> others;

    const auto populate = [&](size_t count) {
        while (others.size() < count) {
            if (others.size() / calls_of_a_line == lines.size())
                lines.push_back(provider.create_voip_signaling({.user = &user}));
            others.push_back(
                std::make_unique<live_call>(user, *lines[others.size() / calls_of_a_line]));
        }
        others.resize(count);
    };
    compare_among_many(state, populate, [&] { live_call(user, *lines.front()); });
}
RATIO_BENCHMARK(call_among_many);
