#include "common/pbx/users/pbx_location.h"

#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

void pbx_location::define(pbx_user* object, std::string escape) {
    object_ = object;
    escape_ = std::move(escape);
}

const pbx_location* pbx_location::above() const {
    return object_ && &object_->node() != this ? &object_->node() : nullptr;
}

pbx_user* pbx_location::find_number(std::string_view digits) const {
    const auto found = numbers_.find(digits);
    return found == numbers_.end() ? nullptr : found->second;
}

bool pbx_location::add_number(std::string_view digits, pbx_user& user) {
    return numbers_.emplace(digits, &user).second;
}

void pbx_location::remove_number(std::string_view digits) {
    if (const auto found = numbers_.find(digits); found != numbers_.end())
        numbers_.erase(found);
}

} // namespace tarv_os
