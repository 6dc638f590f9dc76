// The write locks on the drives (RFC 4918, section 6). They are kept in memory, and outlive the
// connection that requested them.
#pragma once

#include "common/lib/document/xml.h"
#include "common/lib/list.h"
#include "common/protocol/http/webdav/dav_path.h"

#include <map>

namespace tarv_os {

struct webdav_lock {
    // Creates a lock with a new token. Empty if the body is no "lockinfo".
    static std::optional<webdav_lock> read(const packet& body, uint32_t timeout);
    // Writes the lock as an "activelock" element.
    void write(xml_io& document, xml_io::index parent) const;

    bool is_named_in(std::string_view header) const { return header.find(token) != header.npos; }
    bool has_owner_of(const webdav_lock& other) const;

    bool for_writing = true;
    bool exclusive = true;
    uint32_t timeout = 0; // timeout in seconds; 0: the lock never expires
    text owner_text, owner_href;
    std::string token;
};

// The write locks by path. Locks that its functions return are valid until the next call.
class dav_locks {
public:
    // Clients without a login may lock public files. Such locks are limited in number: a new one
    // replaces the oldest.
    enum class client : uint8_t { logged_in, anonymous };

    // Adds a lock, which replaces a lock of the same owner. Returns null if another owner has
    // locked the resource.
    const webdav_lock* add(const dav_path& path, webdav_lock lock, client from);
    // refresh() and unlock() apply to the lock whose token is in the header.
    const webdav_lock* refresh(const dav_path& path, std::string_view header, uint32_t timeout);
    void unlock(const dav_path& path, std::string_view header);
    // Deletes the locks of a resource that was deleted or moved. If it was a folder, also deletes
    // the locks of everything in it (RFC 4918, 9.6 and 9.9).
    void remove_all(const dav_path& path);

    // Newest lock of the path; null if there is none.
    const webdav_lock* find_lock(const dav_path& path);
    bool may_change(const dav_path& path, std::string_view if_header);

private:
    struct filed_lock;
    using expiries = std::multimap<uint64_t, filed_lock*>;
    struct of_path : list_element {};
    struct of_anonymous : list_element {};
    using lock_list = owning_list<filed_lock, of_path>;

    struct filed_lock : webdav_lock, of_path, of_anonymous {
        MEM_CLASS(filed_lock, "webdav_lock")
        filed_lock(webdav_lock lock, std::u32string key)
            : webdav_lock(std::move(lock)), key(std::move(key)) {}

        const std::u32string key;
        std::optional<expiries::iterator> expiry;
    };

    lock_list* locks_of(const dav_path& path); // null if the path has no locks
    filed_lock* named_in(const dav_path& path, std::string_view header);
    uint64_t now();
    void set_expiry(filed_lock& lock, uint32_t timeout);
    void remove(filed_lock& lock);

    // Locks by path, the newest first. A path without locks has no list.
    std::map<std::u32string, lock_list> by_path_;
    // Locks of clients without a login, the oldest first.
    list<filed_lock, of_anonymous> of_anonymous_;
    expiries expiries_;
    uint64_t now_ = 0; // the kernel's time stamp, extended so that it doesn't wrap
};

} // namespace tarv_os
