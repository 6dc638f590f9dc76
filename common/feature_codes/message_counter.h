// How many messages wait for a user, as the phone stores it.
#pragma once

#include "common/feature_codes/feature_user.h"

namespace tarv_os {

class message_counter {
public:
    explicit message_counter(const feature_user& user) : user_(user) {}

    void load();
    void interrogate(); // the message centre
    void set(uint8_t count);
    void update(uint8_t count); // stores nothing when it is the same
    void acknowledge(uint8_t changes);
    bool any() const { return count_; }

private:
    void store();

    const feature_user& user_;
    uint8_t changes_ = 0, acknowledged_ = 0, count_ = 0;
};

} // namespace tarv_os
