// The number of waiting messages, as stored for the phone.
#pragma once

#include "common/feature_codes/feature_user.h"

namespace tarv_os {

class message_counter {
public:
    explicit message_counter(const feature_user& user) : user_(user) {}

    void load_mwi();
    void interrogate_mwi(); // asks the message centre for the number of messages
    void mwi_set(uint8_t count);
    void update(uint8_t count); // does nothing if the count is unchanged
    void mwi_acknowledge(uint8_t changes);
    bool any() const { return count_; }

private:
    void store_mwi();
    void mwi_results(const std::vector<event>& results);

    const feature_user& user_;
    uint8_t changes_ = 0, acknowledged_ = 0, count_ = 0;
};

} // namespace tarv_os
