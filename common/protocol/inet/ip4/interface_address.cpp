#include "common/protocol/inet/ip4/interface_address.h"

namespace tarv_os {

static ip4_addr usable_mask(ip4_addr addr, ip4_addr mask) {
    return mask.value >> 24 ? mask : addr.natural_mask();
}

bool interface_address::is(ip4_addr addr, ip4_addr mask) const {
    return addr == addr_ && (!addr || usable_mask(addr, mask) == mask_);
}

void interface_address::set(ip4_addr addr, ip4_addr mask) {
    addr_ = addr;
    mask_ = usable_mask(addr, mask);
    is_configured_ = true;
}

} // namespace tarv_os
