#include "common/lib/str.h"
#include "common/os/module.h"
#include "test/test.h"

namespace tarv_os {

// Starts modules and gives them commands.
class test_modman final : public test_object {
public:
    test_modman() : test_object("modman") {}
    void exe(const script_element& step) override {
        if (script_element start = step.child("start"))
            start_line(start.attribute("cmdline"));
        if (script_element cmd = step.child("cmd"))
            modman::cmd_cmdline(cmd.attribute("cmdline"));
        serial_queue_run();
    }

private:
    static void start_line(const char* line) {
        const str::view words = line;
        const std::string kind(words.substr(0, words.find(' ')));
        if (!module::find(kind.c_str()))
            remark("no kind of module: " + kind);
        modman::start_cmdline(line);
    }
};

static test_modman modman_object;

} // namespace tarv_os
