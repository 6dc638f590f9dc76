// What the simulated device says of itself. A test in C++ may be on another one.
#pragma once

namespace tarv_os {

struct device_identity {
    int type = 0;
    const char* manufacturer = "MANUFACTURER";
    const char* serial_number = "SERIAL";
    const char* short_serial_number = "S-SHORT";
};

inline constinit device_identity the_device;

} // namespace tarv_os
