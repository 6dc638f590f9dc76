// Stands in for the kernel until it lands.
#include "common/os/kernel.h"

namespace tarv_os {

[[gnu::weak]] uint32_t kernel::get_enterprise_number() {
    return 0;
}
[[gnu::weak]] mac_addr kernel::get_mac() {
    return {0x11, 0x22, 0x33, 0x44, 0x55, 0x66};
}

} // namespace tarv_os
