// A group of users within one location.
#pragma once

#include "common/lib/observer_list.h"

#include <map>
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

// Its members and whoever watches it keep it alive.
class pbx_group {
public:
    struct member {
        pbx_user* user = nullptr;
        bool active = false; // he sees the calls of the others
        bool out = false;    // for the time being he neither sees nor is seen
    };

    explicit pbx_group(std::string name) : name_(std::move(name)) {}

    const std::string& name() const { return name_; }
    const std::map<uint64_t, member>& members() const { return members_; } // by group_peers::number
    const std::map<uint64_t, member>& active_members() const { return active_; } // who aren't out

    void enter(uint64_t number, const member& who); // or changes him
    void leave(uint64_t number);
    void add_info(pbx_group_info& info) { observers_.add(info); } // of members that aren't out

private:
    const std::string name_;
    std::map<uint64_t, member> members_;
    std::map<uint64_t, member> active_;
    observer_list<pbx_group_info> observers_;
};

} // namespace tarv_os
