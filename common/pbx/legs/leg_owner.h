// Whose call a leg is, and whether it makes him busy.
#pragma once

#include "common/pbx/pbx_observers.h"

namespace tarv_os {

enum class call_message : uint8_t;

class leg_owner final : private pbx_user_holder {
public:
    explicit leg_owner(pbx_connector_api& leg) : leg_(leg) {}

    pbx_user* user() const { return user_; } // null when there is none, or he has been removed
    void set(pbx_user& user);                // his removal releases the leg
    // Makes it one of his calls. Observers may change the setup, hold it, or release the leg.
    void add_call(const leg_start& start);
    void leave();

    void set_counted(bool on); // whether what follows counts for him
    void count(call_message message);

private:
    void user_ends(pbx_user& user) override;
    void count_busy(bool on);
    void count_alerting(bool on);

    pbx_connector_api& leg_;
    pbx_user* user_ = nullptr;
    bool leaving_ = false; // his observers are being told
    bool counted_ = false;
    bool counted_busy_ = false;
    bool counted_alerting_ = false;
};

} // namespace tarv_os
