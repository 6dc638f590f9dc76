// The directory entries of the device, in flat naming contexts in memory.
#pragma once

#include "common/protocol/ldap/ldap_event.h"

#include <functional>
#include <list>
#include <map>
#include <memory>

namespace tarv_os {

// The entries of one PBX. Each begins with `cn`, `guid` and `usn`, which only the context writes;
// `usn` is the number of the entry's last change. Writes return a result code, and change nothing
// unless it is 0.
class naming_context {
public:
    // Compares case-insensitively first, so that entries that are equal for a filter are adjacent.
    struct cn_order {
        using is_transparent = void;
        struct any_case {
            std::string_view cn;
        };
        bool operator()(std::string_view a, std::string_view b) const;
        bool operator()(std::string_view a, any_case b) const;
        bool operator()(any_case a, std::string_view b) const;
    };
    using entry_map = std::map<std::string, ldap_entry, cn_order>;

    // Receives each changed entry during its lifetime. The callback must not write to the context.
    class watcher {
    public:
        using function = std::function<void(const ldap_entry&)>;
        watcher(naming_context& context, function changed);
        watcher(const watcher&) = delete;
        ~watcher() { all_.erase(place_); }

    private:
        std::list<function>& all_;
        std::list<function>::iterator place_;
    };

    explicit naming_context(std::string name) : name_(std::move(name)) {}
    naming_context(const naming_context&) = delete;

    const std::string& name() const { return name_; }
    const entry_map& entries() const { return entries_; }
    const std::map<uint64_t, const ldap_entry*>& by_usn() const { return by_usn_; }
    const ldap_entry* find(std::string_view cn) const;
    const ldap_entry* find_by_guid(std::string_view guid) const;
    // Returns none if the name belongs to another context.
    std::optional<std::string> cn_of(std::string_view dn) const;

    uint32_t add(const std::string& cn, const ldap_mods& mods);
    uint32_t modify(const std::string& cn, const ldap_mods& mods);
    uint32_t add_or_replace(const std::string& cn, const ldap_mods& mods);
    uint32_t add_or_replace(const std::string& cn, ldap_mods mods, const ldap_renewal& renewal);
    uint32_t remove(const std::string& cn);
    // Copies the entry of another server. The copy replaces entries with the same cn or guid.
    void copy(const ldap_entry& original);
    void clear();

private:
    using attributes = std::vector<ldap_attribute>;
    void store(const std::string& cn, std::string guid, attributes own);
    void erase(const ldap_entry& entry);
    void notify_watchers(const ldap_entry& changed) const;

    const std::string name_;
    entry_map entries_;
    std::map<std::string, const ldap_entry*, std::less<>> by_guid_;
    std::map<uint64_t, const ldap_entry*> by_usn_;
    uint64_t last_usn_ = 0;
    std::list<watcher::function> watchers_;
};

// All naming contexts. The instances of `ldapdir` share one store, which is deleted with the last
// one.
class ldap_store {
public:
    static std::shared_ptr<ldap_store> of_device();

    naming_context& context(const std::string& name); // created if new; valid as long as the store

private:
    std::map<std::string, naming_context> contexts_;
};

} // namespace tarv_os
