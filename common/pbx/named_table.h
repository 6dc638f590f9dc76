// Objects that users refer to by name: locations, groups, templates, booleans, mobilities. Each is
// created when it is first named, defined or not, and lives until its last reference has gone.
#pragma once

#include <map>
#include <memory>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>

namespace tarv_os {

// A reference that keeps an object of the table alive. May be null.
template <class T>
using named_ref = std::shared_ptr<T>;

// T is constructed from its name. A reference may outlive the table.
template <class T>
class named_table {
public:
    named_table() = default;
    named_table(const named_table&) = delete;

    named_ref<T> get(std::string_view name) { // creates the object if it is missing
        const auto at = entries_->try_emplace(std::string(name)).first;
        if (at->second.object)
            return at->second.references.lock();
        named_ref<T> made(new T(at->first), [entries = entries_, at](T* unused) {
            entries->erase(at);
            delete unused;
        });
        at->second = {made.get(), made};
        return made;
    }

    T* find(std::string_view name) const { // null if not found
        const auto found = entries_->find(name);
        return found == entries_->end() ? nullptr : found->second.object;
    }

    auto all() const { // all objects, sorted by name
        return *entries_ |
               std::views::transform([](const auto& named) -> T& { return *named.second.object; });
    }
    bool empty() const { return entries_->empty(); }

private:
    struct entry {
        T* object = nullptr;
        std::weak_ptr<T> references;
    };
    using map = std::map<std::string, entry, std::less<>>;

    const std::shared_ptr<map> entries_ = std::make_shared<map>();
};

} // namespace tarv_os
