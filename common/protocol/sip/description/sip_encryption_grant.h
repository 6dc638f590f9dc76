// The processing power (MIPS) that the kernel has granted to a call for encrypting its media.
#pragma once

#include "common/os/kernel.h"

#include <utility>

namespace tarv_os {

// Keeps the grant until a channel uses it, or until it is clear that the media end elsewhere.
class sip_encryption_grant {
public:
    void keep(int mips) { mips_ = mips; }
    int take() { return std::exchange(mips_, 0); }
    void free() {
        if (mips_)
            kernel::free_mips(take());
    }

private:
    int mips_ = 0;
};

} // namespace tarv_os
