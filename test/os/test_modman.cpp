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
        modman::start_cmdline(line);
        std::string copied{str::view(line)};
        const command_words cut = lib_tokenize(copied.data(), 2);
        if (cut.words.size() < 2)
            remark("a start line is: KIND NAME ...");
        else if (!module::find(cut.words[0]))
            remark(lib_string("no kind of module: %s", cut.words[0]));
        else if (!modman::find(cut.words[1]))
            remark(lib_string("%s has not started %s", cut.words[0], cut.words[1]));
    }
};

static test_modman modman_object;

} // namespace tarv_os
