#include "common/lib/observer_list.h"

#include <utility>

namespace tarv_os {

void observer::stop_observing() {
    if (list_)
        list_->remove(*this);
}

observer_list_base::~observer_list_base() {
    while (first_)
        remove(*first_);
    for (walk* under_way = walks_; under_way; under_way = under_way->outer_)
        under_way->list_ = nullptr;
}

void observer_list_base::add(observer& added) {
    added.stop_observing();
    added.list_ = this;
    added.number_ = ++last_number_;
    added.previous_ = last_;
    (last_ ? last_->next_ : first_) = &added;
    last_ = &added;
}

void observer_list_base::remove(observer& removed) {
    if (removed.list_ != this)
        return;
    for (walk* under_way = walks_; under_way; under_way = under_way->outer_)
        if (under_way->next_ == &removed)
            under_way->next_ = removed.next_;
    (removed.previous_ ? removed.previous_->next_ : first_) = removed.next_;
    (removed.next_ ? removed.next_->previous_ : last_) = removed.previous_;
    removed.list_ = nullptr;
    removed.next_ = removed.previous_ = nullptr;
}

bool observer_list_base::holds(const observer* candidate) const {
    const observer* at = last_;
    while (at && at != candidate)
        at = at->previous_;
    return at;
}

observer_list_base::walk::walk(const observer_list_base& list)
    : list_(&list), outer_(std::exchange(list.walks_, this)), next_(list.first_),
      last_number_(list.last_number_) {}

observer_list_base::walk::~walk() {
    if (list_)
        list_->walks_ = outer_;
}

observer* observer_list_base::walk::next() {
    if (!next_ || next_->number_ > last_number_)
        return nullptr;
    return std::exchange(next_, next_->next_);
}

} // namespace tarv_os
