// Chooses the next gateway for a call on a trunk: tries the devices in their order, and rotates
// among the registrations of each device from call to call.
#pragma once

#include <cstddef>
#include <vector>

namespace tarv_os {

class pbx_registration;
class pbx_user;

class device_rotation {
public:
    // The gateways that one call has tried.
    struct position {
        size_t device = 0;
        size_t tried = 0; // number of the device's registrations tried so far
        size_t start = 0; // index of the registration that was tried first
    };

    const pbx_registration* next(const pbx_user& trunk, position& at); // null when none is left

private:
    std::vector<size_t> turns_; // for each device, the registration that gets the next call
};

} // namespace tarv_os
