#include "common/pbx/users/pbx_group.h"

namespace tarv_os {

void pbx_group::enter(uint64_t number, const member& who) {
    const auto known = members_.find(number);
    const bool was_in = known != members_.end() && !known->second.out;
    members_[number] = who;
    if (who.active && !who.out)
        active_[number] = who;
    else
        active_.erase(number);
    if (was_in == who.out)
        observers_.tell(who.out ? &pbx_group_info::member_removed : &pbx_group_info::member_added,
                        *who.user);
}

void pbx_group::leave(uint64_t number) {
    active_.erase(number);
    if (const auto left = members_.extract(number); left && !left.mapped().out)
        observers_.tell(&pbx_group_info::member_removed, *left.mapped().user);
}

} // namespace tarv_os
