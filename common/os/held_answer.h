// The answer to a command that starts something, and is answered when that has ended.
#pragma once

#include "common/os/module.h"

#include <functional>

namespace tarv_os {

// A member of whoever can do one such thing at a time.
class held_answer {
public:
    using maker = std::function<packet(bool ok)>;

    void hold(const serial_ref& requester, maker answer) {
        requester_ = requester;
        answer_ = std::move(answer);
    }
    bool held() const { return static_cast<bool>(answer_); }
    void drop() { answer_ = nullptr; } // nothing has started

    // The requester may have gone. While the answer is made, it isn't held any more.
    void give(serial& from, bool ok) {
        if (const maker answer = std::exchange(answer_, nullptr))
            from.send(requester_, module_event_cmd_result{.data = answer(ok)});
    }

private:
    serial_ref requester_;
    maker answer_;
};

} // namespace tarv_os
