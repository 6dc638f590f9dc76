#include "test/unit/rig/memory/memory_vars.h"

#include "common/lib/format.h"

namespace tarv_os {

static std::string variable_key(const char* module, const char* name, int index) {
    return std::string(module ? module : "") + (name ? lib_string("/%s", name) : "") +
           (index < 0 ? "" : lib_string("/%05u", index));
}

static vars_record listed(const std::pair<const std::string, vars_record>& entry) {
    return {entry.second.flags, entry.first, entry.second.value};
}

std::string memory_vars::value(const char* module, const char* name, int index) {
    const std::optional<vars_record> record = read(module, name, index);
    return std::string(record ? byte_view(record->value).characters() : "(none)");
}

bool memory_vars::create(const char* module, const char* name, int index, byte_view value,
                         vars_type type) {
    const std::string key = variable_key(module, name, index);
    notify(key,
           records_[key] = {static_cast<uint16_t>(type), name, octets(value.data(), value.size())});
    return true;
}

void memory_vars::remove(const char* module, const char* name, int index) {
    if (const std::string key = variable_key(module, name, index); records_.erase(key))
        notify(key, std::nullopt);
}

std::optional<vars_record> memory_vars::read(const char* module, const char* name, int index) {
    const auto found = records_.find(variable_key(module, name, index));
    return found == records_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<vars_record> memory_vars::read_next_right(const char* module, const char* name,
                                                        int index) {
    const auto after = records_.lower_bound(variable_key(module, name, index));
    return after == records_.begin() ? std::nullopt : std::optional(listed(*std::prev(after)));
}

std::optional<vars_record> memory_vars::read_next_left(const char* module, const char* name,
                                                       int index) {
    const auto next = records_.upper_bound(variable_key(module, name, index));
    return next == records_.end() ? std::nullopt : std::optional(listed(*next));
}

void memory_vars::watch(const char* module, const char* name, int index, serial& watcher,
                        context_t context) {
    subscribers_.emplace(variable_key(module, name, index), subscriber{&watcher, context});
}

void memory_vars::deliver(const char* module, const char* name, int index, serial& watcher,
                          context_t context) {
    send(watcher, vars_notify{context, read(module, name, index)});
}

void memory_vars::publish(const char* module, const char* name, int index, byte_view value) {
    notify(variable_key(module, name, index),
           vars_record{.name = name, .value = octets(value.data(), value.size())});
}

void memory_vars::notify(const std::string& key, const std::optional<vars_record>& record) {
    const auto [first, last] = subscribers_.equal_range(key);
    for (auto each = first; each != last; ++each)
        send(each->second.to, vars_notify{each->second.context, record});
}

} // namespace tarv_os
