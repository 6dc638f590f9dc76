// The call layer's call objects on one signaling.
#pragma once

#include "common/lib/list.h"
#include "common/os/event.h"
#include "common/protocol/h323/h323_forward.h"

#include <unordered_map>

namespace tarv_os {

// Owns the call users of a signaling until the call layer closes them. A call user is a listener,
// is active, or is neither yet.
class h323_call_users {
public:
    explicit h323_call_users(h323_signaling& owner);
    ~h323_call_users();

    h323_call_user& create(uint32_t options, const char* name);
    void close(const serial* candidate); // ignores objects that aren't call users of this signaling
    void set_trace(bool on);

    list<h323_call_user>& listeners() { return listeners_; }
    list<h323_call_user>& active() { return active_; }
    bool has_listeners() const { return !listeners_.empty(); }
    size_t active_count() const { return active_.count(); }
    // The call user that rejects calls for which there is no listener.
    h323_call_user& rejecting_user() const { return *rejecting_user_; }

private:
    h323_signaling& owner_;
    list<h323_call_user> listeners_;
    list<h323_call_user> active_;
    std::unique_ptr<h323_call_user> rejecting_user_;
    std::unordered_map<const serial*, std::unique_ptr<h323_call_user>> all_;
};

} // namespace tarv_os
