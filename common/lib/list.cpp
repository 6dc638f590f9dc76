#include "common/lib/list.h"

namespace tarv_os {

void list_element::remove() {
    if (owner_)
        owner_->detach(*this);
}

bool list_base::put(list_element* after, list_element& element) {
    if (element.owner_ || (after && !holds(*after)))
        return false;
    element.owner_ = this;
    element.previous_ = after;
    element.next_ = after ? after->next_ : first_;
    (element.next_ ? element.next_->previous_ : last_) = &element;
    (after ? after->next_ : first_) = &element;
    ++count_;
    return true;
}

bool list_base::detach(list_element& element) {
    if (!holds(element))
        return false;
    (element.next_ ? element.next_->previous_ : last_) = element.previous_;
    (element.previous_ ? element.previous_->next_ : first_) = element.next_;
    element.next_ = element.previous_ = nullptr;
    element.owner_ = nullptr;
    --count_;
    return true;
}

void list_base::clear() {
    while (first_)
        detach(*first_);
}

} // namespace tarv_os
