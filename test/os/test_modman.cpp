#include "common/os/module.h"
#include "test/test.h"

namespace tarv_os {

// Starts modules and gives them commands.
class test_modman final : public test_object {
public:
    test_modman() : test_object("modman") {}
    void exe(const script_element& step) override {
        if (script_element start = step.child("start"))
            modman::start_cmdline(start.attribute("cmdline"));
        if (script_element cmd = step.child("cmd"))
            modman::cmd_cmdline(cmd.attribute("cmdline"));
        serial_queue_run();
    }
};

static test_modman modman_object;

} // namespace tarv_os
