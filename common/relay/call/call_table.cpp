#include "common/relay/call/call_table.h"

namespace tarv_os {

relay_entity& call_table::create(relay_context& relay, relay_entity::use kind) {
    auto made = std::make_unique<relay_entity>(relay, kind);
    const context_t number = made->number;
    return *(calls_[number] = std::move(made));
}

void call_table::remove(relay_entity& entity) {
    auto removed = calls_.extract(entity.number);
    if (!removed)
        return;
    retire(std::move(removed.mapped()));
    lookups_.erase(entity.attempt.lookup);
    entity.detach();
}

void call_table::remove_all() {
    while (!calls_.empty())
        remove(*calls_.begin()->second);
}

std::vector<relay_entity*> call_table::all() const {
    std::vector<relay_entity*> listed;
    for (const auto& [number, entity] : calls_)
        listed.push_back(entity.get());
    return listed;
}

relay_entity* call_table::find(context_t number) const {
    const auto found = calls_.find(number);
    return found == calls_.end() ? nullptr : found->second.get();
}

relay_connector* call_table::find_leg(context_t context) const {
    const auto found = connections_.find(context);
    return found == connections_.end() ? nullptr : found->second->leg;
}

relay_connector* call_table::find_leg(context_t context, const serial* sender) const {
    relay_connector* leg = find_leg(context);
    return leg && (sender == leg->get_call() || sender == leg->channel()) ? leg : nullptr;
}

relay_entity* call_table::path_partner(const relay_entity& of, uint32_t path) const {
    for (relay_entity& other : index_.by_path.find(relay_call_index::key_of(path)))
        if (&other != &of)
            return &other;
    return nullptr;
}

context_t call_table::begin_lookup(relay_entity& of) {
    lookups_.erase(of.attempt.lookup);
    lookups_[of.attempt.lookup = next_relay_context()] = of.link();
    return of.attempt.lookup;
}

relay_entity* call_table::end_lookup(context_t number) {
    const auto removed = lookups_.extract(number);
    relay_entity* entity = removed ? removed.mapped().get() : nullptr;
    if (entity)
        entity->attempt.lookup = 0;
    return entity;
}

} // namespace tarv_os
