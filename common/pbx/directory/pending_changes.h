// Changes of directory entries that the PBX has requested, and whose results it hasn't read yet.
//
// Each entry is known by its guid, because changes under way may give its name to another entry.
// One without a guid is known by its name: the directory creates the guid of a new entry.
#pragma once

#include "common/pbx/record/user_record.h"

#include <map>

namespace tarv_os {

class pbx_api;
class pbx_user;

std::string digits_of(const user_record& record); // digits of the user's number
std::string entry_key(const guid& id, std::string_view cn);

// The parameters `entry` and `own` are keys of entries.
class pending_changes {
public:
    explicit pending_changes(pbx_api& pbx) : pbx_(pbx) {}

    // Call begin() for each request, and end() when its result has been read. `written` has the
    // entry's new contents, if they are known, and `before` the user until now; null if there is
    // none. A later request has a higher context.
    enum class kind : bool { write, deletion };
    void begin(const std::string& entry, context_t request, kind what,
               std::optional<user_record> written, const pbx_user* before);
    // Call this before end() if the directory has refused the request.
    void refused(const std::string& entry, context_t request);
    // Returns the last report that was ignored, if it holds after all: newer changes have failed.
    std::optional<ldap_entry> end(const std::string& entry);
    // Call this for each report of an entry. Returns false if the report is older than the PBX's
    // last change, and must be ignored: it would undo that change for a while.
    bool accept(const std::string& entry, const ldap_entry& reported);

    // The entry as last written; null if no such write is under way.
    const user_record* latest(const std::string& entry) const;
    const user_record* latest_of_name(std::string_view cn) const; // the entry that gets this name
    bool is_being_deleted(const std::string& entry) const;

    // Whether an entry other than `own` gets the number, name or address. No two users may have the
    // same.
    bool has_number_of(const user_record& record, const std::string& own) const;
    bool has_name(std::string_view name, const std::string& own) const;
    bool has_device(std::string_view hw, const std::string& own) const;
    bool has_email(std::string_view address, const std::string& own) const;

private:
    enum class id_kind : uint8_t { cn, number, name, device, email };
    using id = std::pair<id_kind, std::string>;
    struct id_order {
        bool operator()(const id& a, const id& b) const;
    };
    using id_index = std::multimap<id, std::string, id_order>; // the values are keys of entries
    struct changes {
        const user_record* last() const { // null if there is none
            return versions.empty() ? nullptr : &versions.rbegin()->second;
        }

        unsigned requests = 0;
        // The user after each write, and before the first one, with context 0. Versions older than
        // the one last reported are left out.
        std::map<context_t, user_record> versions;
        std::vector<id_index::iterator> ids; // of the last version, until it is reported
        bool deletes = false;                // the last request deletes the entry
        std::optional<ldap_entry> ignored;   // the last report, if it was ignored
    };

    id number_of(const user_record& record) const;
    id name_id(id_kind kind, std::string_view name) const;
    std::vector<id> ids_of(const user_record& record) const;
    void release_ids(changes& of);
    void reserve_ids(const std::string& entry, changes& of);
    bool others_get(const id& wanted, const std::string& own) const;

    pbx_api& pbx_;
    std::map<std::string, changes> entries_;
    id_index ids_;
};

} // namespace tarv_os
