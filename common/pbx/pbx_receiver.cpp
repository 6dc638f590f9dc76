#include "common/pbx/pbx_receiver.h"

#include "common/pbx/pbx_api.h"

namespace tarv_os {

pbx_receiver::pbx_receiver(pbx_api& pbx) : all_(&pbx.receivers()), context_(all_->add(*this)) {}

void pbx_receiver::stop_receiving() {
    if (all_)
        std::exchange(all_, nullptr)->remove(context_);
}

pbx_receivers::~pbx_receivers() {
    while (!by_context_.empty())
        by_context_.begin()->second->stop_receiving();
}

context_t pbx_receivers::add(pbx_receiver& receiver) {
    by_context_.emplace_hint(by_context_.end(), ++last_context_, &receiver);
    return last_context_;
}

pbx_receiver* pbx_receivers::find(context_t context) const {
    const auto found = by_context_.find(context);
    return found == by_context_.end() ? nullptr : found->second;
}

} // namespace tarv_os
