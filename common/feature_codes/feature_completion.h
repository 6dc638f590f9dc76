// Call completion: the user asks to be called back when a busy or absent party has become free.
#pragma once

#include "common/feature_codes/feature_user.h"

namespace tarv_os {

class feature_completion {
public:
    explicit feature_completion(const feature_user& user) : user_(user) {}

    enum class on : uint8_t { busy, no_reply };
    void cc_request(dtmffty_call& failed, on reason);
    bool cc_cancel();     // returns false if no callback was requested
    void cc_exec_check(); // calls the user back if both parties are free
    // Executes a callback that the network has requested.
    void cc_exec_remote(const party_number& target, const text& info);

private:
    void on_answer(dtmffty_call& request, const event& answer, const party_number& target,
                   bool& awaits_activity);

    const feature_user& user_;
    party_number free_target_; // party that is free again while the user is still busy
};

} // namespace tarv_os
