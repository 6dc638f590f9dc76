#include "common/pbx/users/user_locations.h"

#include "common/pbx/pbx_api.h"
#include "common/pbx/settings/pbx_settings.h"
#include "common/pbx/users/number_plan.h"
#include "common/pbx/users/pbx_location.h"
#include "common/pbx/users/pbx_user.h"
#include "common/pbx/users/user_registrations.h"

namespace tarv_os {

constexpr uint32_t entry_lifetime = 10 * 60 * ticks_per_second;

user_locations::entry::entry(pbx_user& user, list of, std::string name)
    : pbx_receiver(user.pbx()), user_(user), list_(of), name_(std::move(name)),
      timer_(user.pbx().own_serial(), context()) {
    timer_.start(entry_lifetime);
}

bool user_locations::entry::has_registration() const {
    if (list_ == &user_record::phys)
        return std::ranges::any_of(user_.registrations().all(), [&](const pbx_registration* each) {
            return each->endpoint().phys == name_;
        });
    const pbx_location* location = user_.pbx().numbers().locations().find(name_);
    return location && location->object() && !location->object()->registrations().empty();
}

void user_locations::entry::on_timeout() {
    if (has_registration())
        return timer_.start(entry_lifetime);
    // This also deletes the entry whose timer has expired.
    user_.rewrite(
        [of = list_, name = name_](user_record& record) { return std::erase(record.*of, name); });
}

void user_locations::update() {
    std::list<entry> old = std::exchange(entries_, {});
    if (!user_.pbx().settings().is_slave()) // the master maintains the entries of its slaves
        merge_user_list(&user_record::rep, old);
    merge_user_list(&user_record::phys, old);
}

// An entry that is still there keeps its timer.
void user_locations::merge_user_list(list of, std::list<entry>& old) {
    for (const std::string& name : user_.record().*of) {
        const auto known = std::ranges::find_if(old, [&](auto& each) { return each.is(of, name); });
        if (known == old.end())
            entries_.emplace_back(user_, of, name);
        else
            entries_.splice(entries_.end(), old, known);
    }
}

} // namespace tarv_os
