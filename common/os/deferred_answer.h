// The delayed answer to a command that starts an operation and is answered when that has ended.
#pragma once

#include "common/os/module.h"

#include <functional>

namespace tarv_os {

// A member of an object that runs at most one such operation at a time.
class deferred_answer {
public:
    using maker = std::function<packet(bool ok)>;

    void defer(const serial_ref& requester, maker answer) {
        requester_ = requester;
        answer_ = std::move(answer);
    }
    bool is_pending() const { return static_cast<bool>(answer_); }
    void drop() { answer_ = nullptr; } // forgets the request if the operation didn't start

    // Answers the requester if it still exists. is_pending() is already false while `maker` runs.
    void send(serial& from, bool ok) {
        if (const maker answer = std::exchange(answer_, nullptr))
            from.send(requester_, module_event_cmd_result{.data = answer(ok)});
    }

private:
    serial_ref requester_;
    maker answer_;
};

} // namespace tarv_os
