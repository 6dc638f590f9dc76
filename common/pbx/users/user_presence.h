// A user's presence: how to reach the user, and what the user is doing.
#pragma once

#include "common/lib/observer_list.h"
#include "common/pbx/record/user_parts.h"
#include "common/voip/fty/fty_presence.h"

namespace tarv_os {

class pbx_user;

class pbx_presence_watcher : public observer {
public:
    virtual void presence_changed(pbx_user& user) = 0; // may also be called without a change

protected:
    ~pbx_presence_watcher() = default;
};

class user_presence {
public:
    static constexpr const char* phones = "tel:"; // the contacts that every user has
    static constexpr const char* chats = "im:";

    explicit user_presence(pbx_user& user) : user_(user) {}

    // The stored entries, completed by entries for phones and chats.
    std::vector<fty_event_presence_notify> current() const;
    std::vector<fty_event_presence_notify> seen_with(uint32_t rights) const;
    presence::status status_of(const presence_record& stored) const; // computed if none is stored

    // Replaces the entry of that contact. An entry without content is removed.
    void set_presence(presence_record entry);

    void add_watcher(pbx_presence_watcher& watcher) { watchers_.add(watcher); }
    void changed() const { watchers_.notify(&pbx_presence_watcher::presence_changed, user_); }

private:
    pbx_user& user_;
    observer_list<pbx_presence_watcher> watchers_;
};

} // namespace tarv_os
