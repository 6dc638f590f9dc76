// What a peer has sent for and not read.
#pragma once

namespace tarv_os {

// TCP takes messages without end, and says when it has room again. A peer that goes on asking and
// reads no answer would fill the memory.
class unread_messages {
public:
    void sent() { ++since_room_; }
    void has_room() {
        since_room_ = 0;
        tells_room_ = true;
    }
    bool are_too_many() const { return tells_room_ && since_room_ > 1000; }

private:
    int since_room_ = 0;
    bool tells_room_ = false;
};

} // namespace tarv_os
