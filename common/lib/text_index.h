// Finds objects by a text key that several may share, in the order of their ranks, such as their
// positions in a list.
//
//     struct phone {
//         text_index<phone>::entry by_user;
//     };
//     anna.by_user.file(users, "anna", place_in_list, anna);
//     for (phone& found : users.find("anna")) ...
#pragma once

#include <cstdint>
#include <map>
#include <ranges>
#include <string>
#include <string_view>
#include <utility>

namespace tarv_os {

// An index of objects, which it doesn't own. It must outlive their entries.
template <class T>
class text_index {
    using position = std::pair<std::string, uint64_t>;
    using table = std::multimap<position, T*>;

public:
    // The place of an object in one index. The entry is usually a member of the object, so that
    // both are destroyed together.
    class entry {
    public:
        entry() = default;
        entry(const entry&) = delete;
        entry& operator=(const entry&) = delete;
        ~entry() { remove(); }

        // Files the object under the key, and removes any previous entry. Among equal keys, the
        // lowest rank comes first.
        void file(text_index& index, std::string key, uint64_t rank, T& object) {
            remove();
            table_ = &index.table_;
            at_ = table_->emplace(position(std::move(key), rank), &object);
        }
        void remove() {
            if (table_)
                std::exchange(table_, nullptr)->erase(at_);
        }

    private:
        table* table_ = nullptr;
        typename table::iterator at_;
    };

    // Returns all objects with the key. The result is valid until an entry is filed or removed.
    auto find(std::string_view key) const {
        return std::ranges::subrange(table_.lower_bound({std::string(key), 0}),
                                     table_.upper_bound({std::string(key), UINT64_MAX})) |
               std::views::transform([](const auto& filed) -> T& { return *filed.second; });
    }
    T* first(std::string_view key) const { // null if no object has the key
        const auto found = table_.lower_bound({std::string(key), 0});
        return found != table_.end() && found->first.first == key ? found->second : nullptr;
    }

private:
    table table_;
};

} // namespace tarv_os
