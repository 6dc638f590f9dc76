#include "common/protocol/http/webdav/dav_locks.h"

#include "common/lib/document/xml_body.h"
#include "common/protocol/http/webdav/dav_properties.h"

#include <cstdlib>

namespace tarv_os {

constexpr uint32_t max_lock_timeout = 268000; // half the time after which the time stamp wraps
constexpr size_t max_anonymous_locks = 200;

// ---- One lock

// A token is no secret, since PROPFIND shows it. The C library's numbers are the same in each run
// of a script, which can therefore check the answer to LOCK.
static std::string new_lock_token() {
    uint16_t n[6] = {};
    for (uint16_t& number : n)
        number = std::rand() & 0x7fff;
    return lib_string("opaquelocktoken:%08x-%04x-%04x-%04x-%04x%08x", n[0], n[1], n[2], n[3], n[4],
                      n[5]);
}

std::optional<webdav_lock> webdav_lock::read(const packet& body, uint32_t timeout) {
    const xml_body_reader document(body, max_dav_body);
    const auto is = [](const xml_body_element& element, std::string_view name) {
        return str::contains(element.name(), name);
    };
    if (!is(document.root(), "lockinfo"))
        return std::nullopt;
    webdav_lock lock{.timeout = timeout, .token = new_lock_token()};
    for (const xml_body_element& part : document.root().children()) {
        if (is(part, "lockscope")) {
            lock.exclusive = is(part.first_child(), "exclusive");
        } else if (is(part, "locktype")) {
            lock.for_writing = is(part.first_child(), "write");
        } else if (is(part, "owner")) {
            for (const xml_body_element& inner : part.children())
                if (is(inner, "href"))
                    lock.owner_href = inner.content();
            if (!lock.owner_href && !part.content().empty())
                lock.owner_text = part.content();
        } else if (is(part, "timeout")) {
            const text value = part.content();
            if (const size_t at = value.view().find("Second-"); at != std::string_view::npos)
                lock.timeout = str::to_unsigned(value.view().substr(at + 7), 10);
        }
    }
    return lock;
}

bool webdav_lock::has_owner_of(const webdav_lock& other) const {
    return (owner_text && owner_text == other.owner_text) ||
           (owner_href && owner_href == other.owner_href);
}

void webdav_lock::write(xml_io& document, xml_io::index parent) const {
    const xml_io::index lock = document.add_tag(parent, "DAV:activelock");
    const auto add = [&](const char* name) { return document.add_tag(lock, name); };
    if (for_writing)
        document.add_tag(add("DAV:locktype"), "DAV:write");
    document.add_tag(add("DAV:lockscope"), exclusive ? "DAV:exclusive" : "DAV:shared");
    if (owner_href)
        document.add_content_escaped(document.add_tag(add("DAV:owner"), "DAV:href"), owner_href);
    else if (owner_text)
        document.add_content_escaped(add("DAV:owner"), owner_text);
    document.add_content(add("DAV:timeout"),
                         timeout ? lib_string("Second-%u", timeout) : "Infinite");
    document.add_content(document.add_tag(add("DAV:locktoken"), "DAV:href"), token);
}

// ---- All locks

uint64_t dav_locks::now() {
    return now_ += static_cast<uint32_t>(kernel::get_timestamp() - now_);
}

void dav_locks::set_expiry(filed_lock& lock, uint32_t timeout) {
    if (lock.expiry)
        expiries_.erase(*std::exchange(lock.expiry, std::nullopt));
    lock.timeout = std::min(timeout, max_lock_timeout);
    if (lock.timeout)
        lock.expiry =
            expiries_.emplace(now() + uint64_t{lock.timeout} * timestamps_per_second, &lock);
}

void dav_locks::remove(filed_lock& lock) {
    if (lock.expiry)
        expiries_.erase(*lock.expiry);
    const auto entry = by_path_.find(lock.key);
    entry->second.remove(lock);
    if (entry->second.empty())
        by_path_.erase(entry);
}

dav_locks::lock_list* dav_locks::locks_of(const dav_path& path) {
    const uint64_t time = expiries_.empty() ? 0 : now();
    while (!expiries_.empty() && expiries_.begin()->first < time)
        remove(*expiries_.begin()->second);
    const auto entry = by_path_.find(path.key());
    return entry == by_path_.end() ? nullptr : &entry->second;
}

dav_locks::filed_lock* dav_locks::named_in(const dav_path& path, std::string_view header) {
    if (const auto* locks = locks_of(path))
        for (filed_lock& lock : *locks)
            if (lock.is_named_in(header))
                return &lock;
    return nullptr;
}

const webdav_lock* dav_locks::add(const dav_path& path, webdav_lock lock, client from) {
    if (const auto* others = locks_of(path)) {
        filed_lock* replaced = nullptr;
        for (filed_lock& other : *others) {
            if (lock.has_owner_of(other))
                replaced = &other;
            else if (other.exclusive || lock.exclusive)
                return nullptr;
        }
        if (replaced)
            remove(*replaced);
    }
    const std::u32string key = path.key();
    filed_lock& added = by_path_[key].put_head(std::make_unique<filed_lock>(std::move(lock), key));
    set_expiry(added, added.timeout);
    if (from == client::anonymous) {
        of_anonymous_.put_tail(added);
        if (of_anonymous_.count() > max_anonymous_locks)
            remove(*of_anonymous_.first());
    }
    return &added;
}

const webdav_lock* dav_locks::refresh(const dav_path& path, std::string_view header,
                                      uint32_t timeout) {
    filed_lock* lock = named_in(path, header);
    if (lock)
        set_expiry(*lock, timeout);
    return lock;
}

void dav_locks::unlock(const dav_path& path, std::string_view header) {
    if (filed_lock* lock = named_in(path, header))
        remove(*lock);
}

void dav_locks::remove_all(const dav_path& path) {
    while (lock_list* locks = locks_of(path))
        remove(*locks->first());
    const std::u32string folder = path.key() + U'/';
    for (auto inside = by_path_.lower_bound(folder);
         inside != by_path_.end() && inside->first.starts_with(folder);
         inside = by_path_.lower_bound(folder))
        remove(*inside->second.first());
}

const webdav_lock* dav_locks::find_lock(const dav_path& path) {
    const auto* locks = locks_of(path);
    return locks ? locks->first() : nullptr;
}

bool dav_locks::may_change(const dav_path& path, std::string_view if_header) {
    const auto* locks = locks_of(path);
    return !locks || std::ranges::any_of(*locks, [&](const webdav_lock& lock) {
        return lock.is_named_in(if_header);
    });
}

} // namespace tarv_os
