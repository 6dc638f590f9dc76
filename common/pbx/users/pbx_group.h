// A group of users within one location.
#pragma once

#include "common/lib/observer_list.h"

#include <map>
#include <optional>
#include <string>

namespace tarv_os {

class pbx_user;

class pbx_group_info : public observer {
public:
    virtual void member_added(pbx_user& member) = 0;
    virtual void member_removed(pbx_user& member) = 0;

protected:
    ~pbx_group_info() = default;
};

// A group lives as long as it has members or observers. Users who have temporarily left aren't
// members: they neither see others nor are seen.
class pbx_group {
public:
    // Limits how many users one user sees, and how many see that user.
    static constexpr size_t max_peers = 2048;

    struct member {
        pbx_user* user = nullptr;
        bool active = false; // sees the calls of the others
    };

    explicit pbx_group(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    // The keys are the users' group_peers::number().
    const std::map<uint64_t, member>& members() const { return members_.all; }
    const std::map<uint64_t, member>& active_members() const { return active_.all; }
    // In a group larger than max_peers, only the oldest members are seen, and only the oldest
    // active ones see them.
    bool lets_see(uint64_t watcher, uint64_t other) const {
        return members_.has_among_oldest(other, watcher) &&
               active_.has_among_oldest(watcher, other);
    }

    void enter(uint64_t number, const member& who); // adds or changes the member
    void leave(uint64_t number);
    void add_info(pbx_group_info& info) { observers_.add(info); }

private:
    struct member_list {
        bool put(uint64_t number, const member& who); // false: already a member
        std::optional<member> take(uint64_t number);
        bool has_among_oldest(uint64_t one, uint64_t excluded) const {
            return one <= last_ || (one == next_ && excluded <= last_ && all.contains(excluded));
        }

        std::map<uint64_t, member> all;

    private:
        void find_last(uint64_t changed);

        static constexpr uint64_t nobody = UINT64_MAX;
        // In a group with more than max_peers members, only the oldest count. `last_` is the last
        // member that counts, `next_` the first that doesn't.
        uint64_t last_ = nobody, next_ = nobody;
    };

    const std::string name_;
    member_list members_, active_;
    observer_list<pbx_group_info> observers_;
};

} // namespace tarv_os
