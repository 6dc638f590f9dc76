#include "common/pbx/users/user_forks.h"

#include "common/lib/str.h"
#include "common/pbx/pbx_api.h"
#include "common/pbx/users/pbx_bool.h"
#include "common/pbx/users/pbx_user.h"

namespace tarv_os {

static constinit uint64_t last_fork_id = 0;

static bool is_same_fork(const fork_record& a, const fork_record& b) {
    return a.hw == b.hw && (!a.hw.empty() || a.target == b.target);
}

// ---- One fork

pbx_fork::pbx_fork(pbx_user& user) : user_(user), id_(++last_fork_id) {}

bool pbx_fork::is_on() const {
    const bool_condition& condition = record_.condition;
    return !record_.off && condition.holds(bool_value(user_.pbx().booleans(), condition.name));
}

pbx_mobility_api* pbx_fork::mobility() const {
    return mobility_ ? mobility_->object() : nullptr;
}

void pbx_fork::set_off(bool off) {
    user_.rewrite([off, own = record_](user_record& record) {
        for (fork_record& fork : record.forks)
            if (is_same_fork(fork, own))
                fork.off = off;
        return true;
    });
}

void pbx_fork::update(const fork_record& record) {
    record_ = record;
    by_number_.remove();
    by_name_.remove();
    mobility_ = record.mobility.empty() ? nullptr : user_.pbx().mobilities().get(record.mobility);
    if (!mobility_)
        return;
    const sig_party target = record.target.party();
    if (target.number.digit_count())
        by_number_.file(mobility_->by_number(), std::string(target.number.digits()), id_, *this);
    if (target.name)
        by_name_.file(mobility_->by_name(), str::to_lower(record.target.h323), id_, *this);
}

pbx_fork* pbx_mobility::find_fork(const party_number& number, const ucs2_text& name) const {
    pbx_fork* found = by_number_.first(number.digits());
    return found ? found : by_name_.first(str::to_lower(name.utf8()));
}

// ---- All forks of a user

static auto is_mobile_of(std::string_view hw) {
    return [hw](const fork_record& fork) { return fork.hw == hw && !fork.mobility.empty(); };
}

pbx_fork* user_forks::find(uint64_t id) {
    const auto found = std::ranges::find(forks_, id, &pbx_fork::id);
    return found == forks_.end() ? nullptr : &*found;
}

pbx_fork* user_forks::find_mobility(std::string_view hw) {
    const auto found = std::ranges::find_if(forks_, is_mobile_of(hw), &pbx_fork::record);
    return found == forks_.end() ? nullptr : &*found;
}

void user_forks::set_mobility(std::string_view hw, const std::optional<party_record>& target,
                              std::optional<bool> off) {
    user_.rewrite([&](user_record& record) {
        const auto fork = std::ranges::find_if(record.forks, is_mobile_of(hw));
        if (fork == record.forks.end())
            return false;
        fork->target = target.value_or(fork->target);
        fork->off = off.value_or(fork->off);
        return true;
    });
}

void user_forks::update(const std::vector<fork_record>& records) {
    std::list<pbx_fork> old = std::exchange(forks_, {});
    for (const fork_record& record : records) {
        const auto twin = std::ranges::find_if(
            old, [&](const pbx_fork& fork) { return is_same_fork(fork.record(), record); });
        if (twin == old.end())
            forks_.emplace_back(user_);
        else
            forks_.splice(forks_.end(), old, twin);
        forks_.back().update(record);
    }
}

} // namespace tarv_os
