#include "common/protocol/h323/gatekeeper/user_questions.h"

namespace tarv_os {

context_t user_questions::add(question asked) {
    ++count_[static_cast<size_t>(asked.of)];
    parties_.insert({asked.to, asked.about});
    open_.emplace(++last_handle_, std::move(asked));
    return last_handle_;
}

std::optional<user_questions::question> user_questions::take(kind of, const h323_gk_user& by,
                                                             context_t handle) {
    const auto place = open_.find(handle);
    if (place == open_.end() || place->second.of != of || place->second.to != &by)
        return {};
    question taken = std::move(open_.extract(place).mapped());
    --count_[static_cast<size_t>(of)];
    for (const void* party :
         {static_cast<const void*>(taken.to), static_cast<const void*>(taken.about)})
        parties_.erase(parties_.find(party));
    return taken;
}

bool user_questions::are_too_many(kind of) const {
    constexpr int max_pending = 50;
    return count_[static_cast<size_t>(of)] > max_pending;
}

} // namespace tarv_os
