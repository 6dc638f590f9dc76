// Iterator over objects that are linked with each other. The loop may remove or destroy the current
// object, but not the next one.
#pragma once

#include <cstddef>

namespace tarv_os {

template <class Container, class T>
class link_iterator {
public:
    using value_type = T;
    using difference_type = ptrdiff_t;

    link_iterator() = default;
    explicit link_iterator(T* at) : at_(at), next_(at ? Container::next(*at) : nullptr) {}

    T& operator*() const { return *at_; }
    T* operator->() const { return at_; }
    link_iterator& operator++() { return *this = link_iterator(next_); }
    link_iterator operator++(int) {
        link_iterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const link_iterator& other) const { return at_ == other.at_; }

private:
    T* at_ = nullptr;
    T* next_ = nullptr;
};

} // namespace tarv_os
