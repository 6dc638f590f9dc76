// Stands in for the kernel until it lands.
#include "common/os/kernel.h"

namespace tarv_os {

[[gnu::weak]] uint32_t kernel::get_enterprise_number() {
    return 0;
}

} // namespace tarv_os
