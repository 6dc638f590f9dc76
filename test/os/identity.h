// The identity of the simulated device. C++ tests may simulate several devices and switch between
// them.
#pragma once

namespace tarv_os {

struct device_identity {
    int type = 0;
    const char* manufacturer = "MANUFACTURER";
    const char* serial_number = "SERIAL";
    const char* short_serial_number = "S-SHORT";
};

inline constinit device_identity the_device;

class serial;

// Tests with several devices install a device_switch, which replaces global state whenever another
// device runs.
class device_switch {
public:
    virtual void enter(const serial& runs) = 0; // called before a handler of `runs`
    virtual void leave() = 0;

protected:
    ~device_switch() = default;
};

inline constinit device_switch* the_devices = nullptr; // null if there is only one device

template <class Handler>
void run_on_its_device(const serial& runs, Handler handler) {
    if (!the_devices)
        return handler();
    the_devices->enter(runs);
    handler();
    if (the_devices)
        the_devices->leave();
}

} // namespace tarv_os
