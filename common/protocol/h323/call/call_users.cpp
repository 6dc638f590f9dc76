#include "common/protocol/h323/provider/call_users.h"

#include "common/protocol/h323/call/h323_call_user.h"

namespace tarv_os {

h323_call_users::h323_call_users(h323_signaling& owner)
    : owner_(owner),
      rejecting_user_(std::make_unique<h323_call_user>(owner, 0, "INTERNAL_LISTEN")) {}

h323_call_users::~h323_call_users() = default;

h323_call_user& h323_call_users::create(uint32_t options, const char* name) {
    auto made = std::make_unique<h323_call_user>(owner_, options, name);
    const serial* key = made.get();
    return *all_.emplace(key, std::move(made)).first->second;
}

void h323_call_users::close(const serial* candidate) {
    if (const auto closing = all_.extract(candidate))
        closing.mapped()->close();
}

void h323_call_users::set_trace(bool on) {
    rejecting_user_->trace = on;
    for (const auto& [key, user] : all_)
        user->trace = on;
}

} // namespace tarv_os
