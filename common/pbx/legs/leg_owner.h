// The user and the phone whose call a leg is, and whether the leg makes that user busy.
#pragma once

#include "common/pbx/pbx_observers.h"

namespace tarv_os {

enum class call_message : uint8_t;

class leg_owner final : private pbx_user_holder {
public:
    explicit leg_owner(pbx_connector_api& leg) : leg_(leg) {}

    pbx_user* user() const { return user_; } // null without a user, or after the user's removal
    // The reference of the phone's registration; 0 without a phone, or without a user.
    context_t registration() const { return registration_; }
    void set(pbx_user& user, context_t registration = 0); // removing the user releases the leg
    // Adds the leg to the user's calls. Observers may release it, or change or hold back the setup.
    void add_call(const leg_start& start);
    void leave();

    void set_counted(bool on); // whether the call counts for the user's busy and alerting state
    void count(call_message message);

private:
    void user_ends(pbx_user& user) override;
    bool is_call_of_phone() const;
    void count_busy(bool on);
    void count_alerting(bool on);

    pbx_connector_api& leg_;
    pbx_user* user_ = nullptr;
    context_t registration_ = 0;
    bool leaving_ = false; // the user's observers are being notified
    bool counted_ = false;
    bool counted_busy_ = false;
    bool counted_alerting_ = false;
};

} // namespace tarv_os
