// Test objects that exist in every run: "memman", which scripts ask for memory leaks, and
// "test_watch", to which the code under test reports notable moments.
#include "common/os/debug.h"
#include "test/test.h"
#include "test/values.h"

namespace tarv_os {

namespace {

class test_memman final : public test_object {
public:
    test_memman() : test_object("memman") {}

    void exe(const script_element& step) override {
        if (const script_element info = step.child("info")) {
            packet dump;
            mem_client_dump(name_in(info), dump);
            debug::print(dump.str());
        }
        if (step.child("dump-clients"))
            mem_clients_dump();
        if (const script_element check = step.child("check-count"))
            check_count(check);
        serial_queue_run();
    }

private:
    static const char* name_in(const script_element& command) {
        const char* name = command.attribute("name");
        return name ? name : "";
    }

    static void check_count(const script_element& check) {
        uint32_t count = 0;
        test_read_attr_u32(count, check, "count");
        if (mem_client_count_is(name_in(check), count))
            return;
        mem_clients_dump();
        fail(check.has("name") ? "check failed, wrong mem count"
                               : "mem count check failed, name missed");
    }
};

class test_watch final : public test_object {
public:
    test_watch() : test_object("test_watch") {}
    void exe(const script_element&) override {}
};

test_memman memman;
test_watch watcher;

} // namespace

void watch(const char* moment) {
    if (the_test)
        watcher.expect_call(moment);
}

} // namespace tarv_os
