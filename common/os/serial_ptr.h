// A link to an object that may end at any time.
#pragma once

#include "common/os/event.h"

namespace tarv_os {

// Points to a serial of that class without owning it, and is null once the serial is gone.
template <class Object>
class serial_ptr {
public:
    serial_ptr() = default;
    serial_ptr(Object* object) : ref_(object) {}

    Object* get() const { return static_cast<Object*>(ref_.get()); }
    Object* operator->() const { return get(); }
    operator Object*() const { return get(); }

    // The object, which the link then forgets.
    Object* take() { return std::exchange(*this, {}).get(); }

private:
    serial_ref ref_;
};

} // namespace tarv_os
