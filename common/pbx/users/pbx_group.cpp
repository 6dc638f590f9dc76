#include "common/pbx/users/pbx_group.h"

namespace tarv_os {

void pbx_group::member_list::put(uint64_t number, const member& who) {
    if (all.insert_or_assign(number, who).second)
        find_last(number);
}

std::optional<pbx_group::member> pbx_group::member_list::take(uint64_t number) {
    const auto left = all.extract(number);
    if (!left)
        return {};
    find_last(number);
    return left.mapped();
}

void pbx_group::member_list::find_last(uint64_t changed) {
    if (all.size() <= max_peers) {
        last_ = next_ = nobody;
    } else if (changed <= next_) { // later members don't change them
        const auto at = std::next(all.begin(), max_peers - 1);
        last_ = at->first;
        next_ = std::next(at)->first;
    }
}

void pbx_group::enter(uint64_t number, const member& who) {
    const auto known = members_.all.find(number);
    const bool was_in = known != members_.all.end() && !known->second.out;
    members_.put(number, who);
    if (who.active && !who.out)
        active_.put(number, who);
    else
        active_.take(number);
    if (was_in == who.out)
        observers_.tell(who.out ? &pbx_group_info::member_removed : &pbx_group_info::member_added,
                        *who.user);
}

void pbx_group::leave(uint64_t number) {
    active_.take(number);
    if (const auto left = members_.take(number); left && !left->out)
        observers_.tell(&pbx_group_info::member_removed, *left->user);
}

} // namespace tarv_os
