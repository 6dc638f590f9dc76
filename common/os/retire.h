// Objects that end while they may be running: inside their own handler, or in a callback of theirs.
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

// Keeps the object until the handler that is running has returned, and deletes it before the next
// event is delivered; several in the order in which they came. Its owner may be gone by then, so
// what others must notice is done before, not in the destructor. Nothing for null.
void retire(std::unique_ptr<retirable> object);

} // namespace tarv_os
