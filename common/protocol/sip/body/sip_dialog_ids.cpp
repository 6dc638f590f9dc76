#include "common/protocol/sip/body/sip_dialog_ids.h"

#include "common/os/kernel.h"

#include <map>
#include <optional>
#include <set>

namespace tarv_os {

namespace {

using dialog_key = std::array<std::string_view, 3>; // Call-ID, local tag, remote tag

// Returns the key of a dialog. Long texts are cut, because each entry has 512 bytes for its id and
// three zero-terminated texts.
dialog_key dialog_key_of(sip_dialog_name name) {
    size_t room = 512 - sizeof(call_identifier) - 3;
    dialog_key key{name.call_id, name.local_tag, name.remote_tag};
    for (std::string_view& part : key) {
        part = part.substr(0, room);
        room -= part.size();
    }
    return key;
}

class dialog_id_table {
public:
    struct entry {
        call_identifier id{};
        std::string call_id, local_tag, remote_tag;
    };

    const entry* find(const dialog_key& key) const { return entry_of(oldest(by_key_, key)); }
    const entry* find(const call_identifier& id) const { return entry_of(oldest(by_id_, id)); }

    void add(const call_identifier& id, const dialog_key& key) {
        if (entries_.size() == max_dialog_ids)
            erase(entries_.begin()->first);
        const age number = ++added_;
        const entry& added =
            entries_[number] = {id, std::string(key[0]), std::string(key[1]), std::string(key[2])};
        by_id_.emplace(id, number);
        for (const dialog_key& matching : keys_of(added))
            by_key_.emplace(matching, number);
    }

    void remove(const call_identifier& id) {
        if (const auto number = oldest(by_id_, id))
            erase(*number);
    }

private:
    using age = uint64_t; // lower values are older

    // Returns all keys by which the entry can be found: any of the three texts may be empty in a
    // key, but not all.
    static std::array<dialog_key, 7> keys_of(const entry& known) {
        const std::string_view call = known.call_id, local = known.local_tag,
                               remote = known.remote_tag;
        return {{{call, local, remote},
                 {call, local, ""},
                 {call, "", remote},
                 {"", local, remote},
                 {call, "", ""},
                 {"", local, ""},
                 {"", "", remote}}};
    }

    template <class Key>
    static std::optional<age> oldest(const std::set<std::pair<Key, age>>& index, const Key& key) {
        const auto found = index.lower_bound({key, 0});
        if (found == index.end() || found->first != key)
            return {};
        return found->second;
    }

    const entry* entry_of(std::optional<age> number) const {
        return number ? &entries_.at(*number) : nullptr;
    }

    void erase(age number) {
        const entry& gone = entries_.at(number);
        by_id_.erase({gone.id, number});
        for (const dialog_key& matching : keys_of(gone))
            by_key_.erase({matching, number});
        entries_.erase(number);
    }

    age added_ = 0;
    std::map<age, entry> entries_;
    std::set<std::pair<dialog_key, age>> by_key_; // the keys point to texts in entries_
    std::set<std::pair<call_identifier, age>> by_id_;
};

dialog_id_table& the_dialog_ids() {
    static dialog_id_table table;
    return table;
}

} // namespace

call_identifier dialog_id_lookup(sip_dialog_name name) {
    const dialog_key key = dialog_key_of(name);
    if (key == dialog_key())
        // A nameless dialog could never be found again, so it isn't stored.
        return kernel::create_guid();
    if (const auto* known = the_dialog_ids().find(key))
        return known->id;
    const call_identifier id = kernel::create_guid();
    the_dialog_ids().add(id, key);
    return id;
}

void dialog_id_remove(const call_identifier& id) {
    the_dialog_ids().remove(id);
}

std::string dialog_id_reference(const call_identifier& id, early_only early) {
    const char* flag = early == early_only::yes ? ";early-only" : "";
    const auto* known = the_dialog_ids().find(id);
    if (!known)
        return lib_string("%H%s", id, flag);
    return lib_string("%s;to-tag=%s;from-tag=%s%s", known->call_id, known->local_tag,
                      known->remote_tag, flag);
}

} // namespace tarv_os
