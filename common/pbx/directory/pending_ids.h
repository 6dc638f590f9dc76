// Names, numbers and addresses that pending changes assign to users: no two users may get the same.
#pragma once

#include "common/pbx/record/user_record.h"

#include <array>
#include <map>
#include <string>
#include <vector>

namespace tarv_os {

class pbx_api;

std::string digits_of(const user_record& record); // digits of the user's number

class pending_ids {
public:
    explicit pending_ids(pbx_api& pbx) : pbx_(pbx) {}

    // Stores the names, numbers and addresses that the latest change assigns to the entry. `record`
    // is null when no change of the entry is pending any more.
    void assign(const std::string& entry, const user_record* record);

    // Returns the entry that gets this cn by a pending change; null if there is none.
    const std::string* entry_called(std::string_view cn) const;
    // Whether a pending change assigns the number, name or address to an entry other than `own`.
    bool have_number_of(const user_record& record, const std::string& own) const;
    bool have_name(std::string_view name, const std::string& own) const;
    bool have_device(std::string_view hw, const std::string& own) const;
    bool have_email(std::string_view address, const std::string& own) const;

private:
    enum kind : uint8_t { cn, number, name, device, email };
    struct without_case {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };
    // Maps names, numbers or addresses to entries.
    using index = std::multimap<std::string, std::string, without_case>;
    using place = std::pair<kind, index::iterator>;

    std::string number_in_node(const user_record& record) const;
    bool belongs_to_other(kind which, std::string_view id, const std::string& own) const;
    bool finds_other(kind which, std::string_view id, const std::string& own) const;

    pbx_api& pbx_;
    std::array<index, 5> by_id_;
    std::map<std::string, std::vector<place>> of_entry_;
};

} // namespace tarv_os
