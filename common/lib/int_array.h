#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace tarv_os {

// An unsorted array of numbers or addresses.
class int_array {
public:
    using value = uintptr_t;
    static constexpr size_t limit = 2048;

    void add(value v) { values_.push_back(v); }
    void add_head(value v) { values_.insert(values_.begin(), v); }
    bool add_unique(value v); // false if the array already has the value
    bool add_head_unique(value v);

    bool contains(value v) const { return find(v) >= 0; }
    int find(value v) const; // first index of the value, or -1
    value get(int index) const { return has(index) ? values_[index] : 0; }
    void set(int index, value v);
    bool remove(value v); // removes only the first match
    bool remove_at(int index);
    void clear() { values_ = {}; }
    void move_to(int_array& other); // replaces the contents of `other`

    int count() const { return static_cast<int>(values_.size()); }
    // Callers that limit the size must ask this before adding.
    bool has_room() const { return values_.size() < limit; }
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

private:
    bool has(int index) const { return index >= 0 && index < count(); }

    std::vector<value> values_;
};

} // namespace tarv_os
