// A pointer to an object that may be destroyed at any time.
#pragma once

#include "common/os/event.h"

namespace tarv_os {

// Points to a serial without owning it. Becomes null when the serial is destroyed.
template <class Object>
class serial_ptr {
public:
    serial_ptr() = default;
    serial_ptr(Object* object) : ref_(object) {}

    Object* get() const { return static_cast<Object*>(ref_.get()); }
    Object* operator->() const { return get(); }
    operator Object*() const { return get(); }

    // Returns the object and clears the pointer.
    Object* take() { return std::exchange(*this, {}).get(); }

private:
    serial_ref ref_;
};

} // namespace tarv_os
