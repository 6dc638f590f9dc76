// Deferred deletion of objects that may end while one of their own functions is running.
//
//     void room::close() {
//         retire(house_.rooms.remove(*this)); // out of every list at once
//         for (member& each : members_)       // still valid
//             ...
//     }
#pragma once

#include <memory>

namespace tarv_os {

class retirable {
public:
    retirable(const retirable&) = delete;
    retirable& operator=(const retirable&) = delete;
    virtual ~retirable() = default;

    bool retired() const { return retired_; }

protected:
    retirable() = default;

private:
    friend void retire(std::unique_ptr<retirable> object);
    bool retired_ = false;
};

// Deletes the object after the running event handler has returned and before the next event is
// delivered; several objects in the order of the calls. The object's owner may no longer exist by
// then, so notify others beforehand, not in the destructor. Does nothing for null.
void retire(std::unique_ptr<retirable> object);

} // namespace tarv_os
