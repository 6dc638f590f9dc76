#include "common/os/services.h"
#include "test/doubles/double.h"

namespace tarv_os {

class test_flash_owner final : public test_double<flash_owner> {
public:
    using test_double::test_double;

    packet enum_record() override {
        const script_element record = optional_call("enum_record");
        return record ? packet(test_read_data(record)) : packet();
    }

private:
    serial* receiver(const script_element& ev) override { return test_receiver(ev, user()); }
};

// A flash memory whose records the script supplies.
class test_flashman final : public module_double<flash> {
public:
    explicit test_flashman(arguments args) : module_double(args, "FLASHMAN") {}

    flash_owner* create_owner(serial&, context_t, const char*, bool) override {
        return create<test_flash_owner>("create_owner");
    }
};

static module_of<test_flashman> test_flashman_kind("test_flashman");

} // namespace tarv_os
