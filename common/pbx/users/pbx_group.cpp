#include "common/pbx/users/pbx_group.h"

namespace tarv_os {

bool pbx_group::member_list::put(uint64_t number, const member& who) {
    const bool is_new = all.insert_or_assign(number, who).second;
    if (is_new)
        find_last(number);
    return is_new;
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
    } else if (changed <= next_) { // members after next_ change neither last_ nor next_
        const auto at = std::next(all.begin(), max_peers - 1);
        last_ = at->first;
        next_ = std::next(at)->first;
    }
}

void pbx_group::enter(uint64_t number, const member& who) {
    const bool is_new = members_.put(number, who);
    if (who.active)
        active_.put(number, who);
    else
        active_.take(number);
    if (is_new)
        observers_.notify(&pbx_group_info::member_added, *who.user);
}

void pbx_group::leave(uint64_t number) {
    active_.take(number);
    if (const auto left = members_.take(number))
        observers_.notify(&pbx_group_info::member_removed, *left->user);
}

} // namespace tarv_os
