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
            start_instance(start.attribute("cmdline"));
        if (script_element cmd = step.child("cmd")) {
            const char* line = cmd.attribute("cmdline");
            if (!modman::cmd_cmdline(line))
                remark(lib_string("not obeyed, or needs a restart: %s", str::view(line)));
        }
        serial_queue_run();
    }

private:
    // Starts an instance. Explains a line that starts nothing, or an instance that nothing reaches.
    static void start_instance(const char* line) {
        std::string copy{str::view(line)};
        const command_words cut = lib_tokenize(copy.data(), 2);
        const bool is_taken = cut.words.size() == 2 && modman::find(cut.words[1]);
        modman::start_cmdline(line);
        if (cut.words.size() < 2)
            remark("a start line is: KIND NAME ...");
        else if (!module::find(cut.words[0]))
            remark(lib_string("no kind of module: %s", cut.words[0]));
        else if (!modman::find(cut.words[1]))
            remark(lib_string("%s has not started %s", cut.words[0], cut.words[1]));
        else if (is_taken)
            remark(lib_string("there is another %s already, which stays in use", cut.words[1]));
    }
};

static test_modman modman_object;

} // namespace tarv_os
