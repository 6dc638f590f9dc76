// Stands in for the kernel until it lands.
#include "common/os/kernel.h"
#include "test/test.h"

#include <cstdlib>

namespace tarv_os {

static uint32_t answer(const char* call) {
    const script_element step = the_test->next_step_of("kernel").child(call);
    return step ? static_cast<uint32_t>(std::strtoul(step.attribute("ret"), nullptr, 0)) : 0;
}

[[gnu::weak]] uint32_t kernel::get_random() {
    return answer("get_random");
}
[[gnu::weak]] int64_t kernel::get_date() {
    return answer("get_date");
}
[[gnu::weak]] uint32_t kernel::get_timestamp() {
    return answer("get_timestamp");
}

} // namespace tarv_os
