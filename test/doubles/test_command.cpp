#include "common/os/services.h"
#include "test/doubles/double.h"
#include "test/doubles/test_serial.h"

namespace tarv_os {

// A command service. The streams that it creates are scripted serials.
class test_command final : public module_double<cmdx> {
public:
    explicit test_command(arguments args) : module_double(args, "COMMAND") {}

    serial* create_cmd(serial& user, context_t context, const char*, bool) override {
        return create<test_serial>("create_cmd", user, context);
    }
    bool needs_clear_password() override { return false; }
};

static module_of<test_command> test_command_kind("test_command");

} // namespace tarv_os
