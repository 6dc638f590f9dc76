#include "common/lib/int_array.h"

#include <algorithm>
#include <utility>

namespace tarv_os {

bool int_array::add_unique(value v) {
    if (contains(v))
        return false;
    add(v);
    return true;
}

bool int_array::add_head_unique(value v) {
    if (contains(v))
        return false;
    add_head(v);
    return true;
}

int int_array::find(value v) const {
    const auto found = std::ranges::find(values_, v);
    return found == values_.end() ? -1 : static_cast<int>(found - values_.begin());
}

void int_array::set(int index, value v) {
    if (has(index))
        values_[index] = v;
}

bool int_array::remove(value v) {
    return remove_at(find(v));
}

bool int_array::remove_at(int index) {
    if (!has(index))
        return false;
    values_.erase(values_.begin() + index);
    return true;
}

void int_array::move_to(int_array& other) {
    other.values_ = std::exchange(values_, {});
}

} // namespace tarv_os
